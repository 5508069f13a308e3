// The container of one embedded object, link or custom control.
//
// The control and all its sites have one count, so an object that keeps a site keeps the control's memory;
// after Destroy the sites answer as those of an empty control without a window. Any call of the object or of
// the window's site can run scripts, and those can close the object or destroy the control: the caller holds
// a reference, and an operation looks again at what it needs. Operations answer 0 or a code.
#pragma once

#include "com/com_controls.h"
#include "com/com_drag.h"
#include "com/com_in_place.h"
#include "ole/client/kxroidsp.h"
#include "ole/hosting/kxolecontent.h"
#include "ole/hosting/kxroirequests.h"
#include "ole/storages/kxroistg.h"

class KXOLEDOCWINDOW;

// It sets a flag for as long as it lives.
class KXOLE_RAISED {
public:
    explicit KXOLE_RAISED(bool& flag) : flag_(flag), before_(std::exchange(flag, true)) {}
    KXOLE_RAISED(const KXOLE_RAISED&) = delete;
    ~KXOLE_RAISED() { flag_ = before_; }

private:
    bool& flag_;
    const bool before_;
};

class KXOLECONTROL final : HVCPPMEM, KXROIDISPATCHERCONTROL, KXROISTORAGECLIENT {
public:
    // --- Life and settings (kxolecontrol.cpp) --------------------------------------------------------------

    // It is made with the reference that Destroy gives up. The thread must have an application.
    explicit KXOLECONTROL(const KXROI_CONTROLCREATE& request);
    void Destroy();

    int32_t QueryInterface(const KX_GUID& interface, void** out); // for its sites
    uint32_t AddRef() { return ++references_; }
    uint32_t Release();

    int32_t Close(); // The object goes with what it hasn't saved, and the site is told.

    Counted<IROIControlSite> Site() const { return site_; }
    void SetSite(Counted<IROIControlSite> site);
    // Between these two the site may get another window.
    void LeaveWindow();
    void EnterWindow();

    int32_t SetDisplayName(std::u16string_view name);
    int32_t SetDisplayType(enums::omdisplaytype type);
    int32_t SetSizeMode(enums::sizemode mode);
    enums::omdisplaytype DisplayType() const { return display_type_; }

    enums::omcontentsallowed contents_allowed = {};
    enums::omlinkupdateoptions link_update = {};
    bool is_resized = false;    // The object is told even of the first rectangle.
    bool draws_natural = false; // The object draws at its own extent, and the picture is stretched.
    KXROI_CALLBACK callback;
    void* callback_data;
    Counted<KX_UNKNOWN>
        fallback; // It is asked for the interfaces that no site has, and goes with the object.

    // --- The object (kxolecontrol.cpp) ---------------------------------------------------------------------

    Counted<IOleObject> Object() const { return content_.object; }
    bool HasBinary() const { return static_cast<bool>(content_.object); }
    bool IsOCX() const { return content_.is_control; }
    bool HasStatus(uint32_t bits) const { return held_.status & bits; } // OLEMISC_...
    bool IsExclusive() const { return held_.is_exclusive; }
    bool IsTriState() const { return held_.is_tri_state; }
    bool IsButton() const { return HasStatus(OLEMISC_ACTSLIKEBUTTON); }
    bool EatsEscape() const { return held_.control_info.flags & CTRLINFO_EATS_ESCAPE; }
    bool EatsReturn() const { return held_.control_info.flags & CTRLINFO_EATS_RETURN; }
    bool IsOKToSetFocus() const;
    bool IsInvisibleAtRuntime() const { return IsOCX() && HasStatus(OLEMISC_INVISIBLEATRUNTIME); }

    std::u16string ClassName(uint32_t form) const; // USERCLASSTYPE_...
    std::u16string DocFileName() const;
    std::u16string LinkItem() const;
    int32_t UpdateLinksDialog(); // It shows one only when the link can't be updated.

    KXROIDISPATCHER* Dispatcher() const { return dispatcher_.get(); }
    int32_t UpdateDispatcher() override;

