// Equal after anything: every logged attribute of every replicated type is changed at random on A,
// between stalls, capacities, cuts, withdrawals and reconnects, while B follows A and C follows B.
//
// Each run is named after its seed. `SEEDS=1000-4999 ./Equality_test` runs others than the usual
// ones, and `SEEDS=1234 MOX_TRACE=RandomChanges/0 ./Equality_test` tells the history of one.

#include <gtest/gtest.h>

#include <functional>
#include <set>

#include "IgmpQuerier.h"
#include "IgmpSnoopingStatus.h"
#include "attrlog/testing/RandomChanges.h"

namespace {

using Mox::AttrKind;
using Mox::AttrTable;
using Mox::Connection;
using Mox::Entity;
using Mox::EntityId;
using Mox::Ptr;
using Mox::TypeTable;
using Mox::NboAttrLog::TypeLog;
using EntityPtr = Ptr<Entity>;

#define STEP(words) MOX_TRACE(RandomChanges::trace, 0, words)

/** The entities that this one holds: its children, and what it refers to. */
std::vector<EntityPtr> heldBy(Entity const& entity) {
  std::vector<EntityPtr> held;
  auto const add = [&](Mox::Value value) {
    if (value.is<Mox::ObjectPtr>() && value.object()) {
      held.push_back(static_cast<Entity*>(value.object()));
    }
  };
  for (auto const& a : tableOf(entity)->attributes) {
    if (!a.has(Mox::isLogged) && a.kind != AttrKind::referenceArgument) continue;
    if (!a.isCollection()) {
      add(a.get(entity));
      continue;
    }
    for (auto it = a.collection(entity).begin(); it; it.advance()) add(it.entry().value());
  }
  return held;
}

/** All that these entities may bring onto a connection: a reference brings its whole tree. */
std::set<Entity*> reachableFrom(std::vector<EntityPtr> next) {
  std::set<Entity*> reached;
  while (!next.empty()) {
    EntityPtr const entity = next.back();
    next.pop_back();
    if (!entity || !reached.insert(entity.ptr()).second) continue;
    next.push_back(entity->parent());
    std::ranges::copy(heldBy(*entity), std::back_inserter(next));
  }
  return reached;
}

EntityPtr topOf(EntityPtr const& entity) {
  return entity->parent() ? topOf(entity->parent()) : entity;
}

/** The texts are long, so only the place of their first difference is shown. */
testing::AssertionResult areEqual(EntityPtr const& original, EntityPtr const& copy) {
  std::string const wanted = stateOf(original);
  std::string const found = stateOf(copy);
  if (wanted == found) return testing::AssertionSuccess();
  size_t const at = std::ranges::mismatch(wanted, found).in1 - wanted.begin();
  size_t const from = at - std::min<size_t>(at, 300);
  return testing::AssertionFailure() << RandomChanges::nameOf(*original) << " has\n"
                                     << wanted.substr(from, 500) << "\nbut its copy\n"
                                     << found.substr(from, 500);
}

/** The way from one process to the next, with what their hosts have asked of it. */
class Hop {
 public:
  Hop(char const* name, RandomChanges& random) : name_(name), random_(random) { reconnect(); }
  ~Hop() {
    reader_->close();
    for (EntityPtr const& replica : replicas_) breakCycles(*replica);
  }

  bool isPublished(EntityPtr const& root) const { return std::ranges::count(roots_, root) != 0; }
  void publish(EntityPtr const& root) {
    STEP(name_ << " publish " << RandomChanges::nameOf(*root));
    if (!isPublished(root)) roots_.push_back(root);
    if (!idOf(*root)) announced_.insert(root.ptr());
    writer_->publish(root);
  }
  void withdraw(EntityPtr const root) {
    STEP(name_ << " withdraw " << RandomChanges::nameOf(*root));
    std::erase(roots_, root);
    announced_.erase(root.ptr());
    writer_->withdraw(root);
  }
  void follow(EntityPtr const& replica) {
    replicas_.push_back(replica);
    reader_->follow(replica);
  }
  /** A replica that nothing is published for would keep what it refers to. */
  void dropIdleReplicas() {
    std::erase_if(replicas_, [&](EntityPtr const& replica) {
      if (reader_->demuxer()->adapter(*replica)) return false;
      reader_->withdraw(replica);
      breakCycles(*replica);
      return true;
    });
  }

