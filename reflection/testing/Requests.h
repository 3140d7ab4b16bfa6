// Short forms of a client's requests, and of what comes back.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <vector>

#include "reflection/GenericIf.h"

namespace Mox {

using Op = GenericIf::AttributeOp;
using Wrapper = Ptr<GenericIf>;

inline Wrapper listOf(std::vector<Wrapper> const& arguments) {
  auto const list = make<GenericIf::List_>();
  for (Wrapper const& argument : arguments) list->list().memberQEnq(argument);
  return list;
}

inline Wrapper ask(Wrapper const& wrapper, char const* name, int32_t op, Wrapper const& index = {},
                   Wrapper const& operand = {}) {
  return wrapper->attributeOp(Op(wrapper->attributeId(name), op), index, operand);
}

inline Wrapper get(Wrapper const& wrapper, char const* name, Wrapper const& index = {}) {
  return ask(wrapper, name, Op::get, index);
}

inline Wrapper set(Wrapper const& wrapper, char const* name, Wrapper const& operand) {
  return ask(wrapper, name, Op::set, {}, operand);
}

inline std::string textOf(GenericIf const* wrapper) {
  return wrapper ? wrapper->strRep().charPtr() : "no wrapper";
}
inline std::string textOf(Wrapper const& wrapper) {
  return textOf(wrapper.ptr());
}

/** Tells how an action is refused, such as "badIndex maxGroups". It is empty if it is not. */
template <class Action>
std::string refusal(Action const& action) {
  constexpr char const* kinds[] = {"constInstance", "badIndex",   "opNotSupported",
                                   "type",          "unknownArg", "unknownAttr"};
  try {
    action();
  } catch (GenericIfException const& error) {
    std::string const text = kinds[error.kind()] + std::string(" ") + error.name().charPtr();
    bool const hasOp = error.kind() == GenericIfException::opNotSupported;
    return hasOp ? text + " " + std::to_string(error.opId()) : text;
  } catch (RangeException const& error) {
    return std::string("range ") + error.what();
  }
  return {};
}
#define EXPECT_REFUSED(request, error) EXPECT_EQ(Mox::refusal([&] { request; }), error)

using Changes = std::vector<std::string>;

/** Writes down what it hears, such as "maxGroups" or "vlanConfig[10]". */
class RecordingClient : public GenericIf::Client {
 public:
  static Ptr<RecordingClient> of(Wrapper const& wrapper) {
    auto client = make<RecordingClient>();
    wrapper->clientIs(client);
    return client;
  }

  void onAttribute(GenericIf& source, AttributeId id, Ptr<GenericIf const> const& key) override {
    std::string const name = source.attributeString(id).charPtr();
    heard_.push_back(key ? name + "[" + textOf(key.ptr()) + "]" : name);
    if (key) {
      EXPECT_EQ(key->isConst(), source.isConst());
    }
    if (auto const action = std::exchange(atNextChange, nullptr)) action();
    // The sanitizers see it if the action has freed the wrapper or this client.
    sourceType_ = source.type();
  }

  /** Returns the changes since the last call. */
  Changes heard() { return std::exchange(heard_, {}); }

  std::function<void()> atNextChange;

 private:
  Changes heard_;
  MoxType const* sourceType_ = nullptr;
};

}  // namespace Mox
