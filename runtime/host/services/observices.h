// What a host can put behind the service objects that its provider (OB_ICONTEXT) hands out. It stores the
// interface in the object's field `__interface`, with one reference that the object's end gives back. Without
// one the engine answers by itself.
//
// Texts and arrays that a host gives are blocks of the session's l-value sub-pool, and are taken over.
#pragma once

#include "core/context/objapi.h"
#include "kx_unknown.h"

constexpr int32_t KX_NOT_IMPLEMENTED = static_cast<int32_t>(0x80004001);

// A method that answers KX_NOT_IMPLEMENTED leaves the question to the engine.
class OB_ICONTEXTINFO : public KX_UNKNOWN {
public:
    virtual int32_t GetName(COB_THIS* ctx, char16_t** out) = 0;
    virtual int32_t GetShortName(COB_THIS* ctx, char16_t** out) = 0;
    virtual int32_t GetCompanyName(COB_THIS* ctx, char16_t** out) = 0;
    virtual int32_t GetVersionName(COB_THIS* ctx, char16_t** out) = 0;
    virtual int32_t GetMajorVersion(COB_THIS* ctx, int16_t* out) = 0;
    virtual int32_t GetMinorVersion(COB_THIS* ctx, int16_t* out) = 0;
    virtual int32_t GetFixesVersion(COB_THIS* ctx, int16_t* out) = 0;
    virtual int32_t GetHostObject(COB_THIS* ctx, OB_OBJECT** out) = 0;

protected:
    ~OB_ICONTEXTINFO() = default;
};

// So does this one.
class OB_ICONTEXTKEYWORD : public KX_UNKNOWN {
public:
    virtual int32_t GetContextKeywords(COB_THIS* ctx, const char16_t* name, OB_NARRAY** out) = 0;

protected:
    ~OB_ICONTEXTKEYWORD() = default;
};

// Each gives 0 on success. The host calls InternetData of the result object itself.
class OB_IINTERNET : public KX_UNKNOWN {
public:
    virtual int32_t GetURL(COB_THIS* ctx, const char16_t* url, OB_OBJECT* result) = 0;
    // The length counts units of two bytes.
    virtual int32_t PostURL(COB_THIS* ctx, const char16_t* url, const void* data, uint32_t length,
                            const char16_t* headers, OB_OBJECT* result) = 0;
    virtual int32_t HyperlinkToURL(COB_THIS* ctx, const char16_t* url) = 0;

protected:
    ~OB_IINTERNET() = default;
};

// Makes the blob for a call of InternetData. It gives 1, or 0 without memory.
KX_API uint32_t ob_inet_binary_arg(COB_THIS* ctx, OBDATA* out, const void* data, uintptr_t unused,
                                   uint32_t length);

// --- For the services' own functions -----------------------------------------------------------------------

template <class Interface>
Interface* ob_service_interface(COB_THIS* ctx, OB_OBJECT* service, uint32_t field) {
    return service ? reinterpret_cast<Interface*>(ob_get_longptr_field(ctx, service, field)) : nullptr;
}

// The body of the built-in function that a service calls when it ends.
uint32_t ob_release_service_interface(COB_THIS* ctx, uint32_t field);
