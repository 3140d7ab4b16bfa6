// One end of a byte stream over which entities are replicated. It does no input or output and has
// no thread or timer, so it fits any event loop and any transport.
//
//   auto const connection = Mox::make<Mox::Connection>("agent");
//   connection->publish(config);                    // the other end: connection->follow(replica)
//
//   auto const bytes = connection->output();        // whenever the transport can take some
//   connection->outputDel(send(bytes));
//   connection->receive(bytesThatHaveArrived);
//
// docs/attribute-log.md tells what is guaranteed, and describes the bytes.
#pragma once

#include "attrlog/Demuxer.h"

namespace Mox {

class Connection : public PtrInterface {
 public:
  using In = NboAttrLog::In;
  using Out = NboAttrLog::Out;
  using Demuxer = NboAttrLog::Demuxer;

  /** Who may change the entities. A record from a peer that may not is refused. A change at an end
   *  that may not stays there, and is traced. */
  enum class Writers { both, thisEnd, peer };

  /** The name stands in traces and errors. */
  explicit Connection(Name peerName, Writers writers = Writers::both);
  ~Connection() override;

  // `publish` and `follow` raise a range error for an entity that has a parent or is not
  // replicated, for one that comes from the other side, and against `Writers`. A second call for
  // the same entity does nothing, and neither does one on a closed connection.

  /** Sends the entity with its whole tree, and from then on its changes. What it refers to is
   *  published with it. */
  void publish(Ptr<Entity> const& root);
  /** When the peer next announces an entity of this type with the same constructor arguments, the
   *  replica becomes equal to it and follows it. Its listeners hear only real differences. To
   *  reconnect, follow the same replica on a new connection. */
  void follow(Ptr<Entity> const& replica);
  /** Ends either, or lets go of an orphan. The peer forgets the entity's id. */
  void withdraw(Ptr<Entity> const& root);

  /** The bytes to send, valid until the next change of an entity or call of this connection. What
   *  had to wait is written first, as far as there is room. */
  std::span<std::byte const> output();
  /** The first `n` bytes of the output have been sent. */
  void outputDel(size_t n);
  /** There is room while fewer bytes than this wait, 256 KiB at first. Without room changes are
   *  only noted. 0 raises a range error. */
  void capacityIs(size_t capacity);

  /** Takes the peer's bytes, cut anywhere, and applies every whole record. Listeners and hooks may
   *  do anything meanwhile, but a `receive` from inside this one raises an internal error. */
  void receive(std::span<std::byte const> bytes);

  /** Takes every entity off the connection and drops the output, as does the last release. */
  void close();
  bool isClosed() const { return out_->isClosed(); }
  /** Why the connection has closed itself: the peer's bytes were no records, or there was no memory
   *  to note or to apply a change. Empty otherwise. */
  String8 error() const { return error_; }

  /** The peer has announced an entity that nobody follows. Its state is still to come. The
   *  connection keeps it until it is withdrawn, and then deletes those of its children that count
   *  it, unless `follow` was called for it. */
  virtual void onOrphan(Ptr<Entity> const& /*entity*/) {}
  /** The state that the root had when the peer published it is here whole. */
  virtual void onSynced(Ptr<Entity> const& /*root*/) {}

  Ptr<Out> const& out() const { return out_; }
  Ptr<In> const& in() const { return out_->reverseLog(); }
  Ptr<Demuxer> demuxer() const { return &out_->demuxer(); }

 private:
  void flush();
  void applyRecords();
  void closeWith(char const* error);

  Ptr<Out> const out_;
  /** What has arrived and is not applied yet. */
  ByteOut input_;
  bool isReceiving_ = false;
  char const* error_ = nullptr;
};

}  // namespace Mox
