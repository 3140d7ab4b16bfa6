// Keeps what a listener hears, as texts.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "framework/types/TypeTable.h"

using Heard = std::vector<std::string>;

/** Hears of every change of one object, and notes the attribute, with the key if it has one:
 *  "robustness", "router['10.0.0.1']". */
template <class X>
class Recorder : public X::NotifieeConst {
 public:
  explicit Recorder(Mox::Ptr<X> const& notifier) {
    this->notifierIs(notifier);
    this->isRegisteredNotifieeIs(true);
  }

  void handleChange(Mox::AttributeId id, void const* key) override {
    Mox::AttrTable const* const attribute = X::moxTable.attribute(id);
    std::string change = attribute ? attribute->name : std::to_string(id);
    if (key) {
      change += '[';
      change += attribute->notifiedKey(key).text().view();
      change += ']';
    }
    heard_.push_back(std::move(change));
    X::NotifieeConst::handleChange(id, key);
  }
  void onNotificationException(Mox::AttributeId id) override {
    heard_.push_back("failed " + std::to_string(id));
  }

  /** Since the last call. */
  Heard heard() { return std::exchange(heard_, {}); }

 private:
  Heard heard_;
};

/** What a listener hears of `change` if it is the last holder of the object, and lets go of it at
 *  the first news. "5" stands for the loss of the last reference. */
template <class X, class Change>
Heard heardByLastHolder(Mox::Ptr<X> object, Change change) {
  struct Holder : Recorder<X> {
    using Recorder<X>::Recorder;
    void handleChange(Mox::AttributeId id, void const* key) override {
      Recorder<X>::handleChange(id, key);
      held = nullptr;
    }
    Mox::Ptr<X> held;
  };
  auto const holder = Mox::make<Holder>(object);
  holder->isWeakReferenceIs(true);
  holder->held = std::move(object);
  change(*holder->held);
  return holder->heard();
}
