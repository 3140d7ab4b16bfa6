/*
 * Checks how a querier's setters treat repeated, replaced and dying values. Each test sets a value
 * or child, often twice, and compares the write counter, the parent links and the notices of a
 * recorder. One test makes the querier's survival depend on an object that its own setter
 * releases.
 */
#include <gmock/gmock.h>

#include "IgmpQuerier.h"
#include "model/testing/Recorder.h"

namespace Igmp {
namespace {

using Mox::make;
using Mox::Ptr;
using testing::ElementsAre;

using QuerierRecorder = Recorder<QuerierConfig>;

class Querier : public testing::Test {
 protected:
  Ptr<QuerierConfig> querier = querierConfigFactory("querier");
  Ptr<QuerierRecorder> recorder = make<QuerierRecorder>(querier);
};

TEST_F(Querier, WritesItsPrimaryVlanAsATextToo) {
  struct Reader : QuerierConfig::Notifiee {
    void onPrimaryVlan() override { text = querier->primaryVlanQuerier(); }
    QuerierConfig const* querier;
    Mox::String8 text;
  };
  auto const reader = make<Reader>();
  // Has to be set before the reader is registered, since the handler goes through this pointer.
  reader->querier = querier.ptr();
  reader->notifierIs(querier);
  reader->isRegisteredNotifieeIs(true);
  EXPECT_EQ(querier->primaryVlanQuerier(), "0");
  struct {
    uint16_t vlan;
    char const* text;
  } const cases[] = {{10, "10"}, {4095, "4095"}, {65535, "65535"}, {0, "0"}};
  for (auto const& c : cases) {
    auto const vlan = Bridging::VlanIdOrNone::raw(c.vlan);
    uint32_t const writes = querier->writeCounter();
    // The second round sets the value that is already there: no further write and no further
    // notice.
    for (int i = 0; i < 2; ++i) querier->primaryVlanIs(vlan);
    EXPECT_EQ(querier->primaryVlan(), vlan);
    EXPECT_EQ(reader->text, c.text) << "both are in place when the handler runs";
    EXPECT_EQ(querier->writeCounter(), writes + 1);
    EXPECT_THAT(recorder->heard(), ElementsAre("primaryVlan"));
  }
}

TEST_F(Querier, TellsChildrenApartByTheirName) {
  Ptr<Ombu::Igmp::QuerierConfig> const child = querier->ombuQuerierConfigIs("q");
  uint32_t const writes = querier->writeCounter();
  EXPECT_EQ(querier->ombuQuerierConfigIs("q"), child);
  // Asking for the same name counts as a write even though nothing changes. Replacing "q" by "r"
  // then counts two, which makes three, yet listeners hear of it once.
  EXPECT_EQ(querier->writeCounter(), writes + 1);
  Ptr<Ombu::Igmp::QuerierConfig> const other = querier->ombuQuerierConfigIs("r");
  EXPECT_EQ(querier->writeCounter(), writes + 3);
  EXPECT_EQ(child->parent(), nullptr);
  EXPECT_EQ(other->parent(), querier);
  EXPECT_THAT(recorder->heard(), ElementsAre("ombuQuerierConfig", "ombuQuerierConfig"));
}

// The packet access may be the last that keeps its querier alive, through a listener.
TEST_F(Querier, SurvivesTheEndOfItsPacketAccess) {
  struct Owner : Kivu::Pam::NotifieeConst {
    // Called when the packet access loses its last reference; it drops the querier in turn.
    void onZeroReferences() override { querier = nullptr; }
    Ptr<QuerierConfig> querier;
  };
  auto const owner = make<Owner>();
  auto pam = make<Kivu::MemoryPam>();
  owner->notifierIs(pam);
  owner->isRegisteredNotifieeIs(true);
  owner->isWeakReferenceIs(true);
  querier->pamIs(pam);
  querier->pamIs(pam);
  EXPECT_THAT(recorder->heard(), ElementsAre("pam"));
  pam = nullptr;
  recorder->isWeakReferenceIs(true);
  // The owner now has the test's only reference to the querier, and the querier the one to its
  // packet access. Setting another access therefore releases the querier while its setter is still
  // running.
  owner->querier = std::exchange(querier, nullptr);
  owner->querier->pamIs(make<Kivu::MemoryPam>());
  EXPECT_THAT(recorder->heard(), ElementsAre("pam", "5"));
}

TEST(QuerierStatus, KeepsItsOneChild) {
  auto const status = make<QuerierStatus>("querier");
  auto const recorder = make<Recorder<QuerierStatus>>(status);
  Ptr<Ombu::Igmp::QuerierStatus> const child = status->ombuQuerierStatusIs();
  uint32_t const writes = status->writeCounter();
  EXPECT_EQ(status->ombuQuerierStatusIs(), child);
  EXPECT_EQ(status->writeCounter(), writes + 1);
  EXPECT_EQ(status->ombuQuerierStatusDel(), child);
  EXPECT_EQ(status->ombuQuerierStatusDel(), nullptr);
  EXPECT_EQ(child->parent(), nullptr);
  // The old child is still held here, so its address cannot be reused and the comparison is
  // meaningful.
  EXPECT_NE(Ptr<Ombu::Igmp::QuerierStatus>(status->ombuQuerierStatusIs()), child);
  EXPECT_THAT(recorder->heard(),
              ElementsAre("ombuQuerierStatus", "ombuQuerierStatus", "ombuQuerierStatus"));
}

}  // namespace
}  // namespace Igmp
