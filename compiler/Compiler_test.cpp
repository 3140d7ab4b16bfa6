// The model compiler as the build runs it: files in, files and messages out.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::StartsWith;

// Each test gets a folder of its own and runs the real program through the shell, so that
// messages, exit status and written files are tested together. The tests share no files.
class Compiler : public testing::Test {
 protected:
  Compiler() {
    std::string name = testing::TempDir() + "moxcXXXXXX";
    // mkdtemp writes the folder's final name over the six X, so it needs the string's own writable
    // buffer.
    folder = mkdtemp(name.data());
  }
  ~Compiler() override { std::filesystem::remove_all(folder); }

  void write(std::string const& module, std::string const& text) {
    // The stream is a temporary and closes at the end of the statement, so the file is complete
    // before the compiler starts. A second call with the same module replaces the text.
    std::ofstream(folder / (module + ".mox")) << text;
  }

  std::string compile(std::string const& module, std::string const& out = ".") {
    // The model is named relative to the folder, so a message begins with Broken.mox, while an
    // imported file is found through the path and shows up as ./Back.mox.
    return run("--path . --out " + out + " " + module + ".mox");
  }

  /** Returns what the compiler says, and its exit status. */
  std::string run(std::string const& arguments) {
    // The shell changes into the folder first, so MOXC has to be a path that still holds there.
    // Error output is joined to normal output, and the echo adds the status as the last line, so
    // one string comparison covers both.
    std::string const command =
        "cd " + folder.string() + " && " + MOXC + " " + arguments + " 2>&1; echo \"exit $?\"";
    std::string output;
    FILE* const pipe = popen(command.c_str(), "r");
    // The output is read to its end before pclose, which then waits for a shell that has nothing
    // left to write. The variable is an int because EOF lies outside the range of a character.
    for (int c = std::fgetc(pipe); c != EOF; c = std::fgetc(pipe)) output += static_cast<char>(c);
    pclose(pipe);
    return output;
  }

  std::filesystem::path folder;
};

