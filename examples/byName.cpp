// Access by name: a small shell that knows no type of the model. It makes a root from the name of a
// type, sets attributes from texts, prints the changes that it hears, and prints the tree.

#include <iostream>
#include <map>
#include <string>

#include "reflection/GenericIf.h"

namespace {

using Mox::GenericIf;
using Mox::MoxAttr;
using Mox::MoxType;
using Mox::String8;
using Op = GenericIf::AttributeOp;
using Wrapper = Mox::Ptr<GenericIf>;

/** The arguments of a constructor that takes at most one, which the text stands for. */
Wrapper listFor(std::vector<MoxAttr::Argument> const& parameters, String8 const& text) {
  auto const list = Mox::make<GenericIf::List_>();
  if (!parameters.empty()) list->list().memberQEnq(parameters[0].type()->genericIf(text, false));
  return list;
}

class ChangePrinter : public GenericIf::Client {
  void onAttribute(GenericIf& source, Mox::AttributeId id,
                   Mox::Ptr<GenericIf const> const& key) override {
    std::cout << "  heard " << Mox::unwrap<Mox::Entity>(source)->fullName() << ": "
              << source.attributeString(id) << (key ? "[" + key->strRep() + "]" : "") << '\n';
  }
};

class Shell {
 public:
  Shell(char const* typeName, char const* name) {
    MoxType const* const type = MoxType::typeNode(typeName);
    root_ = watched(type->genericIf(listFor(type->constructorArgs(), name).ptr(), false));
  }

  /** Sets the attribute at a path such as `vlanConfig[10].maxGroups`, and makes the children on the
   *  way there. */
  void set(std::string_view path, char const* text) {
    std::cout << path << " = " << text << '\n';
    try {
      set(root_, path, text);
    } catch (Mox::Exception const& error) {
      std::cout << "  refused: " << error.what() << '\n';
    }
  }

  void print() const { print(root_, ""); }

 private:
  void set(Wrapper const& object, std::string_view path, char const* text) {
    String8 const name(path.substr(0, path.find_first_of("[.")));
    path.remove_prefix(name.length());
    String8 key;
    if (path.starts_with('[')) {
      key = String8(path.substr(1, path.find(']') - 1));
      path = path.substr(key.length() + 2);
    }
    Op const op(object->attributeId(name), Op::set);
    auto const attr = object->type()->type_Attr()->attr(name);
    if (path.starts_with('.')) {
      Wrapper const child = object->attributeOp(op, nullptr, listFor(attr->arguments(), key));
      return set(watched(child), path.substr(1), text);
    }
    Wrapper const index = attr->keyType() ? attr->keyType()->genericIf(key, true) : nullptr;
    object->attributeOp(op, index, attr->valueType()->genericIf(text, true));
  }

  /** A client hears for as long as its wrapper lives, so the shell keeps one for each object. */
  Wrapper watched(Wrapper const& object) {
    if (watched_.emplace(object->strRep(), object).second) {
      object->clientIs(Mox::make<ChangePrinter>());
    }
    return object;
  }

  static void print(Wrapper const& object, String8 const& indent) {
    for (MoxType::AttributeQueue::IteratorConst it(object->type()->attributeQ()); it.entry; ++it) {
      MoxAttr const& attr = *it.ptr();
      // The lower ids of an entity belong to the framework.
      if (attr.id() < 258 || attr.isFunction()) continue;
      auto const line = [&](String8 const& label, Wrapper const& value) {
        if (!value) return;
        std::cout << indent << label << (attr.ownsObjects() ? "" : " " + value->strRep()) << '\n';
        if (attr.ownsObjects()) print(value, indent + "  ");
      };
      if (!attr.keyType()) {
        line(attr.name(), object->attributeOp(Op(attr.id(), Op::get), nullptr, nullptr));
        continue;
      }
      for (auto at = object->attributeIteratorConst(attr.id()); at.nonNull(); at.iterInc()) {
        line(attr.name() + "[" + at.iterKey()->strRep() + "]", at.iterObj());
      }
    }
  }

  Wrapper root_;
  std::map<String8, Wrapper> watched_;
};

}  // namespace

int main() {
  Shell shell("Bridging::IgmpSnooping::Config", "snooping");
  shell.set("vlanConfig[10].maxGroups", "100");
  shell.set("vlanConfig[10].immediateLeave", "immediateLeaveEnabled");
  shell.set("vlanConfig[10].ipGroup[239.1.1.1].intf[Ethernet1]", "true");
  shell.set("vlanConfig[10].vlanId", "20");
  shell.set("vlanConfig[5000].maxGroups", "100");
  shell.set("robustnes", "3");
  std::cout << '\n';
  shell.print();
}
