// The life of a control and of the object in it, and the sites that every object meets.
#include "ole/hosting/kxolecontrol.h"

#include "classes/instances/obcreate.h"
#include "com/com_classes.h"
#include "kx_settings.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/floor/kxoledata.h"
#include "ole/floor/kxoleservices.h"
#include "ole/hosting/kxolecontainer.h"
#include "ole/hosting/kxolecontroldialogs.h"
#include "shr/services/shr_log.h"

#include <cmath>

// --- Sites -------------------------------------------------------------------------------------------------

class KXOLECONTROL::KXIADVISESINK final : public SiteObject<IAdviseSink> {
public:
    using SiteObject::SiteObject;

    // Data changes are posted, while the notices below go through notify. Without an object or
    // outside user mode they are dropped.
    int32_t OnDataChange() override {
        if (control_.content_.object && control_.in_user_mode())
            control_.Site()->PostNotice(KXROI_NOTICE::DataChange);
        return S_OK;
    }
    int32_t OnViewChange() override {
        hold()->on_view_change();
        return S_OK;
    }
    int32_t OnRename() override { return tell(KXROI_NOTICE::Rename); }
    int32_t OnSave() override { return tell(KXROI_NOTICE::Save); }
    int32_t OnClose() override { return tell(KXROI_NOTICE::Close); }

private:
    int32_t tell(KXROI_NOTICE notice) {
        hold()->notify(notice);
        return S_OK;
    }
};

class KXOLECONTROL::KXIOLECLIENTSITE final : public SiteObject<IOleClientSite> {
public:
    using SiteObject::SiteObject;

    int32_t SaveObject() override {
        // One hold spans the notice and the save, since a handler of the notice may destroy the
        // control in between.
        const auto control = hold();
        if (control->content_.object)
            control->notify(KXROI_NOTICE::SaveObject);
        return control->Save() ? E_FAIL : S_OK;
    }
    int32_t GetMoniker(ComMoniker* out) override {
        *out = {};
        return control_.is_document() ? E_NOTIMPL : E_FAIL;
    }
    int32_t GetContainer(IOleContainer** out) override {
        *out = nullptr;
        if (control_.is_document())
            return E_NOTIMPL;
        // doc_window_ is null once the control is destroyed or abandoned, and an object that still
        // has the site then gets E_FAIL.
        return control_.doc_window_ ? com_give(control_.doc_window_->GetContainer().get(), out) : E_FAIL;
    }
    int32_t ShowObject() override {
        // An object that is active in place paints its own window; otherwise the control has to
        // draw the new look.
        if (!control_.is_document() && !control_.IsInPlace()) {
            control_.Invalidate();
            control_.Site()->InvalidateControl();
        }
        return S_OK;
    }
    int32_t OnShowWindow(bool) override { return ShowObject(); }
    int32_t RequestNewObjectLayout() override {
        const auto control = hold();
        if (control->is_document())
            return S_OK;
        const WsSize size = control->natural_size();
        if (size.empty())
            return E_FAIL;
        return control->InPlaceSetObjectRects(WsRect::of(size), control->Site()->GetPosRect()) ? E_FAIL
                                                                                               : S_OK;
    }
};

class KXOLECONTROL::KXIOLECONTROLSITE final : public SiteObject<IOleControlSite> {
public:
    using SiteObject::SiteObject;

