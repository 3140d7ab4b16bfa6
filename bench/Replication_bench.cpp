// Replication beside Protocol Buffers, with which the peer does the same work by hand: its data are
// plain structs in hash tables, and it uses one message object again and again.
//
// Each reader is given what its own writer has written, and must end up with the writer's data.
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <unordered_map>

#include "IgmpSnoopingConfig.h"
#include "IgmpSnoopingStatus.h"
#include "Replication.pb.h"
#include "attrlog/Connection.h"
#include "attrlog/testing/Link.h"
#include "bench/Comparison.h"

namespace bench {
namespace {

using namespace Bridging::IgmpSnooping;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::Bytes;
using Mox::Connection;
using Mox::Ptr;
using std::nullptr_t;

using Stream = std::vector<std::byte>;

/** Both sides hand their output to the transport when this much waits. */
constexpr size_t outputSize = Connection::Out::initialCapacity;
/** What one read of a socket brings. */
constexpr size_t inputSize = 64 * 1024;

/** Stands in for the transport. It counts the bytes, and keeps them if it is given a stream. */
struct Sink {
  void send(Bytes bytes) {
    benchmark::DoNotOptimize(bytes.data());
    size += bytes.size();
    // Without a stream the bytes are only counted, so that timed writers do not pay for a growing
    // vector.
    if (stream) stream->insert(stream->end(), bytes.begin(), bytes.end());
  }

  Stream* stream = nullptr;
  size_t size = 0;
};

// Takes what waits until there is no more. Each piece must be deleted with its own size after it
// is sent, or the connection would offer it again and the loop would not end.
void sendAll(Connection& connection, Sink& sink) {
  for (Bytes bytes; !(bytes = connection.output()).empty(); connection.outputDel(bytes.size())) {
    sink.send(bytes);
  }
}

// Cuts the stream as reads of a socket would: 150,000 bytes arrive as 65,536, 65,536 and 18,928. A
// cut may fall inside a record, and an empty stream brings no call at all.
void receiveAll(Connection& connection, Bytes stream) {
  for (size_t at = 0; at < stream.size(); at += inputSize) {
    connection.receive(stream.subspan(at, std::min(inputSize, stream.size() - at)));
  }
}

// Sends the whole present state to the sink. The caller keeps the connection if it wants later
// changes as well, as Counters does.
Ptr<Connection> publisherOf(Ptr<Mox::Entity> const& root, Sink& sink) {
  auto const connection = Mox::make<Connection>("follower");
  connection->publish(root);
  sendAll(*connection, sink);
  return connection;
}

// The replica is attached before the first byte arrives. The stream may be empty, as in
// recordsPerSecond, which feeds the connection itself.
Ptr<Connection> followerOf(Ptr<Mox::Entity> const& replica, Bytes stream) {
  auto const connection = Mox::make<Connection>("publisher");
  connection->follow(replica);
  receiveAll(*connection, stream);
  return connection;
}

/** The peer's output: each message stands behind its length. */
class MessageOut {
 public:
  void append(auto const& message, Sink& sink) {
    // ByteSizeLong also stores the sizes of nested messages, which SerializeWithCachedSizesToArray
    // relies on. The message must not change between the two calls.
    auto const size = static_cast<uint32_t>(message.ByteSizeLong());
    Mox::storeBigEndian(&buffer_[used_], size);
    message.SerializeWithCachedSizesToArray(
        reinterpret_cast<uint8_t*>(&buffer_[used_ + sizeof size]));
    used_ += sizeof size + size;
    // After this, less than outputSize is in use, so the next message finds its room behind it.
    if (used_ >= outputSize) flush(sink);
  }
  // Empties the buffer by setting the count back while handing over its old value. A writer must
  // call this at its end, or the last messages stay behind.
  void flush(Sink& sink) { sink.send({buffer_.get(), std::exchange(used_, 0)}); }

 private:
  // The most that one message may take together with the four bytes of its length. append does not
  // check it, so a bigger kind of message needs a bigger number here.
  static constexpr size_t largestMessage = 4096;

