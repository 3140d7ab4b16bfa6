// Reference-counted objects: the word that carries count and flags, and the base of every object.
// To "count" or "hold" an object is to own one of its references, and so to keep it alive.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace Mox {

class MoxType;

/** The reference word: the count in bits 0 to 28, flags above. A new object has count 1, which its
 *  creator owns. */
class VFPtrInterface {
 public:
  /** Counts change atomically while this is set. A host sets it before it starts threads. */
  static bool enableThreadSafePointers;

  VFPtrInterface(VFPtrInterface const&) = delete;
  VFPtrInterface& operator=(VFPtrInterface const&) = delete;

  /** Inlining is forced: in a large file the compiler would make a call, which costs more. */
  [[gnu::always_inline]] void referencesInc() const { referencesAdd(1); }
  /** Takes a reference, unless the last one is gone already, and tells whether it did. It is for an
   *  object that another thread may be releasing. The caller sees to it that the memory is not
   * freed meanwhile. */
  bool referencesIncIfHeld() const {
    uint32_t word = word_.load(std::memory_order_relaxed);
    do {
      if ((word & countBits) == 0 || isDying(word)) return false;
    } while (!word_.compare_exchange_weak(word, word + 1, std::memory_order_acq_rel,
                                          std::memory_order_relaxed));
    return true;
  }
  /** Keeps the object for ever, so that threads may share it although counts are not atomic. */
  void neverDispose() const { word_.store(doNotDisposeBit | permanentCount); }
  /** The number of references. A thread that reads 1 also sees what the former holders wrote. */
  uint32_t references() const {
    uint32_t const word = word_.load(std::memory_order_acquire);
    return word & (isDying(word) ? countBits & ~destructionBit : countBits);
  }

 protected:
  static constexpr uint32_t countBits = 0x1fffffff;
  /** The count of an object that is never disposed of. No real count is so high, and `permanentBit`
   *  stays set in it although racing threads lose increments or decrements. */
  static constexpr uint32_t permanentCount = 0x18000000;
  static constexpr uint32_t permanentBit = 0x10000000;
  /** Set once the destructors have begun. It is a bit of the count, which a dying object with its
   *  few references does not need. */
  static constexpr uint32_t destructionBit = 0x08000000;
  static constexpr uint32_t notificationActiveBit = 0x20000000;
  /** While this is set, a count of 0 does not destroy the object. It is set during the disposal,
   *  and for ever by `neverDispose`. */
  static constexpr uint32_t doNotDisposeBit = 0x40000000;
  static constexpr uint32_t markedForDeletionBit = 0x80000000;
  static constexpr uint32_t zeroTestBits = countBits | doNotDisposeBit;

  constexpr VFPtrInterface() = default;
  ~VFPtrInterface() = default;

  static bool isDying(uint32_t word) {
    return (word & (doNotDisposeBit | permanentBit)) == doNotDisposeBit;
  }
  uint32_t word() const { return word_.load(std::memory_order_relaxed); }
  bool hasFlag(uint32_t bit) const { return word() & bit; }

  /** Adds to the count, and returns the new word. */
  [[gnu::always_inline]] uint32_t referencesAdd(uint32_t n) const {
    if (enableThreadSafePointers) [[unlikely]] {
      return word_.fetch_add(n, std::memory_order_acq_rel) + n;
    }
    uint32_t const word = word_.load(std::memory_order_relaxed) + n;
    word_.store(word, std::memory_order_relaxed);
    return word;
  }

  /** Sets or clears a flag, and returns the new word. While counts are atomic this is one step, so
   *  that no count change of another thread is lost. */
  uint32_t flagIs(uint32_t bit, bool on) const {
    if (enableThreadSafePointers) {
      return on ? word_.fetch_or(bit) | bit : word_.fetch_and(~bit) & ~bit;
    }
    uint32_t const old = word_.load(std::memory_order_relaxed);
    uint32_t const word = on ? old | bit : old & ~bit;
    word_.store(word, std::memory_order_relaxed);
    return word;
  }

 private:
  mutable std::atomic<uint32_t> word_{1};
};

/** Base of every framework object. */
class PtrInterface : public VFPtrInterface {
 public:
  class NotifieeConst;
  class Notifiee;

  static MoxType* _fwkType();

  virtual void hasNotificationActiveIs(bool on) { flagIs(notificationActiveBit, on); }
  virtual uint32_t moxAuditErrors(uint32_t) const { return 0; }
  virtual uint32_t auditErrors(uint32_t n) const {
    return static_cast<int32_t>(n) < 0 ? 0 : moxAuditErrors(n);
  }
  /** The last reference is gone. An override may take a new one, and the object lives on. */
  virtual void zeroReferencesIs(bool) {}
  virtual MoxType* fwkType() const { return _fwkType(); }
  virtual ~PtrInterface();

  /** Releases one reference. Returns the `zeroTestBits` of the new word; after a 0 the object may
   *  be gone. */
  [[gnu::always_inline]] uint32_t referencesDec() const {
    uint32_t const left = referencesAdd(~0u) & zeroTestBits;
    if (left == 0) [[unlikely]]
      handleZeroRef();
    return left;
  }

  /** Takes a reference that is never given back. */
  void referencesLeak() const { referencesInc(); }

  bool moxMarkedForDeletion() const { return hasFlag(markedForDeletionBit); }
  void moxMarkedForDeletionIs(bool on) const { flagIs(markedForDeletionBit, on); }

  /** True from the loss of the last reference on. `zeroReferencesIs` may still revive the object.
   */
  bool isBeingDisposed() const { return isDying(word()); }
  /** True while the destructors run: no reference that is taken now may outlast them. */
  bool isBeingDestroyed() const { return isBeingDisposed() && hasFlag(destructionBit); }

 protected:
  PtrInterface() = default;

 private:
  void handleZeroRef() const;
};

}  // namespace Mox
