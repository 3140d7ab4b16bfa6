#include "src-includes/IgmpSnooping/IgmpSnoopingTypes.h"

#include <cstring>
#include <utility>

namespace Bridging::IgmpSnooping {
namespace {

Mox::TraceHandle const packetTrace("IgmpSnoopingPacket", false);

Mox::TraceHandle const& defaultTrace() {
  static Mox::TraceHandle const handle("IgmpSnoopingTypes", false);
  return handle;
}

/** The start of an IGMPv3 membership report. Its records follow. */
struct Report {
  uint8_t type;
  uint8_t reserved;
  Kivu::NetU16 checksum;
  Kivu::NetU16 moreReserved;
  Kivu::NetU16 recordCount;
};
static_assert(sizeof(Report) == 8 && alignof(Report) == 1);

/** The start of a group's record. Its sources and auxiliary data follow. */
struct GroupRecord {
  uint8_t type;
  uint8_t auxiliaryWords;
  Kivu::NetU16 sourceCount;
  Kivu::NetU32 group;

  ptrdiff_t length() const { return 8 + 4 * (sourceCount.value() + auxiliaryWords); }
};
static_assert(sizeof(GroupRecord) == 8 && alignof(GroupRecord) == 1);

/** Moves bytes together where others between them are removed. */
class GapCloser {
 public:
  explicit GapCloser(char* start) : run_(start), target_(start) {}

  /** Removes the bytes from `begin` to `end`. The calls must come in the order of the addresses. */
  void remove(char* begin, char* end) {
    moveRun(begin);
    run_ = end;
  }
  /** Moves the last bytes, those up to `end`, and returns how many bytes are gone. */
  uint32_t finish(char* end) {
    moveRun(end);
    return static_cast<uint32_t>(end - target_);
  }

 private:
  void moveRun(char* end) {
    auto const size = static_cast<size_t>(end - run_);
    if (run_ != target_) std::memmove(target_, run_, size);
    target_ += size;
  }

  /** The start of the kept bytes that are still to be moved, and the place to which they move. */
  char* run_;
  char* target_;
};

/** Whether the lengths in the IP header fit the frame. The sender may have claimed a header that
 * reaches into the message, or a message that reaches beyond the frame. Padding behind the message
 * is allowed. */
bool isCredible(Kivu::IpHdr const& header, char const* message, uint32_t messageBytes) {
  uint32_t const payload = header.payloadLen();
  if (payload < sizeof(Report) || payload > messageBytes) return false;
  return reinterpret_cast<uintptr_t>(message) - reinterpret_cast<uintptr_t>(header.bytes()) >=
         header.headerLen();
}

/** The record at `begin`, or null if it reaches beyond `end`. */
GroupRecord const* recordAt(char const* begin, char const* end) {
  if (end - begin < ptrdiff_t{sizeof(GroupRecord)}) return nullptr;
  auto const* const record = reinterpret_cast<GroupRecord const*>(begin);
  return end - begin < record->length() ? nullptr : record;
}

void shorten(Kivu::IpHdr& header, uint32_t removed) {
  header.totalLenIs(static_cast<uint16_t>(header.totalLen().value() - removed));
  header.checksumIs(0);
  header.checksumIs(header.computedChecksum());
}

}  // namespace

bool doIgmpV3MembershipReportFilterEdit(Mox::Ptr<Kivu::Pkt> const& pkt,
                                        Mox::Ptr<Ombu::Igmp::GroupList const> const& groupList,
                                        Mox::Ptr<Kivu::IpHdr> const& ipHdr) {
  MOX_TRACE(packetTrace, 6, "Modifying a V3 report to remove filtered groups.");
  char* const message = pkt->data() + pkt->offsetFront();
  uint32_t const messageBytes = pkt->dataBytes() - pkt->offsetFront() - pkt->trailingBytes();
  if (messageBytes <= 4) return false;
  auto& report = *reinterpret_cast<Report*>(message);
  bool const hasRecords = messageBytes > sizeof(Report);
  if (hasRecords && !isCredible(*ipHdr, message, messageBytes)) return false;
  // The checksum stays wrong until the edit is complete, so that nobody accepts a report that is
  // sent in spite of a failure.
  report.checksum = 0;
  if (!hasRecords) return false;

  uint32_t const reportBytes = ipHdr->payloadLen();
  // The loop is not a function of its own, because its trace must carry this function's name.
  char* next = message + sizeof(Report);
  GapCloser gaps(next);
  uint16_t kept = 0;
  for (uint16_t count = report.recordCount.value(); count > 0; --count) {
    auto const* const record = recordAt(next, message + reportBytes);
    if (!record) return false;
    Kivu::IpAddr const group(record->group.value());
    char* const begin = std::exchange(next, next + record->length());
    if (!groupList->group(group)) {
      ++kept;
      continue;
    }
    MOX_TRACE(
        defaultTrace(), 6,
        "Removing group " << group << " from v3 report due to Igmp Filter or Max Group limit");
    gaps.remove(begin, next);
  }
  uint32_t const removed = gaps.finish(pkt->data() + pkt->dataBytes());
  pkt->delSharedTailData(removed);
  if (kept == 0) return false;

  report.recordCount = kept;
  MOX_TRACE(packetTrace, 8, "New packet has " << kept << " groups");
  report.checksum = Kivu::ipChecksumCalc(message, static_cast<uint16_t>(reportBytes - removed), 0);
  shorten(*ipHdr, removed);
  return true;
}

}  // namespace Bridging::IgmpSnooping
