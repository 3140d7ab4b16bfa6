// What the load of the model declares, and what it leaves behind. The program is linked without the
// file that loads the model at start, so that its own reactor is there first.

#include <gtest/gtest.h>
#include <link.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <numeric>
#include <set>
#include <sstream>

#include "IgmpSnoopingConfig.h"
#include "model/Load.h"

namespace Mox {
namespace {

/** Writes down what it is told, with each scope indented. A member is a line: number, name, key
 *  type, type, then in hexadecimal the two flag words and the introspection flags. */
class RecordingReactor : public IntrospectionReactor {
 public:
  void handleNameSpace(char const* name) override { open(String8("namespace ") + name, nullptr); }
  // The base is only remembered here. It goes on the type's line at the end of the scope, behind
  // the constructor arguments.
  void handleType(Ptr<MoxType const> const& type, Ptr<MoxType const> const& base) override {
    open("type " + type->name(), type);
    if (base) scopes_.back().base = " : " + base->fullName();
  }
  Ptr<MoxAttr> defNoninstantiatingAttr(MoxType& owner, Name const& name, MoxType const* valueType,
                                       MoxType const* keyType, MoxAttr::AttrFlags const& flags,
                                       MoxAttr::MoxAttrIntrospectionFlags introspectionFlags,
                                       AttributeId id) override {
    // Members must arrive while their own type is the innermost open scope, or they would be
    // written under another one.
    EXPECT_EQ(&owner, scopes_.back().type.ptr());
    auto attr = IntrospectionReactor::defNoninstantiatingAttr(owner, name, valueType, keyType,
                                                              flags, introspectionFlags, id);
    add(member(*attr));
    return attr;
  }
  // Arguments and key details are added to the attribute after this call, so it is kept until its
  // context ends and written then.
  void handleAttr(Ptr<MoxAttr> const& attr) override { created_ = attr; }
  void handleAttrContextExit() override {
    String8 text = member(*created_) + ", created" + arguments(created_->arguments());
    if (created_->keyName().length()) text = text + " by " + created_->keyName();
    if (created_->keyAttr()) text = text + ", key attribute " + created_->keyAttr()->name();
    add(text);
    created_ = nullptr;
  }
  /** What the type has been told of itself is complete now. */
  void handleScopeExit() override {
    // Taken off the stack first, so that the check for an outermost scope below sees what is left.
    Scope const scope = std::move(scopes_.back());
    scopes_.pop_back();
    // Members have been written since the header line, so the description is appended to that
    // earlier line by its index. Namespaces have no type and get none.
    if (scope.type) lines_[scope.line] += description(*scope.type, scope.base).view();
    if (!scopes_.empty()) return;
    std::string& block = blocks_.emplace_back();
    // Emptying the lines makes the indexes of the next block start at 0 again.
    for (auto const& line : std::exchange(lines_, {})) block += line + '\n';
  }

  /** The outermost namespaces, each with all that was declared before its end. */
  std::vector<std::string> const& blocks() const { return blocks_; }

 private:
  struct Scope {
    // An index rather than a reference, because lines_ grows while the scope is open and may move
    // its strings.
    size_t line;
    Ptr<MoxType const> type;
    String8 base{};
  };

  void open(String8 const& text, Ptr<MoxType const> const& type) {
    // Written before the scope is pushed, so a header is indented like its siblings and its
    // members one step deeper: two spaces for a type in an outermost namespace, four for its
    // attributes.
    add(text);
    scopes_.push_back({lines_.size() - 1, type});
  }
  void add(String8 const& text) {
    lines_.push_back(std::string(2 * scopes_.size(), ' ') + text.charPtr());
  }

