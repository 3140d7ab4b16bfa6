// The text forms of the model's values and enumerations.

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <sstream>

#include "IgmpProfile.h"
#include "IgmpSnoopingStatus.h"
#include "ProxyTypes.h"

namespace Bridging::IgmpSnooping {
namespace {

using Igmp::Snooping::Proxy::Defaults;
using IgmpProfile::Profile;
using IgmpProfile::Range;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::String8;
using NoQuerierLogInfo = IgmpContextStatus::NoQuerierLogInfo;

/** What an action complains of, empty if it does not. */
template <class Action>
String8 messageOf(Action action) {
  // Only a RangeException becomes a message; any other exception escapes and fails the calling
  // test. An exception with an empty message would look the same as success.
  try {
    action();
  } catch (Mox::RangeException const& error) {
    return error.message();
  }
  return {};
}
template <class T>
String8 errorOf(String8 const& text) {
  return messageOf([&] { Mox::strepToValue<T>(text); });
}

template <class T>
void expectReadBack(T const& value) {
  String8 const text = valueToStrep(value);
  // This relies on the equality of T, so it misses differences which that equality ignores, such
  // as the sign of zero or the low address of a Range. Tests that care about those check them
  // separately.
  EXPECT_EQ(Mox::strepToValue<T>(text), value) << text;
  std::ostringstream out;
  out << value;
  EXPECT_EQ(text, out.str().c_str());
}

TEST(Value, NamesItsFields) {
  EXPECT_EQ(valueToStrep(IgmpV3ModeState(Ombu::Igmp::filterModeExclude, 1.5)),
            "Value('Bridging::IgmpSnooping::IgmpV3ModeState', "
            "** {'mode': 'filterModeExclude', 'time': 1.5})");
  EXPECT_EQ(valueToStrep(Range()),
            "Value('IgmpProfile::Range', ** {'lowAddr': '0.0.0.0', 'highAddr': '0.0.0.0'})");
  // The apostrophe in the interface name is written with a backslash before it, since a bare one
  // would end the quoted text.
  EXPECT_EQ(valueToStrep(NoQuerierLogInfo(IpAddr("10.0.0.1"), IntfId("it's"), IpAddr())),
            "Value('Bridging::IgmpSnooping::IgmpContextStatus::NoQuerierLogInfo', "
            "** {'source': '10.0.0.1', 'interface': 'it\\'s', 'destination': '0.0.0.0'})");
  EXPECT_EQ(valueToStrep(IgmpSnoopingRestartConstants()), "") << "it has no fields";
}

TEST(Value, ReadsBackWhatItWrites) {
  double const infinity = std::numeric_limits<double>::infinity();
  // 0.1 has no exact binary form, so the text needs enough digits to lead back to the same double.
  // The infinities and 1e-300 cover the values that plain decimal digits express badly or not at
  // all.
  for (double const time : {0.1, infinity, -infinity, 1e-300, 1234567890.123}) {
    expectReadBack(IgmpV3ModeState(Ombu::Igmp::filterModeExclude, time));
  }
  auto const negativeZero = IgmpV3ModeState(Ombu::Igmp::filterModeInclude, -0.0);
  // -0.0 equals 0.0, so a comparison of the values would pass even if the text lost the minus
  // sign. The sign bit has to be looked at directly.
  EXPECT_TRUE(std::signbit(Mox::strepToValue<IgmpV3ModeState>(valueToStrep(negativeZero)).time()));
  // These names contain the quotes, commas, colons, braces and backslashes that the text form
  // itself uses, so a reader that looks for them without regard to quoting would cut a name short.
  for (char const* name : {"", "Ethernet1", "it's", "a, 'b': {c})", "\\", "\\'", " \t", "}"}) {
    expectReadBack(NoQuerierLogInfo(IpAddr("10.0.0.1"), IntfId(name), IpAddr("224.0.0.1")));
  }
  Range const range(IpAddr("224.1.1.1"), IpAddr("224.1.1.9"));
  expectReadBack(range);
  // Ranges are equal when their high addresses are, so the low address needs a check of its own.
  EXPECT_EQ(Mox::strepToValue<Range>(valueToStrep(range)).lowAddr(), range.lowAddr());
}

TEST(Value, TakesItsFieldsInAnyOrder) {
  struct {
    char const* fields;
    char const* low;
    char const* high;
  } const cases[] = {
      {"", "0.0.0.0", "0.0.0.0"},
      {"'highAddr': '2.0.0.0'", "0.0.0.0", "2.0.0.0"},
      {"'highAddr': '2.0.0.0', 'lowAddr': '1.0.0.0'", "1.0.0.0", "2.0.0.0"},
      {"'lowAddr': '1.0.0.0', 'lowAddr': '3.0.0.0'", "3.0.0.0", "0.0.0.0"},
      {" lowAddr : 1.0.0.0 ,\n'highAddr'\t: '2.0.0.0' ", "1.0.0.0", "2.0.0.0"},
  };
  for (auto const& c : cases) {
    auto const range =
        Mox::strepToValue<Range>(String8(" Value ( 'IgmpProfile::Range' ,**{") + c.fields + "} ) ");
    EXPECT_EQ(range.lowAddr().stringValue(), c.low) << c.fields;
    EXPECT_EQ(range.highAddr().stringValue(), c.high) << c.fields;
  }
}

TEST(Value, SaysWhatIsWrongWithAText) {
  String8 const head = "Value('IgmpProfile::Range', ** {";
  struct {
    char const* rest;
    char const* error;
  } const cases[] = {
      {"", "premature end of value type Range"},
      {"'lowAddr': '1.0.0.0' ", "premature end of value type Range"},
      {"'low': 1", "Range has no such attribute: low"},
      {"'hash': 1", "Range has no such attribute: hash"},
      {"'lowAddr': '1.0.0'", "lowAddr: IpAddr"},
  };
  // None of these texts is closed, yet a wrong name or address is reported rather than the
  // premature end, because the first error from the left wins. For a bad value the message names
  // the field and then its type.
  for (auto const& c : cases) EXPECT_EQ(errorOf<Range>(head + c.rest), c.error);
  // Columns count from 0. The head has 32 characters, the closing brace and parenthesis take
  // columns 32 and 33, and so the x is at 34.
  EXPECT_EQ(errorOf<Range>(head + "})x"),
            "junk at column 34 deserializing Value('IgmpProfile::Range', ** {})x");
  // Only the failure matters here, not its wording: a comma without a field before it, a comma
  // after the last field, and a missing parenthesis.
  for (char const* rest : {",}", "'lowAddr': '1.0.0.0',})", "}"}) {
    EXPECT_NE(errorOf<Range>(head + rest), "") << rest;
  }
  // The type name must be in single quotes and fully qualified.
  for (char const* text : {"", "Value(\"IgmpProfile::Range\", ** {})", "Value('Range', ** {})"}) {
    EXPECT_NE(errorOf<Range>(text), "") << text;
  }
}

// Constants are no fields, and without fields there is no text to write. Yet one is needed to read.
TEST(Value, MayHaveConstantsOnly) {
  EXPECT_EQ(Mox::strepToValue<Defaults>("Value('Igmp::Snooping::Proxy::Defaults', ** {})"),
            Defaults());
  EXPECT_EQ(errorOf<Defaults>("Value('Igmp::Snooping::Proxy::Defaults', ** {'robustness': 2})"),
            "Defaults has no such attribute: robustness");
  EXPECT_NE(errorOf<Defaults>(""), "");
}

TEST(Value, IsComparedByItsFields) {
  IgmpV3ModeState const unknown(Ombu::Igmp::filterModeInclude, std::nan(""));
  // NaN differs from itself, and so does a value that holds it. Code that searches for such a
  // value by equality will not find it.
  EXPECT_NE(unknown, unknown);
  IpAddr const addr("10.0.0.1");
  // The two differ in the last field only, so a comparison that stopped early would take them for
  // equal.
  EXPECT_NE(NoQuerierLogInfo(addr, IntfId(), IpAddr()), NoQuerierLogInfo(addr, IntfId(), addr));
  EXPECT_EQ(Range(addr, addr), Range(IpAddr(), addr)) << "ranges are found by their end";
}

/** A constant and its name; and how errors name the enumeration, for a number and for a text. */
template <class E>
void expectEnumeration(E constant, char const* name, E (*fromNumber)(uint32_t),
                       E (*fromName)(String8), char const* numberError, char const* nameError) {
  EXPECT_EQ(fromNumber(constant), constant);
  EXPECT_EQ(fromName(name), constant);
  EXPECT_EQ(valueToStrep(constant), String8("'") + name + "'");
  EXPECT_EQ(Mox::strepToValue<E>(valueToStrep(constant)), constant);
  std::ostringstream out;
  // The casts get past the check in fromNumber, so numbers without a constant can be printed. They
  // appear as signed 32-bit numbers: 4294967295 is 2^32 - 1 and comes out as -1.
  out << constant << ' ' << E(77) << ' ' << E(4294967295);
  EXPECT_EQ(out.str(), std::string(name) + ' ' + numberError + "(77) " + numberError + "(-1)");

  EXPECT_EQ(messageOf([&] { fromNumber(77); }), numberError);
  // Nothing, a name in the wrong case, and digits: a number in text form is not taken for a
  // constant. Both ways of reading a name must give the same message.
  for (String8 const wrong : {"", "Permit", "77"}) {
    EXPECT_EQ(messageOf([&] { fromName(wrong); }), nameError) << wrong;
    EXPECT_EQ(errorOf<E>(wrong), nameError) << wrong;
  }
}

TEST(Enumeration, KnowsItsConstants) {
  // The same function name is passed twice; the parameter types, a number and a text, select the
  // overload.
  expectEnumeration<MulticastRouterType>(multicastRouterTypeUnknown, "multicastRouterTypeUnknown",
                                         MulticastRouterTypeInstance, MulticastRouterTypeInstance,
                                         "MulticastRouterType", "MulticastRouterType");
  // The numbers have a gap, as 255 is a constant while 4 is not. Comparing with the highest
  // constant would therefore not be enough to validate a number.
  EXPECT_EQ(MulticastRouterTypeInstance(255), multicastRouterTypeUnknown);
  EXPECT_THROW(MulticastRouterTypeInstance(4), Mox::RangeException);
  // Two names for one enumeration, which clients know.
  expectEnumeration<Profile::Action>(IgmpProfile::Profile::permit, "permit",
                                     Profile::ActionInstance, Profile::ActionInstance,
                                     "Profile::Action", "Action");
}

}  // namespace
}  // namespace Bridging::IgmpSnooping
