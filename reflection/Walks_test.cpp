/*
 * Checks walks over collections that are reached through a wrapper: which members they visit, and
 * what they hand out. The fixture puts the same keys into three collections of one object, and
 * several tests repeat their steps for each of them. Some tests add or delete members, or give the
 * wrapper another object, while a walk is under way. Others look at the wrappers that a walk
 * returns, which it may use again once the client has dropped them unchanged.
 */
#include "IgmpProfile.h"
#include "IgmpSnoopingStatus.h"
#include "reflection/testing/Requests.h"

namespace Mox {
namespace {

using namespace Bridging::IgmpSnooping;
using Kivu::IpAddr;
using Iterator = GenericIf::AttributeIteratorConst;
using Numbers = std::vector<uint32_t>;

// The walk must not be at its end, where `iterKey` gives null.
uint32_t keyOf(Iterator const& it) {
  return unwrap<IpAddr>(it.iterKey()).number();
}

// Takes the iterator by value, so the caller's own walk stays where it is.
Numbers restOf(Iterator it) {
  Numbers keys;
  for (; it.nonNull(); it.iterInc()) keys.push_back(keyOf(it));
  return keys;
}

/** Has an ordered collection, one of children, and one of children without links of their own. */
class Walk : public testing::Test {
 protected:
  static constexpr char const* names[] = {"groupList", "router", "group"};

  // In `groupList` the value tells odd keys from even ones: 1 is stored with true, 2 with false.
  void add(Numbers const& keys) {
    for (uint32_t const n : keys) {
      context->groupListIs(IpAddr(n), n % 2);
      context->routerIs(IpAddr(n));
      context->groupIs(IpAddr(n));
    }
  }
  Iterator begin(char const* name) {
    return wrapper->attributeIterator(wrapper->attributeId(name));
  }
  Iterator beginAt(char const* name, Wrapper const& key) {
    return wrapper->attributeIteratorKey(wrapper->attributeId(name), key);
  }

