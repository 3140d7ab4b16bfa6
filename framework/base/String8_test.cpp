/*
 * Checks the texts: the empty one, joining, cutting, order, hash, length limit, formatting and
 * iterators. The last test does the same for the sharing between copies of an exception. Several
 * tests compare addresses rather than contents, to show that a copy uses the same block.
 */
#include "framework/base/String8.h"

#include <gtest/gtest.h>

#include <sstream>
#include <stdexcept>
#include <string>

#include "framework/base/Exception.h"

namespace Mox {
namespace {

TEST(String8, TreatsNullAsTheEmptyText) {
  // Four ways to an empty text, and each leaves a null data pointer. The last one cuts at position
  // 3 of 3, which is still allowed.
  String8 const texts[] = {{}, "", static_cast<char const*>(nullptr), String8("abc").substr(3, 9)};
  for (auto const& text : texts) {
    EXPECT_EQ(text, String8());
    EXPECT_TRUE(text == "" && text == nullptr);
    EXPECT_EQ(text.length(), 0u);
    EXPECT_STREQ(text.charPtr(), "");
    EXPECT_EQ(text.hash(), String8().hash());
  }
}

// All threads share it, also those that have no object in common and so do not count atomically.
TEST(String8, NeverCountsTheEmptyText) {
  uint32_t const before = String8::nullStringData_.references();
  String8 const empty("");
  String8 const copy(empty);
  String8::Iterator const it;
  EXPECT_TRUE(it.eot());
  EXPECT_EQ(String8::nullStringData_.references(), before);
}

TEST(String8, JoinsAndCuts) {
  String8 const def("def");
  EXPECT_EQ("abc" + def, "abcdef");
  EXPECT_EQ(def + "abc", "defabc");
  EXPECT_EQ(def + String8(), def);

  String8 const text("abcdef");
  EXPECT_EQ(text.substr(1, 2), "bc");
  EXPECT_EQ(text.substr(4, 0xffffffff), "ef");
  EXPECT_EQ(text.substr(6, 1), "");
  // Position 6 is the end and yields an empty text, but 7 is refused even when no bytes are asked
  // for.
  EXPECT_THROW(text.substr(7, 0), RangeException);
  EXPECT_THROW(text.substr(-1, 1), RangeException);
}

TEST(String8, SharesItsCharacters) {
  String8 const text("abc");
  Name const name(text);
  EXPECT_EQ(name.charPtr(), text.charPtr());
}

TEST(String8, ComparesUnsignedBytes) {
  // In order.
  String8 const texts[] = {"", "a", String8(std::string_view("a\0", 2)), "b", "z", "\x80", "\xff"};
  for (auto const& a : texts) {
    for (auto const& b : texts) {
      // The array is sorted and free of duplicates, so the order of the addresses is the expected
      // order of the texts.
      EXPECT_EQ(a < b, &a < &b) << a << " " << b;
      EXPECT_EQ(a == b, &a == &b) << a << " " << b;
    }
  }
  // The two sides are separate blocks, so equality has to compare the bytes and cannot rest on
  // identity.
  EXPECT_EQ(String8("abc"), String8("ab") + "c");
  EXPECT_EQ(String8("abc").hash(), (String8("ab") + "c").hash());
}

// The hash decides in which order records are written, so it is the same in every process.
TEST(String8, HasAFixedHash) {
  EXPECT_EQ(String8("a").reversedHash(), mix((2166136261u ^ 'a') * 16777619u));
  // A byte that was sign-extended would enter the hash as 0xffffffff instead of 0xff.
  EXPECT_EQ(String8("\xff").reversedHash(), mix((2166136261u ^ 0xff) * 16777619u));
  EXPECT_EQ(String8("a").hash(), bitReverse(String8("a").reversedHash()));
}

TEST(String8, RefusesToGrowBeyondItsLength) {
  // Nothing is read before the length is checked.
  std::string_view const tooLong("", size_t{1} << 31);
  EXPECT_THROW(String8{tooLong}, std::length_error);
}

TEST(String8, FormatsTextsOfAnyLength) {
  // 255 characters and a NUL just fill the local buffer of `format`; 256 is the first length that
  // takes the second pass.
  for (size_t length : {0, 1, 254, 255, 256, 257, 5000}) {
    std::string const text(length, 'x');
    EXPECT_EQ(format("%s", text.c_str()).view(), text);
  }
}

TEST(StringIterator, KnowsTheEndOfItsText) {
  struct {
    char const* text;
    int32_t index;
    bool eot;
  } const cases[] = {
      {"", 0, true}, {"", -1, false}, {"abc", 2, false}, {"abc", 3, true}, {"abc", 4, true}};
  for (auto const& c : cases) {
    EXPECT_EQ(String8::IteratorConst(c.text, c.index).eot(), c.eot) << c.text << " " << c.index;
  }
  EXPECT_EQ(String8(String8::IteratorConst("abc", 1)), "bc");
  EXPECT_EQ(String8(String8::IteratorConst("abc", 3)), "");
}

TEST(Exception, SharesMessageAndIdsBetweenCopies) {
  Exception::IdBitArray ids;
  ids.add(Exception::wrongEntity);
  auto const first = std::make_unique<RangeException>("too large", ids);
  RangeException const copy(*first);
  EXPECT_EQ(copy.what(), first->what());
  EXPECT_EQ(&copy.ids(), &first->ids());
  // Only `wrongEntity` was passed in, so `rangeError` comes from the exception class itself.
  EXPECT_TRUE(copy.ids().has(Exception::rangeError));
  EXPECT_TRUE(copy.ids().has(Exception::wrongEntity));
  EXPECT_FALSE(copy.ids().has(Exception::nameInUse));
}

}  // namespace
}  // namespace Mox