    // --- Storing (kxolestoring.cpp) ------------------------------------------------------------------------
    // One that fails leaves the control with the object that it had, and files as they were.

    int32_t Insert(const KXROI_INSERT& request);
    int32_t InsertClass(std::u16string_view prog_id, const KXROI_PLACE& place);
    int32_t InsertChoice(const KXROI_INSERTCHOICE& choice, const KXROI_PLACE& place);
    int32_t Open(const KXROI_OPEN& request);
    int32_t Save();
    int32_t SaveAs(const KXROI_PLACE& place);
    int32_t SaveAsDirect(const KXROI_PLACE& place); // It writes the file that a package holds.
    int32_t GetBinary(std::string* bytes);          // those of a compound file; none for an empty control
    int32_t SetBinary(std::string_view bytes);

    // Takes the content in place of its own, unless the code that came of making it is a failure.
    int32_t Adopt(int32_t code, KXOLECONTENT& fresh, const KXROI_PLACE& place = {});
    IOleClientSite* ClientSite() const { return sites_.client; }

    // --- Drawing (kxoledrawing.cpp) ------------------------------------------------------------------------

    int32_t Show(const KXROI_SHOW& request);
    int32_t Invalidate();       // It drops the picture that spares the object from drawing.
    int32_t UpdateObjectRect(); // The control has been moved or resized.

    // --- Activation (kxoleactivation.cpp) ------------------------------------------------------------------

    int32_t Activate(const KXROI_ACTIVATION& request);
    int32_t DoVerb(int32_t verb);
    int32_t Select(const KXROI_VERBMENU& request);
    int32_t AddVerbsToMenu(const KXROI_VERBMENU& request);
    int32_t UIDeactivate();
    int32_t InPlaceDeactivate(bool force); // Without force a custom control stays in place.

    bool IsInPlace() const { return static_cast<bool>(in_place_.object); }
    WsWindow InPlaceWindow() const;
    bool PointInIPWindow(WsPoint in_document) const;
    int32_t InPlaceWindowActivated(KXROI_BORDER window, bool active);
    int32_t InPlaceResizeBorder(KXROI_BORDER window, const WsRect& border);
    int32_t InPlaceSetObjectRects(const WsRect& position, const WsRect& clip);
    bool InPlaceTranslateAccel(const WsMessage& message);
    bool TranslateAccelerator(const WsMessage& message); // for a custom control's mnemonics
    std::optional<intptr_t> ReflectMessage(const WsMessage& message);

    // --- Ambient properties and events (kxoleambient.cpp, kxoleevents.cpp) ---------------------------------

    int32_t AttributeChanged(uint32_t field); // of the control, and of its window
    int32_t WindowAttributeChanged(uint32_t field);
    int32_t DisplayAsDefault(bool is_default);
    int32_t FreezeEvents(bool freeze);

    // --- Data, clipboard and dragging (kxoletransfer.cpp) --------------------------------------------------

    int32_t GetData(uint16_t format, std::string* bytes);
    int32_t SetData(uint16_t format, std::string_view bytes);
    bool CanPaste() const;
    bool CanPasteLink() const;
    bool CanPasteSpecial() const { return CanPaste() || CanPasteLink(); }
    int32_t ClipboardCopy();
    int32_t ClipboardCut();
    int32_t ClipboardPaste(bool as_link);
    int32_t ClipboardPasteSpecial(WsWindow owner);
    int32_t SetIsDropTarget(bool is_target);
    int32_t DoDragDrop();

    // --- The object's class (kxoleclassinfo.cpp) -----------------------------------------------------------

