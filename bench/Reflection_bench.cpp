// Access by name, beside the reflection of Protocol Buffers. Each of our operations makes and drops
// its result's wrapper, and a get takes the number out of it.
#include <google/protobuf/message.h>

#include "IgmpSnoopingConfig.h"
#include "Reflection.pb.h"
#include "bench/Comparison.h"
#include "reflection/GenericIf.h"

namespace bench {
namespace {

using benchmark::DoNotOptimize;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using Mox::GenericIf;
using Mox::Ptr;
using Mox::unwrap;
using Op = GenericIf::AttributeOp;

// Times single operations on a configuration that is reached only through names and ids. ourConfig
// and PeerConfig build the two sides, with the same map entries where any are asked for. An id or
// field is looked up before the loop, except where the lookup is part of what is measured. The two
// walks use this many entries, while the other benchmarks leave the map empty.
constexpr uint32_t entries = 100'000;

/** Scatters the keys of the walk. */
uint32_t keyOf(uint32_t n) {
  // Multiplying by an odd number modulo 2^32 gives no two numbers the same key: 0 stays 0, 1
  // becomes 2654435761, and 2 wraps to 1013904226.
  return n * 2654435761u;
}

Ptr<GenericIf> ourConfig(uint32_t entryCount = 0) {
  auto const config = Bridging::IgmpSnooping::configFactory("snooping");
  // Gives the child that childOurs fetches.
  config->globalQuerierConfigIs();
  for (uint32_t n = 0; n < entryCount; ++n) config->intfRestartQueryTimeIs(keyOf(n), n);
  return Mox::wrap(config);
}

struct PeerConfig {
  explicit PeerConfig(uint32_t entryCount = 0) {
    message.set_robustness(2);
    // Writing to the child also makes it present in the message.
    message.mutable_globalquerierconfig()->set_mtu(1500);
    auto& times = *message.mutable_intfrestartquerytime();
    for (uint32_t n = 0; n < entryCount; ++n) times[keyOf(n)] = n;
  }
  FieldDescriptor const* field(std::string const& name) const {
    // Null if the message has no field of exactly this name.
    return descriptor.FindFieldByName(name);
  }

  // Must stand before the two references, which are initialized from it.
  reflection::Config message;
  google::protobuf::Descriptor const& descriptor = *message.GetDescriptor();
  google::protobuf::Reflection const& access = *message.GetReflection();
};

void idOurs(benchmark::State& state) {
  auto const config = ourConfig();
  // Made outside the loop, so that only the lookup is timed and not the making of the string.
  Mox::String8 const name = "robustness";
  for (auto _ : state) DoNotOptimize(config->attributeId(name));
}
void idPeer(benchmark::State& state) {
  PeerConfig const config;
  std::string const name = "robustness";
  for (auto _ : state) DoNotOptimize(config.field(name));
}

void getOurs(benchmark::State& state) {
  auto const config = ourConfig();
  Op const get(config->attributeId("robustness"), Op::get);
  for (auto _ : state) DoNotOptimize(unwrap<uint32_t>(config->attributeOp(get, nullptr, nullptr)));
}
void getPeer(benchmark::State& state) {
  PeerConfig const config;
  FieldDescriptor const* const field = config.field("robustness");
  for (auto _ : state) DoNotOptimize(config.access.GetUInt32(config.message, field));
}

// Both sides write two numbers in turn, so that every set is a change.
void setOurs(benchmark::State& state) {
  auto const config = ourConfig();
  Op const set(config->attributeId("robustness"), Op::set);
  // The operands are wrapped in advance and used again, so their making is not timed. The first
  // set writes 4, the second 3.
  Ptr<GenericIf> const operands[] = {Mox::wrap(3u), Mox::wrap(4u)};
  uint32_t n = 0;
  for (auto _ : state) config->attributeOp(set, nullptr, operands[++n % 2]);
}
void setPeer(benchmark::State& state) {
  PeerConfig config;
  FieldDescriptor const* const field = config.field("robustness");
  uint32_t const operands[] = {3, 4};
  uint32_t n = 0;
  for (auto _ : state) config.access.SetUInt32(&config.message, field, operands[++n % 2]);
}

void getByNameOurs(benchmark::State& state) {
  auto const config = ourConfig();
  Mox::String8 const name = "robustness";
  for (auto _ : state) {
    // Name to id and the operation itself are both repeated in each round, unlike in getOurs.
    Op const get(config->attributeId(name), Op::get);
    DoNotOptimize(unwrap<uint32_t>(config->attributeOp(get, nullptr, nullptr)));
  }
}
void getByNamePeer(benchmark::State& state) {
  PeerConfig const config;
  std::string const name = "robustness";
  for (auto _ : state) DoNotOptimize(config.access.GetUInt32(config.message, config.field(name)));
}

void childOurs(benchmark::State& state) {
  auto const config = ourConfig();
  Op const get(config->attributeId("globalQuerierConfig"), Op::get);
  for (auto _ : state) DoNotOptimize(config->attributeOp(get, nullptr, nullptr).ptr());
}
void childPeer(benchmark::State& state) {
  PeerConfig const config;
  FieldDescriptor const* const field = config.field("globalQuerierConfig");
  for (auto _ : state) {
    // Fetches the child's reflection as well, because the message alone gives no access by name.
    DoNotOptimize(config.access.GetMessage(config.message, field).GetReflection());
  }
}

void walkOurs(benchmark::State& state) {
  // Static, because the library calls this function many times and filling the map anew would take
  // far longer than the walk.
  static auto const config = ourConfig(entries);
  Mox::AttributeId const id = config->attributeId("intfRestartQueryTime");
  for (auto _ : state) {
    uint32_t sum = 0;
    for (auto it = config->attributeIteratorConst(id); it.nonNull(); it.iterInc()) {
      // The sum may wrap, which is harmless: it only makes sure that each key and value is taken
      // out.
      sum += unwrap<uint32_t>(it.iterKey()) + unwrap<uint32_t>(it.iterObj());
    }
    DoNotOptimize(sum);
  }
}
void walkPeer(benchmark::State& state) {
  static PeerConfig const config(entries);
  FieldDescriptor const* const field = config.field("intfRestartQueryTime");
  // Reflection shows a map as a list of entry messages with two fields, a key and a value. All
  // entries have one type, so a single reflection object reads them all.
  FieldDescriptor const* const key = field->message_type()->map_key();
  FieldDescriptor const* const value = field->message_type()->map_value();
  // The first use copies the map into a list of messages, which is not measured.
  auto const& entryAccess =
      *config.access.GetRepeatedMessage(config.message, field, 0).GetReflection();
  for (auto _ : state) {
    uint32_t sum = 0;
    int const count = config.access.FieldSize(config.message, field);
    for (int i = 0; i < count; ++i) {
      Message const& entry = config.access.GetRepeatedMessage(config.message, field, i);
      sum += entryAccess.GetUInt32(entry, key) + entryAccess.GetUInt32(entry, value);
    }
    DoNotOptimize(sum);
  }
}

// Registers the pairs before main. The configurations are built only when the benchmarks run.
[[maybe_unused]] bool const registered = [] {
  compare("by name: the id of a name", 0.25, idOurs, idPeer);
  compare("by name: get a number by id", 2.5, getOurs, getPeer);
  compare("by name: set a number by id", 1.4, setOurs, setPeer);
  compare("by name: get a number by name", 0.7, getByNameOurs, getByNamePeer);
  compare("by name: get a child", 1.6, childOurs, childPeer);
  compare("by name: walk 100,000 entries", 1.2, walkOurs, walkPeer);
  return true;
}();

}  // namespace
}  // namespace bench
