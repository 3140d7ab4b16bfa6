/*
 * Builds the log of a replicated type at the first request and hands out the same one afterwards.
 * A request passes through the registry, which under its lock constructs the log, describing and
 * numbering each logged attribute, and then follows the attributes with children to the logs of
 * their types. Items carry single values to and from the stream, and ArgumentLog lines them up
 * into the arguments that an entity is announced with. Once its child logs are linked, nothing
 * here changes a log again, so it is read without a lock.
 */
#include "attrlog/TypeLog.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "attrlog/Demuxer.h"

namespace Mox::NboAttrLog {
namespace {

// Children are settled before isCollection is asked, so valueCollection is left to collections
// without them. A string is told by the address of its operations.
LoggedAttribute::Kind kindOf(AttrTable const& attribute) {
  if (attribute.kind == AttrKind::child) return LoggedAttribute::singleChild;
  if (attribute.kind == AttrKind::childMap) return LoggedAttribute::childCollection;
  if (attribute.isCollection()) return LoggedAttribute::valueCollection;
  bool const isString = attribute.access.valueOps == &valueOps<String8>;
  return isString ? LoggedAttribute::string : LoggedAttribute::scalar;
}

/** The length is fixed only if that of every item is. */
PayloadLength lengthOf(std::initializer_list<Item> items) {
  uint32_t sum = 0;
  for (Item const& item : items) {
    // Size 0 means "not fixed", so one such item makes the whole length open. A uint32_t key with
    // a uint16_t value gives 4 + 2 = 6.
    if (item.fixedSize() == 0) return {};
    sum += item.fixedSize();
  }
  return PayloadLength::of(sum);
}

void describeChildren(LoggedAttribute& a, TypeTable const& owner) {
  TypeTable const& child = *a.table->valueType()->table();
  a.arguments = ArgumentLog(child, a.table->arguments);
  // The child counts its owner if one of its reference arguments is of the owner's type.
  a.childrenCountOwner = std::ranges::any_of(child.attributes, [&](AttrTable const& argument) {
    return argument.kind == AttrKind::referenceArgument && argument.valueType()->table() == &owner;
  });
  if (a.kind == LoggedAttribute::singleChild) return;
  std::string_view const key = a.table->elementKey;
  auto const argument = std::ranges::find(a.table->arguments, key, &ArgumentTable::name);
  // With the arguments (name, vlan), the key "vlan" gives position 1. A key that is no argument
  // gives 2, past the end, so keyOf must look at derivedKey before it uses the position.
  a.keyPosition = static_cast<size_t>(argument - a.table->arguments.begin());
  if (argument == a.table->arguments.end()) a.derivedKey = child.attribute(key);
}

// Leaves two fields open: the TypeLog constructor assigns the bit after sorting, and the registry
// links childLog, since the child's log may not exist yet.
LoggedAttribute describe(AttrTable const& attribute, TypeTable const& owner) {
  LoggedAttribute a{.table = &attribute, .id = attribute.id, .kind = kindOf(attribute)};
  a.value = Item(*attribute.valueType());
  if (a.isCollection()) a.key = Item(*attribute.keyType());
  a.setLength = a.isCollection() ? lengthOf({a.key, a.value}) : lengthOf({a.value});
  // A deletion carries at most the key. Without one the empty list gives a length fixed at 0, not
  // an open one.
  a.deleteLength = a.isCollection() ? lengthOf({a.key}) : lengthOf({});
  if (a.hasChildren()) describeChildren(a, owner);
  return a;
}

}  // namespace

// Items.

Item::Item(MoxType const& type)
    : type_(&type),
      ops_(type.valueOps()),
      table_(type.table()),
      isPlain_(ops_ && !(table_ && table_->kind == TypeKind::enumeration)) {}

uint32_t Item::fixedSize() const {
  // A reference has null operations, matches none of these and so gets 0, which leaves the length
  // of a child announcement open.
  bool const isFixed =
      ops_ == &valueOps<bool> || ops_ == &valueOps<uint16_t> || ops_ == &valueOps<uint32_t>;
  return isFixed ? ops_->size : 0;
}

void Item::resolve(Out& out, Value value) const {
  if (isReference() && value.object()) static_cast<Entity*>(value.object())->entityId(&out);
}

void Item::writeReference(Out& out, Value value) {
  auto* const entity = static_cast<Entity*>(value.object());
  out << (entity ? entity->entityId(&out).value : uint64_t{0});
}

AnyValue Item::readChecked(In& in, StreamAdapter const* reader) const {
  if (isReference()) return AnyValue::of<ObjectPtr>(in.nextEntity(*type_));
  // This peeks through a reader of its own. The input does not advance, and fromBytes below still
  // finds the number.
  uint32_t const number = ByteIn(in.unread()).nextU32();
  bool const isKnown = std::ranges::count(table_->constants, number, &EnumConstant::value) != 0;
  Demuxer* const demuxer = reader ? reader->streamDemuxer() : in.demuxer();
  if (!isKnown && demuxer) demuxer->unknownEnumsInc(1);
  return ops_->fromBytes(in);
}

bool Item::isIdentical(Value a, Value b) const {
  return !hasFields() || std::ranges::all_of(table_->attributes, [&](AttrTable const& field) {
    return !field.isField() || field.get(a) == field.get(b);
  });
}

// Arguments.

ReadArguments::ReadArguments(In& in, StreamAdapter const* reader, std::span<Item const> items)
    : first_(items.empty() ? AnyValue() : items[0].read(in, reader)) {
  if (items.size() <= 1) return;
  // The first item was read in the initializer, so the input is consumed in order. Three arguments
  // leave one in first_, two in more_ and three views, taken only when more_ has stopped growing
  // and moves its values no more.
  for (Item const& item : items.subspan(1)) more_.push_back(item.read(in, reader));
  views_.push_back(first_);
  views_.insert(views_.end(), more_.begin(), more_.end());
}

ArgumentLog::ArgumentLog(TypeTable const& entityType, ArgumentTables arguments) {
  for (auto const& argument : arguments) {
    // Both vectors grow in step, so one position finds an item and its holder.
    items_.emplace_back(*argument.type());
    holders_.push_back(entityType.attribute(argument.name));
  }
}

bool ArgumentLog::hasReferences() const {
  return std::ranges::any_of(items_, &Item::isReference);
}

AnyValue ArgumentLog::of(Entity const& entity, size_t position) const {
  AttrTable const* const holder = holders_[position];
  return holder ? holder->get(entity) : AnyValue::of(entity.name());
}

// Needs at least count() arguments, as they are indexed without a look at their number. An entity
// without arguments matches at once.
bool ArgumentLog::areOf(Entity const& entity, Arguments arguments) const {
  for (size_t i = 0; i < count(); ++i) {
    if (of(entity, i) != arguments[i]) return false;
  }
  return true;
}

bool ArgumentLog::areEqual(Entity const& a, Entity const& b) const {
  for (size_t i = 0; i < count(); ++i) {
    if (of(a, i) != of(b, i)) return false;
  }
  return true;
}

void ArgumentLog::resolve(Out& out, Entity const& entity) const {
  for (size_t i = 0; i < count(); ++i) {
    if (isReference(i)) items_[i].resolve(out, of(entity, i));
  }
}

void ArgumentLog::write(Out& out, Entity const& entity) const {
  for (size_t i = 0; i < count(); ++i) items_[i].write(out, of(entity, i));
}

// Attributes and types.

bool LoggedAttribute::hasReferences() const {
  // The value of a child attribute is itself a reference, so for children only the arguments tell.
  return hasChildren() ? arguments.hasReferences() : value.isReference();
}

AnyValue LoggedAttribute::keyOf(Arguments given) const {
  if (kind == singleChild) return {};
  return derivedKey ? derivedKey->access.derive(given) : AnyValue(given[keyPosition]);
}

AnyValue LoggedAttribute::keyOf(Entity const& child) const {
  if (kind == singleChild) return {};
  return derivedKey ? derivedKey->get(child) : arguments.of(child, keyPosition);
}

TypeLog::TypeLog(TypeTable const& table)
    : table_(table), constructorArguments_(table, table.arguments) {
  for (auto const& attribute : table.attributes) {
    if (attribute.has(isLogged)) attributes_.push_back(describe(attribute, table));
  }
  // Leaves byId_ empty, so that attribute() answers null for any id, and keeps front() and back()
  // from an empty vector.
  if (attributes_.empty()) return;
  std::ranges::sort(attributes_, {}, &LoggedAttribute::id);
  firstId_ = attributes_.front().id;
  // Ids 3, 5 and 9 give seven slots, with id 5 in slot 2 and null in slot 1 for the missing 4. The
  // slots point into attributes_, which must not be sorted or grown from here on.
  byId_.resize(attributes_.back().id - firstId_ + 1);
  uint64_t bit = 1;
  for (LoggedAttribute& a : attributes_) {
    // The shift comes before the use, so the first attribute gets 2 and bit 0 stays free. The 63rd
    // gets the top bit, and a 64th would shift it out to 0.
    a.bit = bit <<= 1;
    if (!a.bit) throw InternalException(String8(table.fullName) + " logs over 63 attributes");
    byId_[a.id - firstId_] = &a;
    if (a.isCollection()) hasSyncedBits_ |= a.bit;
    hasChildren_ |= a.hasChildren();
    hasReferences_ |= a.hasReferences();
    hasTransactions_ |= a.kind != LoggedAttribute::scalar;
  }
}

class TypeLog::Registry {
 public:
  TypeLog const* logOf(TypeTable const& table) {
    std::lock_guard const lock(mutex_);
    // The logs of a type and of its children join the others together, or not at all.
    Logs added;
    TypeLog const* const log = find(table, added);
    // Merging moves map nodes and not the logs, so the childLog pointers and the result stay
    // valid.
    logs_.merge(added);
    return log;
  }

