// The target of the fuzzer: a host that takes any bytes from its peer. It follows a replica "r" of
// each type that is made by name, publishes a tree of its own, and relays all that it gets to a
// third process.
//
// The first byte of an input chooses how the host is set up, and the rest is the stream. Whatever
// that does to the replicas, the relay must make equal copies of them.

#include "IgmpSnoopingConfig.h"
#include "attrlog/testing/Link.h"

namespace {

using Mox::Connection;
using Mox::Entity;
using Mox::Ptr;

struct Setup {
  explicit Setup(uint8_t bits)
      : capacity(bits & 1 ? 1 : 4096),
        cut(bits & 2 ? 13 : 300),
        isStalled(bits & 4),
        follows(!(bits & 8)),
        writers(static_cast<Connection::Writers>((bits >> 4) % 3)) {}

  size_t capacity;
  size_t cut;
  /** Nothing is sent before the stream has ended. */
  bool isStalled;
  bool follows;
  Connection::Writers writers;
};

void need(bool holds, char const* what) {
  if (!holds) Mox::fatalError(what);
}

/** The two zeros are equal, so a mutator keeps the one that it has. */
std::string withoutSignsOfZero(std::string state) {
  for (size_t at = 0; (at = state.find("-0", at)) != state.npos;) state.erase(at, 1);
  return state;
}

class Host : public Connection {
 public:
  Host(Setup const& setup, Mox::Bytes stream) : Connection("peer", setup.writers) {
    capacityIs(setup.capacity);
    relay_.a->capacityIs(setup.capacity);
    if (setup.writers != Writers::peer) publishOwnTree();
    if (setup.writers != Writers::thisEnd && setup.follows) followTypesOf(stream);
  }
  ~Host() override {
    close();
    relay_.a->close();
    for (auto const& root : roots_) breakCycles(*root);
  }

  void onOrphan(Ptr<Entity> const& entity) override {
    // Others are left to the references that may name them.
    if (tableOf(*entity)->isCreatedByName) relay(entity);
  }

  void flush() {
    while (!output().empty()) outputDel(output().size());
    relay_.drain();
  }

  void checkRelay() const {
    need(relay_.b->demuxer()->refusedRecords() == 0, "the relay has written a bad record");
    need(relay_.b->out()->records() == 0, "the relay's reader has written back");
    for (auto const& root : roots_) {
      Ptr<Entity> const copy = copyOf(*root, *relay_.a, *relay_.b);
      need(withoutSignsOfZero(stateOf(root)) == withoutSignsOfZero(stateOf(copy)),
           "the relay's copy differs");
    }
  }

 private:
  void publishOwnTree() {
    auto const config = Bridging::IgmpSnooping::igmpProtocolConfigFactory("own");
    config->contextConfigIs(10);
    config->intfConfigIs(Kivu::IntfId("Et1"))->profileNameIs("tv");
    publish(config);
    relay(config);
  }
  /** A replica that the stream cannot announce would only slow the fuzzer down. */
  void followTypesOf(Mox::Bytes stream) {
    static auto const types = replicatedTypes();
    for (Mox::TypeTable const* const type : types) {
      if (Mox::charsOf(stream).find(type->fullName) == std::string_view::npos) continue;
      Ptr<Entity> const replica = type->descriptor->newEntity("r", nullptr);
      if (!replica) continue;
      follow(replica);
      relay(replica);
    }
  }
  void relay(Ptr<Entity> const& root) {
    roots_.push_back(root);
    relay_.a->publish(root);
  }

  Link const relay_;
  std::vector<Ptr<Entity>> roots_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  if (size == 0) return 0;
  Mox::traceSinkIs([](Mox::TraceRecord const&) {});
  Setup const setup(data[0]);
  Mox::Bytes rest = std::as_bytes(std::span(data, size)).subspan(1);
  auto const host = Mox::make<Host>(setup, rest);
  while (!rest.empty()) {
    size_t const n = std::min(setup.cut, rest.size());
    host->receive(rest.first(n));
    rest = rest.subspan(n);
    if (!setup.isStalled) host->flush();
  }
  host->flush();
  host->checkRelay();
  return 0;
}
