// Changes entities at random, through the tables alone, so that a new type or attribute takes part
// without a word here.
//
//   RandomChanges random(seed);
//   auto const root = random.newEntity(type);
//   random.change(*root, attribute);
//
// MOX_TRACE=RandomChanges/0 in the environment tells every step.
#pragma once

#include <limits>
#include <map>
#include <random>

#include "attrlog/testing/Link.h"

/** Knows an entity for as long as it lives, without keeping it alive. */
class Watch : public Mox::Entity::NotifieeConst {
 public:
  explicit Watch(Mox::Entity const& entity) {
    isWeakReferenceIs(true);
    notifierMove(&entity, &tableOf(entity)->listeners(entity));
  }

  Mox::Entity* entity() const {
    return static_cast<Mox::Entity*>(const_cast<PtrInterface*>(rawNotifier()));
  }
};

class RandomChanges {
 public:
  using Entity = Mox::Entity;
  using EntityPtr = Mox::Ptr<Entity>;
  using AnyValue = Mox::AnyValue;
  using AttrTable = Mox::AttrTable;
  using TypeTable = Mox::TypeTable;

  /** Keys are few, so that changes meet. */
  static constexpr uint32_t keys = 4;
  static inline Mox::TraceHandle const trace{"RandomChanges", false};

  explicit RandomChanges(uint32_t seed) : generator_(seed) {}

  // The standard distributions differ between libraries, and a seed must mean the same everywhere.
  uint32_t below(size_t n) { return static_cast<uint32_t>(generator_() % n); }
  bool oneIn(size_t n) { return below(n) == 0; }
  template <class T>
  T oneOf(std::vector<T> const& choices) {
    return choices[below(choices.size())];
  }

  /** An entity without a parent, whose arguments are made from the number. */
  EntityPtr newEntity(TypeTable const& type, uint32_t number) {
    return known(type.construct(Given(*this, type.arguments, number)).object());
  }
  /** From now on the entity may be changed and referred to, wherever it goes. */
  EntityPtr known(Mox::PtrInterface* object) {
    auto* const entity = static_cast<Entity*>(object);
    known_[tableOf(*entity)].push_back(Mox::make<Watch>(*entity));
    return entity;
  }
  /** Null if none of the type lives. */
  EntityPtr anyEntity(TypeTable const& type) {
    auto& watches = known_[&type];
    std::erase_if(watches, [](auto const& watch) { return !watch->entity(); });
    return watches.empty() ? nullptr : oneOf(watches)->entity();
  }
  std::vector<EntityPtr> livingEntities() {
    std::vector<EntityPtr> living;
    for (TypeTable const* const type : replicatedTypes()) {
      for (auto const& watch : known_[type]) {
        if (watch->entity()) living.push_back(watch->entity());
      }
    }
    return living;
  }

  /** Sets, adds or deletes something, and tells whether the attribute differs afterwards. */
  bool change(Entity& entity, AttrTable const& a) {
    uint32_t const number = 1 + below(keys);
    return (a.access.del && oneIn(3)) ? del(entity, a, number) : put(entity, a, number);
  }

  void call(Entity& entity, AttrTable const& function) {
    Given const given(*this, function.arguments, 1 + below(4 * keys));
    MOX_TRACE(trace, 0, nameOf(entity) << " " << function.name << given.text());
    if (given.isComplete) function.call(entity, given);
  }

  /** More keys come and go than a flow-out keeps marks for. A few stay. */
  void burst(Entity& entity, AttrTable const& collection) {
    uint32_t const end = keys + 1 + Mox::NboAttrLog::Scheduler::usualSurplus + below(100);
    for (uint32_t number = keys + 1; number < end; ++number) {
      put(entity, collection, number);
      if (!oneIn(200)) del(entity, collection, number);
    }
  }

  /** Tells entities apart in a trace, also those with equal names. */
  static std::string nameOf(Entity const& entity) {
    return Mox::format("%s '%s' %p", tableOf(entity)->shortName(), entity.fullName().charPtr(),
                       static_cast<void const*>(&entity))
        .charPtr();
  }

 private:
  /** Random arguments. */
  struct Given {
    Given(RandomChanges& random, Mox::ArgumentTables arguments, uint32_t number) {
      for (auto const& argument : arguments) {
        held.push_back(random.valueOf(*argument.type(), number));
        if (argument.isRequired && !held.back().object()) isComplete = false;
      }
      views.assign(held.begin(), held.end());
    }
    operator Mox::Arguments() const { return views; }
    std::string text() const {
      std::string text;
      for (auto const& value : held) text += " " + textOf(value);
      return text;
    }

    std::vector<AnyValue> held;
    std::vector<Mox::Value> views;
    bool isComplete = true;
  };

  static std::string textOf(Mox::Value value) {
    if (!value) return "";
    if (!value.is<Mox::ObjectPtr>()) return std::string(value.text().view().substr(0, 120));
    return value.object() ? nameOf(static_cast<Entity&>(*value.object())) : "null";
  }

  AnyValue keyOf(AttrTable const& a, uint32_t number) {
    return a.isCollection() ? valueOf(*a.keyType(), number) : AnyValue();
  }

