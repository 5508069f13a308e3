// The shape that objects handed between modules have in common: an interface is asked for by its id,
// references are counted.
#pragma once

#include "kx_errors.h"

#include <array>

struct KX_GUID {
    uint32_t data1;
    uint16_t data2;
    uint16_t data3;
    std::array<uint8_t, 8> data4;

    bool operator==(const KX_GUID&) const = default;
};

inline constexpr KX_GUID IID_IUnknown = {0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

class KX_UNKNOWN {
public:
    virtual int32_t QueryInterface(const KX_GUID& interface, void** out) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

protected:
    ~KX_UNKNOWN() = default;
};
