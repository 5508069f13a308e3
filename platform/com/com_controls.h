// Controls: embedded objects that raise events, and ask their container for ambient properties.
#pragma once

#include "com/com_embedded_object.h"
#include "com/com_types.h"
#include "ws/ws_menu.h"

// clang-format off
constexpr int32_t
    DISPID_ERROREVENT = -608,
    DISPID_AMBIENT_BACKCOLOR = -701, DISPID_AMBIENT_DISPLAYNAME = -702, DISPID_AMBIENT_FONT = -703,
    DISPID_AMBIENT_FORECOLOR = -704, DISPID_AMBIENT_LOCALEID = -705, DISPID_AMBIENT_MESSAGEREFLECT = -706,
    DISPID_AMBIENT_SCALEUNITS = -707, DISPID_AMBIENT_TEXTALIGN = -708, DISPID_AMBIENT_USERMODE = -709,
    DISPID_AMBIENT_UIDEAD = -710, DISPID_AMBIENT_SHOWGRABHANDLES = -711, DISPID_AMBIENT_SHOWHATCHING = -712,
    DISPID_AMBIENT_DISPLAYASDEFAULT = -713, DISPID_AMBIENT_SUPPORTSMNEMONICS = -714, DISPID_AMBIENT_AUTOCLIP = -715;
// clang-format on
constexpr uint32_t CTRLINFO_EATS_RETURN = 1, CTRLINFO_EATS_ESCAPE = 2;
// A flag for IOleControlSite::TransformCoords: from hundredths of a millimetre to the container's
// units.
constexpr uint32_t XFORMCOORDS_HIMETRICTOCONTAINER = 4;
// Combined into `which` of IVBGetControl::EnumControls, it reverses the direction of the
// enumeration.
constexpr uint32_t GC_WCH_FREVERSEDIR = 0x08000000;
// WM_COMMAND, 0x0111, for example, reaches the control as 0x2111, which keeps it apart from a
// command sent by the control's own children.
constexpr uint32_t OCM__BASE = 0x2000; // It is added to a message that is reflected to its control.

// The ids built here differ in their first field alone. Interfaces below that belong to another
// family spell theirs out in full.
constexpr KX_GUID com_control_id(uint32_t number) {
    return {number, 0xBAB4, 0x101A, {0xB6, 0x9C, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};
}

// `flags` combines the CTRLINFO_ bits, which tell the container that the control wants Return or
// Escape for itself.
struct ComControlInfo {
    WsAccelerators mnemonics = 0; // They stay the control's.
    uint32_t flags = 0;
};
// The container's units may be coarser than pixels, so a point in them needs fractions.
struct ComRealPoint {
    float x = 0;
    float y = 0;
};

// --- The control's side ------------------------------------------------------------------------------------

class IOleControl : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_control_id(0xB196B288);
    virtual int32_t GetControlInfo(ComControlInfo* out) = 0;
    virtual int32_t OnMnemonic(const WsMessage& message) = 0;
    // `id` is one of the DISPID_AMBIENT_ values, or DISPID_UNKNOWN when several may have changed.
    // The control then asks its container for the new value, as the call doesn't carry it.
    virtual int32_t OnAmbientPropertyChange(int32_t id) = 0;
    // Calls come in pairs, and freezes nest: after two with true, events flow again only after two
    // with false.
    virtual int32_t FreezeEvents(bool freeze) = 0;
};

class IProvideClassInfo : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_control_id(0xB196B283);
    // The type information comes with a reference that the caller releases.
    virtual int32_t GetClassInfo(ITypeInfo** out) = 0;
};

class IConnectionPoint : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_control_id(0xB196B286);
    virtual int32_t Advise(KX_UNKNOWN* sink, uint32_t* cookie) = 0;
    virtual int32_t Unadvise(uint32_t cookie) = 0;
};

class IConnectionPointContainer : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_control_id(0xB196B284);
    virtual int32_t FindConnectionPoint(const KX_GUID& interface, IConnectionPoint** out) = 0;
};

// One event interface of a control, as FindConnectionPoint hands it out. Containers connect
// through Advise, and the control reaches the connected sinks through the public member.
template <class Sink>
class ComConnectionPoint final : public ComObject<IConnectionPoint> {
public:
    int32_t Advise(KX_UNKNOWN* sink, uint32_t* cookie) override {
        // The sink is asked for the event interface here, once, so that raising an event needs no
        // further query. A null sink, or one that lacks the interface, arrives at `add` as an
        // empty holder.
        return sinks.add(com_query<Sink>(sink), cookie);
    }
    int32_t Unadvise(uint32_t cookie) override { return sinks.remove(cookie); }

    ComSinks<Sink> sinks;
};

class ISpecifyPropertyPages : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_control_id(0xB196B28B);
    virtual int32_t GetPages(std::vector<KX_GUID>* classes) = 0;
};

// --- The container's side ----------------------------------------------------------------------------------

class IOleControlSite : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_control_id(0xB196B289);
    virtual int32_t OnControlInfoChanged() = 0;
    virtual int32_t LockInPlaceActive(bool lock) = 0;
    virtual int32_t GetExtendedControl(IDispatch** out) = 0;
    // Both points are passed by address because `flags` chooses the direction: with
    // XFORMCOORDS_HIMETRICTOCONTAINER, `extent` is read and `in_container` is written.
    virtual int32_t TransformCoords(WsPoint* extent, ComRealPoint* in_container, uint32_t flags) = 0;
    // The control offers its container a key that it may want first; S_OK means that the container
    // used it, and S_FALSE leaves it to the control.
    virtual int32_t TranslateAccelerator(const WsMessage& message) = 0;
    virtual int32_t OnFocus(bool has_focus) = 0;
    virtual int32_t ShowPropertyFrame() = 0;
};

// A control asks with OnRequestEdit before a bindable property changes, while the old value still
// stands, and reports with OnChanged once the new one can be read.
class IPropertyNotifySink : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0x9BFBBC02, 0xEFF1, 0x101A, {0x84, 0xED, 0, 0xAA, 0, 0x34, 0x1D, 0x07}};
    virtual int32_t OnChanged(int32_t id) = 0;
    virtual int32_t OnRequestEdit(int32_t id) = 0; // S_FALSE forbids the change.
};

// For a control that frames others. The first method gets a message before the control handles it,
// the second one afterwards.
class ISimpleFrameSite : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0x742B0E01, 0x14E6, 0x101B, {0x91, 0x4E, 0, 0xAA, 0, 0x30, 0x0C, 0xAB}};
    virtual int32_t PreMessageFilter(const WsMessage& message, intptr_t* result) = 0;
    virtual int32_t PostMessageFilter(const WsMessage& message, intptr_t* result) = 0;
};

class IVBGetControl : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0x40A050A0, 0x3C31, 0x101B, {0xA8, 0x2E, 8, 0, 0x2B, 0x2B, 0x23, 0x37}};
    virtual int32_t EnumControls(uint32_t flags, uint32_t which, IEnumUnknown** out) = 0;
};
