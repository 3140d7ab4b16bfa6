/*
 * Spells a type of the model in the ways that generated code needs: as a C++ type, a parameter, a
 * literal, a descriptor function or a registered name. Builtin types come from one fixed table,
 * and the others are built from the type's full name. The functions keep no state, and a result
 * that was shortened for `from` fits just code inside that namespace.
 */
#include "compiler/Names.h"

namespace compiler {
namespace {

struct Builtin {
  char const* cpp;
  char const* registered;
  char const* descriptor;
};

// The lookups use `at`, which throws for a missing name, so each builtin type of the model needs a
// row here. Seconds shares the descriptor of double.
std::map<std::string, Builtin> const builtins = {
    {"bool", {"bool", "bool", "Mox::Builtin<bool>::_fwkType"}},
    {"u8", {"uint8_t", "unsigned char", "Mox::Builtin<uint8_t>::_fwkType"}},
    {"u16", {"uint16_t", "unsigned short", "Mox::Builtin<uint16_t>::_fwkType"}},
    {"u32", {"uint32_t", "unsigned int", "Mox::Builtin<uint32_t>::_fwkType"}},
    {"double", {"double", "double", "Mox::Builtin<double>::_fwkType"}},
    {"Seconds", {"Mox::Seconds", "Mox::Seconds", "Mox::Builtin<double>::_fwkType"}},
    {"String8", {"Mox::String8", "Mox::String", "Mox::Builtin<Mox::String8>::_fwkType"}},
    {"Name", {"Mox::Name", "Mox::Name", "Mox::Name::_fwkType"}},
};

// The "::" keeps the match to a whole namespace: from "net", "net::Port" becomes "Port", but
// "network::Port" stays as it is.
std::string withoutNamespace(std::string const& name, std::string const& from) {
  std::string const prefix = from + "::";
  return name.starts_with(prefix) ? name.substr(prefix.size()) : name;
}

}  // namespace

std::string namespaceOf(Type const& type) {
  return type.enclosing ? namespaceOf(*type.enclosing) : type.scope;
}

std::string localName(Type const& type) {
  return withoutNamespace(type.fullName(), namespaceOf(type));
}

std::string cppType(Type const& type, std::string const& from) {
  if (type.kind == TypeKind::builtin) return builtins.at(type.name).cpp;
  return withoutNamespace(type.fullName(), from);
}

std::string cppParameter(Type const& type, std::string const& from) {
  if (type.isCounted()) return "Mox::Ptr<" + cppType(type, from) + "> const&";
  bool const isModelValue = type.kind == TypeKind::value && type.externalHeader.empty();
  std::string const name = cppType(type, from);
  return type.isPassedByReference || isModelValue ? name + " const&" : name;
}

std::string cppLiteral(Type const& type, std::string const& text, std::string const& from) {
  // A constant is written with its type, because an attribute of the same name would hide it.
  if (type.kind == TypeKind::enumeration) return cppType(type, from) + "::" + text;
  if (type.kind != TypeKind::builtin) return cppType(type, from) + "(" + text + ")";
  return text == "infinity" ? "std::numeric_limits<double>::infinity()" : text;
}

std::string cppDescriptor(Type const& type, std::string const& from) {
  if (type.kind == TypeKind::builtin) return builtins.at(type.name).descriptor;
  if (type.kind != TypeKind::enumeration) return cppType(type, from) + "::_fwkType";
  // The function stands beside the enumeration. With the scope "net", it is "_fwkType_Color" from
  // "net" and "net::_fwkType_Color" from elsewhere.
  return withoutNamespace(type.scope + "::", from) + "_fwkType_" + type.name;
}

std::string registeredName(Type const& type) {
  if (type.kind == TypeKind::builtin) return builtins.at(type.name).registered;
  return type.fullName();
}

}  // namespace compiler
