// The model compiler, which the build runs. `usage` tells how it is called.

#include <filesystem>
#include <fstream>
#include <iostream>
#include <optional>
#include <sstream>

#include "compiler/Checker.h"
#include "compiler/ModuleCode.h"
#include "compiler/Parser.h"

namespace compiler {

void Errors::add(std::string const& file, Place place, std::string const& message) {
  // Adding an error does not stop the work, so one run can report several. Loader compares the
  // count before and after a module to see whether it failed.
  std::cerr << file << ':' << place.line << ':' << place.column << ": " << message << '\n';
  ++count_;
}

namespace {

constexpr char usage[] = R"(usage: moxc [--path FOLDER]... --out FOLDER MODULE.mox
       moxc [--path FOLDER]... --index FILE [PLATFORM.mox... --] MODULE.mox...

  --out    writes the header and the source of one module into the folder
  --index  writes the list of all modules, in the order in which they are loaded
  --path   names a folder in which imported modules are sought
)";

struct Options {
  std::vector<std::string> paths;
  std::string out;
  std::string index;
  std::vector<std::string> files;
  /** The number of files in front of "--", which are the platform's modules. */
  size_t platformCount = 0;
};

/** Gives nothing if the arguments are not as `usage` says. */
std::optional<Options> optionsOf(std::vector<std::string> const& arguments) {
  Options options;
  for (size_t i = 0; i < arguments.size(); ++i) {
    std::string const& argument = arguments[i];
    // An option that comes last without its value matches none of its branches and ends up
    // rejected as an unknown one.
    bool const hasValue = i + 1 < arguments.size();
    if (argument == "--") {
      // For "p.mox -- a.mox b.mox" this stores 1, and files ends up with three entries.
      options.platformCount = options.files.size();
    } else if (argument == "--path" && hasValue) {
      options.paths.push_back(arguments[++i]);
    } else if (argument == "--out" && hasValue) {
      options.out = arguments[++i];
    } else if (argument == "--index" && hasValue) {
      options.index = arguments[++i];
    } else if (argument.starts_with('-')) {
      return std::nullopt;
    } else {
      options.files.push_back(argument);
    }
  }
  // The two sides are equal when both or neither of --out and --index are given, so exactly one of
  // them is required.
  if (options.files.empty() || options.out.empty() == options.index.empty()) return std::nullopt;
  if (!options.out.empty() && options.files.size() > 1) return std::nullopt;
  return options;
}

std::string contents(std::string const& path) {
  if (!std::filesystem::exists(path)) throw std::runtime_error("there is no file " + path);
  std::ifstream file(path, std::ios::binary);
  // Opening a directory as a stream can succeed on some platforms, so it is tested for separately.
  if (!file || std::filesystem::is_directory(path)) throw std::runtime_error("cannot read " + path);
  std::ostringstream text;
  text << file.rdbuf();
  return text.str();
}

/** Leaves a file alone that would not change, so that nothing is compiled again. */
void write(std::string const& path, std::string const& text) {
  // The stream is tried first because contents throws if there is no file yet.
  if (std::ifstream(path).good() && contents(path) == text) return;
  std::ofstream file(path, std::ios::binary);
  file << text;
  // Closing flushes the buffer, so that a failed write shows in the test below; the destructor
  // would hide it.
  file.close();
  if (!file) throw std::runtime_error("cannot write " + path);
}

// Loads modules depth first: load parses a file, loadImport calls load for what it imports, and
// the module is checked after that. The finished modules belong to program_, and loaded_ merely
// points to them, so the pointers that load returns must not outlive the Loader.
class Loader {
 public:
  explicit Loader(std::vector<std::string> paths) : paths_(std::move(paths)) {
    program_.builtins = builtinTypes();
  }

