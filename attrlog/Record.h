// What records are made of, and the errors of the attribute log. docs/attribute-log.md describes
// the bytes.
#pragma once

#include <compare>

#include "framework/base/Bytes.h"
#include "framework/base/Exception.h"
#include "framework/base/Trace.h"
#include "framework/objects/AttributeId.h"

namespace Mox {

/** Names an entity on one connection, as this end sees it. An end gives 4, 8, 12 and so on; what
 * the peer has given reads as 6, 10, 14 here. */
struct EntityId {
  static constexpr uint64_t unifiedBit = 1;
  static constexpr uint64_t peerBit = 2;
  static constexpr uint64_t step = 4;

  /** 0 is no entity. */
  uint64_t value = 0;

  /** From a number that the peer has written, for whom this end is the peer. */
  static EntityId fromPeer(uint64_t number) {
    return {number == 0 || (number & unifiedBit) ? number : number ^ peerBit};
  }

  explicit operator bool() const { return value != 0; }
  /** An odd id means the same on all connections. Ends take such ids, but give none. */
  bool isUnified() const { return value & unifiedBit; }
  bool isGivenHere() const { return value != 0 && value % step == 0; }
  auto operator<=>(EntityId const&) const = default;
};

/** The full name of a type. */
struct TypeId {
  String8 name;
};

/** A reference names an entity of another type than the attribute has. */
class AttrLogEntityException : public Exception {
 public:
  explicit AttrLogEntityException(String8 message = "Entity is the wrong type", IdBitArray ids = {})
      : Exception(std::move(message), with(ids, wrongEntity)) {}
};

/** A record refers to an entity whose own announcement is still to come. */
class EntityIdUnavailableException : public Exception {
 public:
  EntityIdUnavailableException()
      : Exception("the entity has no id yet", with({}, entityIdUnavailable)) {}
};

namespace NboAttrLog {

/** Orphans are announced and withdrawn under this id. */
inline constexpr EntityId orphanAddress{1};

/** The id of an attribute in a record: negative where something is deleted. */
using SignedAttributeId = int32_t;

constexpr AttributeId magnitudeOf(SignedAttributeId id) {
  return id < 0 ? -static_cast<AttributeId>(id) : static_cast<AttributeId>(id);
}

enum FrameworkRecordId : SignedAttributeId {
  syncModeId = 135,
  orphanId = 136,
  withdrawalId = -136,
  envelopeId = 144,
};

enum class RecordKind : uint32_t { plain = 0, transactionMarker = 1, childAnnouncement = 151 };

/** The sections of an orphan announcement. */
enum PayloadSection : uint8_t { typeSection = 1, argumentSection = 3, entityIdSection = 4 };

/** The first byte of a piece of a string. */
enum PieceFlag : uint8_t { firstPiece = 1, lastPiece = 2 };

inline constexpr uint32_t maxPayloadSize = 1 << 20;
inline constexpr uint32_t maxStringSize = 16 << 20;

/** How long a payload is. */
struct PayloadLength {
  /** The length then follows the header. */
  bool isVariable = true;
  uint32_t fixed = 0;

  static constexpr PayloadLength of(uint32_t size) { return {false, size}; }
};

struct MsgHeader {
  static constexpr size_t size = 22;
  /** Where the fields stand. A byte that is always 0 ends the header. */
  enum Offset { entityIdAt = 0, attributeIdAt = 8, flagAt = 12, lengthAt = 13, kindAt = 17 };

  EntityId entityId;
  SignedAttributeId attributeId;
  PayloadLength length{};
  RecordKind kind = RecordKind::plain;
};

/** A record that has arrived whole. */
struct Record {
  MsgHeader header;
  Bytes payload;
};

/** An id travels with its low word first, everywhere but in references. */
constexpr uint64_t swapWords(uint64_t n) {
  return std::rotl(n, 32);
}

/** Traces the exception that is being handled under the handle `AttrLog`. */
void traceFailure(char const* what, String8 const& peerName) noexcept;

}  // namespace NboAttrLog

inline ByteOut& operator<<(ByteOut& out, EntityId id) {
  return out << NboAttrLog::swapWords(id.value);
}
inline ByteOut& operator<<(ByteOut& out, TypeId const& type) {
  return out << type.name;
}

}  // namespace Mox
