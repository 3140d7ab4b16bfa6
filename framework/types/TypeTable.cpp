/*
 * Turns the static type tables into run-time descriptors, and converts values and enumeration
 * constants to and from text and bytes by walking the rows of those tables. A descriptor is built
 * on the first call of `fwkType()`, stored in its table and linked to its base. Both conversions
 * of values visit the rows that have a setter and leave the content to the `ValueOps` of the
 * field's type. The order of the rows fixes the order of the bytes, while a text finds its fields
 * by name.
 */
#include "framework/types/TypeTable.h"

#include <algorithm>
#include <cstring>

namespace Mox {
namespace {

/** The descriptor of a type of the model. */
class TableType : public MoxType {
 public:
  TableType(TypeTable const& table, MoxType* base) : MoxType(table.shortName(), base, &table) {
    valueOpsIs(table.valueOps);
  }

  char const* attributeName(AttributeId id) const override {
    AttrTable const* const attribute = table()->attribute(id);
    return attribute ? attribute->name : nullptr;
  }
  Ptr<Entity> newEntity(Name const& name, Dir*) const override {
    if (!table()->isCreatedByName) return nullptr;
    Value const argument = Value::of(name);
    // The returned `Ptr` takes its own reference before the temporary `AnyValue` gives up the
    // first one at the end of the statement, so the new entity survives.
    return static_cast<Entity*>(table()->construct({&argument, 1}).object());
  }
};

void readField(AttrTable const& field, Value value, String8::IteratorConst& it,
               String8::IteratorConst const& end) {
  try {
    // The text is parsed before the setter runs, so a field whose text is refused keeps its old
    // content. The handler below adds the field's name to the error.
    field.set(value, field.access.valueOps->fromText(it, end));
  } catch (RangeException const& error) {
    rethrowFromDeserializeAttr(error, field.name);
  }
}

}  // namespace

MoxType* TypeTable::firstFwkType() {
  // The registration asks for the descriptors of the whole module, this one included.
  module->registerSchema();
  // The registration may have come back here and filled `descriptor`. Without this second look a
  // second descriptor would replace the first and be queued with the base as well.
  if (descriptor) return descriptor;
  MoxType* const baseType = base ? base() : nullptr;
  descriptor = new TableType(*this, baseType);
  MoxType::typeNodeIs(descriptor, fullName);
  if (baseType) baseType->derivedTypeQEnq(descriptor);
  return descriptor;
}

char const* TypeTable::shortName() const {
  // `Mox::Outer::Inner` gives `Inner`. The result points into `fullName`, so nothing is allocated
  // or freed.
  char const* const colon = std::strrchr(fullName, ':');
  return colon ? colon + 1 : fullName;
}

AttrTable const* TypeTable::attribute(std::string_view name) const {
  auto const found = std::ranges::find_if(attributes, [name](AttrTable const& attribute) {
    return attribute.name == name && attribute.kind != AttrKind::nestedType;
  });
  return found == attributes.end() ? nullptr : &*found;
}

// The slow path of `attribute(id)`, for an id that does not stand in the row its number suggests.
AttrTable const* TypeTable::findAttribute(AttributeId id) const {
  auto const found = std::ranges::find_if(attributes, [id](AttrTable const& attribute) {
    return attribute.id == id && attribute.kind != AttrKind::nestedType;
  });
  return id == 0 || found == attributes.end() ? nullptr : &*found;
}

void throwWrongObject(PtrInterface const& given, MoxType const& wanted) {
  throw InternalException("an object of type " + given.fwkType()->fullName() +
                          " is given for one of type " + wanted.fullName());
}

void throwWrongArgumentCount() {
  throw InternalException("the arguments are more or fewer than the parameters");
}

void needSameArgument(PtrInterface const& child, char const* argument,
                      Ptr<PtrInterface const> const& given,
                      Ptr<PtrInterface const> const& current) {
  if (given == current) return;
  auto const* const entity = dynamic_cast<Entity const*>(&child);
  throw NameInUseException(
      "Reinstantiating the " +
      (entity ? "entity with name " + valueToStrep(entity->name()) : "pointer interface") +
      " where constructor parameter attribute _" + argument + " has a different value of " +
      valueToStrepOfRawPtr(given.ptr(), typeid(Entity)) + " than the current value of " +
      valueToStrepOfRawPtr(current.ptr(), typeid(Entity)) + " not allowed");
}

String8 valueText(TypeTable const& type, void const* value) {
  String8 fields;
  for (auto const& field : type.attributes) {
    if (!field.isField()) continue;
    AnyValue const content = field.get(Value(*type.valueOps, value));
    // Text that is already there means a field came before, so the comma stands between fields and
    // not at either end.
    if (fields.length()) fields = fields + ", ";
    fields = fields + "'" + field.name + "': " + content.text();
  }
  if (!fields.length()) return {};
  return String8("Value('") + type.fullName + "', ** {" + fields + "})";
}

void readValue(TypeTable const& type, void* value, String8::IteratorConst& it,
               String8::IteratorConst const& end) {
  needString(it, end, (String8(" Value ( '") + type.fullName + "' , ** {").charPtr());
  for (bool isFirst = true;; isFirst = false) {
    needString(it, end, " ");
    // The end is tested before `*it` is read, because a text that is cut off has no character
    // here.
    if (it.index() >= end.index()) {
      throwRangeException(String8("premature end of value type ") + type.shortName());
    }
    if (*it == '}') break;
    if (!isFirst) needString(it, end, ", ");
    String8 const name = sequenceToValue(it, end, static_cast<String8*>(nullptr));
    needString(it, end, " : ");
    auto const field = std::ranges::find_if(type.attributes, [&](AttrTable const& attribute) {
      return attribute.isField() && name == attribute.name;
    });
    if (field == type.attributes.end()) {
      throwRangeException(String8(type.shortName()) + " has no such attribute: " + name);
    }
    // Each field is stored as soon as it is read. After an error the earlier fields keep their new
    // content, and a name given twice keeps the last one.
    readField(*field, Value(*type.valueOps, value), it, end);
  }
  needString(it, end, "} ) ");
}

ByteOut& writeValue(TypeTable const& type, void const* value, ByteOut& out) {
  for (auto const& field : type.attributes) {
    if (field.isField()) field.get(Value(*type.valueOps, value)).writeTo(out);
  }
  return out;
}

void readValue(TypeTable const& type, void* value, ByteIn& in) {
  for (auto const& field : type.attributes) {
    if (!field.isField()) continue;
    AnyValue const content = field.access.valueOps->fromBytes(in);
    TypeTable const* const table = content.type()->table();
    // Called for its check alone: an unknown number raises the error before `field.set` stores it.
    if (table && table->kind == TypeKind::enumeration) enumInstance(*table, content.enumNumber());
    field.set(Value(*type.valueOps, value), content);
  }
}

uint32_t enumInstance(TypeTable const& type, uint32_t number) {
  for (auto const& constant : type.constants) {
    if (constant.value == number) return number;
  }
  throwRangeException(type.localName);
}

uint32_t enumInstance(TypeTable const& type, String8 const& name) {
  for (auto const& constant : type.constants) {
    // The comparison is exact, so a different case, a space or quotes around the name lead to the
    // range error.
    if (name == constant.name) return constant.value;
  }
  throwRangeException(type.shortName());
}

String8 enumString(TypeTable const& type, uint32_t value) {
  for (auto const& constant : type.constants) {
    if (constant.value == value) return constant.name;
  }
  // The number is printed as signed: 0xFFFFFFFF appears as -1.
  return format("%s(%d)", type.localName, static_cast<int32_t>(value));
}

}  // namespace Mox
