#include "attrlog/Connection.h"

#include <array>

namespace Mox {
namespace {

using namespace NboAttrLog;

uint32_t flagsFor(Connection::Writers writers) {
  if (writers == Connection::Writers::thisEnd) return StreamAdapter::readOnlyPeerFlag;
  if (writers == Connection::Writers::peer) return StreamAdapter::readOnlyFlag;
  return 0;
}

constexpr char lostChange[] = "a change was lost for want of memory";

/** Where the next record lies in the input. */
struct Frame {
  enum { incomplete, whole, broken } state = incomplete;
  size_t payloadAt = MsgHeader::size;
  size_t payloadSize = 0;
};

inline Frame frameOf(Bytes input) {
  Frame frame;
  if (input.size() < MsgHeader::size) return frame;
  auto const flag = static_cast<uint8_t>(input[MsgHeader::flagAt]);
  if (flag > 1) return {Frame::broken};
  if (flag == 1) frame.payloadAt += sizeof(uint32_t);
  if (input.size() < frame.payloadAt) return frame;
  frame.payloadSize =
      loadBigEndian<uint32_t>(&input[flag == 1 ? MsgHeader::size : size_t{MsgHeader::lengthAt}]);
  if (frame.payloadSize > maxPayloadSize) return {Frame::broken};
  if (input.size() >= frame.payloadAt + frame.payloadSize) frame.state = Frame::whole;
  return frame;
}

MsgHeader headerAt(std::byte const* at) {
  return {
      .entityId =
          EntityId::fromPeer(swapWords(loadBigEndian<uint64_t>(at + MsgHeader::entityIdAt))),
      .attributeId = static_cast<int32_t>(loadBigEndian<uint32_t>(at + MsgHeader::attributeIdAt)),
      .kind = static_cast<RecordKind>(loadBigEndian<uint32_t>(at + MsgHeader::kindAt))};
}

/** Takes whole records from the front of the input, as many as fit. Their payloads stay where they
 * are until more input comes. */
std::span<Record const> takeRecords(ByteOut& input, std::span<Record> room) {
  Bytes rest = input.bytes();
  size_t count = 0;
  for (Frame frame; count < room.size() && (frame = frameOf(rest)).state == Frame::whole;) {
    room[count++] = {headerAt(rest.data()), rest.subspan(frame.payloadAt, frame.payloadSize)};
    rest = rest.subspan(frame.payloadAt + frame.payloadSize);
  }
  input.frontDel(input.size() - rest.size());
  return room.first(count);
}

}  // namespace

Connection::Connection(Name peerName, Writers writers)
    : out_(make<Out>(std::move(peerName), make<In>(), make<Demuxer>(flagsFor(writers)))) {
  out_->demuxer().open(*this, *out_);
}

Connection::~Connection() {
  close();
}

void Connection::publish(Ptr<Entity> const& root) {
  ValidPtr<Entity> const entity(root);
  if (!isClosed()) out_->demuxer().roots().publish(*entity);
}

void Connection::follow(Ptr<Entity> const& replica) {
  ValidPtr<Entity> const entity(replica);
  if (!isClosed()) out_->demuxer().roots().follow(*entity);
}

void Connection::withdraw(Ptr<Entity> const& root) {
  Ptr<Entity> const entity = root;
  if (entity && !isClosed()) demuxer()->roots().withdraw(*entity);
}

std::span<std::byte const> Connection::output() {
  Ptr<Out> const out = out_;
  flush();
  return out->waiting();
}

void Connection::outputDel(size_t n) {
  if (isClosed()) return;
  out_->waitingDel(n);
  flush();
}

void Connection::capacityIs(size_t capacity) {
  if (capacity == 0) throwRangeException("a connection needs room for at least one byte");
  out_->capacityIs(capacity);
}

/** This may close the connection, and a listener may then release it. So callers touch no member
 * afterwards. */
void Connection::flush() {
  // Nothing is flushed inside `receive`: the applying adapter would take it for an echo.
  if (isClosed() || isReceiving_) return;
  Demuxer& demuxer = out_->demuxer();
  if (!demuxer.hasLostChange()) demuxer.scheduler().flush();
  if (demuxer.hasLostChange()) closeWith(lostChange);
}

void Connection::receive(std::span<std::byte const> bytes) {
  if (isClosed()) return;
  if (isReceiving_) throw InternalException("receive is called from inside receive");
  Ptr<Connection> const hold(this);
  try {
    // Records are applied from a copy, because a listener may change or free the caller's bytes.
    input_.append(bytes);
  } catch (std::bad_alloc const&) {
    return closeWith(lostChange);
  }
  isReceiving_ = true;
  applyRecords();
  isReceiving_ = false;
  if (isClosed()) input_.clear();
}

void Connection::applyRecords() {
  Demuxer& demuxer = out_->demuxer();
  std::array<Record, 16> batch;
  for (std::span<Record const> records; !(records = takeRecords(input_, batch)).empty();) {
    demuxer.prefetch(records);
    for (Record const& record : records) {
      demuxer.dispatch(record.header, record.payload);
      // A listener may close the connection, or release it, so that only `receive` holds it.
      if (isClosed() || references() == 1) return;
      if (demuxer.hasLostChange()) return closeWith(lostChange);
    }
  }
  if (frameOf(input_.bytes()).state == Frame::broken) {
    closeWith("the peer has sent a header that is none");
  }
}

void Connection::closeWith(char const* error) {
  error_ = error;
  close();
}

void Connection::close() {
  if (isClosed()) return;
  if (!isReceiving_) input_.clear();
  Ptr<Out> const out = out_;
  out->waitingDelAll();
  out->demuxer().close();
}

}  // namespace Mox
