// A counted holder of one of the shared library's objects, and the palette's record made of such holders.
#pragma once

#include "shr/text/shr_string_object.h"

#include <utility>

class SharedObjPtr {
public:
    SharedObjPtr() = default;
    explicit SharedObjPtr(const char16_t* text) { shr_string_create(text, &object_); } // empty on failure
    SharedObjPtr(const SharedObjPtr& other) : object_(other.object_) {
        if (object_)
            object_->AddRef();
    }
    SharedObjPtr(SharedObjPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    SharedObjPtr& operator=(SharedObjPtr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~SharedObjPtr() { reset(); }

    void reset() {
        if (ShrString* object = std::exchange(object_, nullptr))
            object->Release();
    }
    ShrString* get() const { return object_; }
    const char16_t* value() const {
        const char16_t* text = nullptr;
        return object_ && object_->getText(&text) >= 0 ? text : nullptr;
    }

private:
    ShrString* object_ = nullptr;
};

struct PaletteKeyRecord {
    SharedObjPtr names[4];
    uint32_t words[4] = {};
};