  std::unique_ptr<std::byte[]> buffer_ =
      std::make_unique_for_overwrite<std::byte[]>(outputSize + largestMessage);
  size_t used_ = 0;
};

template <class Message>
void forEachMessage(Bytes stream, auto apply) {
  // One object serves for all messages, since parsing clears it first and keeps its memory.
  Message message;
  for (Mox::ByteIn in(stream); !in.unread().empty();) {
    // Reads a length and then that many bytes. The stream must hold whole messages: unlike
    // receiveAll, this does not carry a part over to a next piece.
    Bytes const bytes = in.nextBytes(in.nextU32());
    need(message.ParseFromArray(bytes.data(), static_cast<int>(bytes.size())), "a sound message");
    apply(message);
  }
}

// Single numbers: the packet counters of many interfaces.

constexpr uint32_t entityCount = 10'000;
// Ten for each entity on average, so that applying the same changes again still alters values.
constexpr uint32_t changeCount = 100'000;

/** The entity of each change. The value of a change is its number, so each is a real one. */
std::vector<uint32_t> const& changedEntities() {
  static auto const all = [] {
    // The fixed seed makes both sides change the same entities in the same order.
    std::mt19937 random(1);
    std::vector<uint32_t> entities(changeCount);
    for (uint32_t& entity : entities) entity = static_cast<uint32_t>(random() % entityCount);
    return entities;
  }();
  return all;
}

// Our side of the counters: a directory that is published once and then sends its changes. A
// Replica begins from the recorded first state and is then given the stream of changes.
class Counters {
 public:
  Counters() {
    for (uint32_t n = 0; n < entityCount; ++n) {
      counters_.push_back(dir_->intfCounterIs(Mox::format("Ethernet%u", n)));
    }
    // The counters all exist by now, so start_ receives every one of them. Later changes go to the
    // sink that set or flush is given.
    Sink sink{&start_};
    connection_ = publisherOf(dir_, sink);
  }

  void set(uint32_t entity, uint32_t value, Sink& sink) {
    counters_[entity]->inPktIgmpV2ReportIs(value);
    // Sends only when the output is full, as the peer does, so that the cost of sending is spread
    // over many changes.
    if (!connection_->out()->hasRoom()) flush(sink);
  }
  void flush(Sink& sink) { sendAll(*connection_, sink); }

  class Replica {
   public:
    // Applies the first state before any change, because the changes concern entities that it
    // introduces. dir_ is declared before connection_, whose initializer uses it.
    explicit Replica(Counters const& source) : connection_(followerOf(dir_, source.start_)) {}
    void apply(Bytes stream) { receiveAll(*connection_, stream); }
    bool equals(Counters const& source) const { return stateOf(dir_) == stateOf(source.dir_); }

   private:
    Ptr<IgmpCounterDir> const dir_ = igmpCounterDirFactory("counters");
    Ptr<Connection> const connection_;
  };

 private:
  Ptr<IgmpCounterDir> const dir_ = igmpCounterDirFactory("counters");
  std::vector<Ptr<IgmpContextIntfCounter>> counters_;
  // Declared after dir_, so the connection ends before the tree that it publishes.
  Ptr<Connection> connection_;
  Stream start_;
};

// The same by hand: a row of 21 numbers for each entity, and one message for each change.
class PlainCounters {
  using Values = std::array<uint32_t, 21>;
  static constexpr uint32_t firstAttribute = 256;
  // The attributes run from 256 to 276. This one is 266, at index 10 of the row.
  static constexpr uint32_t reportAttribute = firstAttribute + 10;

 public:
  void set(uint32_t entity, uint32_t value, Sink& sink) {
    uint32_t& counter = counters_[entity][reportAttribute - firstAttribute];
    // An equal value is no change and is not sent.
    if (counter == value) return;
    counter = value;
    change_.set_entity(entity);
    change_.set_attribute(reportAttribute);
    change_.set_value(value);
    out_.append(change_, sink);
  }
  void flush(Sink& sink) { out_.flush(sink); }