    int32_t OnControlInfoChanged() override {
        ComControlInfo info;
        // Read into a local, so that a failing object leaves the earlier information in place.
        if (com_invoke(control_.content_.object, &IOleControl::GetControlInfo, &info) >= 0)
            control_.held_.control_info = info;
        return S_OK;
    }
    int32_t LockInPlaceActive(bool lock) override {
        constexpr uint32_t LOCKED = 85, UNLOCKED = 86;
        const auto control = hold();
        InPlace& state = control->in_place_;
        // Unlocking at zero subtracts nothing: 2 locks become 1, but 0 stays 0, so a surplus
        // unlock can't make the count negative.
        state.locks += lock ? 1 : -(state.locks > 0);
        // A deactivation that came due during a lock is carried out when the last lock goes. If it
        // fails, it stays due, and the next call that finds no locks tries again.
        if (!state.locks && state.is_deactivation_due && !control->InPlaceDeactivate(false))
            state.is_deactivation_due = false;
        if (control->callback)
            control->callback(lock ? LOCKED : UNLOCKED, control->callback_data);
        return S_OK;
    }
    int32_t GetExtendedControl(IDispatch** out) override {
        com_give(control_.in_user_mode() ? control_.sites_.extender : nullptr, out);
        return *out ? S_OK : E_FAIL;
    }
    int32_t TransformCoords(WsPoint* extent, ComRealPoint* in_container, uint32_t flags) override {
        if (!extent || !in_container)
            return E_POINTER;
        // Calls without this flag are taken for the way from the container to HIMETRIC. Fractions
        // are rounded to whole pixels first, so 10.5 counts as 11.
        if (flags & XFORMCOORDS_HIMETRICTOCONTAINER)
            *in_container = {static_cast<float>(KXOLE_HimetricToPixelsX(extent->x)),
                             static_cast<float>(KXOLE_HimetricToPixelsY(extent->y))};
        else
            *extent = {KXOLE_PixelsToHimetricX(std::lround(in_container->x)),
                       KXOLE_PixelsToHimetricY(std::lround(in_container->y))};
        return S_OK;
    }
    int32_t TranslateAccelerator(const WsMessage&) override { return E_NOTIMPL; }
    int32_t OnFocus(bool) override { return S_OK; }
    int32_t ShowPropertyFrame() override { return hold()->show_property_frame(); }
};

class KXOLECONTROL::KXISIMPLEFRAMESITE final : public SiteObject<ISimpleFrameSite> {
public:
    using SiteObject::SiteObject;

    int32_t PreMessageFilter(const WsMessage& message, intptr_t* result) override {
        *result = hold()->ReflectMessage(message).value_or(0);
        return S_OK;
    }
    int32_t PostMessageFilter(const WsMessage&, intptr_t*) override { return S_FALSE; }
};

void KXOLECONTROL::add_object_sites() {
    sites_.advise = add_site<KXIADVISESINK>();
    sites_.client = add_site<KXIOLECLIENTSITE>();
    sites_.control = add_site<KXIOLECONTROLSITE>();
    sites_.simple_frame = add_site<KXISIMPLEFRAMESITE>();
}

// IUnknown leads to the client site each time, as COM tells whether two objects are one by
// comparing that pointer.
int32_t KXOLECONTROL::QueryInterface(const KX_GUID& interface, void** out) {
    *out = interface == IID_IUnknown ? sites_.client : nullptr;
    const auto offer = [&]<class... Interfaces>(Interfaces*... sites) {
        ((*out = interface == Interfaces::IID ? sites : *out), ...);
    };
    offer(sites_.client, sites_.advise, sites_.frame, sites_.document_window, sites_.in_place, sites_.control,
          sites_.changes, sites_.ambient, sites_.simple_frame);
    if (is_document() && in_user_mode())
        offer(sites_.document);
    // The fallback answers for itself, result and count included. The AddRef below is for the
    // control's own sites, and counts the control as a whole.
    if (!*out)
        return com_invoke(fallback, &KX_UNKNOWN::QueryInterface, interface, out);
    AddRef();
    return S_OK;
}

// True means that the caller may go on. That is also the answer when nobody is asked, after
// Destroy or outside user mode; only a site's refusal gives false.
bool KXOLECONTROL::notify(KXROI_NOTICE notice) {
    return is_destroyed_ || !in_user_mode() || Site()->Notify(notice);
}

// --- Life --------------------------------------------------------------------------------------------------

KXOLECONTROL::KXOLECONTROL(const KXROI_CONTROLCREATE& request)
    : callback(request.callback), callback_data(request.callback_data), ctx_(request.ctx),
      instance_(request.instance), display_name_(request.display_name.substr(0, KXROI_LONGEST_HOST_NAME)),
      application_name_(request.application_name.substr(0, KXROI_LONGEST_HOST_NAME)),
      class_name_(request.class_name) {
    // The order matters: the document window is asked of the site, and the client site must exist
    // before it can be entered in that window's list.
    SetSite(request.site);
    add_object_sites();
    add_in_place_sites();
    add_drag_sites();
    add_ambient_sites();
    add_event_sites();
    doc_window_ = KXOLEDOCWINDOW::Add(site_->GetDocumentWindow(), sites_.client);

    OB_OBJECT* child = nullptr;
    if (instance_)
        ob_instantiate_child_object(ctx_, instance_.get(), classes::oleobject, fields::omcontrol::object,
                                    &child);
    dispatcher_ = child ? KXROI_DispatcherOfInstance(ctx_, child) : nullptr;
    // With a child object the dispatcher is the one of that instance, otherwise a new one is
    // created. KXROI_DispatcherCreate answers 0 for success; should it fail, the control goes on
    // without automation, so other methods test dispatcher_ before use.
    if (dispatcher_ || !KXROI_DispatcherCreate(dispatcher_.receive()))
        dispatcher_->SetControl(this);
    if (in_user_mode())
        KXRO_SetUpErrorNotificationEvents(ctx_, instance_.get(), &error_event_, &exception_event_);
}

