// Every build writes exactly the stream of RecordedStream_test.hex, and reads it. So a 32-bit and a
// 64-bit process understand each other, and a change of the bytes is seen.

#include <gtest/gtest.h>

#include <deque>
#include <fstream>

#include "IgmpProfile.h"
#include "IgmpQuerier.h"
#include "IgmpSnoopingStatus.h"
#include "ProxyTypes.h"
#include "attrlog/testing/Wire.h"

namespace {

using namespace Bridging::IgmpSnooping;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::Ptr;

// `line` counts the lines of the recorded file from 1, so that a mismatch can name the place.
struct Record {
  int line;
  Wire bytes;
};

struct Step {
  std::string title;
  std::vector<Record> records{};
};

// White space separates the words, and a star repeats one: in `61*3` the star is at 2, so `61` is
// converted once and appended three times. Without a star, `substr` up to npos takes the whole
// word, and the count is 1.
Wire bytesOf(std::string const& hex) {
  Wire bytes;
  std::istringstream words(hex);
  for (std::string word; words >> word;) {
    size_t const star = word.find('*');
    Wire const once = fromHex(word.substr(0, star));
    for (size_t n = star == word.npos ? 1 : std::stoul(word.substr(star + 1)); n > 0; --n) {
      bytes.insert(bytes.end(), once.begin(), once.end());
    }
  }
  return bytes;
}

// A title must stand above the first record, because `back()` needs a step to add it to. If the
// file cannot be opened, the result is empty, and the first expectStep stops at its first
// assertion.
std::deque<Step> recordedSteps() {
  std::deque<Step> steps;
  std::ifstream file(RECORDED_STREAM);
  std::string text;
  for (int line = 1; std::getline(file, text); ++line) {
    if (text.starts_with("== ")) {
      steps.push_back({text.substr(3)});
    } else if (!text.empty() && text[0] != '#') {
      steps.back().records.push_back({line, bytesOf(text.substr(0, text.find('#')))});
    }
  }
  return steps;
}

class RecordedStream : public testing::Test, public Link {
 protected:
  // The root is remembered too, because each later step compares all roots in the list, not just
  // those that it has changed.
  void publish(Ptr<Mox::Entity> const& root) {
    a->publish(root);
    roots.push_back(root);
  }

  /** The writer's output is the next step, and the reader, which gets the file's bytes, is equal.
   */
  void expectStep(char const* title, Mox::Connection& writer, Mox::Connection& reader) {
    SCOPED_TRACE(title);
    ASSERT_FALSE(steps.empty());
    Step const step = steps.front();
    steps.pop_front();
    ASSERT_EQ(step.title, title);
    for (Record const& record : step.records) {
      Mox::Bytes const output = writer.output();
      // The output may be shorter than the record. The slice then stays within it, and the
      // comparison fails on the length instead of reading past the end.
      Mox::Bytes const written = output.first(std::min(output.size(), record.bytes.size()));
      ASSERT_EQ(Wire(written.begin(), written.end()), record.bytes) << "line " << record.line;
      writer.outputDel(written.size());
      reader.receive(record.bytes);
    }
    // Whatever is left in either output is a record that the file does not have, such as an answer
    // from the reader.
    EXPECT_EQ(writer.output().size() + reader.output().size(), 0u);
    EXPECT_EQ(reader.demuxer()->refusedRecords() + reader.demuxer()->strayRecords(), 0u);
    EXPECT_EQ(reader.demuxer()->adapters(), writer.demuxer()->adapters());
    for (auto const& root : roots) EXPECT_EQ(stateOf(copyOf(*root, *a, *b)), stateOf(root));
  }
  void expectStep(char const* title) { expectStep(title, *a, *b); }

  std::deque<Step> steps = recordedSteps();
  std::vector<Ptr<Mox::Entity>> roots;
};

TEST_F(RecordedStream, IsWrittenExactlyAndRead) {
  auto const config = configFactory("r");
  auto const replica = configFactory("r");
  config->robustnessIs(3);
  config->restartQueryIntervalIs(1.5);
  config->switchPortIs(IntfId("Et1"), true);
  config->intfConfigIs(IntfId("Et2"))->profileNameIs("tv");
  config->intfRestartQueryTimeIs(7, 700);
  b->follow(replica);
  publish(config);
  expectStep("a whole tree");

  config->globalQuerierConfigIs()->ipAddrIs(IpAddr("10.0.0.1"));
  config->vlanConfigIs(4094)->enabledIs(vlanStateDisabled);
  config->vlanConfigIs(4094)->maxGroupsIs(300);
  expectStep("new children");

  // The roles change here: `b` writes and `a` reads, so the change made on the replica has to
  // arrive in `config`.
  replica->vlanConfigIs(4094)->maxGroupsIs(5);
  replica->vlanConfigIs(4094)->ipGroupIs(IpAddr("224.1.2.3"));
  expectStep("the follower writes", *b, *a);

  config->switchPortDel(IntfId("Et1"));
  config->intfRestartQueryTimeDel(7);
  config->vlanConfigDel(4094);
  config->globalQuerierConfigDel();
  expectStep("deletions");

  // No output is taken between the two assignments, so the first value is already replaced when
  // expectStep asks for the bytes.
  config->intfConfig(IntfId("Et2"))->profileNameIs(std::string(70000, 'a').c_str());
  config->intfConfig(IntfId("Et2"))->profileNameIs(std::string(70000, 'b').c_str());
  expectStep("a long string that changes on its way");

  auto const profile = IgmpProfile::profileFactory("p");
  profile->addRange({IpAddr("224.0.0.1"), IpAddr("224.0.0.9")});
  publish(profile);
  expectStep("a value as a key");

  auto const protocol = igmpProtocolConfigFactory("r");
  auto const status = igmpProtocolStatusFactory("r");
  auto const queriers = Igmp::querierConfigDirFactory("r");
  auto const proxy = Igmp::Snooping::Proxy::ombuQuerierConfigCollFactory("r");
  for (auto const& root : std::vector<Ptr<Mox::Entity>>{protocol, status, queriers, proxy}) {
    publish(root);
  }
  expectStep("four empty roots");

  status->contextStatusIs(protocol->contextConfigIs(10))
      ->noQuerierLogInfoIs({IpAddr("10.0.0.2"), IntfId("Et3"), IpAddr("224.0.0.1")});
  status->contextStatus(10)->querierIs(IpAddr("10.0.0.3"));
  status->contextStatusIs(nullptr);
  // The directory is a published root already, so the reference to the querier's child below needs
  // no further root.
  Ptr<Igmp::QuerierConfig> const querier = queriers->querierConfigIs("q");
  querier->macAddrIs(Kivu::EthAddr("02:03:04:05:06:07"));
  querier->primaryVlanIs(10);
  proxy->querierConfigIs(10, querier->ombuQuerierConfigIs("o"));
  expectStep("references");

  // The status of VLAN 10 still refers to the context, which therefore outlives its removal, and
  // the new robustness must still reach the reader.
  protocol->contextConfigDel(10)->robustnessIs(9);
  expectStep("a deleted entity that is still referred to");

  status->contextStatusDel(10);
  proxy->querierConfigIs(10, nullptr);
  a->withdraw(profile);
  // expectStep looks up a copy of each root in the list, and a withdrawn root no longer has one on
  // the connection.
  std::erase(roots, profile);
  expectStep("withdrawals");

  // A step of the file that no expectStep has used up fails here.
  EXPECT_TRUE(steps.empty());
}

}  // namespace
