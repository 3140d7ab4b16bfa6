// Lets the fuzzer change whole records. Changes of bytes alone mostly break a length, and with it
// the rest of the stream.

#include <algorithm>
#include <random>
#include <vector>

#include "attrlog/Record.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace {

using Mox::NboAttrLog::MsgHeader;
using Record = std::vector<uint8_t>;

// A nonzero flag byte means that a separate four-byte length stands between header and payload.
size_t payloadAt(uint8_t const* record) {
  return MsgHeader::size + (record[MsgHeader::flagAt] ? sizeof(uint32_t) : 0);
}
std::byte* lengthOf(uint8_t* record) {
  size_t const at = record[MsgHeader::flagAt] ? MsgHeader::size : size_t{MsgHeader::lengthAt};
  return reinterpret_cast<std::byte*>(record + at);
}

/** Up to the first that is not whole. */
std::vector<Record> recordsOf(std::span<uint8_t> stream) {
  std::vector<Record> records;
  // The second test covers a flagged record whose header is whole but whose separate length is cut
  // off, and must pass before lengthOf is read.
  while (stream.size() >= MsgHeader::size && stream.size() >= payloadAt(stream.data())) {
    size_t const size =
        payloadAt(stream.data()) + Mox::loadBigEndian<uint32_t>(lengthOf(stream.data()));
    if (size > stream.size()) break;
    records.emplace_back(stream.begin(), stream.begin() + size);
    stream = stream.subspan(size);
  }
  return records;
}

void mutatePayload(Record& record) {
  size_t const at = payloadAt(record.data());
  size_t const size = record.size() - at;
  // Lends the mutation 16 bytes to grow into, then cuts the record to what was used. A payload of
  // 10 that becomes 14 is stored with length 14, so the records behind it still parse.
  record.resize(record.size() + 16);
  record.resize(at + LLVMFuzzerMutate(&record[at], size, size + 16));
  Mox::storeBigEndian(lengthOf(record.data()), static_cast<uint32_t>(record.size() - at));
}

// There must be at least one record, because the draws are taken modulo their number. Both draws
// may hit the same one.
void mutate(std::vector<Record>& records, std::minstd_rand& random) {
  auto const one = records.begin() + random() % records.size();
  auto const other = records.begin() + random() % records.size();
  auto const smallId = static_cast<uint8_t>(random() % 48);
  switch (random() % 7) {
    case 0: records.erase(one); break;
    case 1: records.insert(other, Record(*one)); break;
    case 2: std::swap(*one, *other); break;
    case 3: std::copy_n(other->begin(), MsgHeader::attributeIdAt, one->begin()); break;
    // Announcements end with an entity id, and entries with a reference.
    case 4: one->end()[random() % 2 ? -5 : -1] = smallId; break;
    // Draws 5 and 6 both end here, so payloads get two turns in seven.
    default: mutatePayload(*one);
  }
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize,
                                          unsigned seed) {
  std::minstd_rand random(seed);
  // The first byte is the host's setup.
  auto records = size > 1 ? recordsOf({data + 1, size - 1}) : std::vector<Record>();
  // Bytes are also changed blindly in one call of four, which reaches broken lengths that whole
  // records never have.
  if (records.empty() || random() % 4 == 0) return LLVMFuzzerMutate(data, size, maxSize);
  if (random() % 8 == 0) data[0] = static_cast<uint8_t>(random());
  mutate(records, random);
  // The setup byte stays in place and counts as 1. The first record that does not fit ends the
  // output, and an incomplete tail of the input is dropped as well.
  size = 1;
  for (Record const& record : records) {
    if (size + record.size() > maxSize) break;
    std::ranges::copy(record, data + size);
    size += record.size();
  }
  return size;
}