// Works once; later calls return at the exchange. The object is ended while the site is still
// there, since saving and closing ask it. Pointers are cleared before the calls that end what they
// point to, and the dispatcher is told to forget a control that it may outlive. Release comes last
// because it can delete this.
void KXOLECONTROL::Destroy() {
    if (std::exchange(is_destroyed_, true))
        return;
    SetIsDropTarget(false);
    end_object();
    if (doc_window_)
        std::exchange(doc_window_, nullptr)->Remove(sites_.client);
    if (dispatcher_)
        std::exchange(dispatcher_, nullptr)->SetControl(nullptr);
    SetSite(nullptr);
    callback = nullptr;
    instance_.reset();
    ctx_ = nullptr;
    if (KXROIAPPLICATION* application = KXROI_GetThreadApplication())
        application->FreeUnusedLibraries();
    Release();
}

// Here the site is replaced before the object ends, the reverse of Destroy, so that saving and
// closing reach only the default site. The record of the document window is let go without Remove.
void KXOLECONTROL::abandon() {
    SetIsDropTarget(false);
    SetSite(nullptr);
    end_object();
    doc_window_ = nullptr;
}

uint32_t KXOLECONTROL::Release() {
    const uint32_t left = --references_;
    if (!left)
        delete this;
    return left;
}

// A default site fills in for null, so Site() can be used without a test, even after Destroy.
void KXOLECONTROL::SetSite(Counted<IROIControlSite> site) {
    site_ = site ? site : new IROIControlSite;
}

// is_drop_target_ keeps its value while the window's drop target is taken away. EnterWindow reads
// it to restore the state in the next window.
void KXOLECONTROL::LeaveWindow() {
    com_set_drop_target(Site()->GetControlWindow(), nullptr);
    InPlaceDeactivate(true);
}

void KXOLECONTROL::EnterWindow() {
    SetIsDropTarget(is_drop_target_);
    activate_when_visible();
}

// --- The object's coming and going -------------------------------------------------------------------------

static bool class_wants_its_own_size(const KX_GUID& class_id) {
    // A missing value counts as no; only the first character is looked at, so "1" and "10" both
    // say yes.
    return com_registry_text(com_class_key(class_id) + u"\\DisplayMode", u"SizeMode")
        .value_or(u"")
        .starts_with(u'1');
}

// The local reference keeps the object alive through the calls below, which can run foreign code,
// and lets the method notice that the content has been replaced meanwhile.
void KXOLECONTROL::set_up() {
    const Counted<IOleObject> object = content_.object;
    KXOLE_AddActiveObject();
    // A control already had its site from TakeControl or load_control.
    if (!content_.is_control)
        com_invoke(object, &IOleObject::SetClientSite, sites_.client);
    held_.status = content_.Status();
    if (content_.is_control && com_query<IOleControl>(object.get())) {
        // Calls the control's own site as though the object had reported a change, which fetches
        // the first control information.
        sites_.control->OnControlInfoChanged();
        display_type_ = enums::omdisplaytype::displayascontent;
        if (class_wants_its_own_size(content_.ClassId()))
            size_mode_ = enums::sizemode::clip;
        connect_events();
        SetUpOCXProperties();
    }
    if (std::getenv(settings::preloaded_controls))
        com_run(object);
    // If another object has come in meanwhile, the rest of the setup would connect the sinks to
    // the wrong one.
    if (content_.object != object)
        return;

    com_invoke(object, &IViewObject::SetAdvise, DVASPECT_CONTENT, sites_.advise);
    com_invoke(object, &IOleObject::Advise, sites_.advise, &held_.cookie);
    // ADVF_NODATA asks for bare notices, so the object needn't render data with each change. The
    // cookies are kept for tear_down.
    com_invoke(object, &IDataObject::DAdvise, ComFormat{.medium = TYMED_NULL}, ADVF_NODATA, sites_.advise,
               &held_.data_cookie);
    com_invoke(object, &IOleObject::SetHostNames, application_name_.c_str(), display_name_.c_str());
    if (content_.IsLink())
        set_up_link();
    else
        com_invoke(object, &IRunnableObject::SetContainedObject, true);

    // In HIMETRIC, with 2540 to the inch: 7620 by 5080 is 3 by 2 inches. Used only in design, for
    // a control that reports no size and would otherwise have nothing to show.
    constexpr WsSize DEFAULT_EXTENT = {7620, 5080};
    if (content_.is_control && !in_user_mode() && natural_size().empty())
        com_invoke(object, &IOleObject::SetExtent, DVASPECT_CONTENT, DEFAULT_EXTENT);
    fit_control();
    UpdateObjectRect();
    activate_when_visible();
    Site()->InvalidateControl();
}