  Ptr<IgmpContextStatus> const context = make<IgmpContextStatus>(nullptr);
  // Not const, because a test replaces it with wrappers of either constness.
  Wrapper wrapper = wrap(context);
};

TEST_F(Walk, VisitsEveryMemberWhileEachIsDeletedUnderIt) {
  for (uint32_t n = 1; n <= 100; ++n) add({n});
  for (char const* name : names) {
    // Noted before the deletions, since the order of the later walk is compared with it too.
    Numbers const all = restOf(begin(name));
    EXPECT_EQ(all.size(), 100u);
    Numbers visited;
    for (Iterator it = begin(name); it.nonNull(); it.iterInc()) {
      // The request answers with the member that it removes. The walk must still show that member,
      // and then find its way to the next one.
      std::string const removed = textOf(ask(wrapper, name, Op::del, it.iterKey()));
      EXPECT_EQ(textOf(it.iterObj()), removed);
      visited.push_back(keyOf(it));
    }
    EXPECT_EQ(visited, all) << name;
    EXPECT_FALSE(begin(name).nonNull());
  }
}

TEST_F(Walk, GoesOnInOrderAboveItsKeyWhateverChanges) {
  add({30, 10, 50, 20});
  Iterator it = begin("groupList");
  it.iterInc();
  add({15, 25});
  context->groupListDel(IpAddr(20));
  context->groupListDel(IpAddr(30));
  // The walk stands at 20, which is gone but still shown. Then come 25, which is new, and 50. The
  // new 15 lies below 20 and is missed, and 30 was deleted before the walk got there.
  EXPECT_EQ(restOf(it), (Numbers{20, 25, 50}));
  EXPECT_EQ(keyOf(it), 20u) << "a copy moves alone";
}

TEST_F(Walk, StartsAtItsKeyOrIsAtItsEnd) {
  add({10, 20, 30, 40});
  for (char const* name : names) {
    // The expected keys come from a full walk and not from the numbers added, so the test does not
    // rely on the order of a collection.
    Numbers const all = restOf(begin(name));
    EXPECT_EQ(restOf(beginAt(name, wrap(IpAddr(all[2])))), (Numbers{all[2], all[3]}));
    // One key below the members, one between them and one above them.
    for (uint32_t const absent : {5, 25, 45}) {
      Iterator it = beginAt(name, wrap(IpAddr(absent)));
      EXPECT_FALSE(it.nonNull() || it.iterKey() || it.iterObj()) << name;
      it.iterInc();
      EXPECT_FALSE(it.nonNull());
    }
    EXPECT_REFUSED(beginAt(name, wrap(true)), "type bool");
  }
  EXPECT_REFUSED(beginAt("groupList", nullptr), "type mox_index");
  EXPECT_REFUSED(beginAt("router", nullptr), "type addr");
  EXPECT_REFUSED(beginAt("group", nullptr), "type group_Addr");

  auto const profile = IgmpProfile::profileFactory("profile");
  profile->addRange({IpAddr(1), IpAddr(9)});
  // The range asked for is 5 to 9, the stored one 1 to 9, and both count as the same key. The walk
  // must hand out the stored key, whose low address is 1.
  Wrapper const sameEnd = wrap(IgmpProfile::Range(IpAddr(5), IpAddr(9)));
  Wrapper const stored = wrap(profile)->attributeIteratorKeyConst(259, sameEnd).iterKey();
  EXPECT_EQ(unwrap<IpAddr>(get(stored, "lowAddr")), IpAddr(1));
}

TEST_F(Walk, HandsOutConstKeysAndCountsNoAccess) {
  add({1});
  // Read after the member is added, so that a difference at the end can come from the walks alone.
  uint32_t const accesses = context->accessCounter();
  for (bool const isConst : {false, true}) {
    wrapper = MoxType::genericIf(context.ptr(), isConst);
    for (char const* name : names) {
      EXPECT_TRUE(begin(name).iterKey()->isConst());
      EXPECT_EQ(begin(name).iterObj()->isConst(), isConst);
    }
  }
  EXPECT_EQ(context->accessCounter(), accesses);
}

TEST_F(Walk, UsesNoWrapperAgainThatAClientHoldsOrHasMarked) {
  add({1, 2, 3, 4});
  Iterator it = begin("groupList");
  // Both wrappers are still held when the walk steps on, so it has to make new ones for 2 and
  // leave these at 1.
  Wrapper const key = it.iterKey();
  Wrapper const value = it.iterObj();
  it.iterInc();
  EXPECT_EQ(textOf(it.iterKey()) + textOf(it.iterObj()), "'0.0.0.2'false");
  EXPECT_EQ(textOf(key) + textOf(value), "'0.0.0.1'true");

  // These wrappers are dropped at the end of their statements. What rules out using them again is
  // their changed state, not their reference count.
  it.iterKey()->hasNotificationActiveIs(false);
  it.iterObj()->moxDoZombieReactors(true);
  EXPECT_TRUE(it.iterKey()->hasNotificationActive());
  EXPECT_FALSE(it.iterObj()->moxMarkedForDeletion());

  auto const client = RecordingClient::of(it.iterKey());
  // The wrapper with the client cannot be used again, so this call replaces it. That frees the old
  // wrapper and its hold on the client, which leaves the reference of this test.
  it.iterKey();
  EXPECT_EQ(client->references(), 1u) << "the client has gone with its wrapper";
}

TEST_F(Walk, KeepsItsCollectionWhenTheWrapperMovesOnAndStaysAtItsEnd) {
  auto const mover = ptrCast<GenericIfPtrInterface>(wrap(make<Ombu::Igmp::GroupList>()));
  for (uint32_t const n : {1, 2, 3}) ask(mover, "group", Op::set, wrap(IpAddr(n)), wrap(true));
  Iterator it = begin("router");
  it = mover->attributeIteratorConst(130);
  EXPECT_TRUE(it.owner() == mover && it.attributeId() == 130);
  // The wrapper now has an empty list, but the walk goes on over the first one.
  mover->objIs(make<Ombu::Igmp::GroupList>().ptr());
  EXPECT_THAT(restOf(it), testing::UnorderedElementsAre(1, 2, 3));

  // The third step passes the last of the three members, and the other two must change nothing.
  for (int step = 0; step < 5; ++step) it.iterInc();
  EXPECT_FALSE(it.nonNull());

  add({1});
  it = begin("router");
  wrapper->attributeIterator_iterDel(it);
  EXPECT_FALSE(it.nonNull());
}

}  // namespace
}  // namespace Mox