  class Replica {
   public:
    explicit Replica(PlainCounters const&) {
      // Makes every entity in advance, because apply looks entities up and does not add them.
      for (uint32_t n = 0; n < entityCount; ++n) counters_[n] = {};
    }
    void apply(Bytes stream) {
      forEachMessage<replication::Change>(stream, [&](auto const& change) {
        // at() throws for an unknown entity or attribute, so a bad message cannot write elsewhere.
        counters_.at(change.entity()).at(change.attribute() - firstAttribute) = change.value();
      });
    }
    bool equals(PlainCounters const& source) const {
      return std::ranges::all_of(
          counters_, [&](auto const& c) { return c.second == source.counters_[c.first]; });
    }

   private:
    std::unordered_map<uint64_t, Values> counters_;
  };

 private:
  // The braces give the number of rows here, not a first row, because a number does not convert to
  // an array. All values begin at zero.
  std::vector<Values> counters_{entityCount};
  replication::Change change_;
  MessageOut out_;
};

template <class Side>
void setNumber(benchmark::State& state) {
  static Side side;
  // Static like the side, which lives through all rounds: the numbers go on from where they
  // stopped, so each set stays a change.
  static uint32_t value = 0;
  Sink sink;
  for (auto _ : state) side.set(1, ++value, sink);
  // Brings out what still waits, so that the check below counts the bytes of all changes.
  side.flush(sink);
  need(sink.size >= 10 * static_cast<size_t>(state.iterations()), "a record for each change");
}

template <class Side>
void applyNumber(benchmark::State& state) {
  // The three statics are made in this order once for each side. The replica must exist before the
  // changes are written and tried on it.
  static Side source;
  static typename Side::Replica replica(source);
  static Stream const changes = [] {
    Stream stream;
    Sink sink{&stream};
    uint32_t value = 0;
    for (uint32_t const entity : changedEntities()) source.set(entity, ++value, sink);
    source.flush(sink);
    // Tries the stream once and compares, so that the timed loop below repeats work that is known
    // to be right. Each pass of that loop counts as 100,000 iterations, which makes the reported
    // time that of one change.
    replica.apply(stream);
    need(replica.equals(source), "equal counters");
    return stream;
  }();
  while (state.KeepRunningBatch(changeCount)) replica.apply(changes);
}

// Whole states. A side has `fill`, `write`, `apply` and `==`; `write` and `apply` return what has
// to be kept for as long as the connection lasts.

/** Our side of each. */
template <class Root>
struct Tree {
  Ptr<Connection> write(Sink& sink) const { return publisherOf(root, sink); }
  Ptr<Connection> apply(Bytes stream) { return followerOf(root, stream); }
  // Compares the contents of the trees and not the pointers. The language derives != from it,
  // which Original uses.
  bool operator==(Tree const& other) const { return stateOf(root) == stateOf(other.root); }

  Ptr<Root> const root;
};

constexpr uint32_t entryCount = 100'000;

// Both sides fill themselves from here and so get the same keys and values.
void forEachEntry(auto add) {
  for (uint32_t n = 1; n <= entryCount; ++n) add(Mox::mix(n), n);
}

struct Entries : Tree<Config> {
  Entries() : Tree{configFactory("snooping")} {}
  void fill() {
    forEachEntry([&](uint32_t key, uint32_t value) { root->intfRestartQueryTimeIs(key, value); });
  }
};

// The peer of Entries: a table whose rows carry a mark, so that a whole state can be applied over
// an older one.
class PlainEntries {
 public:
  void fill() {
    forEachEntry([&](uint32_t key, uint32_t value) { entries_[key].value = value; });
  }
  nullptr_t write(Sink& sink) const {
    MessageOut out;
    replication::Entry message;
    for (auto const& [key, entry] : entries_) {
      message.set_entity(4);
      message.set_attribute(270);
      message.set_key(key);
      message.set_value(entry.value);
      out.append(message, sink);
    }
    out.flush(sink);
    return nullptr;
  }
  // Marks what is there, takes in the stream, and removes what the stream did not mention. With
  // the keys 1 and 2 present and a stream of 2 and 3, key 1 is still marked at the end and goes.
  nullptr_t apply(Bytes stream) {
    // An empty table has nothing that could be stale, so the pass over all entries at the end is
    // spared.
    bool const needsSweep = !entries_.empty();
    for (auto& [key, entry] : entries_) entry.isStale = true;
    forEachMessage<replication::Entry>(
        stream, [&](auto const& message) { entries_[message.key()] = {message.value()}; });
    if (needsSweep) std::erase_if(entries_, [](auto const& entry) { return entry.second.isStale; });
    return nullptr;
  }
  // The order of the tables does not matter to this, but the marks do. After apply none is left.
  bool operator==(PlainEntries const&) const = default;

