// The code of one attribute: its accessors, its member, its listeners' handlers and its line in the
// type's table.
#pragma once

#include <string>

#include "compiler/Model.h"

namespace compiler {

/** The pieces of an attribute's code. A piece is empty where the kind of attribute has none. */
struct AttributeCode {
  /** Declarations in the public part of the class. */
  std::string accessors;
  /** The class of a collection's entries. */
  std::string entry;
  std::string member;
  /** The handlers of the listener class, and the case that calls them. */
  std::string handlers;
  std::string handlerCase;
  /** The member in which a listener keeps the key of a change that it has postponed. */
  std::string pendingKey;
  /** The line that announces a collection's changes through `xNotify`, if that is virtual. */
  std::string virtualNotification;
  /** The line of the destructor that removes the children. */
  std::string teardown;
  std::string tableRow;
  /** Gives a class that is written by hand the id of a collection, which it declares as `xId`. */
  std::string idDefinition;
};

AttributeCode codeOf(Type const& owner, Attribute const& attribute);

/** The C++ parameters for these constructor arguments of the type. */
std::string parameterList(Type const& type, std::vector<Reference> const& arguments,
                          std::string const& from);
/** The parameters of the type's constructor, with their default values. */
std::string declaredParameters(Type const& type);
/** The constructor's initialisers of the members, in the order in which those are declared. */
std::vector<std::string> memberInitializers(Type const& type);
/** The parameters as a table describes them. */
std::string argumentTable(std::vector<Parameter> const& parameters, std::string const& from);
/** Finds the types of these constructor arguments. */
std::vector<Parameter> parametersOf(Type const& type, std::vector<Reference> const& arguments);

/** The fields of a type's table that tell how an instance is made. */
std::string constructorFields(Type const& type);
/** The fields of a type's table that lead to its attributes. */
std::string attributeFields(Type const& type);

}  // namespace compiler
