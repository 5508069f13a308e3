// What components and their hosts ask of each other: transaction servers, and frames for property pages.
#pragma once

#include "com/com_base.h"
#include "ws/ws_message.h"

// --- Transaction servers -----------------------------------------------------------------------------------

// The objects that it makes belong to the transaction of the component that asks.
class IObjectContext : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0x51372AE0, 0xCAE7, 0x11CF, {0xBE, 0x81, 0, 0xAA, 0, 0xA2, 0xFA, 0x25}};
    virtual int32_t CreateInstance(const KX_GUID& class_id, const KX_GUID& interface, void** out) = 0;
};

class IObjectControl : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0x51372AEC, 0xCAE7, 0x11CF, {0xBE, 0x81, 0, 0xAA, 0, 0xA2, 0xFA, 0x25}};
    virtual int32_t Activate() = 0;
    virtual void Deactivate() = 0;
    virtual int32_t CanBePooled() = 0;
};

// --- Property pages ----------------------------------------------------------------------------------------

class IPropertyPageSite : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0xB196B28C, 0xBAB4, 0x101A, {0xB6, 0x9C, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};
    virtual int32_t OnStatusChange(uint32_t flags) = 0;
    virtual int32_t GetLocaleID(uint32_t* out) = 0;
};

// The caller ends the texts with com_free.
struct ComPageInfo {
    char16_t* title;
    WsSize size;
    char16_t* description;
    char16_t* help_file;
    uint32_t help_context;
};

class IPropertyPage : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0xB196B28D, 0xBAB4, 0x101A, {0xB6, 0x9C, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};
    virtual int32_t SetPageSite(IPropertyPageSite* site) = 0;
    virtual int32_t Activate(WsWindow parent, const WsRect& rect, int32_t modal) = 0;
    virtual int32_t Deactivate() = 0;
    virtual int32_t GetPageInfo(ComPageInfo* out) = 0;
    virtual int32_t SetObjects(uint32_t count, KX_UNKNOWN** objects) = 0;
    virtual int32_t Show(uint32_t command) = 0;
    virtual int32_t Move(const WsRect& rect) = 0;
    virtual int32_t IsPageDirty() = 0;
    virtual int32_t Apply() = 0;
    virtual int32_t Help(const char16_t* folder) = 0;
    virtual int32_t TranslateAccelerator(WsMessage* message) = 0;
};
