// What a host sees of a connection.

#include "attrlog/Connection.h"

#include "IgmpProfile.h"
#include "attrlog/testing/Fixtures.h"
#include "framework/attributes/WeakPtr.h"

namespace {

using namespace Bridging::IgmpSnooping;
using namespace testing;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::make;
using Mox::Ptr;
using Mox::RangeException;
using Mox::WeakPtr;
using Writers = Mox::Connection::Writers;

using Connection = LinkTest;
using Following = ConfigTest;

/** An end whose two hooks run one action. */
struct Hooked : End {
  using End::End;
  // Neither override passes the call on to End, so what End does in its hooks does not happen
  // here.
  void onOrphan(Ptr<Mox::Entity> const& entity) override { hook(entity); }
  void onSynced(Ptr<Mox::Entity> const& root) override { hook(root); }
  // Has to be set before records arrive, because calling an empty std::function raises an
  // exception.
  std::function<void(Ptr<Mox::Entity> const&)> hook;
};

// Runs each capacity with cuts of 1 byte, of 7 bytes and with no cut, so that both the writer and
// the reader have to stop and resume at many places.
TEST_F(Connection, SendsAFilledTreeWholeWhateverTheCapacityAndTheCuts) {
  auto const config = filledConfig();
  for (size_t const capacity : {1, 2, 22, 23, 27, 60, 200, 1000, 256 * 1024}) {
    for (size_t const cut : {size_t{1}, size_t{7}, SIZE_MAX}) {
      SCOPED_TRACE(Message() << "capacity " << capacity << ", cut " << cut);
      std::vector<std::string> statesWhenSynced;
      auto const follower = make<Hooked>("a");
      // Takes the state at the moment of the call. A hook that came too early would record a
      // partial tree, and one that came twice would add a second element.
      follower->hook = [&](auto const& root) { statesWhenSynced.push_back(stateOf(root)); };
      Link const link{.b = follower};
      link.a->capacityIs(capacity);
      link.a->publish(config);
      follower->follow(configFactory("snooping"));
      link.drain(cut);
      EXPECT_THAT(statesWhenSynced, ElementsAre(stateOf(config)));
      // The follower has written nothing, so applying the tree has not been echoed.
      EXPECT_EQ(follower->out()->records(), 0u);
    }
  }
}

// The replica of the first link is the published root of the second, so a change that is applied
// to it has to be written onward, but not back to where it came from.
TEST_F(Following, PassesAChangeDownAChainOnceAndAnAnswerBothWays) {
  Link const onward;
  auto const third = configFactory("snooping");
  onward.a->publish(replica);
  onward.b->follow(third);
  onward.drain();

  config->robustnessIs(3);
  config->vlanConfigIs(10)->maxGroupsIs(5);
  Records const sent = deliver(*a, *b);
  EXPECT_THAT(sent, ElementsAre("4 260", "4 266", "8 264"));
  EXPECT_EQ(deliver(*onward.a, *onward.b), sent);
  EXPECT_EQ(b->out()->records() + onward.b->out()->records(), 0u);

  // The answer is made while the record is still being applied, and is of the same attribute.
  auto const limiter = listenTo(replica, [&](auto) { replica->robustnessIs(7); });
  config->robustnessIs(100);
  deliver(*a, *b);
  // The peer's entity 4 is written as 6 on the way back, to the end that gave the id.
  EXPECT_THAT(deliver(*b, *a), ElementsAre("6 260"));
  // The answer has changed the config, but a does not send it back again.
  EXPECT_THAT(a->output(), IsEmpty());
  onward.drain();
  EXPECT_EQ(config->robustness(), 7u);
  EXPECT_EQ(stateOf(third), stateOf(config));
}

TEST_F(Connection, TellsListenersOnlyTheDifferencesAfterAReconnect) {
  auto const replica = configFactory("snooping");
  replicate(filledConfig(), replica);
  Ptr<VlanConfig> const equal = replica->vlanConfig(1);
  Ptr<VlanConfig> const changed = replica->vlanConfig(10);
  Ptr<IntfConfig> const intf = replica->intfConfig(IntfId("Ethernet2"));
  auto const ofRoot = recorderOf(replica);
  auto const ofEqual = recorderOf(equal);
  auto const ofChanged = recorderOf(changed);
  auto const ofIntf = recorderOf(intf);

  // A second object with the same content plays a publisher that has lost its memory, so the
  // replica can be matched only by its values.
  auto const restarted = filledConfig();
  restarted->vlanConfigDel(4094);
  restarted->vlanConfigIs(20);
  restarted->vlanConfig(10)->vlanQuerierConfigDel();
  restarted->vlanConfig(10)->enabledIs(vlanStateDefault);
  restarted->intfRestartQueryTimeDel(7);
  reconnect();
  replicate(restarted, replica);

  EXPECT_EQ(stateOf(replica), stateOf(restarted));
  // The new VLAN 20 is heard before the stale 4094 goes. The changes inside VLAN 10 are heard by
  // the listener on that child, not by the one on the root.
  EXPECT_THAT(ofRoot->heard(),
              ElementsAre(MatchesRegex("vlanConfig.*20.*"), MatchesRegex("vlanConfig.*4094.*"),
                          "intfRestartQueryTime[7]"));
  EXPECT_THAT(ofChanged->heard(), ElementsAre("enabled", "vlanQuerierConfig"));
  EXPECT_THAT(ofEqual->heard(), IsEmpty());
  EXPECT_THAT(ofIntf->heard(), IsEmpty());
  // The child is the same object as before, so pointers that a host keeps into the replica outlive
  // a reconnect.
  EXPECT_EQ(replica->vlanConfig(1), equal);
  EXPECT_EQ(b->out()->records(), 0u);
}

TEST_F(Following, RefusesWhatCannotBeARootAndRepeatsNothing) {
  // A child, an entity that is not replicated, and null.
  for (Ptr<Mox::Entity> const& entity :
       {Ptr<Mox::Entity>(config->vlanConfigIs(10)), Ptr<Mox::Entity>(make<Bogon>()), {}}) {
    EXPECT_THROW(a->publish(entity), RangeException);
    EXPECT_THROW(a->follow(entity), RangeException);
  }
  drain();
  // The config is already published by this end, and the replica below already comes from the
  // other side, so neither can change its direction.
  EXPECT_THROW(a->follow(config), RangeException);
  EXPECT_THROW(b->publish(replica), RangeException);
  auto const awaited = hwConfigFactory("hw");
  b->follow(awaited);
  // Waiting for an announcement already settles the direction, although the peer knows nothing of
  // this entity.
  EXPECT_THROW(b->publish(awaited), RangeException);
  EXPECT_THROW(a->capacityIs(0), RangeException);
  // Nothing waits, so there is no byte that could have been sent.
  EXPECT_THROW(a->outputDel(1), RangeException);

  a->publish(config);
  b->follow(replica);
  // A child is no root, and the entity after it is not known to this connection. Both calls do
  // nothing.
  a->withdraw(config->vlanConfig(10));
  a->withdraw(awaited);
  EXPECT_THAT(a->output(), IsEmpty());
  EXPECT_THAT(b->output(), IsEmpty());
  // The root and its VLAN 10, which shows that neither withdrawal has taken anything off.
  EXPECT_EQ(a->demuxer()->adapters(), 2u);
}

TEST_F(Connection, BindsAReplicaOnlyToItsTypeAndArguments) {
  auto const replica = hwConfigFactory("one");
  b->follow(replica);
  Ptr<Mox::Entity> const otherName = hwConfigFactory("two");
  Ptr<Mox::Entity> const otherType = filledConfig();
  Ptr<Mox::Entity> const twin = hwConfigFactory("one");
  // The third root is the first to match the waiting replica in type and arguments. The twin
  // matches as well, but the replica is then taken, so the twin arrives as an orphan.
  for (auto const& root : {otherName, otherType, Ptr<Mox::Entity>(hwConfigFactory("one")), twin}) {
    a->publish(root);
  }
  // This one has the right name but another type, and becomes the fourth orphan.
  a->publish(counterConfigFactory("one"));
  drain();
  ASSERT_THAT(b->orphans, SizeIs(4));
  EXPECT_EQ(stateOf(b->orphans[0]), stateOf(otherName));
  EXPECT_EQ(stateOf(b->orphans[1]), stateOf(otherType));
  EXPECT_EQ(stateOf(b->orphans[2]), stateOf(twin));
  // Orphans are reported as synced too: four of them and the replica make five.
  EXPECT_THAT(b->synced, AllOf(SizeIs(5), Contains(replica)));
  EXPECT_THROW(b->publish(b->orphans[0]), RangeException);
}

// Who may write.

TEST_F(Following, KeepsTheChangesOfAnEndThatMayNotWrite) {
  // The first argument is for a and the second for b, so both ends agree that only a writes.
  reconnect(Writers::thisEnd, Writers::peer);
  EXPECT_THROW(a->follow(hwConfigFactory("hw")), RangeException);
  EXPECT_THROW(b->publish(hwConfigFactory("hw")), RangeException);
  config->vlanConfigIs(10);
  replicate(config, replica);

  replica->vlanConfig(10)->maxGroupsIs(5);
  EXPECT_THAT(traces(),
              AllOf(StartsWith("AttrLog"), HasSubstr("readonly"), HasSubstr("maxGroups")));
  EXPECT_THAT(b->output(), IsEmpty());
  // The refused change has left 5 in the replica and nothing at a. The next value from a replaces
  // it, and the ends are equal again.
  config->vlanConfig(10)->maxGroupsIs(6);
  expectEqualOnceDrained();

  b->withdraw(replica);
  // A withdrawal is no change of the entity, so an end that may not write can still send it.
  EXPECT_THAT(deliver(*b, *a), ElementsAre("withdraw 6"));
  EXPECT_EQ(a->demuxer()->adapters(), 0u);
}

TEST_F(Connection, RefusesRecordsMarkersAndAnnouncementsOfAPeerThatMayNotWrite) {
  // Only b restricts the writers. The refusal has to come from the receiver, whatever the sender
  // believes it may do.
  reconnect(Writers::both, Writers::thisEnd);
  auto const config = filledConfig();
  std::string const before = stateOf(config);
  b->publish(config);
  drain();
  EXPECT_THAT(refusalOf(record(6, 260, wire(9u))),
              HasSubstr("write-update from readonly proxy: snooping peerName: a"));
  // A value, both markers, a child and a root are tried, because each of these kinds of record
  // could alter the state or create an entity.
  for (Wire const& bytes : {record(10, 258, wire(true)), markerRecord(6, 266, Marker::begin),
                            markerRecord(6, 266, Marker::end), childRecord(6, 263, {}, 4),
                            orphanRecord("Bridging::IgmpSnooping::VlanQuerierConfig", {}, 4)}) {
    EXPECT_THAT(refusalOf(bytes), HasSubstr("write-update from readonly proxy: "));
  }
  EXPECT_EQ(stateOf(config), before);
  EXPECT_THAT(b->orphans, IsEmpty());

  // No refusal has left the adapter active, which would swallow the next change.
  config->robustnessIs(4);
  EXPECT_THAT(deliver(*b, *a), ElementsAre("4 260"));
}

// Withdrawals and orphans.

TEST_F(Following, KeepsAReplicaFollowedWhenThePeerWithdraws) {
  config->vlanConfigIs(10)->maxGroupsIs(5);
  a->withdraw(config);
  config->robustnessIs(3);
  // What was changed before the withdrawal still goes out ahead of it. The robustness was set
  // afterwards and is not sent.
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 266", "8 264", "withdraw 4"));
  EXPECT_EQ(a->demuxer()->adapters() + b->demuxer()->adapters(), 0u);
  Ptr<VlanConfig> const vlan = replica->vlanConfig(10);
  ASSERT_TRUE(vlan);

  a->publish(config);
  // The root and its VLAN get the new ids 12 and 16 in place of 4 and 8. The replica takes up the
  // announcement without a second call of follow.
  EXPECT_THAT(deliver(*a, *b), AllOf(Contains("orphan 12"), Contains("16 264")));
  EXPECT_EQ(stateOf(replica), stateOf(config));
  EXPECT_EQ(replica->vlanConfig(10), vlan);
  EXPECT_THAT(b->synced, ElementsAre(replica, replica));
}

TEST_F(Following, EndsWhenTheFollowerWithdraws) {
  b->withdraw(replica);
  config->robustnessIs(3);
  drain();
  EXPECT_EQ(replica->robustness(), 2u);
  // The change was written before a heard of the withdrawal. It meets an id that b has dropped,
  // and is counted instead of applied.
  EXPECT_EQ(b->demuxer()->strayRecords(), 1u);
  EXPECT_EQ(a->demuxer()->adapters(), 0u);
  a->publish(config);
  drain();
  // The withdrawal has also ended the waiting, so the same root now arrives as an orphan and
  // leaves the old replica alone.
  EXPECT_THAT(b->orphans, SizeIs(1));
  EXPECT_EQ(replica->robustness(), 2u);
}

TEST_F(Connection, SaysNothingOfARootThatIsWithdrawnBeforeThereIsRoom) {
  auto const config = filledConfig();
  // With no room the publication is only noted, and the withdrawal cancels the note before a byte
  // is written.
  stall(*a);
  a->publish(config);
  a->withdraw(config);
  EXPECT_THAT(deliver(*a, *b), IsEmpty());
}

TEST_F(Connection, LetsAnOrphanDieWhoseChildrenCountItUnlessItWasFollowed) {
  auto const protocol = igmpProtocolConfigFactory("igmp");
  // The child counts its parent and the parent holds the child, so the pair does not die by itself
  // when the last outside pointer goes.
  protocol->contextConfigIs(10);
  using Orphan = IgmpProtocolConfig;
  // The four ways in which a connection lets go of an orphan: the peer withdraws it, this end
  // does, the connection closes, or it is released.
  std::function<void(Orphan*)> const endings[] = {
      [&](Orphan*) { a->withdraw(protocol); }, [&](Orphan* orphan) { b->withdraw(orphan); },
      [&](Orphan*) { b->close(); }, [&](Orphan*) { b = make<End>("a"); }};
  for (auto const& end : endings) {
    for (std::string_view const follower : {"nobody", "this connection", "another connection"}) {
      SCOPED_TRACE(Message() << "ending " << &end - endings << ", followed by " << follower);
      reconnect();
      a->publish(protocol);
      drain();
      // A weak pointer, so that the test sees the orphan die without keeping it alive. The lists
      // of the end are cleared below for the same reason.
      WeakPtr<Orphan> const orphan(Mox::ptrCast<Orphan>(b->orphans.at(0)).ptr());
      b->orphans.clear();
      b->synced.clear();
      ASSERT_TRUE(orphan.ptr());
      if (follower == "this connection") b->follow(orphan.ptr());
      // This connection is released at the end of the statement. Having been followed once is
      // enough to spare the orphan's children later.
      if (follower == "another connection") make<End>("c")->follow(orphan.ptr());
      end(orphan.ptr());
      drain();
      ASSERT_EQ(orphan.ptr() != nullptr, follower != "nobody");
      if (!orphan.ptr()) continue;
      EXPECT_EQ(stateOf(orphan.ptr()), stateOf(protocol));
      // The survivor is now the host's to take apart, and without this the cycle would leak.
      orphan.ptr()->contextConfigDelAll();
    }
  }
  protocol->contextConfigDelAll();
}

// Closing.

TEST_F(Connection, HoldsItsRootsUntilItIsClosedOrReleased) {
  Ptr<Config> config = filledConfig();
  Ptr<Config> replica = configFactory("snooping");
  replicate(config, replica);
  // The change below stays unsent, so the close also has to cope with work that is still noted.
  stall(*a);
  config->vlanConfig(10)->routerIntfIs(IntfId("Ethernet9"), true);
  b->synced.clear();
  // The exchange gives up the test's own pointer, and only the connection still holds the entity.
  WeakPtr<Config> const published(std::exchange(config, nullptr).ptr());
  WeakPtr<Config> const followed(std::exchange(replica, nullptr).ptr());
  ASSERT_TRUE(published.ptr() && followed.ptr());

  a->close();
  EXPECT_FALSE(published.ptr());
  EXPECT_EQ(a->error(), "");
  b = nullptr;
  EXPECT_FALSE(followed.ptr());
}

TEST_F(Following, ClosesAtAHeaderThatIsNoneAndThenDoesNothing) {
  // The first header has a flag of 2, where only 0 and 1 exist. The other two announce a payload
  // of 0x100001 bytes, one more than is allowed, in the short and in the long length field.
  for (char const* const header : {"00000004 00000000 00000104 02 00000004 00000000 00",
                                   "00000004 00000000 00000104 00 00100001 00000000 00",
                                   "00000004 00000000 00000104 01 00000000 00000000 00 00100001"}) {
    reconnect();
    replicate(config, replica);
    replica->robustnessIs(3);
    // The record for the unknown entity 8 is only counted as stray, and the next one sets the
    // robustness to 4. Only the header after them closes the connection.
    b->receive(wire(record(8, 260), record(4, 260, wire(4u)), fromHex(header)));
    EXPECT_TRUE(b->isClosed());
    EXPECT_NE(b->error(), "");

    b->receive(record(4, 260, wire(5u)));
    EXPECT_EQ(replica->robustness(), 4u);
    b->publish(config);
    // On an open connection a range error would meet a number larger than the output. On a closed
    // one the call does nothing.
    b->outputDel(26);
    b->close();
    EXPECT_THAT(b->output(), IsEmpty());
    EXPECT_EQ(b->demuxer()->adapters(), 0u);
    // Still the one stray from before, so what came after the close was not even looked at.
    EXPECT_EQ(b->demuxer()->strayRecords(), 1u);
    EXPECT_EQ(replica->moxNotifiees().count, 0u);
  }
}

TEST_F(Following, TakesAPayloadOfTheLargestSize) {
  // The number takes 4 bytes and the filler the rest of exactly 1 MiB. A reader takes its value
  // from the front and ignores what follows.
  b->receive(record(4, 260, wire(5u, Wire((1 << 20) - 4))));
  EXPECT_EQ(replica->robustness(), 5u);
}

// Listeners and hooks.

/** A stream in which listeners and hooks are called from every place that calls them. */
Wire streamWithEveryCallback() {
  auto const config = filledConfig();
  auto const profile = IgmpProfile::profileFactory("p");
  profile->addRange({IpAddr(5), IpAddr(9)});
  Link const link;
  for (Ptr<Mox::Entity> const& root :
       {Ptr<Mox::Entity>(config), Ptr<Mox::Entity>(profile), {hwConfigFactory("orphan")}}) {
    link.a->publish(root);
  }
  Wire const wholeState = take(*link.a);
  // From here the changes are only noted, so deleting and making a child anew is sent as the
  // outcome of both steps.
  stall(*link.a);
  config->vlanConfigDel(10);
  config->vlanConfigIs(10);
  config->globalQuerierConfigDel();
  config->globalQuerierConfigIs();
  config->switchPortDelAll();
  // Overlaps the range from 5 to 9, so the profile ends with one span from 1 to 9, which the last
  // check of the next test looks for.
  profile->addRange({IpAddr(1), IpAddr(6)});
  return wire(wholeState, take(*link.a));
}

// Repeats the whole stream with the deed done at call 1, then at call 2, and so on, until a run
// has fewer calls than that. So each call that the stream causes has its turn with each deed.
TEST_F(Connection, SurvivesWhateverAListenerOrAHookDoesAtAnyCall) {
  enum Deed { close, release, withdraw, empty, freeInput, deeds };
  for (int deed = 0; deed < deeds; ++deed) {
    for (int at = 1;; ++at) {
      SCOPED_TRACE(Message() << "deed " << deed << " at call " << at);
      auto const replica = configFactory("snooping");
      auto const profile = IgmpProfile::profileFactory("p");
      for (uint32_t const stale : {2, 3}) {
        replica->vlanConfigIs(stale);
        replica->intfRestartQueryTimeIs(stale, 1);
      }
      Wire stream = streamWithEveryCallback();
      Ptr<Hooked> end = make<Hooked>("a");
      // Held separately, because the counters are read after the end may have been released.
      auto const demuxer = end->demuxer();
      int calls = 0;
      auto const act = [&](auto const&) {
        if (++calls != at) return;
        if (deed == close) end->close();
        // The end is then kept alive only by the pointer that receive holds on itself.
        if (deed == release) end = nullptr;
        if (deed == withdraw) end->withdraw(replica), end->withdraw(profile);
        if (deed == empty) replica->vlanConfigDelAll(), replica->intfRestartQueryTimeDelAll();
        // Frees the bytes that receive was given, which works because the records are applied from
        // a copy.
        if (deed == freeInput) stream = Wire();
      };
      auto const ofConfig = listenTo(replica, act);
      auto const ofProfile = listenTo(profile, act);
      end->hook = act;
      end->follow(replica);
      end->follow(profile);
      end->receive(stream);

      if (calls < at) {
        // Guards the loop itself: a stream that caused few calls would let the test pass without
        // trying much.
        EXPECT_GT(calls, 20);
        break;
      }
      EXPECT_EQ(demuxer->refusedRecords(), 0u);
      if (deed == close || deed == release) {
        // A release lets the record finish, and one record here makes at most two changes.
        EXPECT_LE(calls, deed == close ? at : at + 1);
        EXPECT_EQ(demuxer->adapters(), 0u);
      }
      if (deed == withdraw) {
        // Both followed roots are gone, and what remains is the orphan, which nobody has
        // withdrawn.
        EXPECT_EQ(demuxer->adapters(), 1u);
      }
      if (deed == freeInput) {
        EXPECT_TRUE(profile->ranges({IpAddr(1), IpAddr(9)}));
      }
    }
  }
}

TEST_F(Connection, TracesWhatAHookRaisesAndGoesOn) {
  Ptr<Mox::Entity> orphan;
  auto const end = make<Hooked>("a");
  end->hook = [&](auto const& entity) {
    // The exchange returns what was there before: null at the first call, which is onOrphan, and
    // the entity at the second, which is onSynced.
    throw std::runtime_error(std::exchange(orphan, entity) ? "in onSynced" : "in onOrphan");
  };
  auto const config = filledConfig();
  a->publish(config);
  deliver(*a, *end);
  EXPECT_THAT(traces(), AllOf(HasSubstr("in onOrphan"), HasSubstr("in onSynced")));
  EXPECT_EQ(stateOf(orphan), stateOf(config));
  EXPECT_EQ(end->demuxer()->refusedRecords(), 0u);
}

TEST_F(Following, NeitherReceivesNorFlushesFromInsideReceive) {
  stall(*b);
  // Noted but not written, since b is stalled. This is the one change of its own that b has to
  // send.
  replica->immediateLeaveIs(false);
  auto const listener = listenTo(replica, [&](auto) {
    EXPECT_THROW(b->receive(record(4, 260, wire(9u))), Mox::InternalException);
    // Making room would normally flush the noted change. Inside receive it must not, because the
    // adapter that is applying a record would take the change for an echo and lose it.
    b->outputDel(b->output().size());
    EXPECT_THAT(b->output(), IsEmpty());
  });
  config->robustnessIs(3);
  config->restartQueryIntervalIs(1);
  deliver(*a, *b);
  EXPECT_THAT(listener->heard(), ElementsAre("robustness", "restartQueryInterval"));
  // The noted change goes out after receive has returned, and neither of the applied values is
  // echoed with it.
  EXPECT_THAT(deliver(*b, *a), ElementsAre("6 268"));
  // The value 9 of the inner call was refused as a whole and has not replaced the 3.
  EXPECT_EQ(replica->robustness(), 3u);
}

}  // namespace