void KXOLECONTROL::set_up_link() {
    const bool is_automatic = link_update == enums::omlinkupdateoptions::linkupdateautomatic;
    com_invoke(content_.object, &IOleLink::SetUpdateOptions,
               is_automatic ? OLEUPDATE_ALWAYS : OLEUPDATE_ONCALL);
    if (is_automatic)
        UpdateLinksDialog();
}

int32_t KXOLECONTROL::UpdateLinksDialog() {
    const Counted<IOleObject> link = content_.IsLink() ? content_.object : nullptr;
    // Each test ends the work if it succeeds: no link, a link that is up to date, or an update
    // that works. Only a link whose source can't be reached gets to the dialogs, and under a
    // server these are left out.
    if (!link || com_invoke(link, &IOleObject::IsUpToDate) == S_OK ||
        com_invoke(link, &IOleObject::Update) >= 0)
        return 0;
    const WsWindow window = Site()->GetControlWindow();
    if (window && !KXROI_IsServerHosted() && KXOLE_InvalidLinkDialog(window) == KXOLE_SHOW_LINKS)
        KXOLE_LinksDialog(window, link);
    return window ? 0 : roi::no_control_window;
}

void KXOLECONTROL::activate_when_visible() {
    const bool wants_it = HasStatus(OLEMISC_ACTIVATEWHENVISIBLE) && !HasStatus(OLEMISC_INVISIBLEATRUNTIME);
    const Counted<IROIControlSite> site = Site();
    // com_run stands last because it starts the object, which should happen only when the other
    // conditions hold. Documents are shown, other objects activated in place.
    if ((wants_it || is_document()) && in_user_mode() && site->GetControlWindow() &&
        com_run(content_.object) >= 0)
        do_verb(is_document() ? OLEIVERB_SHOW : OLEIVERB_INPLACEACTIVATE, nullptr, site->GetControlWindow(),
                site->GetPosRect());
}

void KXOLECONTROL::tear_down() {
    if (is_closing_)
        return;
    // The object's calls back can lead to Close or here again; while the flag is raised, both
    // return at once.
    const KXOLE_RAISED closing(is_closing_);
    if (const Counted<IOleObject> object = content_.object) {
        InPlaceDeactivate(true);
        end_in_place(); // The object may have refused.
        com_invoke(object, &IDataObject::DUnadvise, held_.data_cookie);
        com_invoke(object, &IViewObject::SetAdvise, DVASPECT_CONTENT, nullptr);
        // The list is emptied before the calls, so that a call back finds no connection to end
        // twice.
        for (const auto& [point, cookie] : std::exchange(held_.connections, {}))
            com_invoke(point, &IConnectionPoint::Unadvise, cookie);
        // The object's own advise connection ends only after Discard, so notices that it sends
        // while closing still arrive. The local reference keeps the object alive for the Unadvise.
        content_.Discard();
        com_invoke(object, &IOleObject::Unadvise, held_.cookie);

        constexpr uint32_t POSTED_BY_OBJECTS = 0x1052;
        // Messages of this number still waiting in the queue are delivered now, while the object
        // exists to handle them.
        for (WsMessage left; ws_peek(&left, WsPeek::Remove, {0, POSTED_BY_OBJECTS, POSTED_BY_OBJECTS});)
            ws_dispatch(left);
        // Pairs with KXOLE_AddActiveObject in set_up.
        KXOLE_RemoveActiveObject();
    }
    if (dispatcher_)
        dispatcher_->Clear();
    held_ = {};
    in_place_ = {};
    fallback = nullptr;
    attach({});
}

