#include "compiler/ModuleCode.h"

#include <utility>

#include "compiler/Names.h"
#include "compiler/Text.h"
#include "compiler/TypeCode.h"

namespace compiler {
namespace {

constexpr char headerTemplate[] = R"(// Generated from ${file}. Change that file instead.
#pragma once

#include <limits>

${includes}
extern Mox::ModuleTable mox${Module}Module;

${blocks})";

constexpr char sourceTemplate[] = R"(// Generated from ${file}. Change that file instead.
#include "${Module}.h"

#include "framework/attributes/AccessMaker.h"

${blocks}${namespaces}${external}
constinit Mox::ModuleTable mox${Module}Module{
    .name = "${Module}", .namespaces = ${namespacesField}${externalField}};
)";

constexpr char namespaceTable[] = R"(static constexpr Mox::NamespaceTable namespaces[] = {
${rows}};
)";

constexpr char externalTypes[] = R"(static constexpr Mox::TypeGetter externalTypes[] = {
${getters}};
)";

constexpr char blockTemplate[] = R"(namespace ${namespace} {

${code}}  // namespace ${namespace}

)";

constexpr char blockTypes[] = R"(static constexpr Mox::TypeTable* types${n}[] = {
${tables}};

)";

constexpr char indexTemplate[] =
    R"(// Generated from all modules of the model. Change those instead.
#include "framework/types/TypeTable.h"

${declarations}
extern constinit Mox::ModuleTable* const moxModules[] = {
${modules}    nullptr,
};

/** The full names of all types, for tools that read the library file. */
[[gnu::section(".mox.type"), gnu::used, gnu::retain]] alignas(32) extern char const moxTypeNames[]{
${names}};
)";

std::string includesOf(Module const& module) {
  std::set<std::string> headers{"\"framework/attributes/Attributes.h\"",
                                "\"framework/types/TypeTable.h\""};
  for (auto const& import : module.imports) headers.insert("\"" + import.name + ".h\"");
  for (auto const& block : module.blocks) {
    for (auto const& type : block.types) {
      for (auto const* header : {&type->externalHeader, &type->classHeader}) {
        if (!header->empty()) headers.insert(*header);
      }
    }
  }
  std::string text;
  for (auto const& header : headers) text += "#include " + header + "\n";
  return text;
}

std::string inNamespace(std::string const& name, std::string const& code) {
  if (code.empty()) return {};
  return fill(blockTemplate, {{"namespace", name}, {"code", code}});
}

/** The classes are declared first, so that they may refer to each other in any order. */
std::string forwardDeclarations(Module const& module) {
  std::string blocks;
  for (auto const& block : module.blocks) {
    std::string code;
    for (auto const& type : block.types) {
      if (type->isCounted() && type->isGenerated()) code += "class " + type->name + ";\n";
    }
    blocks += inNamespace(block.name, code.empty() ? code : code + "\n");
  }
  return blocks;
}

/** Types that follow each other in one namespace share its braces. */
std::string definitions(Module const& module) {
  std::string blocks, scope, code;
  for (Type const* const type : module.definitionOrder) {
    if (type->scope != scope) blocks += inNamespace(scope, std::exchange(code, {}));
    scope = type->scope;
    TypeCode const typeCode = codeOf(module, *type);
    code += typeCode.definition + typeCode.functions;
  }
  return blocks + inNamespace(scope, code);
}

/** The names of a module's types in the order in which they are loaded: nested types first. */
std::vector<std::string> typeNames(Module const& module) {
  std::vector<std::string> names;
  for (auto const& block : module.blocks) {
    for (auto const& type : block.types) {
      for (auto const& attribute : type->attributes) {
        if (attribute.nested) names.push_back(attribute.nested->fullName());
      }
    }
    for (auto const& type : block.types) names.push_back(type->fullName());
  }
  return names;
}

/** Lays out the section that names all types. A long name, and the first name of a module, start at
 *  a multiple of 32 bytes. */
class TypeNameSection {
 public:
  void add(Module const& module) {
    std::vector<std::string> const names = typeNames(module);
    align();
    for (auto name = names.rbegin(); name != names.rend(); ++name) {
      if (name->size() + 1 >= alignment) align();
      bytes_ += *name + '\0';
    }
  }

  std::string code() const {
    std::string text;
    for (size_t start = 0; start < bytes_.size(); start += alignment) {
      text += "   ";
      for (char const c : bytes_.substr(start, alignment)) {
        text += c ? std::string(" '") + c + "'," : " 0,";
      }
      text += "\n";
    }
    return text;
  }

 private:
  static constexpr size_t alignment = 32;
  void align() { bytes_.resize((bytes_.size() + alignment - 1) / alignment * alignment); }

  std::string bytes_;
};

}  // namespace

std::string headerOf(Module const& module) {
  return wrapped(
      fill(headerTemplate, {{"file", module.file},
                            {"Module", module.name},
                            {"includes", includesOf(module)},
                            {"blocks", forwardDeclarations(module) + definitions(module)}}));
}

std::string sourceOf(Module const& module) {
  std::string blocks, namespaces, external;
  for (size_t n = 0; n < module.blocks.size(); ++n) {
    Block const& block = module.blocks[n];
    std::string code, tables;
    for (auto const& type : block.types) {
      if (!type->externalHeader.empty()) {
        external += "    " + cppDescriptor(*type, "") + ",\n";
        continue;
      }
      TypeCode const typeCode = codeOf(module, *type);
      code += typeCode.tables + typeCode.source;
      tables += "    &" + typeCode.table + ",\n";
    }
    if (code.empty()) continue;
    std::string const number = std::to_string(n);
    code += fill(blockTypes, {{"n", number}, {"tables", tables}});
    blocks += inNamespace(block.name, code);
    namespaces += "    {\"" + block.name + "\", " + block.name + "::types" + number + "},\n";
  }
  return wrapped(
      fill(sourceTemplate,
           {{"file", module.file},
            {"Module", module.name},
            {"blocks", blocks},
            {"namespaces", namespaces.empty() ? "" : fill(namespaceTable, {{"rows", namespaces}})},
            {"namespacesField", namespaces.empty() ? "{}" : "namespaces"},
            {"external", external.empty() ? "" : fill(externalTypes, {{"getters", external}})},
            {"externalField", external.empty() ? "" : ", .externalTypes = externalTypes"}}));
}

std::string indexOf(std::vector<Module const*> const& platform,
                    std::vector<Module const*> const& modules) {
  std::string declarations, list;
  TypeNameSection names;
  for (auto const* group : {&platform, &modules}) {
    for (Module const* module : *group) {
      declarations += "extern Mox::ModuleTable mox" + module->name + "Module;\n";
      list += "    &mox" + module->name + "Module,\n";
      if (group == &modules) names.add(*module);
    }
  }
  return fill(indexTemplate,
              {{"declarations", declarations}, {"modules", list}, {"names", names.code()}});
}

}  // namespace compiler
