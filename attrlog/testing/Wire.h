// Records written and read by hand, so that neither depends on the code under test.
#pragma once

#include "attrlog/testing/Link.h"

using Wire = std::vector<std::byte>;

/** The items in their byte form, one behind the other. */
template <class... Items>
Wire wire(Items const&... items) {
  Mox::ByteOut out;
  [[maybe_unused]] auto const append = [&](auto const& item) {
    if constexpr (std::is_same_v<decltype(item), Wire const&>) {
      out.append(item);
    } else {
      out << item;
    }
  };
  (append(items), ...);
  return {out.bytes().begin(), out.bytes().end()};
}

/** Spaces are left out. */
inline Wire fromHex(std::string digits) {
  std::erase(digits, ' ');
  Wire bytes;
  for (size_t i = 0; i < digits.size(); i += 2) {
    bytes.push_back(static_cast<std::byte>(std::stoi(digits.substr(i, 2), nullptr, 16)));
  }
  return bytes;
}

inline Wire chars(std::string_view text) {
  Mox::Bytes const bytes = std::as_bytes(std::span(text));
  return {bytes.begin(), bytes.end()};
}

// Entity ids are the numbers that the writer of the record has for them.

inline Wire idItem(uint32_t id) {
  return wire(id, 0u);
}
inline Wire referenceItem(uint32_t id) {
  return wire(0u, id);
}

inline Wire record(uint32_t id, int attribute, Wire const& payload = {}, uint32_t kind = 0) {
  return wire(idItem(id), attribute, true, 0u, kind, false, static_cast<uint32_t>(payload.size()),
              payload);
}

inline Wire childRecord(uint32_t parent, int attribute, Wire const& arguments, uint32_t child) {
  return record(parent, attribute, wire(arguments, idItem(child)), 151);
}

enum class Marker : uint8_t { begin, abort, end };

inline Wire markerRecord(uint32_t id, int attribute, Marker type) {
  return record(id, attribute, wire(static_cast<uint8_t>(type), 0u), 1);
}

inline Wire syncRecord(uint32_t id, uint32_t mode) {
  return record(id, 135, wire(mode));
}

inline Wire orphanRecord(Mox::String8 const& type, Wire const& arguments, uint32_t id) {
  auto const section = [](uint8_t number, Wire const& content) {
    return wire(number, static_cast<uint32_t>(content.size()), content);
  };
  return record(1, 136,
                wire(section(1, wire(type)), section(3, arguments), section(4, idItem(id))));
}

inline Wire withdrawalRecord(uint32_t id) {
  return record(1, -136, idItem(id));
}

/** Records in short: "4 260" for an attribute of the entity with id 4, "4 -266", "4 begin 266",
 *  "4 synced", "orphan 4", "withdraw 4". */
using Records = std::vector<std::string>;

struct WireRecord {
  std::string text;
  Wire bytes;
};

/** Leaves out the record that `stall` writes. */
inline std::vector<WireRecord> split(Mox::Bytes stream) {
  std::vector<WireRecord> records;
  for (Mox::ByteIn in(stream); !in.unread().empty();) {
    Mox::Bytes const from = in.unread();
    uint32_t const id = in.nextU32();
    in.nextU32();
    int const attribute = in.nextint();
    bool const isVariable = in.nextbool();
    uint32_t const fixedLength = in.nextU32();
    uint32_t const kind = in.nextU32();
    in.nextU8();
    Mox::Bytes const payload = in.nextBytes(isVariable ? in.nextU32() : fixedLength);

    char const* const markers[] = {" begin ", " abort ", " end "};
    std::string text = std::to_string(id);
    if (id == 1) {
      text = attribute > 0 ? "orphan " : "withdraw ";
      text += std::to_string(Mox::ByteIn(payload.last(8)).nextU32());
    } else if (attribute == 135) {
      text += " synced";
    } else {
      text += kind == 1 ? markers[Mox::ByteIn(payload).nextU8()] : " ";
      text += std::to_string(attribute);
    }
    if (id != 0) records.push_back({text, Wire(from.data(), in.unread().data())});
  }
  return records;
}

inline Records recordsOf(Mox::Bytes stream) {
  Records texts;
  for (WireRecord const& r : split(stream)) texts.push_back(r.text);
  return texts;
}

/** Leaves the connection without room, and with room for one record at a time once that is sent.
 *  The peer counts a stray record. */
inline void stall(Mox::Connection& connection) {
  using namespace Mox::NboAttrLog;
  connection.capacityIs(1);
  connection.out()->nextHeaderIs({{}, 0});
  connection.out() << TransactToken::open << TransactToken::commit;
}

/** Takes the output of as many flushes, or until there is no more. */
inline Wire take(Mox::Connection& from, size_t flushes = SIZE_MAX) {
  Wire stream;
  for (; flushes != 0 && !from.output().empty(); --flushes) {
    Mox::Bytes const bytes = from.output();
    stream.insert(stream.end(), bytes.begin(), bytes.end());
    from.outputDel(bytes.size());
  }
  return stream;
}

/** Hands that to the peer, and tells what it was. */
inline Records deliver(Mox::Connection& from, Mox::Connection& to, size_t flushes = SIZE_MAX) {
  Wire const stream = take(from, flushes);
  to.receive(stream);
  return recordsOf(stream);
}