  static String8 member(MoxAttr const& attr) {
    String8 const key = attr.keyType() ? "[" + attr.keyType()->fullName() + "]" : String8();
    return format("%u %s%s: %s, %x %x %x", attr.id(), attr.name().charPtr(), key.charPtr(),
                  attr.valueType()->fullName().charPtr(), attr.flags().first, attr.flags().second,
                  attr.introspectionFlags().value());
  }
  // The first argument opens the parenthesis and later ones add a comma, as in "(a: T, b: U)". An
  // empty list gives an empty text without parentheses.
  static String8 arguments(std::vector<MoxAttr::Argument> const& list) {
    String8 text;
    for (auto const& argument : list) {
      text = text + (text.length() ? ", " : "(") + argument.name + ": " + argument.typeName;
    }
    return text.length() ? text + ")" : text;
  }
  static String8 description(MoxType const& type, String8 const& base) {
    String8 text = arguments(type.constructorArgs()) + base;
    auto const addFlag = [&](MoxType::MoxTypeFlag flag, char const* name) {
      // The flag is the number of a bit, not a mask. The shift binds more tightly than the "and",
      // so the lowest bit is what gets tested.
      if (type.typeFlags() >> flag & 1) text = text + ", " + name;
    };
    addFlag(MoxType::entityFlag, "entity");
    addFlag(MoxType::valueFlag, "value");
    addFlag(MoxType::enumFlag, "enumeration");
    addFlag(MoxType::genericIfFlag, "generic interface");
    // Really tries to make an entity, with an empty name and no parent, and lets go of it at once.
    if (type.newEntity("", nullptr)) text = text + ", made by name";
    if (auto const attr = type.defaultCollection())
      text = text + ", main collection " + attr->name();
    if (type.valAttr()) text = text + ", value attribute " + type.valAttr()->name();
    return text;
  }

  std::vector<std::string> blocks_;
  std::vector<std::string> lines_;
  std::vector<Scope> scopes_;
  // Set between handleAttr and handleAttrContextExit, else null.
  Ptr<MoxAttr> created_;
};

class Schema : public testing::Test {
 protected:
  // Runs once for the whole suite. The reactor has to be the global one before the load, because a
  // repeated load declares nothing more and the recording could not be made up for later.
  static void SetUpTestSuite() {
    reactor = make<RecordingReactor>();
    IntrospectionReactor::globalIs(reactor);
    moxLoadModel();
  }