 private:
  struct Entry {
    uint32_t value = 0;
    bool isStale = false;
    bool operator==(Entry const&) const = default;
  };

  std::unordered_map<uint32_t, Entry> entries_;
};

constexpr uint32_t membershipCount = 100'000;
constexpr uint32_t sourceCount = 3;

struct Membership {
  IpAddr group;
  IntfId intf;
  IpAddr reporter;
  double expire;

  IpAddr source(uint32_t i) const { return IpAddr(reporter.number() + i + 1); }
};

// Gives both sides the same memberships, each with a group and a reporter of its own. The first
// expires at 261, and interface names repeat after 48.
void forEachMembership(auto add) {
  std::vector<IntfId> intfs;
  for (int n = 1; n <= 48; ++n) intfs.emplace_back(Mox::format("Ethernet%d", n));
  for (uint32_t n = 1; n <= membershipCount; ++n) {
    // An odd factor scatters the groups, and makes no two the same.
    add(Membership{IpAddr(0xe0000000 | (n * 0x9e3779b1 & 0xfffffff)), intfs[n % intfs.size()],
                   IpAddr(0x0a000000 | n), 260.0 + n});
  }
}

struct Memberships : Tree<SyncStatus> {
  Memberships() : Tree{syncStatusFactory("status")} {}
  void fill() {
    // All groups are in one VLAN. The peer has no level for it.
    auto const vlan = root->vlanStatusIs(10);
    forEachMembership([&](Membership const& m) {
      auto const reporter =
          vlan->negStatusIs(m.group)->intfStatusIs(m.intf)->repStatusIs(m.reporter);
      reporter->modeIs(IgmpV3ModeState(Ombu::Igmp::filterModeInclude, m.expire));
      for (uint32_t i = 0; i < sourceCount; ++i) reporter->srcIs(m.source(i), m.expire);
    });
  }
};

// The peer of Memberships: nested tables for group, interface, reporter and source. It sends a
// whole group as one message, where PlainEntries sends one for each entry.
class PlainMemberships {
 public:
  void fill() {
    forEachMembership([&](Membership const& m) {
      Reporter& reporter =
          groups_[m.group.number()][m.intf.stringValue().charPtr()][m.reporter.number()];
      reporter.mode = Ombu::Igmp::filterModeInclude;
      reporter.modeExpire = m.expire;
      for (uint32_t i = 0; i < sourceCount; ++i) reporter.sources[m.source(i).number()] = m.expire;
    });
  }
  nullptr_t write(Sink& sink) const {
    MessageOut out;
    replication::Group message;
    for (auto const& [addr, group] : groups_) {
      // The message is used again for each group. Without this, add_intf would append to the
      // interfaces of the group before.
      message.Clear();
      message.set_addr(addr);
      for (auto const& [name, intf] : group) write(name, intf, *message.add_intf());
      out.append(message, sink);
    }
    out.flush(sink);
    return nullptr;
  }
  // Adds and overwrites but does not remove. That is enough here, where a stream meets either an
  // empty replica or an equal one.
  nullptr_t apply(Bytes stream) {
    forEachMessage<replication::Group>(stream, [&](auto const& message) {
      Group& group = groups_[message.addr()];
      for (auto const& intf : message.intf()) apply(intf, group[intf.name()]);
    });
    return nullptr;
  }
  bool operator==(PlainMemberships const&) const = default;

 private:
  struct Reporter {
    uint32_t mode = 0;
    double modeExpire = 0;
    std::unordered_map<uint32_t, double> sources;
    bool operator==(Reporter const&) const = default;
  };
  using Intf = std::unordered_map<uint32_t, Reporter>;
  using Group = std::unordered_map<std::string, Intf>;

