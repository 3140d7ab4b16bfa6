// What becomes of the entities that were made from one that is withdrawn.

#include <gtest/gtest.h>

#include "IgmpSnoopingStatus.h"
#include "attrlog/Link.h"

namespace {

using namespace Bridging::IgmpSnooping;

class Withdrawal : public testing::Test, public Link {
 protected:
  Withdrawal() { a->publish(config); }

  // Call this after withdrawing. The first drain brings the withdrawal and what follows from it to
  // the peer. Only then does config change, so a copy still tied to the withdrawn config would
  // stay behind and differ.
  void expectCopyFollows(Mox::Ptr<Mox::Entity> const& root) {
    drain();
    config->robustnessIs(7);
    drain();
    EXPECT_EQ(stateOf(copyOf(*root, *a, *b)), stateOf(root));
    EXPECT_EQ(b->demuxer()->refusedRecords(), 0u);
  }

  Mox::Ptr<IgmpContextConfig> const config = Mox::make<IgmpContextConfig>(nullptr, 10);
};

TEST_F(Withdrawal, HasARootThatWasMadeFromTheEntityAnnouncedAgain) {
  auto const context = Mox::make<IgmpContextStatus>(config);
  a->publish(context);
  drain();
  a->withdraw(config);
  expectCopyFollows(context);
}

TEST_F(Withdrawal, GivesANewIdToAChildThatIsAnnouncedBeforeTheNextFlush) {
  auto const status = igmpProtocolStatusFactory("igmp");
  status->contextStatusIs(config);
  a->publish(status);
  drain();
  a->withdraw(config);
  // There is no drain since the withdrawal, so this announcement meets a peer that still has the
  // old child.
  status->contextStatusNotify(10);
  expectCopyFollows(status);
}

}  // namespace
