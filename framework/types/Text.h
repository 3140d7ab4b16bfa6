// The text forms of values, and their readers.
//
// A reader `sequenceToValue(position, end, T*)` moves the position past what it has read; the
// pointer only selects the overload, so that it is found in the namespace of the value's type.
#pragma once

#include <typeinfo>

#include "framework/objects/Entity.h"

namespace Mox {

String8 valueToStrep(bool value);
String8 valueToStrep(uint8_t value);
String8 valueToStrep(uint16_t value);
String8 valueToStrep(uint32_t value);
/** The shortest text that reads back to the same value. */
String8 valueToStrep(double value);
/** The text in single quotes. */
String8 valueToStrep(String8 const& value);
inline String8 valueToStrep(char const* value) {
  return valueToStrep(String8(value));
}

bool sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, bool*);
uint8_t sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, uint8_t*);
uint16_t sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, uint16_t*);
uint32_t sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, uint32_t*);
double sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, double*);
double sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, long double*);
/** Skips white space, and reads a quoted token, or a bare one up to white space or one of `,(){}'`.
 */
String8 sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, String8*);

/** A reference to an object: `Object('Bridging::IgmpSnooping::VlanConfig', 17)`, or `null`. */
String8 valueToStrepOfRawPtr(PtrInterface const* object, std::type_info const& declaredType);
/** Reads a reference to an object. Returns null, without an error, when the object is gone. */
Ptr<PtrInterface> sequenceToValueOfPtr(String8::IteratorConst& it,
                                       String8::IteratorConst const& end, PtrInterface*);

/** Moves past a fixed text. A blank in the pattern stands for any white space, also none. */
void needString(String8::IteratorConst& it, String8::IteratorConst const& end, char const* pattern);

/** Reads a decimal number: 0 if there are no digits, the largest one if it is too large. */
uint32_t dectol(String8::IteratorConst& it, String8::IteratorConst const& end);

[[noreturn]] void cannotConvert(String8::IteratorConst const& it, String8::IteratorConst const& end,
                                std::type_info const& type);
/** Raises the error again, with the field's name in front of its message. */
[[noreturn]] void rethrowFromDeserializeAttr(RangeException const& error, String8 const& field);
/** Raises a range error unless the whole text has been read. */
void needEnd(String8::IteratorConst const& it, String8::IteratorConst const& end);

template <class T>
struct StrepReader {
  static T read(String8::IteratorConst& it, String8::IteratorConst const& end) {
    return sequenceToValue(it, end, static_cast<T*>(nullptr));
  }
};

template <class X>
struct StrepReader<Ptr<X>> {
  static Ptr<X> read(String8::IteratorConst& it, String8::IteratorConst const& end) {
    auto const object = sequenceToValueOfPtr(it, end, static_cast<X*>(nullptr));
    auto found = ptrCast<X>(object);
    if (object && !found) cannotConvert(it, end, typeid(X));
    return found;
  }
};

/** The value that a whole text stands for. */
template <class T>
T strepToValue(String8 const& text, T* = nullptr) {
  String8::IteratorConst it(text, 0);
  String8::IteratorConst const end(text, static_cast<int32_t>(text.length()));
  T value = StrepReader<T>::read(it, end);
  needEnd(it, end);
  return value;
}

/** Reads one field of a value type. */
template <class K>
K deserializeAttr(String8::IteratorConst& it, String8::IteratorConst const& end, K* field,
                  String8 const& name) {
  try {
    return sequenceToValue(it, end, field);
  } catch (RangeException const& error) {
    rethrowFromDeserializeAttr(error, name);
  }
}

}  // namespace Mox