  // Adds one interface to the group's message, with its reporters and their sources nested inside.
  static void write(std::string const& name, Intf const& intf, replication::Group::Intf& message) {
    message.set_name(name);
    for (auto const& [addr, reporter] : intf) {
      auto& part = *message.add_reporter();
      part.set_addr(addr);
      part.set_mode(reporter.mode);
      part.set_modeexpire(reporter.modeExpire);
      for (auto const& [sourceAddr, expire] : reporter.sources) {
        auto& source = *part.add_source();
        source.set_addr(sourceAddr);
        source.set_expire(expire);
      }
    }
  }
  static void apply(replication::Group::Intf const& message, Intf& intf) {
    for (auto const& part : message.reporter()) {
      Reporter& reporter = intf[part.addr()];
      reporter.mode = part.mode();
      reporter.modeExpire = part.modeexpire();
      for (auto const& source : part.source()) reporter.sources[source.addr()] = source.expire();
    }
  }

  std::unordered_map<uint32_t, Group> groups_;
};

/** A filled side with its stream, of which it is known that it makes a replica equal. */
template <class Side>
struct Original {
  // Built at the first use and then shared by all benchmarks of this side, so filling and checking
  // happen once.
  static Original const& instance() {
    static Original const original;
    return original;
  }

  Original() {
    side.fill();
    Sink sink{&stream};
    side.write(sink);
    Side replica;
    // An empty replica has to differ, or the equality below would prove nothing.
    need(replica != side, "something to write");
    replica.apply(stream);
    need(replica == side, "an equal replica");
    // Applies the stream again to a replica that is already full, which is the case that
    // applyToEqual times.
    replica.apply(stream);
    need(replica == side, "a replica that stays equal");
  }

