/*
 * Checks the text forms in both directions, mostly with tables of cases that give an input, the
 * expected value and often the index where the reader must stop. Whole-text reads go through
 * strepToValue, which also insists that nothing is left over, while the tests of single readers
 * use a Position to see how far they moved. The object tests follow a reference through the life
 * of its object: while it is held, while it is being dropped, after it is gone, and while several
 * threads share the table of numbers.
 */
#include "framework/types/Text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <thread>
#include <vector>

#include "framework/types/MoxType.h"

namespace Mox {
namespace {

struct Position {
  explicit Position(String8 const& text)
      : it(text, 0), end(text, static_cast<int32_t>(text.length())) {}
  String8::IteratorConst it;
  String8::IteratorConst const end;
};

/** What an action complains of, empty if it does not. */
template <class Action>
String8 errorOf(Action action) {
  // Only range errors are turned into text; another exception passes through and fails the test.
  try {
    action();
  } catch (RangeException const& e) {
    return e.message();
  }
  return {};
}

template <class T>
void expectText(T const& value, char const* text) {
  // Both directions are compared with ==, so NaN, which is unequal to itself, cannot be checked
  // here.
  EXPECT_EQ(valueToStrep(value), text);
  EXPECT_EQ(strepToValue<T>(text), value) << text;
}

TEST(Text, ReadsBackWhatItWrites) {
  expectText(true, "true");
  expectText(false, "false");
  expectText(uint8_t{255}, "255");
  expectText(uint16_t{65535}, "65535");
  expectText(uint32_t{4294967295}, "4294967295");
  expectText(0.1, "0.1");
  expectText(1.0, "1");
  expectText(std::numeric_limits<double>::infinity(), "inf");
  expectText(-std::numeric_limits<double>::infinity(), "-inf");
  expectText(String8(), "''");
  // The quote and the backslash of the value each gain a backslash in the text.
  expectText(String8("it's a \\ b"), R"('it\'s a \\ b')");

  EXPECT_EQ(valueToStrep(-std::nan("")), "nan");
  EXPECT_TRUE(std::isnan(strepToValue<double>("nan")));
  using Limits = std::numeric_limits<double>;
  // For these values only the way back is checked, not the exact digits written.
  for (double value : {1.0 / 3, -0.0, Limits::max(), Limits::min(), Limits::denorm_min()}) {
    EXPECT_EQ(strepToValue<double>(valueToStrep(value)), value);
  }
}

TEST(Text, RefusesWhatIsNoValue) {
  // Each lambda fixes the type to read and captures nothing, so it converts to a plain function
  // pointer. "256", "-1" and the empty text fail in the number reader, which reports just the
  // type. "12 " and "1.5.5" start with a valid number, and fail only because something is left
  // over.
  struct {
    void (*read)(String8 const&);
    char const* text;
    char const* error;
  } const cases[] = {
      {[](String8 const& t) { strepToValue<bool>(t); }, "True", "bool"},
      {[](String8 const& t) { strepToValue<uint8_t>(t); }, "256", "unsigned char"},
      {[](String8 const& t) { strepToValue<uint16_t>(t); }, "-1", "unsigned short"},
      {[](String8 const& t) { strepToValue<uint32_t>(t); }, "", "unsigned int"},
      {[](String8 const& t) { strepToValue<uint32_t>(t); }, "12 ",
       "junk at column 2 deserializing 12 "},
      {[](String8 const& t) { strepToValue<double>(t); }, "1.5.5",
       "junk at column 3 deserializing 1.5.5"},
      {[](String8 const& t) { strepToValue<String8>(t); }, "'abc", "a text has no closing quote"},
      {[](String8 const& t) { strepToValue<String8>(t); }, "'abc\\", "a text has no closing quote"},
      {[](String8 const& t) {
         // This reader handles one field rather than a whole text, so it needs a position of its
         // own. The null pointer merely selects the overload.
         Position p(t);
         deserializeAttr<uint8_t>(p.it, p.end, nullptr, "robustness");
       },
       "x", "robustness: unsigned char"},
  };
  for (auto const& c : cases) {
    EXPECT_EQ(errorOf([&] { c.read(c.text); }), c.error) << c.text;
  }
}

TEST(Text, ReadsTokens) {
  // The index shows what was consumed: "'a b' c" stops at 5, behind the closing quote, and "{abc"
  // at 0, because a bare token ends before a delimiter. The byte 0xff is an ordinary character of
  // a token, also where char is signed.
  struct {
    char const* text;
    char const* token;
    int32_t end;
  } const cases[] = {
      {"", "", 0},       {" \t\n", "", 3},     {" abc def", "abc", 4}, {"abc,", "abc", 3},
      {"{abc", "", 0},   {"a'b'", "a", 1},     {"'a b' c", "a b", 5},  {"''", "", 2},
      {"'\\''", "'", 4}, {"\xff)", "\xff", 1},
  };
  for (auto const& c : cases) {
    Position p(c.text);
    EXPECT_EQ(sequenceToValue(p.it, p.end, static_cast<String8*>(nullptr)), c.token) << c.text;
    EXPECT_EQ(p.it.index(), c.end) << c.text;
  }
}

TEST(Text, PassesOverFixedTexts) {
  // A blank at the end of the pattern consumes white space, as " : " does in " : x"; without one,
  // the tab behind the colon in the third case is left unread.
  struct {
    char const* text;
    char const* pattern;
    int32_t end;
  } const cases[] = {
      {" : x", " : ", 3}, {":x", " : ", 1}, {"\n\n:\t", " :", 3}, {"", " ", 0}, {"ab", "a", 1}};
  for (auto const& c : cases) {
    Position p(c.text);
    needString(p.it, p.end, c.pattern);
    EXPECT_EQ(p.it.index(), c.end) << c.text;
  }
  // These fail by ending too early, by a wrong character, and by a blank that the pattern does not
  // allow.
  for (char const* text : {"", "a", "ax", "a b"}) {
    Position p(text);
    EXPECT_THROW(needString(p.it, p.end, "ab"), RangeException) << text;
  }
}

TEST(Text, ReadsDigitsAsFarAsTheyGo) {
  // Leading zeros are harmless, and a number that is too large is capped but still read to its
  // last digit, so the index is 23 for the longest one.
  struct {
    char const* text;
    uint32_t number;
    int32_t end;
  } const cases[] = {{"", 0, 0},
                     {"x", 0, 0},
                     {"0012a", 12, 4},
                     {"4294967295", 4294967295, 10},
                     {"4294967296", 4294967295, 10},
                     {"99999999999999999999999", 4294967295, 23}};
  for (auto const& c : cases) {
    Position p(c.text);
    EXPECT_EQ(dectol(p.it, p.end), c.number) << c.text;
    EXPECT_EQ(p.it.index(), c.end) << c.text;
  }
}

struct Thing : Entity {
  Thing() : Entity("thing") {}
  // An object in this state can still be written, but reading its text must give null, or a new
  // reference would point to an object that is going away.
  void zeroReferencesIs(bool) override {
    EXPECT_EQ(strepToValue<Ptr<Entity>>(valueToStrepOfRawPtr(this, typeid(Entity))), nullptr);
  }
};
struct OtherThing : Entity {
  OtherThing() : Entity("other") {}
};

TEST(ObjectReference, FindsTheObjectWhileItLives) {
  auto thing = make<Thing>();
  String8 const text = valueToStrepOfRawPtr(thing.ptr(), typeid(Entity));
  // Thing declares no type of its own, so its text names Entity. The 21 characters compared stop
  // before the number, which depends on the objects numbered earlier.
  EXPECT_EQ(text.substr(0, 21), "Object('Mox::Entity',");
  EXPECT_EQ(valueToStrepOfRawPtr(thing.ptr(), typeid(Entity)), text);
  // Both objects are alive at this point, so they cannot share a number.
  EXPECT_NE(valueToStrepOfRawPtr(make<Thing>().ptr(), typeid(Entity)), text);

  EXPECT_EQ(strepToValue<Ptr<Thing>>(text), thing);
  // Reading the reference added one count and its temporary pointer gave it back.
  EXPECT_EQ(thing->references(), 1u);
  thing = nullptr;
  EXPECT_EQ(strepToValue<Ptr<Thing>>(text), nullptr);
}

TEST(ObjectReference, MayReferToNothing) {
  EXPECT_EQ(valueToStrepOfRawPtr(nullptr, typeid(Entity)), "null");
  // The number 0 is never given out, and 4294967296 is capped to 4294967295, which no object has
  // here. An unknown type name is no error either.
  for (char const* text : {"null", "Object('Mox::Entity', 0)", " Object ( 'No::Such', 4000000000 )",
                           "Object('Mox::Entity', 4294967296)"}) {
    EXPECT_EQ(strepToValue<Ptr<Entity>>(text), nullptr) << text;
  }
  EXPECT_EQ(errorOf([] { strepToValue<Ptr<Entity>>("null "); }),
            "junk at column 4 deserializing null ");
  // A text cut off before its number is malformed, which is an error rather than null.
  EXPECT_THROW(strepToValue<Ptr<Entity>>("Object('Mox::Entity'"), RangeException);
}

TEST(ObjectReference, MayReferToAType) {
  MoxType* const type = Entity::_fwkType();
  // A type descriptor is itself an object with a number, so the same pointer must come back.
  EXPECT_EQ(strepToValue<Ptr<MoxType>>(valueToStrepOfRawPtr(type, typeid(MoxType))), type);
}

TEST(ObjectReference, IsOfTheRightType) {
  auto const thing = make<Thing>();
  // The added words show the order of the checks: a wrong type is reported before the leftover
  // text is looked at. Both things are written as Entity, so it is the cast, not the type name,
  // that tells them apart.
  String8 const text = valueToStrepOfRawPtr(thing.ptr(), typeid(Entity)) + " and more";
  EXPECT_TRUE(
      errorOf([&] { strepToValue<Ptr<OtherThing>>(text); }).view().starts_with("cannot convert"));
  EXPECT_TRUE(errorOf([&] { strepToValue<Ptr<Thing>>(text); }).view().starts_with("junk"));
  // The errors must not leak the reference that was taken before they were raised.
  EXPECT_EQ(thing->references(), 1u);
}

// Threads that have no object in common still share the table of objects.
TEST(ObjectReference, MayBeUsedByAllThreads) {
  // The switch changes only while none of the threads below is running: before the first starts,
  // and after the last is joined.
  VFPtrInterface::enableThreadSafePointers = true;
  // Asks for the type on this thread, so that none of the threads below is the first to do so.
  Entity::_fwkType();
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      // The four threads together number about four objects a round, so 4 * n tends to follow the
      // numbers in use. That second read may give an object or null, so its result is not checked;
      // the thread's own object must be found.
      for (uint32_t n = 0; n < 2000; ++n) {
        auto const own = make<OtherThing>();
        EXPECT_EQ(strepToValue<Ptr<Entity>>(valueToStrepOfRawPtr(own.ptr(), typeid(Entity))), own);
        // Perhaps an object that another thread is about to drop.
        strepToValue<Ptr<Entity>>(format("Object('Mox::Entity', %u)", 4 * n));
      }
    });
  }
  for (auto& thread : threads) thread.join();
  VFPtrInterface::enableThreadSafePointers = false;
}

}  // namespace
}  // namespace Mox
