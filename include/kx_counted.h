// Objects that threads share by counting references, and the holder of one such reference.
#pragma once

#include "kx_unknown.h"

#include <atomic>
#include <utility>

// Made with `new` and without a reference; the last one that is released ends it.
template <class Interface = KX_UNKNOWN>
class KX_COUNTED : public Interface {
public:
    KX_COUNTED(const KX_COUNTED&) = delete;
    KX_COUNTED& operator=(const KX_COUNTED&) = delete;

    int32_t QueryInterface(const KX_GUID&, void** out) override {
        *out = nullptr;
        return KX_NO_INTERFACE;
    }
    uint32_t AddRef() override { return ++references_; }
    uint32_t Release() override {
        const uint32_t left = --references_;
        if (left == 0)
            delete this;
        return left;
    }
    // Fails at the count 0, when the object is on its way out.
    [[nodiscard]] bool tryAddRef() {
        uint32_t count = references_;
        while (count && !references_.compare_exchange_weak(count, count + 1)) {
        }
        return count != 0;
    }

protected:
    KX_COUNTED() = default;
    virtual ~KX_COUNTED() = default;

    uint32_t referenceCount() const { return references_; } // for logs: it may change at any moment

private:
    std::atomic<uint32_t> references_ = 0;
};

template <class Object>
class Counted {
public:
    Counted(Object* object = nullptr) : object_(object) {
        if (object_)
            object_->AddRef();
    }
    Counted(const Counted& other) : Counted(other.object_) {}
    Counted(Counted&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    Counted& operator=(Counted other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~Counted() {
        if (object_)
            object_->Release();
    }

    // Takes over a reference that the caller has.
    static Counted adopt(Object* object) {
        Counted holder;
        holder.object_ = object;
        return holder;
    }
    // Holds an object found in a list that doesn't count it, or nothing when it is on its way out. The caller
    // has the lock under which the object's destructor leaves that list.
    static Counted tryHold(Object* object) { return adopt(object && object->tryAddRef() ? object : nullptr); }
    // Hands the reference to the caller.
    [[nodiscard]] Object* detach() { return std::exchange(object_, nullptr); }

    // Lets go, and gives the place for an out-parameter that comes with a reference.
    Object** receive() {
        *this = nullptr;
        return &object_;
    }

    Object* get() const { return object_; }
    Object* operator->() const { return object_; }
    Object& operator*() const { return *object_; }
    explicit operator bool() const { return object_; }
    bool operator==(const Counted&) const = default;

private:
    Object* object_;
};