// Nobody can be asked any more what to do when the object can't be saved.
void KXOLECONTROL::end_object() {
    if (save_changes())
        shr_log_printf(SHR_LOG_ALL, u"%s: the last changes are not saved\r\n", place_.name.c_str());
    tear_down();
}

int32_t KXOLECONTROL::Close() {
    if (is_closing_)
        return 0;
    tear_down();
    // Raised anew, since tear_down's own guard has ended: a handler of OnObjectClosed that calls
    // Close gets 0 at once. Libraries are freed only after the object is gone.
    const KXOLE_RAISED closing(is_closing_);
    Site()->InvalidateControl();
    Site()->OnObjectClosed();
    if (KXROIAPPLICATION* application = KXROI_GetThreadApplication())
        application->FreeUnusedLibraries();
    return 0;
}

// --- Settings and questions --------------------------------------------------------------------------------

int32_t KXOLECONTROL::SetDisplayName(std::u16string_view name) {
    // The name is kept even without an object, and set_up passes it to the next one; the code says
    // only that nobody has received it yet.
    display_name_ = name.substr(0, KXROI_LONGEST_HOST_NAME);
    com_invoke(content_.object, &IOleObject::SetHostNames, application_name_.c_str(), display_name_.c_str());
    return content_.object ? 0 : roi::no_host_names;
}

bool KXOLECONTROL::IsOKToSetFocus() const {
    return !HasStatus(OLEMISC_INVISIBLEATRUNTIME | OLEMISC_ACTSLIKELABEL | OLEMISC_NOUIACTIVATE);
}

std::u16string KXOLECONTROL::ClassName(uint32_t form) const {
    constexpr size_t LONGEST = 255;
    return com_user_type(content_.object, form).value_or(u"").substr(0, LONGEST);
}

std::u16string KXOLECONTROL::DocFileName() const {
    // A storage's name goes first, then the name of the place. The object is asked for its file
    // only when both are lacking, and ComOwnedName takes over the string that it returns.
    if (place_.storage)
        return place_.storage->GetName();
    char16_t* given = nullptr;
    if (place_.name.empty() && com_invoke(content_.object, &IPersistFile::GetCurFile, &given) >= 0 && given)
        return ComOwnedName(given).get();
    return place_.name;
}

std::u16string KXOLECONTROL::LinkItem() const {
    ComMoniker source;
    return com_invoke(content_.object, &IOleLink::GetSourceMoniker, &source) < 0 ? u""
                                                                                 : source.display_name();
}

// --- Automation --------------------------------------------------------------------------------------------

int32_t KXOLECONTROL::UpdateDispatcher() {
    // Starting the object can run code that releases this control, so it is held to the end.
    const Counted hold(this);
    if (!content_.object)
        return roi::no_object;
    if (com_is_ole1_class(content_.ClassId()))
        return roi::ole1_has_no_automation;
    com_run(content_.object);
    // A dispatcher that already has its interface is left alone, so repeated calls are cheap.
    if (!dispatcher_ || dispatcher_->GetIDispatch())
        return 0;
    Counted<KX_UNKNOWN> server = content_.object.get();
    // Automation calls are meant for the source to which the link is bound, not for the link
    // object itself.
    if (content_.IsLink())
        com_invoke(content_.object, &IOleLink::GetBoundSource, server.receive());
    const auto dispatch = com_query<IDispatch>(server.get());
    return dispatch ? dispatcher_->Assign(dispatch.get()) : roi::object_not_dispatchable;
}

// The event used here and the one in HandleRuntimeError are set up by the constructor, in user
// mode only.
void KXOLECONTROL::FireExternalException(const KXROI_EXTERNAL_EXCEPTION& exception, KXROI_ANSWER* answer) {
    KXROI_FireKXExternalExceptionEvent(ctx_, instance_.get(), exception_event_, exception, answer);
}

KXROI_HANDLING KXOLECONTROL::HandleRuntimeError(uint32_t error, const char16_t* member,
                                                const ComException& exception, bool result_wanted) {
    return KXROI_HandleOLEError(ctx_, instance_.get(), error_event_, error, member, exception, result_wanted);
}