 private:
  using Logs = std::map<TypeTable const*, std::unique_ptr<TypeLog>>;

  TypeLog const* find(TypeTable const& table, Logs& added) {
    if (!table.isReplicated) {
      throw InternalException(String8(table.fullName) + " is a logged child, but not replicated");
    }
    for (Logs const* logs : {&logs_, &added}) {
      if (auto const found = logs->find(&table); found != logs->end()) return found->second.get();
    }
    // The log is entered before its children are followed. A type that is its own descendant then
    // finds this entry instead of recursing without end.
    TypeLog& log = *(added[&table] = std::unique_ptr<TypeLog>(new TypeLog(table)));
    for (LoggedAttribute& a : log.attributes_) {
      if (a.hasChildren()) a.childLog = find(*a.table->valueType()->table(), added);
    }
    return &log;
  }

  std::mutex mutex_;
  Logs logs_;
};

TypeLog const* TypeLog::of(MoxType const& type) {
  static auto& registry = *new Registry;
  // Types that are not replicated stop here with null, so the exception in find is met only by way
  // of a child attribute.
  return type.table() && type.table()->isReplicated ? registry.logOf(*type.table()) : nullptr;
}

TypeLog const& TypeLog::need(MoxType const& type) {
  TypeLog const* const log = of(type);
  if (!log) throwRangeException(type.fullName() + " has no attribute log");
  return *log;
}

}  // namespace Mox::NboAttrLog