// The model mixes faults of spelling, syntax, types, rules and names, to show that one of them
// does not keep the others from being found.
TEST_F(Compiler, ReportsEveryErrorOfAFile) {
  write("Broken", R"(module Broken

namespace Test

entity Vlan(vlan) replicatd {
  vlan: u16
  vlan: u16
  unclear limit: u32
  lost u32
  name: String8 = "open
  state: State = off
  groups: u16 = 65536
  mode: bool = 7
  other: Unknown
  querier: Querier
  child port: u32
  children group[addr]: Querier
  alias interval: u32 from querier
  interval
  ports[u32: bool #
}

entity Querier(missing) keyed by absent { interval: u32 }

enum State { on }
enum State { off }
enum Mode { a, b = x }

entity Port(name) { children lane[speed]: Lane }
entity Lane(number) keyed by number { number: u32
  speed: u32 }
enum Twice { a, b, a }
)");
  EXPECT_EQ(compile("Broken"), R"(Broken.mox:10:19: the text has no closing quote
Broken.mox:20:19: unexpected character '#'
Broken.mox:5:19: unknown word 'replicatd'
Broken.mox:8:3: unknown word 'unclear'
Broken.mox:9:3: unknown word 'lost'
Broken.mox:20:12: expected ']'
Broken.mox:27:20: expected a number
Broken.mox:14:10: there is no type 'Unknown'
Broken.mox:11:18: State has no value 'off'
Broken.mox:12:17: u16 has no value '65536'
Broken.mox:13:16: bool has no value '7'
Broken.mox:15:12: Querier is an object: write 'child' or 'ref' in front
Broken.mox:16:15: u32 is no object
Broken.mox:17:18: Querier has no attribute 'addr'
Broken.mox:18:9: 'interval' does not say what it is from
Broken.mox:19:3: 'interval' has no type
Broken.mox:23:16: Querier has no attribute 'missing'
Broken.mox:23:34: Querier has no attribute 'absent'
Broken.mox:29:35: 'speed' cannot be a key: it is no value that Lane is made from
Broken.mox:7:3: 'vlan' is declared twice
Broken.mox:10:3: 'name' is reserved for the framework
Broken.mox:19:3: 'interval' is declared twice
Broken.mox:26:1: 'State' is declared twice
Broken.mox:32:20: 'a' is declared twice
exit 1
)");
  // A module with errors must leave no header behind that a build could pick up.
  EXPECT_FALSE(exists(folder / "Broken.h"));
}

// Each model has one fault, and `^` marks the place that the message has to name.
TEST_F(Compiler, RefusesAWrongModelAtItsFault) {
  struct Case {
    std::string model;
    std::string message;
  };
  // This is always appended after the mark, so it does not move the place that is expected.
  std::string const child = "\nentity C(a, b) keyed by a { a: u32\n b: u32 }";
  std::string mostThatTravel;
  // These are x0 to x62, which is exactly the limit. In the case that uses them the local
  // attribute and the constant do not count, so y is the 64th and gets the message, and z after it
  // gets none.
  for (int n = 0; n < 63; ++n) mostThatTravel += "x" + std::to_string(n) + ": u32\n";
  // One message is expected even where later declarations suffer from the same fault. In the enum
  // that starts at 4294967294, b takes 4294967295, c is the first above the limit and is reported,
  // and d stays silent.
  Case const cases[] = {
      // Types.
      {"object A(x): ^A in \"a.h\" { x: u32 = 1\n y: u32 = 2 }", "A is its own base"},
      {"object A: B in \"a.h\"\nobject B: ^A in \"a.h\"", "B is its own base"},
      {"object B\nobject A: ^B", "only a class that is written by hand has a base"},
      {"^entity A(name) byName", "'byName' is for types with 'factory'"},
      {"^entity A(x) factory byName { x: u32 }",
       "'byName' is for entities whose one argument is 'name'"},
      {"^object A replicated", "'replicated' is for entities"},
      {"^enum E {}", "E has no constants"},
      {"enum E { a = 4294967294, b, ^c, d }", "'c' would be above 4294967295"},
      {"entity A(x, ^name) { x: u32 }", "'name' must be the first argument"},
      {"entity A(x = 1, ^y) { x: u32\n y: u32 }", "'y' needs a default, as the one before it has"},
      {"value V { ^x: u32 }", "the field 'x' must be an argument of V"},
      {"value V(x) { x: ^V }", "V cannot be held inside its own definition"},
      {"entity A { child b: B }\nentity B { child a: ^A }", "B and A need each other's definition"},
      // What an attribute refers to.
      {"entity A keyed by ^f { function f() }",
       "'f' cannot be a key: it is no value that A is made from"},
      {"entity A keyed by ^E { enum E { e } }",
       "'E' cannot be a key: it is no value that A is made from"},
      {"entity A keyed by k { function f()\n derived k: u32 from ^f }", "'f' is no argument of A"},
      {"entity A keyed by k { enum E { e }\n derived k: u32 from ^E }", "'E' is no argument of A"},
      {"entity A(x) { x: u32\n derived ^k: u32 from x }",
       "only the key is derived: write 'keyed by k'"},
      {"entity A { function f()\n alias x: u32 from ^f.y }", "'f' is no single 'child' or 'ref'"},
      {"entity A { enum E { e }\n ref r: A\n alias x: u32 from r.^E }",
       "'E' is no single value that can change"},
      {"entity A { y: u8\n ref r: A\n alias x: ^u32 from r.y }", "'y' has the type u8"},
      // Collections.
      {"entity A { children c[^b]: C }" + child, "C is keyed by 'a'"},
      {"entity A { children ^c: C }" + child, "'children' needs a key: c[key]"},
      {"entity A { children c[^name]: C }\nentity C", "C is not made from its 'name'"},
      {"entity A(name) { children c[^name]: A }",
       "children of a type's own kind need 'keyed by name'"},
      {"extern object P in \"p.h\"\nentity A { child c: ^P }",
       "P is extern: the model cannot make one"},
      {"entity A { child ^c(a): C }" + child, "C also needs its argument 'b'"},
      {"entity A { ordered children ^c[a]: C }" + child, "'ordered' is for collections of values"},
      {"entity A { ordered ref ^r[u32]: A }", "'ordered' is for collections of values"},
      {"entity A { ordered ^x: u32 }", "'ordered' is for collections of values"},
      {"entity A { x[^double]: u32 }", "double cannot be this key: it has no hash"},
      // Replication.
      {"entity A replicated { local child l: C\n child c: ^C }" + child,
       "C is not 'replicated', so 'c' must be 'local'"},
      {"entity A replicated { children c[a]: ^C }" + child,
       "C is not 'replicated', so 'c' must be 'local'"},
      {"entity A replicated { local l: u32\n const c: u32 = 1\n" + mostThatTravel +
           "^y[u32]: u8\n z: u8 }",
       "A replicates more than 63 attributes"},
      // Words and values.
      {"entity A { counter x^[u32]: u32 }", "'counter' takes no key"},
      {"entity A { const ^counter x: u32 = 1 }", "'counter' cannot follow 'const'"},
      {"entity A { counter ^const x: u32 = 1 }", "'const' cannot follow 'counter'"},
      {"entity A { counter x: ^String8 }", "String8 is no number"},
      {"entity A { const ^x: u32 }", "the constant 'x' has no value"},
      {"entity A(p) { pointer ^p: A }", "'pointer' is for classes that are written by hand"},
      {"entity A { x: u32 = ^010 }", "a number has no leading zero"},
      {"enum E { e = ^010 }", "a number has no leading zero"},
      {"entity A { x: double = ^nan }", "double has no value 'nan'"},
      {"entity A { x: String8 = ^\"a\\\" }", "a text has no backslash"},
      // Ids.
      {"entity A { x: u32 id 300\n ^y: u32 id 300 }", "'y' and 'x' both have the id 300"},
      {"entity A { x: u32 id 258\n ^y: u32 }", "'y' and 'x' both have the id 258"},
      {"entity A { ^x: u32 id 131 }", "'x' and 'parent' both have the id 131"},
      // Names.
      {"entity A { ^parent: u32 }", "'parent' is reserved for the framework"},
      {"entity A { ^class: u32 }", "'class' is a word of C++"},
      {"entity A { x[u32]: u32\n ^xMap: u32 }",
       "the attribute xMap and the attribute x both declare 'xMap'"},
      {"enum E { on }\nenum F { ^on }", "a constant of F and a constant of E both declare 'on'"},
      {"enum E { e }\nentity A { enum E { f }\n x: ^Test::E }", "Test::A::E hides Test::E"},
  };
  for (auto const& [model, message] : cases) {
    std::string text = "module M\nnamespace Test\n" + model + "\n";
    size_t const mark = text.find('^');
    // The mark is taken out before the file is written, so the compiler never sees it. Every model
    // needs one: without it, find() gives npos and erase() throws.
    text.erase(mark, 1);
    std::string const before = text.substr(0, mark);
    std::string const place = std::to_string(std::ranges::count(before, '\n') + 1) + ":" +
                              std::to_string(mark - before.rfind('\n'));
    write("M", text);
    // The whole output is compared, so a second message fails the case as well. A failure prints
    // the model and the loop goes on to the next one.
    EXPECT_EQ(compile("M"), "M.mox:" + place + ": " + message + "\nexit 1\n") << model;
  }
}

TEST_F(Compiler, PrintsItsUsageWhenCalledWrongly) {
  // The model exists and is correct, so only the arguments can be at fault.
  write("M", "module M\n");
  for (char const* const arguments : {"", "M.mox", "--out .", "M.mox --out", "--out . M.mox M.mox",
                                      "--out . --index I.cpp M.mox", "--out . --paht . M.mox"}) {
    // Status 2 sets a wrong call apart from a wrong model, which gives 1. Only the start and the
    // end are compared, so the text of the usage can change freely.
    EXPECT_THAT(run(arguments), AllOf(StartsWith("usage: moxc"), EndsWith("exit 2\n")))
        << arguments;
  }
}

TEST_F(Compiler, SaysWhyAModuleCannotBeImported) {
  write("Circle", "module Circle\nimport Back\n");
  write("Back", "module Back\nimport Circle\n");
  write("Renamed", "module Old\n");
  write("User", "module User\nimport Renamed\nimport Nowhere\n");
  // Circle starts reading Back, which asks for Circle while that is still unfinished. Back
  // therefore fails first, and its failure then breaks the import in Circle.
  EXPECT_EQ(compile("Circle"),
            "./Back.mox:2:8: 'Circle' is broken, or imports this module\n"
            "Circle.mox:2:8: 'Back' is broken, or imports this module\nexit 1\n");
  // The file Renamed.mox declares the module Old, and the two names have to agree. The second
  // import is still tried after the first has failed.
  EXPECT_EQ(compile("User"),
            "./Renamed.mox:1:1: expected 'module Renamed'\n"
            "User.mox:2:8: 'Renamed' is broken, or imports this module\n"
            "User.mox:3:8: there is no module 'Nowhere'\nexit 1\n");
}

TEST_F(Compiler, SaysWhatItCannotReadOrWrite) {
  // The model is not written until the next line, so this call finds no file.
  EXPECT_EQ(compile("Types"), "there is no file Types.mox\nexit 1\n");
  write("Types", "module Types\n");
  // The output folder does not exist, and the compiler reports that instead of creating it.
  EXPECT_EQ(compile("Types", "missing"), "cannot write missing/Types.h\nexit 1\n");
}

// Otherwise a change of one module would compile everything again that includes another.
TEST_F(Compiler, WritesOnlyWhatChanges) {
  std::string const text = "module Ports\nimport Types\nnamespace Test\nentity Port(name) {\n}\n";
  write("Types", "module Types\n");
  write("Ports", text);
  ASSERT_EQ(compile("Ports"), "exit 0\n");
  std::ifstream dependencies(folder / "Ports.d");
  std::string line;
  std::getline(dependencies, line);
  // The first line of the dependency file makes both outputs depend on the model and on the module
  // that it imports, so a build runs the compiler again when either changes.
  EXPECT_EQ(line, "./Ports.h ./Ports.cpp: " + (folder / "Ports.mox").string() + " " +
                      (folder / "Types.mox").string());

  auto const header = folder / "Ports.h";
  // The header is dated an hour back, so that a rewrite would show even if the file system keeps
  // coarse times.
  auto const longAgo = last_write_time(header) - std::chrono::hours(1);
  last_write_time(header, longAgo);
  // The comment moves every declaration two lines down without changing its meaning. The header
  // has to come out the same, so it cannot depend on line numbers.
  write("Ports", "// Another comment.\n\n" + text);
  ASSERT_EQ(compile("Ports"), "exit 0\n");
  EXPECT_EQ(last_write_time(header), longAgo);
  write("Ports", text + "enum Speed { slow, fast }\n");
  ASSERT_EQ(compile("Ports"), "exit 0\n");
  // The new enum changes the header's content, so this time it has to be written. This proves that
  // the earlier run left the file alone by comparison and not because it never writes twice.
  EXPECT_GT(last_write_time(header), longAgo);
}

}  // namespace
