// The model compiler. The build runs it:
//
//   moxc --path FOLDER... --out FOLDER FILE             the header and the source of one module
//   moxc --path FOLDER... --index OUT FILE... -- FILE...  the list of all modules, the platform's
//   first
//
// Imported modules are sought in the folders of --path.

#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "compiler/Checker.h"
#include "compiler/ModuleCode.h"
#include "compiler/Parser.h"

namespace compiler {

void Errors::add(std::string const& file, Place place, std::string const& message) {
  std::cerr << file << ':' << place.line << ':' << place.column << ": " << message << '\n';
  ++count_;
}

namespace {

std::string contents(std::string const& path) {
  std::ifstream file(path, std::ios::binary);
  std::ostringstream text;
  text << file.rdbuf();
  return text.str();
}

/** Leaves a file alone that would not change, so that nothing is compiled again. */
void write(std::string const& path, std::string const& text) {
  if (std::ifstream(path).good() && contents(path) == text) return;
  std::ofstream file(path, std::ios::binary);
  file << text;
  file.close();
  if (!file) throw std::runtime_error("cannot write " + path);
}

class Loader {
 public:
  explicit Loader(std::vector<std::string> paths) : paths_(std::move(paths)) {
    program_.builtins = builtinTypes();
  }

  /** Reads and checks a module after those that it imports. Null after an error. */
  Module* load(std::string const& path) {
    std::string const file = std::filesystem::absolute(path).lexically_normal();
    if (auto const known = loaded_.find(file); known != loaded_.end()) return known->second;
    loaded_[file] = nullptr;
    int const errorsBefore = errors_.count();
    std::unique_ptr<Module> module = parse(contents(path), path, errors_);
    std::string const name = std::filesystem::path(path).stem();
    if (module->name != name) errors_.add(path, {1, 1}, "expected 'module " + name + "'");
    bool hasImports = true;
    for (auto const& import : module->imports) hasImports &= loadImport(*module, import);
    if (hasImports) check(program_, *module, errors_);
    if (errors_.count() != errorsBefore) return nullptr;
    auto& place = program_.modules[module->name];
    place = std::move(module);
    return loaded_[file] = place.get();
  }

  /** The files that were read, by their full paths. */
  auto const& files() const { return loaded_; }

 private:
  /** False after an error. */
  bool loadImport(Module const& from, Reference const& import) {
    if (program_.modules.contains(import.name)) return true;
    for (auto const& folder : paths_) {
      std::string const path = folder + "/" + import.name + ".mox";
      if (!std::ifstream(path).good()) continue;
      if (load(path)) return true;
      errors_.add(from.file, import.place,
                  "'" + import.name + "' is broken, or imports this module");
      return false;
    }
    errors_.add(from.file, import.place, "there is no module '" + import.name + "'");
    return false;
  }

  std::vector<std::string> const paths_;
  Program program_;
  Errors errors_;
  std::map<std::string, Module*> loaded_;
};

/** What the build has to know: the outputs are made anew when one of these files changes. */
std::string dependencies(std::string const& outputs, Loader const& loader) {
  std::string text = outputs + ":";
  for (auto const& [file, loaded] : loader.files()) text += " " + file;
  return text + "\n";
}

int run(std::vector<std::string> const& arguments) {
  std::vector<std::string> paths, files;
  std::string out, index;
  size_t platformCount = 0;
  for (size_t i = 0; i < arguments.size(); ++i) {
    std::string const& argument = arguments[i];
    if (argument == "--") {
      platformCount = files.size();
    } else if (argument.starts_with("--") && i + 1 < arguments.size()) {
      std::string const& value = arguments[++i];
      if (argument == "--path") paths.push_back(value);
      if (argument == "--out") out = value;
      if (argument == "--index") index = value;
    } else {
      files.push_back(argument);
    }
  }

  Loader loader(paths);
  std::vector<Module const*> modules;
  for (auto const& file : files) modules.push_back(loader.load(file));
  for (Module const* module : modules) {
    if (!module) return 1;
  }
  if (!index.empty()) {
    auto const split = modules.begin() + static_cast<std::ptrdiff_t>(platformCount);
    write(index, indexOf({modules.begin(), split}, {split, modules.end()}));
    write(index + ".d", dependencies(index, loader));
    return 0;
  }
  Module const& module = *modules.at(0);
  std::string const base = out + "/" + module.name;
  write(base + ".h", headerOf(module));
  write(base + ".cpp", sourceOf(module));
  write(base + ".d", dependencies(base + ".h " + base + ".cpp", loader));
  return 0;
}

}  // namespace
}  // namespace compiler

int main(int argc, char** argv) {
  try {
    return compiler::run({argv + 1, argv + argc});
  } catch (std::exception const& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