  /** What waits is lost. The roots are published again in another order. */
  void reconnect() {
    STEP(name_ << " reconnect");
    if (writer_) expectNothingRefusedOrWrittenBack();
    using enum Connection::Writers;
    writer_ = Mox::make<Connection>(name_, random_.oneIn(2) ? both : thisEnd);
    reader_ = Mox::make<Reader>(name_, random_.oneIn(2) ? both : peer);
    changeCapacity();
    for (EntityPtr const& replica : replicas_) reader_->follow(replica);
    for (size_t i = 0; i < roots_.size(); ++i) {
      std::swap(roots_[i], roots_[i + random_.below(roots_.size() - i)]);
      publish(roots_[i]);
      if (random_.oneIn(8)) carrySome();
    }
  }
  void changeCapacity() {
    size_t const capacity = random_.oneOf<size_t>({1, 1, 30, 100, 500, 5000, 50000, 256 * 1024});
    STEP(name_ << " capacity " << capacity);
    writer_->capacityIs(capacity);
  }
  void carrySome() {
    size_t const most = random_.oneOf<size_t>({4, 60, 60, 1000, 100000});
    for (uint32_t n = 1 + random_.below(random_.oneIn(4) ? 40 : 4); n > 0; --n) {
      size_t const bytes = carry(*writer_, *reader_, 1 + random_.below(most));
      STEP(name_ << " carry " << bytes);
    }
  }
  void drain() {
    STEP(name_ << " drain");
    for (int turns = 0; carry(*writer_, *reader_) != 0; ++turns) {
      ASSERT_LT(turns, 1'000'000) << name_ << " never comes to rest";
    }
  }

  EntityPtr copyOf(Entity const& entity) const { return ::copyOf(entity, *writer_, *reader_); }

  void expectEqual() const {
    SCOPED_TRACE(name_);
    expectNothingRefusedOrWrittenBack();
    for (EntityPtr const& root : roots_) {
      ASSERT_TRUE(areEqual(root, copyOf(*root)));
      expectBound(*root, *copyOf(*root));
      EXPECT_TRUE(!announced_.contains(root.ptr()) || reader_->synced.contains(idOf(*root)));
    }
    EXPECT_EQ(writer_->demuxer()->adapters(), reader_->demuxer()->adapters());
  }
  /** The writer's host keeps only what it publishes, and what is `held`. Returns the copies of the
   *  entities that explain an adapter. */
  std::vector<EntityPtr> expectNoSpareAdapters(std::vector<EntityPtr> held = {}) const {
    held.insert(held.end(), roots_.begin(), roots_.end());
    std::vector<EntityPtr> copies;
    for (Entity const* const entity : reachableFrom(held)) {
      if (idOf(*entity)) copies.push_back(copyOf(*entity));
    }
    EXPECT_EQ(writer_->demuxer()->adapters(), copies.size()) << name_;
    return copies;
  }

 private:
  struct Reader : Connection {
    using Connection::Connection;
    void onSynced(EntityPtr const& root) override {
      synced.insert(demuxer()->adapter(*root)->entityId());
    }
    std::set<EntityId> synced;
  };

  EntityId idOf(Entity const& entity) const { return idAtPeer(entity, *writer_); }

  void expectNothingRefusedOrWrittenBack() const {
    EXPECT_FALSE(writer_->isClosed() || reader_->isClosed()) << name_;
    EXPECT_EQ(reader_->demuxer()->refusedRecords(), 0u) << name_;
    EXPECT_EQ(reader_->demuxer()->unknownEnums(), 0u) << name_;
    EXPECT_TRUE(reader_->output().empty()) << name_;
    EXPECT_EQ(reader_->out()->records(), 0u) << name_;
  }