  /** Reads and checks a module after those that it imports. Returns null after an error. */
  Module* load(std::string const& path) {
    // The full, normalised path is the key, so "x/../a.mox" and "a.mox" count as one file.
    std::string const file = std::filesystem::absolute(path).lexically_normal();
    if (auto const known = loaded_.find(file); known != loaded_.end()) return known->second;
    // The null entry marks a module that is still being loaded. If A imports B and B imports A,
    // the second load of A finds it and returns null instead of recursing forever. After an error
    // it stays, so the file is not parsed again.
    loaded_[file] = nullptr;
    // The count is shared by all modules, so only errors added from here on, including those of
    // imports, make this module fail.
    int const errorsBefore = errors_.count();
    std::unique_ptr<Module> module = parse(contents(path), path, errors_);
    std::string const name = std::filesystem::path(path).stem();
    // Imports are sought as the module's name plus ".mox", so the file name and the declared name
    // have to agree.
    if (module->name != name) errors_.add(path, {1, 1}, "expected 'module " + name + "'");
    bool hasImports = true;
    // &= does not stop at the first failure, so problems with the later imports are reported as
    // well.
    for (auto const& import : module->imports) hasImports &= loadImport(*module, import);
    // Checking is skipped after a failed import, which would leave names that cannot be resolved.
    if (hasImports) check(program_, *module, errors_);
    if (errors_.count() != errorsBefore) return nullptr;
    auto& place = program_.modules[module->name];
    place = std::move(module);
    return loaded_[file] = place.get();
  }

  /** The files that were read, by their full paths. */
  auto const& files() const { return loaded_; }

 private:
  /** Seeks an imported module and loads it. Returns false after an error. */
  bool loadImport(Module const& from, Reference const& import) {
    // A module enters program_ only once it is complete, so one that is still loading does not
    // pass here.
    if (program_.modules.contains(import.name)) return true;
    for (auto const& folder : paths_) {
      std::string const path = folder + "/" + import.name + ".mox";
      if (!std::ifstream(path).good()) continue;
      // The first folder that has the file decides; if that module is broken, later folders are
      // not tried.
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
  // Also keeps the files that failed, with a null pointer.
  std::map<std::string, Module*> loaded_;
};

/** A path as a dependency file spells it. */
std::string escaped(std::string const& path) {
  std::string text;
  for (char const c : path) text += c == ' ' ? "\\ " : std::string(1, c);
  return text;
}

/** The dependency file, which makes the build run the compiler again when a file that was read
 * changes. */
std::string dependencies(std::string const& outputs, Loader const& loader) {
  std::string text = outputs + ":";
  for (auto const& [file, loaded] : loader.files()) text += " " + escaped(file);
  return text + "\n";
}

int run(Options const& options) {
  // The names bind by position and must follow the order of the members of Options.
  auto const& [paths, out, index, files, platformCount] = options;
  Loader loader(paths);
  std::vector<Module const*> modules;
  // All files are loaded before the first null is looked at, so one run reports the errors of
  // each, and nothing is written if one is broken.
  for (auto const& file : files) modules.push_back(loader.load(file));
  for (Module const* module : modules) {
    if (!module) return 1;
  }
  if (!index.empty()) {
    // The first platformCount modules are the platform's; without "--" that part is empty.
    auto const split = modules.begin() + static_cast<std::ptrdiff_t>(platformCount);
    write(index, indexOf({modules.begin(), split}, {split, modules.end()}));
    write(index + ".d", dependencies(escaped(index), loader));
    return 0;
  }
  // optionsOf has made sure that --out comes with exactly one file.
  Module const& module = *modules.at(0);
  std::string const base = out + "/" + module.name;
  write(base + ".h", headerOf(module));
  write(base + ".cpp", sourceOf(module));
  // The two outputs are escaped one by one, because the space between them must stay a separator.
  write(base + ".d", dependencies(escaped(base) + ".h " + escaped(base) + ".cpp", loader));
  return 0;
}

}  // namespace
}  // namespace compiler

int main(int argc, char** argv) {
  auto const options = compiler::optionsOf({argv + 1, argv + argc});
  if (!options) {
    std::cerr << compiler::usage;
    // 2 stands for wrong arguments, 1 for a model with errors or a failure such as an unreadable
    // file.
    return 2;
  }
  try {
    return compiler::run(*options);
  } catch (std::exception const& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
