// Reference-counted text objects, which modules pass to each other. The operations keep their order.
#pragma once

#include <cstdint>

constexpr int32_t SHR_NO_INTERFACE = static_cast<int32_t>(0x80004002);
constexpr int32_t SHR_BAD_POINTER = static_cast<int32_t>(0x80004003);
constexpr int32_t SHR_OUT_OF_MEMORY = static_cast<int32_t>(0x8007000E);

class ShrObject {
public:
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0; // the last one ends the object

protected:
    ~ShrObject() = default;
};

class ShrString : public ShrObject {
public:
    virtual int32_t getText(const char16_t** text) const = 0; // belongs to the object
    // A new object with this text followed by the other's; the caller releases it.
    virtual int32_t join(const ShrString* other, ShrString** joined) const = 0;

protected:
    ~ShrString() = default;
};

// The object has one reference, the caller's. Negative on failure, with `out` null.
int32_t shr_string_create(const char16_t* text, ShrString** out);