  bool put(Entity& entity, AttrTable const& a, uint32_t number) {
    if (a.ownsObjects()) return create(entity, a, number);
    AnyValue const key = keyOf(a, number);
    AnyValue const value = anyValue(*a.valueType());
    MOX_TRACE(trace, 0,
              nameOf(entity) << " " << a.name << "[" << textOf(key) << "] = " << textOf(value));
    AnyValue const before = a.get(entity, key);
    a.set(entity, key, value);
    return a.get(entity, key) != before;
  }

  bool create(Entity& entity, AttrTable const& a, uint32_t number) {
    Given const given(*this, a.arguments, number);
    auto const& logged = *Mox::NboAttrLog::TypeLog::of(*entity.fwkType())->attribute(a.id);
    AnyValue const key = logged.keyOf(given);
    EntityPtr const old = logged.child(entity, key);
    MOX_TRACE(trace, 0, nameOf(entity) << " " << a.name << "Is" << given.text());
    // A collection refuses a child whose key is taken by one with other arguments.
    if (old && a.isCollection() && !logged.arguments.areOf(*old, given)) a.del(entity, key);
    Mox::ObjectPtr const child = a.create(entity, given);
    if (child == old) return false;
    known(child.ptr());
    return true;
  }

  bool del(Entity& entity, AttrTable const& a, uint32_t number) {
    AnyValue const key = keyOf(a, number);
    MOX_TRACE(trace, 0, nameOf(entity) << " " << a.name << "Del " << textOf(key));
    AnyValue const before = a.get(entity, key);
    a.del(entity, key);
    return a.get(entity, key) != before;
  }

  AnyValue anyValue(Mox::MoxType const& type) {
    if (type.valueOps() == &Mox::valueOps<Mox::String8> && oneIn(3)) return longText();
    return valueOf(type, below(oneIn(2) ? keys : 4000));
  }

  /** Takes up to four records, and often ends near the end of one. */
  AnyValue longText() {
    constexpr uint32_t piece = 32768 - 27;
    uint32_t const pieces = below(4);
    uint32_t const size = pieces * piece + (oneIn(2) ? piece - 1 + below(3) : below(piece));
    std::string text(size, static_cast<char>('a' + below(26)));
    for (size_t i = 0; i < size; i += 1000) text[i] = static_cast<char>(below(256));
    return AnyValue::of(Mox::String8(std::string_view(text)));
  }

  /** Other numbers give other values, as far as the type has so many. A reference is any entity of
   *  its type, or null. */
  AnyValue valueOf(Mox::MoxType const& type, uint32_t number) {
    if (!type.valueOps()) {
      return AnyValue::of<Mox::ObjectPtr>(oneIn(10) ? nullptr : anyEntity(*type.table()));
    }
    for (;; ++number) {
      Mox::ByteOut bytes;
      write(bytes, type, number);
      try {
        Mox::ByteIn in(bytes.bytes());
        return type.valueOps()->fromBytes(in);
      } catch (Mox::RangeException const&) {
        // The type has no such value, as there is no VLAN 0.
        number %= 1000;
      }
    }
  }

  /** Values are made from their bytes, which spares this file a list of their types. */
  void write(Mox::ByteOut& bytes, Mox::MoxType const& type, uint32_t number) {
    TypeTable const* const table = type.table();
    Mox::ValueOps const& ops = *type.valueOps();
    if (table && table->kind == Mox::TypeKind::enumeration) {
      bytes << table->constants[number % table->constants.size()].value;
    } else if (table) {
      // The last field takes the number, and the others stay a little below, as in a range.
      auto fields = std::ranges::count_if(table->attributes, &AttrTable::isField);
      for (auto const& field : table->attributes) {
        if (!field.isField()) continue;
        write(bytes, *field.valueType(), --fields == 0 ? number : number - below(number % 8 + 1));
      }
    } else if (&ops == &Mox::valueOps<bool>) {
      bytes << (number % 2 == 1);
    } else if (&ops == &Mox::valueOps<double>) {
      bytes << (number % 50 == 49 ? std::numeric_limits<double>::infinity() : number / 4.0);
    } else if (isText(ops)) {
      bytes << (number == 0 ? Mox::String8() : Mox::format("%u", number));
    } else {
      for (size_t left = sizeOfInitial(ops); left-- > 0;) {
        bytes << static_cast<uint8_t>(left < sizeof number ? number >> 8 * left : 0);
      }
    }
  }

  static size_t sizeOfInitial(Mox::ValueOps const& ops) {
    Mox::ByteOut bytes;
    ops.initial().writeTo(bytes);
    return bytes.size();
  }

  /** A text reads on behind its length. */
  static bool isText(Mox::ValueOps const& ops) {
    if (sizeOfInitial(ops) != sizeof(uint32_t)) return false;
    Mox::ByteOut bytes;
    bytes << Mox::String8("1");
    Mox::ByteIn in(bytes.bytes());
    ops.fromBytes(in);
    return in.unread().empty();
  }

  std::mt19937 generator_;
  std::map<TypeTable const*, std::vector<Mox::Ptr<Watch>>> known_;
};