  /** A copy that is equal now but has no id would miss the next change. An owner is exempt where it
   *  is not the parent, because the host may have withdrawn it. */
  void expectBound(Entity const& original, Entity const& copy) const {
    EXPECT_EQ(copyOf(original).ptr(), &copy) << RandomChanges::nameOf(original);
    std::vector<EntityPtr> const originals = heldBy(original);
    std::vector<EntityPtr> const copies = heldBy(copy);
    for (size_t i = 0; i < originals.size(); ++i) {
      if (!tableOf(*originals[i])->isCreatedByName) expectBound(*originals[i], *copies[i]);
    }
  }

  char const* const name_;
  RandomChanges& random_;
  std::vector<EntityPtr> roots_;
  /** The roots that no reference had brought to the reader before they were published. */
  std::set<Entity const*> announced_;
  std::vector<EntityPtr> replicas_;
  Ptr<Connection> writer_;
  Ptr<Reader> reader_;
};

/** The tables do not know `newX` and `xNotify`, so these stand for the kinds of child there are. */
struct QuietCreation {
  TypeTable const& owner;
  /** Makes a child without a word, and returns what announces it. */
  std::function<std::function<void()>(Entity&, RandomChanges&)> create;
};

template <class Owner, class Make, class Notify>
QuietCreation quietly(Make make, Notify notify) {
  return {Owner::moxTable, [=](Entity& entity, RandomChanges& random) {
            Ptr<Owner> const owner = static_cast<Owner*>(&entity);
            auto const child = make(*owner, random);
            random.known(child.ptr());
            return [=, key = child->fwkKey()] { std::invoke(notify, *owner, key); };
          }};
}

std::vector<QuietCreation> quietCreations() {
  using namespace Bridging::IgmpSnooping;
  using Random = RandomChanges;
  auto const key = [](Random& random) { return 1 + random.below(Random::keys); };
  return {
      quietly<Config>([=](auto& x, Random& r) { return x.newVlanConfig(key(r)); },
                      &Config::vlanConfigNotify),
      quietly<Igmp::QuerierConfigDir>(
          [=](auto& x, Random& r) { return x.newQuerierConfig(Mox::format("%u", key(r))); },
          &Igmp::QuerierConfigDir::querierConfigNotify),
      quietly<IgmpProtocolConfig>([=](auto& x, Random& r) { return x.newContextConfig(key(r)); },
                                  &IgmpProtocolConfig::contextConfigNotify),
      quietly<IgmpProtocolStatus>(
          [](auto& x, Random& r) {
            return x.newContextStatus(
                Mox::ptrCast<IgmpContextConfig>(r.anyEntity(IgmpContextConfig::moxTable)));
          },
          &IgmpProtocolStatus::contextStatusNotify),
  };
}

/** An attribute or a function, with its type. */
struct Target {
  TypeTable const* type;
  AttrTable const* attribute;
};

/** The three processes, and one history of them. */
class Chain {
 public:
  explicit Chain(RandomChanges& random) : random_(random) {
    for (TypeTable const* const type : replicatedTypes()) {
      for (auto const& a : type->attributes) {
        if (a.has(Mox::isLogged)) unchanged_.push_back({type, &a});
        if (a.has(Mox::isLogged) || a.kind == AttrKind::function) targets_.push_back({type, &a});
      }
      addRoot(*type);
    }
    chooseFavourites();
    chooseActions();
  }
  ~Chain() {
    for (EntityPtr const& entity : random_.livingEntities()) breakCycles(*entity);
  }