  Side side;
  Stream stream;
};

/** Times `work`, but not the end of what it returns. */
void timeWithoutTeardown(benchmark::State& state, auto work) {
  for (auto _ : state) {
    {
      // Dies at the end of the inner block, after the clock has stopped, so freeing it is not
      // measured. `work` must therefore return everything whose end should not count.
      [[maybe_unused]] auto const result = work();
      state.PauseTiming();
    }
    // The allocator puts off merging small free blocks until a large one is asked for.
    benchmark::DoNotOptimize(std::make_unique_for_overwrite<char[]>(outputSize).get());
    state.ResumeTiming();
  }
}

template <class Side>
void writeWhole(benchmark::State& state) {
  // Fetched before the loop, so that building it does not fall into the measured time.
  auto const& original = Original<Side>::instance();
  Sink sink;
  timeWithoutTeardown(state, [&] { return original.side.write(sink); });
  // Three rounds must have sent three times the length of the stream, which shows that no round
  // wrote less.
  need(sink.size == original.stream.size() * state.iterations(), "the whole stream each time");
}

template <class Side>
void applyToEmpty(benchmark::State& state) {
  Stream const& stream = Original<Side>::instance().stream;
  timeWithoutTeardown(state, [&] {
    // Making the replica is part of the time, but its end is not.
    auto replica = std::make_unique<Side>();
    auto connection = replica->apply(stream);
    // A pair destroys its second member first, so the connection ends before the replica that it
    // follows.
    return std::pair(std::move(replica), std::move(connection));
  });
}

template <class Side>
void applyToEqual(benchmark::State& state) {
  Stream const& stream = Original<Side>::instance().stream;
  Side replica;
  // Filled before timing begins. Each round then attaches a new connection to data that are
  // already equal.
  replica.apply(stream);
  timeWithoutTeardown(state, [&] { return replica.apply(stream); });
}

// What has no peer.

/** What a connection adds to a tree, its buffers included. */
double heapPerEntity() {
  Sink sink;
  // Must come before the first reading of the heap, which would otherwise miss the tree and count
  // it to the connection. The sink has no stream, so the bytes sent are not kept.
  auto const& original = Original<Memberships>::instance();
  size_t const before = heapBytes();
  auto const connection = original.side.write(sink);
  return static_cast<double>(heapBytes() - before) / connection->demuxer()->adapters();
}

constexpr uint32_t socketRecords = 10'000'000;

// Runs in the child process: sets a number ten million times and writes the records to the socket
// in blocks.
void sendChanges(int socket) {
  auto const config = configFactory("snooping");
  auto const connection = Mox::make<Connection>("parent");
  auto const send = [&] {
    for (Bytes bytes; !(bytes = connection->output()).empty();) {
      ssize_t const sent = write(socket, bytes.data(), bytes.size());
      need(sent > 0, "a socket that takes bytes");
      // write may take fewer bytes than it was offered. Only those are deleted, and the loop
      // offers the rest again.
      connection->outputDel(static_cast<size_t>(sent));
    }
  };
  connection->publish(config);
  // Both processes begin at zero, so that the numbers from 1 to socketRecords are the changes that
  // the listener counts.
  config->robustnessIs(0);
  send();
  for (uint32_t n = 1; n <= socketRecords; ++n) {
    config->robustnessIs(n);
    // Sends when 64 KiB wait, so that a system call serves many records. The call after the loop
    // brings the rest.
    if (connection->out()->waiting().size() >= inputSize) send();
  }
  send();
}

/** By the clock on the wall, from a setter in one process to a listener in another. */
double recordsPerSecond() {
  struct Listener : Config::Notifiee {
    void onRobustness() override { ++changes; }
    uint32_t changes = 0;
  };
  auto const replica = configFactory("snooping");
  // Set before the listener is registered, so that it does not count as a change.
  replica->robustnessIs(0);
  auto const listener = Mox::make<Listener>();
  listener->notifierIs(replica);
  listener->isRegisteredNotifieeIs(true);
  auto const connection = followerOf(replica, {});

  int sockets[2];
  need(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) == 0, "a pair of sockets");
  pid_t const child = fork();
  need(child >= 0, "a second process");
  // Each process closes the end that it does not use. The parent can see the end of the stream
  // only if it holds no copy of the child's socket.
  close(sockets[child == 0 ? 0 : 1]);
  if (child == 0) {
    sendChanges(sockets[1]);
    // Leaves without running static destructors or writing out buffers copied from the parent,
    // which would print their text twice.
    _exit(0);
  }
  auto const start = std::chrono::steady_clock::now();
  Stream input(inputSize);
  // Ends when the child has closed its socket or when a read fails. The check after the loop tells
  // whether everything had arrived.
  for (ssize_t size; (size = read(sockets[0], input.data(), input.size())) > 0;) {
    connection->receive(Bytes(input).first(static_cast<size_t>(size)));
    // The last change stops the clock, without waiting for the child to finish.
    if (listener->changes == socketRecords) break;
  }
  std::chrono::duration<double> const time = std::chrono::steady_clock::now() - start;
  close(sockets[0]);
  // Collects the child, so that no finished process stays behind.
  waitpid(child, nullptr, 0);
  need(listener->changes == socketRecords, "every change at the listener");
  return socketRecords / time.count();
}

// compare only stores the functions here, so the large states are built when a benchmark first
// needs them. The two figures are measured after all comparisons.
[[maybe_unused]] bool const registered = [] {
  compare("log: set a number", 1.8, setNumber<Counters>, setNumber<PlainCounters>);
  compare("log: apply a number", 1.9, applyNumber<Counters>, applyNumber<PlainCounters>);
  compare("log: write entries", 1.5, writeWhole<Entries>, writeWhole<PlainEntries>);
  compare("log: apply entries, empty", 1.4, applyToEmpty<Entries>, applyToEmpty<PlainEntries>);
  compare("log: apply entries, equal", 1.6, applyToEqual<Entries>, applyToEqual<PlainEntries>);
  compare("log: write memberships", 6, writeWhole<Memberships>, writeWhole<PlainMemberships>);
  compare("log: apply memberships, empty", 5.5, applyToEmpty<Memberships>,
          applyToEmpty<PlainMemberships>);
  reportFigure("log: heap bytes per entity (at most 260)", heapPerEntity);
  reportFigure("log: records a second over a Unix socket", recordsPerSecond);
  return true;
}();

}  // namespace
}  // namespace bench
