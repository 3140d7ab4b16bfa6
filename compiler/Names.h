// How the types of the model are called in the code that is generated.
#pragma once

#include <string>

#include "compiler/Model.h"

namespace compiler {

/** The C++ type, for code in the namespace `from`. That namespace is left out of the name. */
std::string cppType(Type const& type, std::string const& from);
/** The type of a parameter: small values are passed by value. */
std::string cppParameter(Type const& type, std::string const& from);
/** A value of the type, which the model writes as `text`. */
std::string cppLiteral(Type const& type, std::string const& text, std::string const& from);
/** The function that returns the type's descriptor. */
std::string cppDescriptor(Type const& type, std::string const& from);
/** The name under which the type is registered. */
std::string registeredName(Type const& type);
/** The name with the classes around a nested type, but without the namespace. */
std::string localName(Type const& type);
/** The namespace in which a type stands, whatever classes are around it. */
std::string namespaceOf(Type const& type);

}  // namespace compiler