  void run() {
    ASSERT_FALSE(unchanged_.empty());
    for (int steps = 0; steps < 2000 || !unchanged_.empty(); ++steps) {
      ASSERT_LT(steps, 100'000) << "nothing has changed " << unchanged_[0].attribute->name;
      step();
      if (testing::Test::HasFailure()) return;
    }
    settle();
    keepOnlyWhatIsPublished();
    settle();
    bc_.expectNoSpareAdapters(ab_.expectNoSpareAdapters());
  }

  /** Of B and C, as far as they were seen. */
  std::vector<Ptr<Watch>> copies;

 private:
  struct Root {
    EntityPtr onA;
    /** Null where that process waits for an orphan. */
    EntityPtr replicaOnB{};
    EntityPtr replicaOnC{};
    /** What B publishes for it. */
    EntityPtr relayed{};
  };

  struct Action {
    uint32_t weight;
    std::function<void()> perform;
  };

  /** Each run has its own mix, so that what is rare in most is common in some. */
  void chooseActions() {
    actions_ = {{400, [this] { change(random_.oneOf(favourites_)); }},
                {50, [this] { change(random_.oneOf(targets_)); }},
                {150, [this] { changeAnUnchanged(); }},
                {75, [this] { ab_.carrySome(); }},
                {75, [this] { bc_.carrySome(); }},
                {15, [this] { anyHop().changeCapacity(); }},
                {10, [this] { anyHop().drain(); }},
                {4, [this] { anyHop().reconnect(); }},
                {25, [this] { publishOrWithdraw(); }},
                {10, [this] { addOrDropLooseRoot(); }},
                {25, [this] { relay(anyRoot()); }},
                {20, [this] { createQuietly(); }},
                {20, [this] { notifyOne(); }},
                {25, [this] { holdOrRelease(); }}};
    for (Action& action : actions_) action.weight *= random_.oneOf<uint32_t>({1, 3, 3, 12});
    actions_.push_back({8, [this] { chooseFavourites(); }});
    actions_.push_back({3, [this] { burst(); }});
    actions_.push_back({30, [this] { settle(); }});
  }
  void step() {
    uint32_t total = 0;
    for (Action const& action : actions_) total += action.weight;
    uint32_t choice = random_.below(total);
    for (Action const& action : actions_) {
      if (choice < action.weight) return action.perform();
      choice -= action.weight;
    }
  }
  Hop& anyHop() { return random_.oneIn(2) ? ab_ : bc_; }

  // Changes.

  /** Faults show where many changes meet, so for a while most go to a few attributes: to those that
   *  make and break references, or to those of a few types. */
  void chooseFavourites() {
    favourites_.clear();
    if (random_.oneIn(2)) return addWithSurroundings(random_.oneOf(referringTypes()));
    while (favourites_.size() < 10) {
      TypeTable const* const type = random_.oneOf(replicatedTypes());
      if (!TypeLog::of(*type->descriptor)->hasTransactions()) continue;
      for (int i = 0; i < 4; ++i) addOneOf(type);
      addOwners(type);
    }
  }
  std::vector<TypeTable const*> referringTypes() const {
    auto types = replicatedTypes();
    std::erase_if(types,
                  [](auto* type) { return !TypeLog::of(*type->descriptor)->hasReferences(); });
    return types;
  }
  /** The attributes by which the type refers, and one of each type that they lead to. */
  void addWithSurroundings(TypeTable const* type) {
    for (auto const& a : TypeLog::of(*type->descriptor)->attributes()) {
      if (!a.hasReferences()) continue;
      addOwnersAndContent(a.table->valueType()->table());
      favourites_.push_back({type, a.table});
      for (auto const& argument : a.table->arguments) addOwnersAndContent(argument.type()->table());
    }
  }
  void addOwnersAndContent(TypeTable const* type) {
    addOneOf(type);
    addOwners(type);
  }
  void addOneOf(TypeTable const* type) {
    std::vector<Target> content;
    for (Target const& target : targets_) {
      if (target.type == type) content.push_back(target);
    }
    if (!content.empty()) favourites_.push_back(random_.oneOf(content));
  }
  void addOwners(TypeTable const* type) {
    for (Target const& target : targets_) {
      AttrTable const& a = *target.attribute;
      if (!a.ownsObjects() || a.valueType()->table() != type) continue;
      favourites_.push_back(target);
      if (target.type != type) addOwners(target.type);
    }
  }

  void change(Target const target) {
    EntityPtr const entity = random_.anyEntity(*target.type);
    AttrTable const& a = *target.attribute;
    if (a.kind == AttrKind::function) return random_.call(*entity, a);
    if (!random_.change(*entity, a) || !ab_.isPublished(topOf(entity))) return;
    std::erase_if(unchanged_, [&](Target const& other) { return other.attribute == &a; });
  }
  void changeAnUnchanged() {
    if (unchanged_.empty()) return;
    Target const target = random_.oneOf(unchanged_);
    auto const root =
        std::ranges::find(roots_, target.type, [](Root const& root) { return tableOf(*root.onA); });
    if (random_.oneIn(20)) ab_.publish(root->onA);
    change(target);
  }

  void burst() {
    Target target = random_.oneOf(favourites_);
    while (!target.attribute->isCollection()) target = random_.oneOf(targets_);
    // After a reconnect the burst meets a copy that is under way.
    if (random_.oneIn(2)) ab_.reconnect();
    ab_.carrySome();
    random_.burst(*random_.anyEntity(*target.type), *target.attribute);
  }

  void createQuietly() {
    QuietCreation const creation = random_.oneOf(quietCreations());
    EntityPtr const owner = random_.anyEntity(creation.owner);
    STEP("a new child of " << RandomChanges::nameOf(*owner));
    notifications_.push_back(creation.create(*owner, random_));
  }
  void notifyOne() {
    if (notifications_.empty()) return;
    STEP("notify");
    notifications_.front()();
    notifications_.erase(notifications_.begin());
  }

  /** What the host holds outlives its deletion. */
  void holdOrRelease() {
    EntityPtr& held = held_[random_.below(held_.size())];
    held = random_.oneIn(2) ? nullptr : random_.anyEntity(*random_.oneOf(favourites_).type);
    STEP("hold " << &held - held_.data() << ": " << held.ptr());
  }

  // Roots.

  /** Its arguments are those of no child, so that its replicas are bound to nothing else. */
  void addRoot(TypeTable const& type) {
    Root root{random_.newEntity(type, 2000 + static_cast<uint32_t>(roots_.size()))};
    root.replicaOnB = replicaOf(*root.onA, ab_);
    root.replicaOnC = replicaOf(*root.onA, bc_);
    if (!random_.oneIn(4)) ab_.publish(root.onA);
    roots_.push_back(root);
    relay(roots_.back());
  }
  EntityPtr replicaOf(Entity const& original, Hop& hop) {
    auto const& arguments = TypeLog::of(*original.fwkType())->constructorArguments();
    if (arguments.hasReferences() || random_.oneIn(3)) return nullptr;
    std::vector<Mox::AnyValue> held;
    for (size_t i = 0; i < arguments.count(); ++i) held.push_back(arguments.of(original, i));
    std::vector<Mox::Value> const given(held.begin(), held.end());
    EntityPtr const replica = static_cast<Entity*>(tableOf(original)->construct(given).object());
    hop.follow(replica);
    return replica;
  }

  /** A new entity, or a deleted one that lives on, becomes a root for a while. */
  void addOrDropLooseRoot() {
    if (roots_.size() > replicatedTypes().size() && random_.oneIn(2)) {
      if (ab_.isPublished(roots_.back().onA)) ab_.withdraw(roots_.back().onA);
      if (roots_.back().relayed) bc_.withdraw(roots_.back().relayed);
      return roots_.pop_back();
    }
    TypeTable const* type = random_.oneOf(favourites_).type;
    AttrTable const& a = *random_.oneOf(favourites_).attribute;
    if (a.ownsObjects()) type = a.valueType()->table();
    // Without arguments it could not be told from the first root of its type.
    if (type->arguments.size() == 0) return;
    EntityPtr const entity = random_.oneIn(2) ? topOf(random_.anyEntity(*type))
                                              : random_.newEntity(*type, 1 + random_.below(4));
    if (std::ranges::count(roots_, entity, &Root::onA) != 0) return;
    roots_.push_back({entity});
    if (random_.oneIn(2)) ab_.publish(entity);
  }

  Root& anyRoot() {
    EntityPtr const favourite = topOf(random_.anyEntity(*random_.oneOf(favourites_).type));
    auto const found = std::ranges::find(roots_, favourite, &Root::onA);
    bool const isTaken = found != roots_.end() && random_.oneIn(2);
    return isTaken ? *found : roots_[random_.below(roots_.size())];
  }
  void publishOrWithdraw() {
    EntityPtr const root = anyRoot().onA;
    ab_.isPublished(root) && random_.oneIn(2) ? ab_.withdraw(root) : ab_.publish(root);
  }

  /** B publishes what A does, as soon as it has something for it. */
  void relay(Root& root) {
    EntityPtr wanted;
    if (ab_.isPublished(root.onA))
      wanted = root.replicaOnB ? root.replicaOnB : ab_.copyOf(*root.onA);
    // Word that it was deleted may be on the way, or never come because its tree was withdrawn.
    if (wanted && wanted->parent()) wanted = nullptr;
    if (wanted == root.relayed) return;
    if (root.relayed) bc_.withdraw(root.relayed);
    root.relayed = wanted;
    if (wanted) bc_.publish(wanted);
  }

  // Checks.

  void settle() {
    while (!notifications_.empty()) notifyOne();
    ab_.drain();
    for (Root& root : roots_) relay(root);
    bc_.drain();
    ab_.expectEqual();
    bc_.expectEqual();
    if (testing::Test::HasFailure()) return;
    std::vector<EntityPtr> seen;
    for (Root const& root : roots_) {
      if (!ab_.isPublished(root.onA) || ab_.copyOf(*root.onA)->parent()) continue;
      ASSERT_EQ(root.relayed, ab_.copyOf(*root.onA));
      EntityPtr const onC = bc_.copyOf(*root.relayed);
      // Of an orphan B may also have an older copy, which has taken C's replica.
      if (root.replicaOnB && root.replicaOnC) {
        EXPECT_EQ(onC, root.replicaOnC);
      }
      seen.insert(seen.end(), {root.relayed, onC});
    }
    std::erase_if(copies, [](auto const& watch) { return !watch->entity(); });
    std::set<Entity*> fresh = reachableFrom(seen);
    for (auto const& watch : copies) fresh.erase(watch->entity());
    for (Entity const* const entity : fresh) copies.push_back(Mox::make<Watch>(*entity));
  }

  void keepOnlyWhatIsPublished() {
    STEP("the host keeps only what it publishes");
    held_ = {};
    std::erase_if(roots_, [&](Root const& root) { return !ab_.isPublished(root.onA); });
    for (EntityPtr const& entity : random_.livingEntities()) {
      if (!ab_.isPublished(topOf(entity))) breakCycles(*entity);
    }
    ab_.drain();
    ab_.dropIdleReplicas();
  }

  RandomChanges& random_;
  Hop ab_{"A to B", random_};
  Hop bc_{"B to C", random_};
  std::vector<Root> roots_;
  std::vector<Action> actions_;
  std::vector<Target> targets_;
  std::vector<Target> favourites_;
  /** The logged attributes that have not yet changed in a published tree. */
  std::vector<Target> unchanged_;
  std::vector<std::function<void()>> notifications_;
  std::array<EntityPtr, 6> held_;
};

class Replicas : public testing::TestWithParam<uint32_t> {};

TEST_P(Replicas, AreEqualAfterAnything) {
  SCOPED_TRACE(testing::Message() << "SEEDS=" << GetParam());
  RandomChanges random(GetParam());
  std::vector<Ptr<Watch>> copies;
  {
    Chain chain(random);
    chain.run();
    copies = std::move(chain.copies);
  }
  EXPECT_EQ(random.livingEntities().size(), 0u) << "entities of A have leaked";
  EXPECT_EQ(std::ranges::count_if(copies, &Watch::entity), 0) << "entities of B or C have leaked";
}

auto seeds() {
  uint32_t first = 1;
  uint32_t last = 24;
  char const* const chosen = std::getenv("SEEDS");
  if (chosen && std::sscanf(chosen, "%u-%u", &first, &last) == 1) last = first;
  return testing::Range(first, last + 1);
}

INSTANTIATE_TEST_SUITE_P(Seed, Replicas, seeds(), testing::PrintToStringParamName());

}  // namespace