  static inline Ptr<RecordingReactor> reactor;
};

// A file that cannot be opened gives an empty text, which then shows up as a difference or a
// missing section.
std::string contents(char const* path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

/** The lines that only one of the texts has, each with its number and marked as missing or as new.
 */
std::string differences(std::string const& expected, std::string const& found) {
  // The newline that ends a text does not produce an empty last line.
  auto const linesOf = [](std::string const& text) {
    std::vector<std::string> lines;
    std::istringstream in(text);
    for (std::string line; std::getline(in, line);) lines.push_back(line);
    return lines;
  };
  auto const a = linesOf(expected), b = linesOf(found);
  // How many lines a[i...] and b[j...] have in common, in their order.
  std::vector common(a.size() + 1, std::vector<size_t>(b.size() + 1));
  // Filled from the end, since an entry depends on the ones behind it. The extra row and column
  // stay 0 and stand for a text that is used up, so i + 1 and j + 1 are valid indexes.
  for (size_t i = a.size(); i-- > 0;) {
    for (size_t j = b.size(); j-- > 0;) {
      common[i][j] =
          a[i] == b[j] ? common[i + 1][j + 1] + 1 : std::max(common[i + 1][j], common[i][j + 1]);
    }
  }
  std::string report;
  for (size_t i = 0, j = 0; i < a.size() || j < b.size();) {
    // Counts in the expected text, also for lines that are new.
    std::string const place = "line " + std::to_string(i + 1);
    if (i < a.size() && j < b.size() && a[i] == b[j]) {
      ++i;
      ++j;
    } else if (j == b.size() || (i < a.size() && common[i + 1][j] >= common[i][j + 1])) {
      report += place + " missing: " + a[i++] + '\n';
    } else {
      report += place + " new:     " + b[j++] + '\n';
    }
  }
  return report;
}

// The types that the configuration shares with others are declared where it first asks for them.
TEST_F(Schema, TellsTheReactorTheWholeModel) {
  auto const isConfiguration = [](std::string const& block) {
    // The parenthesis belongs to the constructor arguments and keeps types with a longer name from
    // matching.
    return block.find("type IgmpContextConfig(") != block.npos;
  };
  auto const& blocks = reactor->blocks();
  // Blocks ahead of this one are left out of the comparison. If it is not there, the found text is
  // empty and every expected line is reported as missing.
  auto const first = std::ranges::find_if(blocks, isConfiguration);
  std::string const found = std::accumulate(first, blocks.end(), std::string());
  std::string const expected = contents(EXPECTED_SCHEMA);
  // Compared inside EXPECT_TRUE, so a failure prints the line report and not both texts in full.
  EXPECT_TRUE(found == expected) << EXPECTED_SCHEMA << ":\n" << differences(expected, found);
}

TEST_F(Schema, IsDeclaredOnce) {
  size_t const blocks = reactor->blocks().size();
  moxLoadModel();
  EXPECT_EQ(reactor->blocks().size(), blocks);
}

// With introspection off, the failing reactor is not reached. Once it is on, the first attempt
// throws; the next one does not, though the same reactor is in place, so a failed attempt counts
// as the one that is made.
TEST_F(Schema, IsTriedUntilIntrospectionIsOnAndThenOnce) {
  struct Failing : IntrospectionReactor {
    void handleNameSpace(char const*) override { throw RangeException("no"); }
  };
  NamespaceTable const blocks[] = {{"Test", {}}};
  ModuleTable module{.name = "Test", .namespaces = blocks};
  IntrospectionReactor::globalIs(make<Failing>());
  IntrospectionReactor::isActiveIs(false);
  EXPECT_NO_THROW(module.registerSchema());
  IntrospectionReactor::isActiveIs(true);
  EXPECT_THROW(module.registerSchema(), RangeException);
  EXPECT_NO_THROW(module.registerSchema());
  // The reactor is shared by the process, so the recording one is put back for the tests that
  // follow.
  IntrospectionReactor::globalIs(reactor);
}

/** All types of a module, nested ones first. */
std::vector<TypeTable const*> typesOf(ModuleTable const& module) {
  std::vector<TypeTable const*> types;
  for (auto const& block : module.namespaces) {
    for (TypeTable const* type : block.types) {
      for (auto const& attribute : type->attributes) {
        // Goes one level deep. In a namespace with A, which nests N, and B, the order is N, A, B;
        // the next namespace follows after that.
        if (attribute.nested) types.push_back(attribute.nested);
      }
    }
    types.insert(types.end(), block.types.begin(), block.types.end());
  }
  return types;
}

TEST_F(Schema, KeepsAHandleOfEachAttribute) {
  // The list of modules ends with a null pointer.
  for (auto module = moxModules; *module; ++module) {
    for (TypeTable const* const type : typesOf(**module)) {
      EXPECT_EQ(MoxType::typeNode(type->fullName), type->descriptor);
      if (type->kind == TypeKind::value) continue;
      for (auto const& attribute : type->attributes) {
        if (attribute.nested) continue;
        // Stops the test here, because the next two checks follow the pointer.
        ASSERT_NE(attribute.handle, nullptr) << type->fullName << '.' << attribute.name;
        EXPECT_EQ(attribute.handle, type->descriptor->type_Attr()->attr(attribute.name));
        EXPECT_EQ(attribute.handle->id(), attribute.id);
      }
    }
  }
}

// Threads without a common object still count the descriptors, and lose counts when they do it at
// the same time.
TEST_F(Schema, SurvivesLostCounts) {
  // Takes a hundred references from each descriptor and name without having added any. They must
  // stay readable afterwards, so their lifetime may not hang on an exact count.
  MoxType const* const type = MoxType::typeNode("Bridging::IgmpSnooping::VlanConfig");
  auto const maxGroups = [&] { return type->type_Attr()->attr("maxGroups"); };
  for (int i = 0; i < 100; ++i) {
    maxGroups()->name().data().referencesDec();
    maxGroups()->referencesDec();
    type->type_Attr()->referencesDec();
    type->attributeQ().head->referencesDec();
    type->fullName().data().referencesDec();
  }
  EXPECT_EQ(maxGroups()->name(), "maxGroups");
  EXPECT_EQ(type->fullName(), "Bridging::IgmpSnooping::VlanConfig");
  EXPECT_EQ(type->attributeQ().head->value->name(), "name");
}

TEST_F(Schema, KnowsAllTypesOfThePlatform) {
  for (char const* name : {"Kivu::Pam", "Kivu::Pkt", "Kivu::IpHdr", "Mox::ActivityConfig"}) {
    EXPECT_TRUE(MoxType::typeNode(name)) << name;
  }
}

TEST_F(Schema, HasNoAttributeOfATypeTwice) {
  for (auto module = moxModules; *module; ++module) {
    for (TypeTable const* const type : typesOf(**module)) {
      std::set<std::string> names;
      // Walks the attributes that the descriptor really has, not the rows of the table it was made
      // from.
      for (MoxType::AttributeQueue::IteratorConst it(type->descriptor->attributeQ()); it.entry;
           it.advance()) {
        EXPECT_TRUE(names.insert(it.ptr()->name().charPtr()).second)
            << type->fullName << '.' << it.ptr()->name();
      }
    }
  }
}

// Copies the bytes, so the offset needs no alignment. T must be trivially copyable, and the whole
// value must lie within the bytes, since a shorter rest would fill just part of it.
template <class T>
T readAt(std::string const& bytes, size_t offset) {
  T value;
  bytes.copy(reinterpret_cast<char*>(&value), sizeof value, offset);
  return value;
}

/** A section of this program's own file, which carries the same as the library. */
std::string section(std::string_view name) {
  std::string const file = contents("/proc/self/exe");
  auto const header = readAt<ElfW(Ehdr)>(file, 0);
  auto const sectionHeader = [&](size_t i) {
    // Steps by the entry size that the file states, as the ELF format asks, not by the size of the
    // struct.
    return readAt<ElfW(Shdr)>(file, header.e_shoff + i * header.e_shentsize);
  };
  // Section names are offsets into a string table, which is itself a section; the header gives its
  // index.
  size_t const names = sectionHeader(header.e_shstrndx).sh_offset;
  for (size_t i = 0; i < header.e_shnum; ++i) {
    auto const found = sectionHeader(i);
    // The name ends at its null character, so the comparison takes in the whole name and not just
    // a prefix.
    if (file.c_str() + names + found.sh_name == name) {
      return file.substr(found.sh_offset, found.sh_size);
    }
  }
  return {};
}

// Tools read it without loading the library. The types of the platform are not in it.
TEST_F(Schema, StandsByNameInTheFile) {
  constexpr size_t alignment = 32;
  std::string expected;
  auto const align = [&] {
    // Rounds up to a multiple of 32 and fills with null characters: 33 becomes 64, and 64 stays.
    expected.resize((expected.size() + alignment - 1) / alignment * alignment);
  };
  // The search that follows has no check for the end of the list, so a module of this name must be
  // in it. Those ahead of it are skipped.
  auto module = moxModules;
  while ((*module)->name != std::string_view("IgmpSnoopingConfig")) ++module;
  for (; *module; ++module) {
    align();
    auto types = typesOf(**module);
    // Turns "nested first" round, so an enclosing type stands ahead of the types nested in it.
    std::ranges::reverse(types);
    for (TypeTable const* const type : types) {
      std::string const name = type->fullName;
      // The terminator counts: a name of 31 characters fills 32 bytes and starts on a boundary,
      // one of 30 follows directly.
      if (name.size() + 1 >= alignment) align();
      // The null is added as a character. As a string literal it would add nothing.
      expected += name + '\0';
    }
  }
  EXPECT_EQ(section(".mox.type"), expected);
}

}  // namespace
}  // namespace Mox
