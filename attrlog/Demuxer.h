// The hub of a connection: it knows the stream adapters by their entity ids, and hands each record
// that arrives to the one that it is addressed to.
#pragma once

#include <map>
#include <mutex>

#include "attrlog/AdapterTable.h"
#include "attrlog/ReferenceRepair.h"
#include "attrlog/Roots.h"
#include "attrlog/Scheduler.h"

namespace Mox {

class Connection;

namespace NboAttrLog {

class Demuxer : public PtrInterface {
 public:
  // Counters. They still answer after the connection was closed.

  /** The entities that are on the connection. */
  size_t adapters() const { return table_.count(); }
  /** Numbers that were no constant of their enumeration. They were stored all the same. */
  uint64_t unknownEnums() const { return unknownEnums_; }
  /** Records that were damaged, not allowed, or failed when they were applied. */
  uint64_t refusedRecords() const { return refusedRecords_; }
  /** Records for an id that is not in use. They are normal after a deletion. */
  uint64_t strayRecords() const { return strayRecords_; }
  void unknownEnumsInc(uint64_t n) { unknownEnums_ += n; }

  /** While this is 0 or 1, a sync mode that arrives under an odd id begins or ends a transaction of
   *  every collection of its entity. A host sets a higher number to turn that off. */
  uint32_t sweepCounter() const { return sweepCounter_; }
  void sweepCounterIs(uint32_t counter) { sweepCounter_ = counter; }

  // For the connection.

  explicit Demuxer(uint32_t readOnlyFlags) : readOnlyFlags_(readOnlyFlags) {}
  ~Demuxer() override;
  void open(Connection& connection, Out& out);
  /** Drops every adapter. */
  void close();
  /** Fetches the adapters of these records into the cache, all at once. Among many entities, one
   *  cache miss after the other would take longer than applying the records. */
  void prefetch(std::span<Record const> records) const;
  /** Applies one record. An error costs only this record, but want of memory is a lost change. */
  void dispatch(MsgHeader const& header, Bytes payload);
  /** A change was lost for want of memory, so the two ends may differ for ever. */
  bool hasLostChange() const { return hasLostChange_; }

  // For the adapters.

  /** Only while the connection is open. */
  Out& out() const { return *out_; }
  /** The read-only flags that follow from the connection's `Writers`. Every adapter has them. */
  uint32_t readOnlyFlags() const { return readOnlyFlags_; }
  Roots& roots() { return roots_; }
  ReferenceRepair& referenceRepair() { return referenceRepair_; }
  Scheduler& scheduler() { return scheduler_; }
  /** Keeps a flow-out that exists. */
  FlowOut& createFlowOut(StreamAdapter& adapter, AttributeId start) {
    return scheduler_.flowOutIs(adapter, start);
  }
  /** Called while the exception of a writer is being handled. */
  void handleWriteFailure(char const* what) noexcept;

  /** Null if there is none. */
  StreamAdapter* adapter(EntityId id) const { return table_.find(id); }
  /** Null also for an adapter that has no id: its entity is not on the connection yet. */
  StreamAdapter* adapter(Entity const& entity) const;
  /** Gives an adapter the next id of this end, and enters it. */
  void newReactor(StreamAdapter& adapter);
  /** Whether this end has given the id, which may have ended since. */
  bool hasGiven(EntityId id) const { return id.isGivenHere() && id <= lastId_; }
  /** Gives an adapter an id of the peer. If it has one of this end, it answers to both. */
  void reactorIs(EntityId id, StreamAdapter& adapter);
  /** Takes out the adapter that has this id, with all its ids. */
  Ptr<StreamAdapter> reactorDel(EntityId id);

  /** Raises a range error unless the peer may announce this entity, or a new one, under the id. */
  void needIdFor(Entity const* entity, EntityId id) const;
  /** Whether a child that is announced under this id was replaced at the peer. */
  bool checkEphemeralEntityDeletion(Entity const& child, EntityId id) const;

  /** Null if there is none. */
  FlowIn* flowIn(EntityId id) {
    auto const found = flowIns_.find(id);
    return found == flowIns_.end() ? nullptr : &found->second;
  }
  FlowIn& flowInIs(EntityId id) { return flowIns_[id]; }
  void flowInDel(EntityId id) { flowIns_.erase(id); }

 private:
  void apply(MsgHeader const& header, In& in);
  void applyToAdapter(StreamAdapter& adapter, MsgHeader const& header, In& in);
  void applyWithdrawal(In& in);
  void callHook(void (Connection::*hook)(Ptr<Entity> const&), Ptr<Entity> const& entity);
  void entityIdDel(EntityId id);

  Connection* connection_ = nullptr;
  Out* out_ = nullptr;
  Name peerName_;
  AdapterTable table_;
  /** Few: about one for each level of a tree that is on its way. */
  std::map<EntityId, FlowIn> flowIns_;
  uint32_t const readOnlyFlags_;
  Roots roots_{*this};
  ReferenceRepair referenceRepair_{*this};
  Scheduler scheduler_{*this};
  EntityId lastId_;
  uint64_t unknownEnums_ = 0;
  uint64_t refusedRecords_ = 0;
  uint64_t strayRecords_ = 0;
  uint32_t sweepCounter_ = 0;
  bool hasLostChange_ = false;
};

/** Knows the demuxers of all open connections, in whichever thread. */
class DemuxerManager {
 public:
  /** Holds its demuxer, and survives the coming and going of others. */
  class NboDemuxerIterator {
   public:
    explicit operator bool() const { return static_cast<bool>(demuxer_); }
    Demuxer* demuxer() const { return demuxer_.ptr(); }
    void advance() { demuxer_ = manager_->after(demuxer_.ptr()); }

   private:
    friend DemuxerManager;
    explicit NboDemuxerIterator(DemuxerManager& manager) : manager_(&manager) { advance(); }

    DemuxerManager* manager_;
    Ptr<Demuxer> demuxer_;
  };

  NboDemuxerIterator nboDemuxerIterator() { return NboDemuxerIterator(*this); }

 private:
  friend Demuxer;
  void demuxerIs(Demuxer* demuxer);
  void demuxerDel(Demuxer* demuxer);
  Ptr<Demuxer> after(Demuxer* demuxer);

  std::mutex mutex_;
  std::set<Demuxer*> demuxers_;
};

}  // namespace NboAttrLog

NboAttrLog::DemuxerManager* globalNboAttrLogDemuxerManager();

/** Null without an input, and after its connection was closed. */
inline NboAttrLog::Demuxer* demuxFor(Ptr<NboAttrLog::In> const& in) {
  return in ? in->demuxer() : nullptr;
}

}  // namespace Mox
