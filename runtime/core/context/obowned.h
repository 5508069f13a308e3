// The types by which native code owns pool blocks and holds instances. Ending one of them never runs a
// script.
#pragma once

#include "core/context/objapi.h"
#include "core/context/obmemory.h"

#include <memory>

// --- Pool blocks -------------------------------------------------------------------------------------------

struct PoolDeleter {
    COB_THIS* ctx = nullptr;
    void operator()(void* block) const { ob_free_memory(ctx, block); }
};

// It owns a block of one of the session's sub-pools, and must end before the session's memory.
template <class T>
using PoolPtr = std::unique_ptr<T, PoolDeleter>;

template <class T>
PoolPtr<T> ob_own(COB_THIS* ctx, T* block) {
    return PoolPtr<T>(block, PoolDeleter{ctx});
}

// --- Instances ---------------------------------------------------------------------------------------------

// A word that is registered with its instance, and so becomes null when the instance is destroyed: look at it
// again after anything that can run a script. It is used on the session's thread only.
template <OB_HOLDER_KIND KIND>
class Holder {
public:
    Holder(OB_OBJECT* instance = nullptr) { reset(instance); }
    Holder(const Holder& other) : Holder(other.instance_) {}
    Holder(Holder&& other) noexcept : Holder(other.instance_) { other.reset(); }
    ~Holder() { reset(); }
    Holder& operator=(Holder other) noexcept {
        reset(other.instance_);
        return *this;
    }

    OB_OBJECT* get() const { return instance_; }
    OB_OBJECT* operator->() const { return instance_; }
    explicit operator bool() const { return instance_; }
    bool operator==(const OB_OBJECT* instance) const { return instance_ == instance; }

    // An instance that has lost its last holder this way waits for the collector.
    void reset(OB_OBJECT* instance = nullptr) {
        if (instance_)
            instance_->removeReference(&instance_);
        instance_ = instance;
        if (instance_)
            instance_->insertReference(&instance_, KIND);
    }

    // Lets go, and destroys the instance at once when nothing else holds it. That runs its scripts.
    void release(COB_THIS* ctx) requires(KIND == OB_HOLDER_ROOT) { ob_clear_instance_ref(ctx, &instance_); }

private:
    OB_OBJECT* instance_ = nullptr;
};

using RootHolder = Holder<OB_HOLDER_ROOT>; // keeps the instance alive, unless a script destroys it
using WeakHolder = Holder<OB_HOLDER_WEAK>; // only sees it go
