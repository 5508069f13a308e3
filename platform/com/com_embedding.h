// Objects that lie in another's document.
#pragma once

#include "com/com_base.h"

constexpr uint32_t USERCLASSTYPE_FULL = 1;

class IOleObject : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x112);
    virtual int32_t GetUserType(uint32_t form, char16_t** out) = 0; // The caller ends it with com_free.
};
