// The model compiler as the build runs it: files in, files and messages out.

#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

class Compiler : public testing::Test {
 protected:
  Compiler() {
    std::string name = testing::TempDir() + "moxcXXXXXX";
    folder = mkdtemp(name.data());
  }
  ~Compiler() override { std::filesystem::remove_all(folder); }

  void write(std::string const& module, std::string const& text) {
    std::ofstream(folder / (module + ".mox")) << text;
  }

  /** What the compiler says. */
  std::string compile(std::string const& module, std::string const& out = ".") {
    std::string const command = "cd " + folder.string() + " && " + MOXC + " --path . --out " + out +
                                " " + module + ".mox 2>&1; echo \"exit $?\"";
    std::string output;
    FILE* const pipe = popen(command.c_str(), "r");
    for (int c = std::fgetc(pipe); c != EOF; c = std::fgetc(pipe)) output += static_cast<char>(c);
    pclose(pipe);
    return output;
  }

  std::filesystem::path folder;
};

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
Broken.mox:23:16: Querier has no attribute 'missing'
Broken.mox:23:34: Querier has no attribute 'absent'
Broken.mox:25:1: there are two types 'Test::State'
Broken.mox:26:1: there are two types 'Test::State'
Broken.mox:32:1: there are two constants 'a'
Broken.mox:7:3: there are two members 'vlan'
Broken.mox:11:18: State has no value 'off'
Broken.mox:12:17: u16 has no value '65536'
Broken.mox:13:16: bool has no value '7'
Broken.mox:15:12: Querier is an object: write 'child' or 'ref' in front
Broken.mox:16:15: u32 is no object
Broken.mox:17:18: Querier has no attribute 'addr'
Broken.mox:18:9: 'interval' does not say what it is from
Broken.mox:19:3: there are two members 'interval'
Broken.mox:19:3: 'interval' has no type
Broken.mox:29:35: Lane is not made from its 'speed'
exit 1
)");
  EXPECT_FALSE(exists(folder / "Broken.h"));
}

TEST_F(Compiler, SaysWhyAModuleCannotBeImported) {
  write("Circle", "module Circle\nimport Back\n");
  write("Back", "module Back\nimport Circle\n");
  write("Renamed", "module Old\n");
  write("User", "module User\nimport Renamed\nimport Nowhere\n");
  EXPECT_EQ(compile("Circle"),
            "./Back.mox:2:8: 'Circle' is broken, or imports this module\n"
            "Circle.mox:2:8: 'Back' is broken, or imports this module\nexit 1\n");
  EXPECT_EQ(compile("User"),
            "./Renamed.mox:1:1: expected 'module Renamed'\n"
            "User.mox:2:8: 'Renamed' is broken, or imports this module\n"
            "User.mox:3:8: there is no module 'Nowhere'\nexit 1\n");
}

TEST_F(Compiler, SaysWhatItCannotWrite) {
  write("Types", "module Types\n");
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
  EXPECT_EQ(line, "./Ports.h ./Ports.cpp: " + (folder / "Ports.mox").string() + " " +
                      (folder / "Types.mox").string());

  auto const header = folder / "Ports.h";
  auto const longAgo = last_write_time(header) - std::chrono::hours(1);
  last_write_time(header, longAgo);
  write("Ports", "// Another comment.\n\n" + text);
  ASSERT_EQ(compile("Ports"), "exit 0\n");
  EXPECT_EQ(last_write_time(header), longAgo);
  write("Ports", text + "enum Speed { slow, fast }\n");
  ASSERT_EQ(compile("Ports"), "exit 0\n");
  EXPECT_GT(last_write_time(header), longAgo);
}

}  // namespace
