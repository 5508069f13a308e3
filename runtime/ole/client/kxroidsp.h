// The dispatcher behind an OLE object: it connects to a server and calls its members.
//
// Its operations answer 0 or a code, and the KXROI_ functions 0 or a packed result (floor/kxroicodes.h). Any
// of them can run scripts, so the caller holds a reference meanwhile.
#pragma once

#include "core/context/obowned.h"
#include "ole/floor/kxroierror.h"
#include "ole/kxroi.h"

// --- Requests ----------------------------------------------------------------------------------------------

struct KXROI_CONNECTINFO {
    std::u16string_view class_name = {}; // a ProgID, a class id in braces, or one behind "clsid:"
    std::u16string_view file = {};
    std::u16string_view host = {};
};

// A result becomes that of the built-in function that runs in `ctx`.
struct KXROI_DISPATCHCALL {
    COB_THIS* ctx;
    const char16_t* name;
    uint32_t count = 0;
    const OB_NARRAY* arguments = nullptr; // With `noresultwanted!` among them the call asks for none.
};
struct KXROI_DISPATCHPROP {
    COB_THIS* ctx;
    const char16_t* name;
    std::span<const int32_t> indexes = {};
    const OBDATA* value = nullptr; // to be assigned
};

struct KXROI_LISTBOXINFO {
    // Any other value lists all functions.
    enum Filter : uint32_t { Methods = 0, ReadableProperties = 2, All = 7 };
    WsWindow list;
    bool is_combo_box;
    Filter filter;
};

// --- Controls ----------------------------------------------------------------------------------------------

// What a dispatcher asks of the control that it serves. The control's end cuts all links to it.
class KXROIDISPATCHERCONTROL {
public:
    KXROIDISPATCHERCONTROL(const KXROIDISPATCHERCONTROL&) = delete;

    // Connects the control's own dispatcher, by Assign. The result is 0 or a code.
    virtual int32_t UpdateDispatcher() = 0;
    // Exceptions and errors of the control's instance go the way of their namesakes in floor/kxroierror.h.
    virtual void FireExternalException(const KXROI_EXTERNAL_EXCEPTION& exception, KXROI_ANSWER* answer) = 0;
    virtual KXROI_HANDLING HandleRuntimeError(uint32_t error, const char16_t* member,
                                              const ComException& exception, bool result_wanted) = 0;

protected:
    KXROIDISPATCHERCONTROL() = default;
    ~KXROIDISPATCHERCONTROL() { *link_ = nullptr; }

private:
    friend class KXROIDISPATCHER;
    const std::shared_ptr<KXROIDISPATCHERCONTROL*> link_ = std::make_shared<KXROIDISPATCHERCONTROL*>(this);
};

// --- The dispatcher ----------------------------------------------------------------------------------------

class KXROIDISPATCHER : public HVCPPMEM {
public:
    // It is made with one reference.
    void AddRef() { ++references_; }
    void Release();

    KXROIDISPATCHERCONTROL* GetControl() const { return control_ ? *control_ : nullptr; }
    void SetControl(KXROIDISPATCHERCONTROL* control) { control_ = control ? control->link_ : nullptr; }

    // An attempt ends the connection that there is, even if it fails; a request that is refused as such
    // leaves it. A control's dispatcher refuses the first four.
    virtual int32_t OpenNew(std::u16string_view class_name) = 0;
    virtual int32_t Open(const KXROI_CONNECTINFO& request) = 0;
    virtual int32_t OpenNewRemote(const KXROI_CONNECTINFO& request) = 0;
    virtual int32_t OpenRemote(const KXROI_CONNECTINFO& request) = 0;
    virtual int32_t Assign(IDispatch* object) = 0;
    int32_t AssignDispatcher(const KXROIDISPATCHER& other) { return Assign(other.GetIDispatch()); }
    int32_t SetAutomationPointer(COB_THIS* ctx, const OBDATA& other);

    virtual void Clear() = 0;
    int32_t Disconnect(bool spares_control);

    // They are null without a connection. The last one has a control make it first.
    virtual IDispatch* GetIDispatch() const = 0;
    virtual Counted<KX_UNKNOWN> GetNativePointer() const = 0;
    Counted<IDispatch> Connection();

    // A server's exception goes to the event externalexception before it counts as a failure.
    virtual int32_t CallMethod(const KXROI_DISPATCHCALL& request) = 0;
    virtual int32_t GetProperty(const KXROI_DISPATCHPROP& request) = 0;
    virtual int32_t SetProperty(const KXROI_DISPATCHPROP& request) = 0;
    // For the last of them, when it has failed.
    KXROI_HANDLING HandleRuntimeError(uint32_t error, const char16_t* member, bool result_wanted);

    virtual int32_t EnumMethods(const KXROI_LISTBOXINFO& request) = 0;

    // The sort order lies above the 16 bits of the language.
    void SetLocale(uint32_t language, uint16_t sort_order) {
        locale_ = uint32_t{sort_order} << 16 | language;
    }
    uint32_t GetLocaleId() const { return locale_; }

protected:
    KXROIDISPATCHER(COB_THIS* ctx, OB_OBJECT* owner) : ctx_(ctx), owner_(owner) {}
    ~KXROIDISPATCHER() override { com_exception_clear(&exception_); }

    void FireExternalException(const ComException& exception, KXROI_ANSWER* answer);

    COB_THIS* const ctx_; // Context and owner may be null.
    const WeakHolder owner_;
    uint32_t locale_ = COM_SYSTEM_LOCALE;
    ComException exception_; // of the last call, if that has failed

private:
    uint32_t references_ = 1;
    std::shared_ptr<KXROIDISPATCHERCONTROL*> control_;
};

// That of an OLEObject, and the object to which it is connected. They are null for any other instance.
KXROIDISPATCHER* KXROI_DispatcherOfInstance(COB_THIS* ctx, OB_OBJECT* instance);
IDispatch* KXROI_ConnectedObject(COB_THIS* ctx, OB_OBJECT* instance);

// --- For modules -------------------------------------------------------------------------------------------

KX_API int32_t KXROI_DispatcherCreate(KXROIDISPATCHER** out);
KX_API int32_t KXROI_DispatcherDestroy(KXROIDISPATCHER* dispatcher);

KX_API int32_t KXROI_DispatcherOpenNew(KXROIDISPATCHER* dispatcher, const char16_t* class_name);
KX_API int32_t KXROI_DispatcherOpen(KXROIDISPATCHER* dispatcher, const KXROI_CONNECTINFO& request);
KX_API int32_t KXROI_DispatcherOpenNewRemote(KXROIDISPATCHER* dispatcher, const KXROI_CONNECTINFO& request);
KX_API int32_t KXROI_DispatcherOpenRemote(KXROIDISPATCHER* dispatcher, const KXROI_CONNECTINFO& request);
KX_API int32_t KXROI_DispatcherAssign(KXROIDISPATCHER* dispatcher, IDispatch* object); // It always gives 0.
KX_API int32_t KXROI_DispatcherClear(KXROIDISPATCHER* dispatcher);
