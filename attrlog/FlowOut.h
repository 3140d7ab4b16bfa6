// What a stream adapter still owes its peer. An adapter has a flow-out only while it owes
// something.
//
// Nothing here holds a value: a mark says that an attribute or a key is owed, and the flush sends
// what the entity holds at that time. So a million changes of one counter cost one record.
#pragma once

#include <forward_list>
#include <optional>
#include <set>

#include "attrlog/TypeLog.h"

namespace Mox::NboAttrLog {

/** A place in a ring of flow-outs. On its own it is an empty ring, and so serves as a queue. */
class QueueLink {
 public:
  QueueLink() = default;
  QueueLink(QueueLink const&) = delete;
  QueueLink& operator=(QueueLink const&) = delete;
  ~QueueLink() { leave(); }

  /** Null for an empty queue. */
  QueueLink* first() const { return next_ == this ? nullptr : next_; }
  /** The link leaves the queue in which it stood. */
  void append(QueueLink& link);
  void leave();

 private:
  QueueLink* previous_ = this;
  QueueLink* next_ = this;
};

/** The order in which a collection is walked. */
struct KeyOrder {
  using is_transparent = void;

  bool operator()(Value const& a, Value const& b) const;

  bool isOrdered;
};

class FlowOut : public PtrInterface, public QueueLink {
 public:
  /** As a start id: no attribute is owed. */
  static constexpr AttributeId nothingOwed = 0x7fffffff;

  enum DataBit : uint8_t {
    /** No full copy is sent. This library never sets it. */
    noFullCopyBit = 0x04,
    /** A record waits for the id of an entity that it refers to. */
    stopBit = 0x10,
  };

  using KeySet = std::set<AnyValue, KeyOrder>;

  /** The attributes from `start` on are owed whole. */
  FlowOut(StreamAdapter& adapter, TypeLog const& log, AttributeId start);

  StreamAdapter& streamAdapter() const { return adapter_; }
  bool hasDirtyAttributes() const;
  /** Whether a flush will send the attribute, or this key of a collection. */
  bool owes(LoggedAttribute const& a, Value key) const;
  void allFromIs(AttributeId start);

  /** The bit of a single attribute is set while that is owed. That of a collection is the other way
   *  round: it is clear while a full copy is owed. */
  uint64_t moxDirtyBitSet0() const { return dirtyWord_; }
  bool isDirty(LoggedAttribute const& a) const { return dirtyWord_ & a.bit; }
  void isDirtyIs(LoggedAttribute const& a, bool on) { bitIs(a, on); }
  bool hasSynced(LoggedAttribute const& a) const { return dirtyWord_ & a.bit; }
  void hasSyncedIs(LoggedAttribute const& a, bool on) { bitIs(a, on); }

  /** The keys whose state is owed. Null if there are none. */
  KeySet const* dirtyKeys(LoggedAttribute const& a) const;
  /** Returns false if the key was owed already. */
  bool dirtyKeyIs(LoggedAttribute const& a, Value key);
  void dirtyKeyDel(LoggedAttribute const& a, Value key);
  /** Once there are `limit` dirty keys, forgets them and owes a full copy in their place. A walk
   *  that is under way goes to its end first, or under lasting load none ever would. */
  void limitDirtyKeys(LoggedAttribute const& a, size_t limit);
  bool owesCopyAfterWalk(LoggedAttribute const& a) const;
  /** Owes a full copy from its begin, and no single key. */
  void fullCopyIs(LoggedAttribute const& a);

  /** The key at which a walk goes on: the copy of a collection, or after that the walk over its
   *  dirty keys. Empty if neither has begun. */
  Value bookmark(LoggedAttribute const& a) const;
  /** How many keys that walk has sent before the bookmark. */
  size_t sentKeys(LoggedAttribute const& a) const;
  void bookmarkIs(LoggedAttribute const& a, Value key, size_t sentKeys);
  /** The rest of a string of which pieces have been sent. It holds the text that they were of. */
  std::optional<String8::IteratorConst> valueIter(LoggedAttribute const& a) const;
  void valueIterIs(LoggedAttribute const& a, String8::IteratorConst const& rest);
  /** Forgets the bookmark or the rest of a string. */
  void freeResyncState(LoggedAttribute const& a);
  /** Gives up a string that is under way, and owes the peer word of that. */
  void abort(LoggedAttribute const& a);
  /** Takes out the attribute of one such abort; null if none is owed. */
  LoggedAttribute const* pendingAbortDel();

  /** The entity's own announcement is owed, before everything else. */
  bool owesAnnouncement = false;
  /** The attribute that the flush is handling. */
  AttributeId attrId = 0;
  uint8_t moxDataBits = 0;
  bool isStopped() const { return moxDataBits & stopBit; }

  // The scheduler's notes.
  AttributeId resumeId = 0;
  /** It sends a first state, and has not been through its attributes once yet. */
  bool isFirstState = false;
  /** The last flush wrote nothing. */
  bool wasIdle = false;

 private:
  /** What an attribute needs beyond its bit. Most flow-outs never have one. */
  struct Pending {
    explicit Pending(LoggedAttribute const& a)
        : attribute(&a), dirtyKeys(KeyOrder{a.table->has(isOrdered)}) {}

    LoggedAttribute const* attribute;
    KeySet dirtyKeys;
    AnyValue bookmark;
    size_t sentKeys = 0;
    std::optional<String8::IteratorConst> valueIter;
    bool owesAbort = false;
    bool owesCopyAfterWalk = false;
  };

  void bitIs(LoggedAttribute const& a, bool on) {
    dirtyWord_ = on ? dirtyWord_ | a.bit : dirtyWord_ & ~a.bit;
  }
  Pending* pending(LoggedAttribute const& a) const {
    for (Pending& p : pending_) {
      if (p.attribute == &a) return &p;
    }
    return nullptr;
  }
  Pending& pendingIs(LoggedAttribute const& a);

  StreamAdapter& adapter_;
  TypeLog const& log_;
  uint64_t dirtyWord_ = 0;
  mutable std::forward_list<Pending> pending_;
};

}  // namespace Mox::NboAttrLog
