// The code of one attribute: its accessors, its member, its listeners' handlers and its line in the
// type's table.
#pragma once

#include <string>

#include "compiler/Model.h"

namespace compiler {

/** Pieces of code, empty where the kind of attribute has none. */
struct AttributeCode {
  /** Declarations in the public part of the class. */
  std::string accessors;
  /** The class of a collection's entries. */
  std::string entry;
  std::string member;
  /** The handlers of the listener class, and the case that calls them. */
  std::string handlers;
  std::string handlerCase;
  /** Where a listener keeps the key of postponed news. */
  std::string pendingKey;
  /** Of a collection whose notification a host may override. */
  std::string virtualNotification;
  /** Tells the destructor of the children. */
  std::string teardown;
  std::string tableRow;
  /** Gives a class that is written by hand the id of a collection, which it declares as `xId`. */
  std::string idDefinition;
};

AttributeCode codeOf(Type const& owner, Attribute const& attribute);

/** A parameter list of a function or constructor, and the arguments that pass it on. */
std::string parameterList(Type const& type, std::vector<Reference> const& arguments,
                          std::string const& from);
std::string argumentTable(std::vector<Parameter> const& parameters, std::string const& from);
std::vector<Parameter> parametersOf(Type const& type, std::vector<Reference> const& arguments);

/** The fields of a type's table that tell how one is made, and those that lead to its attributes.
 */
std::string constructorFields(Type const& type);
std::string attributeFields(Type const& type);

}  // namespace compiler
