// Counted pointers to framework objects.
#pragma once

#include <concepts>
#include <cstddef>
#include <utility>

namespace Mox {

[[noreturn]] void throwRangeException(char const* message);

template <class T>
class ValidPtr;

/** Owns one reference on its target, unless it is null. */
template <class T>
class Ptr {
 public:
  Ptr() = default;
  Ptr(std::nullptr_t) {}
  Ptr(T* p) : p_(p) { inc(); }
  Ptr(Ptr const& other) : p_(other.p_) { inc(); }
  Ptr(Ptr&& other) noexcept : p_(std::exchange(other.p_, nullptr)) {}
  template <class U>
  requires std::convertible_to<U*, T*> Ptr(Ptr<U> const& other) : p_(other.ptr()) { inc(); }
  template <class U>
  requires std::convertible_to<U*, T*> Ptr(Ptr<U>&& other)
  noexcept : p_(other.release()) {}
  /** A `ValidPtr` is copied where others are moved, because it may not become null. */
  template <class U>
  requires std::convertible_to<U*, T*> Ptr(ValidPtr<U>&& other)
  noexcept : Ptr(other.ptr()) {}
  [[gnu::always_inline]] ~Ptr() {
    if (p_) p_->referencesDec();
  }

  /** Takes over the reference that the creator of `p` owns. */
  static Ptr adopt(T* p) {
    Ptr adopted;
    adopted.p_ = p;
    return adopted;
  }

  Ptr& operator=(Ptr const& other) {
    ptrAssign(other.p_);
    return *this;
  }
  Ptr& operator=(Ptr&& other) noexcept {
    Ptr old(std::move(other));
    std::swap(p_, old.p_);
    return *this;
  }
  template <std::same_as<T> U>
  Ptr& operator=(ValidPtr<U>&& other) noexcept {
    ptrAssign(other.ptr());
    return *this;
  }

  /** The new target is referenced before the old one is released, which may have kept it alive. */
  void ptrAssign(T* p) {
    if (p == p_) return;
    if (p) p->referencesInc();
    if (T* const old = std::exchange(p_, p)) old->referencesDec();
  }

  T* ptr() const { return p_; }
  T* operator->() const { return p_; }
  T& operator*() const { return *p_; }
  explicit operator bool() const { return p_ != nullptr; }

  /** Gives the reference to the caller. */
  [[nodiscard]] T* release() { return std::exchange(p_, nullptr); }

 private:
  void inc() const {
    if (p_) p_->referencesInc();
  }

  T* p_ = nullptr;
};

template <class T, class U>
bool operator==(Ptr<T> const& a, Ptr<U> const& b) {
  return a.ptr() == b.ptr();
}
template <class T>
bool operator==(Ptr<T> const& a, std::nullptr_t) {
  return a.ptr() == nullptr;
}
template <class T, class U>
requires std::equality_comparable_with<T*, U*>
bool operator==(Ptr<T> const& a, U* b) {
  return a.ptr() == b;
}

template <class T>
inline constexpr bool isPtr = false;
template <class T>
inline constexpr bool isPtr<Ptr<T>> = true;

/** A counted pointer that is never null. */
template <class T>
class ValidPtr : public Ptr<T> {
 public:
  ValidPtr(Ptr<T> p) : Ptr<T>(std::move(p)) {
    if (!*this) throwRangeException("null ValidPtr");
  }
  ValidPtr(T* p) : ValidPtr(Ptr<T>(p)) {}
  ValidPtr(ValidPtr const&) = default;
  ValidPtr& operator=(ValidPtr const&) = default;

 private:
  // These could make the pointer null.
  using Ptr<T>::ptrAssign;
  using Ptr<T>::release;
};

/** Creates an object and adopts the reference that comes with it. */
template <class T, class... Args>
Ptr<T> make(Args&&... args) {
  return Ptr<T>::adopt(new T(std::forward<Args>(args)...));
}

template <class T, class U>
Ptr<T> ptrCast(Ptr<U> const& p) {
  return Ptr<T>(dynamic_cast<T*>(p.ptr()));
}

}  // namespace Mox