    int32_t ClassInfo(Counted<ITypeInfo>* out) const;
    int32_t RunHelp();

private:
    template <class Interface>
    class SiteObject;
    struct SiteOwner {
        virtual ~SiteOwner() = default;
    };
    class KXIADVISESINK;
    class KXIOLECLIENTSITE;
    class KXIOLECONTROLSITE;
    class KXISIMPLEFRAMESITE;
    class KXIOLEDOCUMENTSITE;
    template <class Interface, KXROI_BORDER>
    class BorderSite;
    class KXIOLEINPLACEFRAME;
    class KXIOLEINPLACESITE;
    class KXIOLEDROPTARGET;
    class KXIOLEDROPSOURCE;
    class KXIPROPERTYNOTIFYSINK;
    class DispatchSite;
    class KXIAMBIENTDISPATCH;
    class KXEXTENDEDCONTROL;
    class KXIEVENTDISPATCH;

    struct Sites {
        IAdviseSink* advise;
        IOleClientSite* client;
        IOleControlSite* control;
        ISimpleFrameSite* simple_frame;
        IOleDocumentSite* document;
        IOleInPlaceFrame* frame;
        IOleInPlaceUIWindow* document_window;
        IOleInPlaceSite* in_place;
        IDropTarget* drop_target;
        IDropSource* drop_source;
        IPropertyNotifySink* changes;
        IDispatch* ambient;
        IDispatch* extender;
        IDispatch* events;
    };

    // All that goes with the object.
    struct Held {
        uint32_t status = 0;
        uint32_t cookie = 0; // The cookies are of the advise sink.
        uint32_t data_cookie = 0;
        WsRect rect; // in the control, as the object knows it
        WsSurface picture;
        Counted<IOleDocumentView> view;
        bool is_unsaved = false;  // It has moved with changes, of which the object doesn't tell any more.
        bool was_unsaved = false; // They are saved where it has moved to, from where it may have to go back.

        ComControlInfo control_info;
        bool is_exclusive = false;
        bool is_tri_state = false;
        uint32_t freezes = 0;
        KX_GUID event_interface = {};
        std::map<int32_t, uint32_t> events; // the slots of the script's, by the control's ids
        std::map<int32_t, std::u16string> properties;
        std::vector<std::pair<Counted<IConnectionPoint>, uint32_t>> connections;
    };

    struct InPlace {
        Counted<IOleInPlaceObject> object;
        Counted<IOleInPlaceActiveObject> active_object;
        bool is_ui_active = false;
        bool is_locked_running = false;
        uint32_t locks = 0;
        bool is_deactivation_due = false;
        WsWindow subclassed = 0;
        WsMenu shared_menu = 0;                             // that the frame shows for the object
        std::optional<std::vector<KXROI_MENUENTRY>> merged; // what InsertMenus has been offered
    };

    ~KXOLECONTROL() override = default;
    void abandon() override;

    int32_t CloseObject() override;
    int32_t SaveObject(bool) override { return Save(); }
    void MoveToStorage(IStorage* storage) override;
    void LeaveMember(const char16_t* name) override;

    void FireExternalException(const KXROI_EXTERNAL_EXCEPTION& exception, KXROI_ANSWER* answer) override;
    KXROI_HANDLING HandleRuntimeError(uint32_t error, const char16_t* member, const ComException& exception,
                                      bool result_wanted) override;

    template <class Made>
    Made* add_site() {
        return static_cast<Made*>(owned_sites_.emplace_back(std::make_unique<Made>(*this)).get());
    }
    void add_object_sites();
    void add_in_place_sites();
    void add_drag_sites();
    void add_ambient_sites();
    void add_event_sites();

    bool is_document() const { return display_type_ == enums::omdisplaytype::displayasactivexdocument; }
    bool is_icon() const { return display_type_ == enums::omdisplaytype::displayasicon; }
    bool in_user_mode() const { return !Site()->IsDesignMode(); }
    bool is_quiet() const { return is_closing_ || is_deactivating_; } // Events are dropped.
    bool notify(KXROI_NOTICE notice);

    void set_up();
    void set_up_link();
    void activate_when_visible();
    void tear_down();
    void end_object();
    void attach(const KXROI_PLACE& place);
    bool is_at(const KXROI_PLACE& place) const;
    bool is_changed() const;
    [[nodiscard]] int32_t save_changes();
    int32_t make_image(Counted<IStorage>* image);
    int32_t replace(int32_t code, KXOLECONTENT& fresh, const KXROI_PLACE& place,
                    const Counted<IStorage>& home);
    int32_t take(IDataObject* data, bool as_link);
    Counted<IStream> open_view_state(IStorage& storage, uint32_t mode);

    WsSurface icon() const;
    WsSize natural_size() const;
    WsRect drawn_rect(const WsRect& room) const;
    void fit_control();
    WsSurface render(WsSize size) const;
    int32_t push_extent();
    void on_view_change();

    int32_t place_object(); // It fills the control.
    int32_t do_verb(int32_t verb, const WsMessage* message, WsWindow parent, const WsRect& place);
    int32_t show_property_frame();
    int32_t set_menu(WsMenu shared, const ComMenuWidths* widths, WsWindow object);
    bool show_menu(); // False without a frame.
    void end_ui_activation();
    void end_in_place();
    void SubClassIPWindow();
    void remove_subclass();
    static intptr_t KXROI_OLEIPSubClass(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

    int32_t ambient_property(int32_t id, ComVariant* out);
    bool takes_events() const;
    void connect(const KX_GUID& interface, KX_UNKNOWN* sink);
    void connect_events();
    void SetUpOCXProperties();

    uint32_t references_ = 1;
    Counted<IROIControlSite> site_;
    COB_THIS* ctx_;
    WeakHolder instance_;
    Counted<KXROIDISPATCHER> dispatcher_;
    uint32_t error_event_ = KXROI_NO_EVENT;
    uint32_t exception_event_ = KXROI_NO_EVENT;
    KXOLEDOCWINDOW* doc_window_ = nullptr;

    std::u16string display_name_;
    const std::u16string application_name_;
    const std::u16string class_name_;
    enums::omdisplaytype display_type_ = enums::omdisplaytype::displayascontent;
    enums::sizemode size_mode_ = {};
    bool is_default_ = false;
    bool is_drop_target_ = false;

    std::vector<std::unique_ptr<SiteOwner>> owned_sites_;
    Sites sites_;
    KXOLECONTENT content_;
    KXROI_PLACE place_; // The control is listed in its storage.
    Held held_;
    InPlace in_place_;

    bool is_destroyed_ = false;
    bool is_closing_ = false;
    bool is_deactivating_ = false;
    bool is_saving_ = false;
    bool is_telling_of_view_ = false;
    bool is_drawing_ = false;
    bool is_placing_ = false; // The object is being told of its rectangle.
    bool is_moving_ = false;  // The control is following the object's wish.
    bool is_dragging_ = false;
};

// A site answers for its own interface, and through the control for those of the others.
template <class Interface>
class KXOLECONTROL::SiteObject : public Interface, public SiteOwner {
public:
    explicit SiteObject(KXOLECONTROL& owner) : control_(owner) {}

    int32_t QueryInterface(const KX_GUID& interface, void** out) override {
        *out = com_offer<Interface>(this, interface);
        if (!*out)
            return control_.QueryInterface(interface, out);
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return control_.AddRef(); }
    uint32_t Release() override { return control_.Release(); }

protected:
    // The object may let go of its last site while that site's call runs a script.
    Counted<KXOLECONTROL> hold() const { return &control_; }

    KXOLECONTROL& control_;
};

class KXOLECONTROL::DispatchSite : public SiteObject<IDispatch> {
public:
    using SiteObject::SiteObject;

    int32_t GetTypeInfoCount(uint32_t* count) override {
        *count = 0;
        return E_NOTIMPL;
    }
    int32_t GetTypeInfo(uint32_t, uint32_t, ITypeInfo** out) override {
        *out = nullptr;
        return E_NOTIMPL;
    }
    int32_t GetIDsOfNames(const KX_GUID&, const char16_t* const*, uint32_t, uint32_t, int32_t*) override {
        return E_NOTIMPL;
    }
};
