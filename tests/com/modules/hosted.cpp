// An object for OLE controls to host: a note with a text, which is saved, drawn, edited in place, and raises
// events. Scripts steer it through its dispatch members, and through the functions at the end of this file.
#include "../hosted_object.h"
#include "api/kxcontainers.h"
#include "com/com_controls.h"
#include "com/com_in_place.h"
#include "os/os_file.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_text.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

#include <set>
#include <stdexcept>

namespace {

// Gives a COM object that a painter can embed, edit in place or use as a control, and that leaves
// traces for a test to read. Switches change how a Note behaves, and what happens to it goes into
// the journal; both are globals shared by the notes of this module. DoVerb leads through
// enter_place, which obtains site, context and window, to take_frame, which claims menus and
// focus; UIDeactivate and InPlaceDeactivate undo this in reverse order. Dispatch calls come in
// through Invoke and the MEMBERS table, while fire sends events out to the connected sinks.
constexpr KX_GUID EVENTS = {0x7E570003, 0, 0, {}};
constexpr char16_t WINDOW_CLASS[] = u"HostedNote";
constexpr int32_t TEXT = 1, ASK = 1, ERROR = 2, PING = 3, UNSCRIPTED = 4;
constexpr uint32_t MENU_COMMAND = 77, WM_PING = 0x0400;

std::u16string journal;
std::multiset<std::u16string> switches; // "refuse" counts once for each time that it is there.
// These references outlive the note that was given the sites; hosted_drop_sites releases them.
std::vector<Counted<IOleClientSite>> kept_sites;
int live_objects = 0;

bool is_on(const char16_t* name) {
    return switches.contains(name);
}

void note(const std::u16string& what) {
    // A space goes between entries but not before the first, so "opened" and then "refused" read
    // as "opened refused".
    journal += (journal.empty() ? u"" : u" ") + what;
}

// The conversion goes into a variant of its own, so the value passed in stays as it is. A value
// that cannot become a text gives "?".
std::u16string text_of(const ComVariant& value) {
    ComValue text;
    return com_variant_change(&text, value, VT_BSTR) < 0 ? u"?" : std::u16string(com_text_view(text.text));
}

std::u16string text_of(int32_t number) {
    return text_of(com_variant(number));
}

using Base = ComExtended<ComEmbeddedObject, IDispatch, IPersistFile, IOleItemContainer, IOleInPlaceObject,
                         IOleInPlaceActiveObject, IOleControl, IProvideClassInfo, IConnectionPointContainer,
                         IOleDocumentView>;

class Note final : public Base {
public:
    // The switches are read once, here, so "control", "label" and "invisible" must be set before
    // the note is created. A status_ other than zero later keeps the note from showing menus, and
    // from taking the frame on OLEIVERB_SHOW.
    Note() : Base(HOSTED_CLASS) {
        extent_ = com_pixels_to_extent({120, 60});
        status_ = (is_on(u"control") ? OLEMISC_ACTIVATEWHENVISIBLE : 0) |
                  (is_on(u"label") ? OLEMISC_ACTSLIKELABEL : 0) |
                  (is_on(u"invisible") ? OLEMISC_INVISIBLEATRUNTIME : 0);
        ++live_objects;
    }
    // A window that is still there means that nobody deactivated the note before its last
    // reference went, and the journal tells so.
    ~Note() override {
        if (window_)
            note(u"ended-before-its-window");
        --live_objects;
    }

    // The pointer must be the Note pointer that Invoke passes as "this". A pointer to one of the
    // base interfaces would be cast wrongly, as a void pointer carries no offset.
    static Note& of(void* self) { return *static_cast<Note*>(self); }

    // --- Storing and drawing

    int32_t SetClientSite(IOleClientSite* site) override {
        if (site && is_on(u"keep"))
            kept_sites.emplace_back(site);
        return Base::SetClientSite(site);
    }
    int32_t GetClassID(KX_GUID* out) override { return ComEmbeddedObject::GetClassID(out); }
    int32_t IsDirty() override { return ComEmbeddedObject::IsDirty(); }
    int32_t Load(IStorage* storage) override {
        if (is_on(u"throw"))
            throw std::runtime_error("thrown");
        // A missing stream fails the call, but also empties the text, so the earlier text does not
        // survive a failed load.
        const auto bytes = com_read_stream(storage, u"Text");
        text = shr_from_utf8(bytes.value_or(""));
        return bytes ? S_OK : E_FAIL;
    }
    int32_t Save(IStorage* storage, bool) override {
        // With "unsaveable" the stream does get written, with "half" in place of the text, before
        // E_FAIL is returned. The caller thus has a storage that has changed although saving
        // failed.
        const int32_t result =
            com_write_stream(storage, u"Text", is_on(u"unsaveable") ? "half" : shr_to_utf8(text));
        return is_on(u"unsaveable") ? E_FAIL : result;
    }
    int32_t SaveCompleted(IStorage* storage) override { return ComEmbeddedObject::SaveCompleted(storage); }
    int32_t Load(const char16_t* file, uint32_t) override {
        text = shr_from_utf8(os_file_head(shr_to_utf8(file), 100));
        return S_OK;
    }
    int32_t Save(const char16_t*, int32_t) override { return E_NOTIMPL; }
    int32_t SaveCompleted(const char16_t*) override { return E_NOTIMPL; }
    int32_t GetCurFile(char16_t**) override { return E_NOTIMPL; }
    // The one item is "all", which is the note itself under the interface asked for.
    int32_t GetObject(const char16_t* item, const KX_GUID& interface, void** out) override {
        return item == std::u16string_view(u"all") ? QueryInterface(interface, out) : E_FAIL;
    }

    int32_t Draw(uint32_t aspect, WsDc dc, const WsRect& bounds) override {
        if (aspect != DVASPECT_CONTENT)
            return OLE_E_BLANK;
        // Counts the drawing for a container and the painting of the note's own window alike, as
        // WM_PAINT comes here too. Other aspects return before this and are not counted.
        ++draws;
        // The background depends on whether the note has a window, so a picture shows which state
        // it was drawn in.
        ws_fill_color(dc, bounds, ws_hex_color(window_ ? 0xFFFFFF : 0xFFF0A0));
        ws_set_back_mode(dc, WsBackMode::Transparent);
        ws_draw_text(dc, text, bounds.inset(8), DT_WORDBREAK);
        return S_OK;
    }

    int32_t GetData(const ComFormat& format, ComMedium* out) override {
        // What SetData stored wins over what the base class would give for the same format. Only
        // the format's number is compared.
        if (!data_.contains(format.number))
            return Base::GetData(format, out);
        *out = {.kind = TYMED_HGLOBAL, .block = com_block_copy(data_[format.number])};
        return S_OK;
    }
    int32_t SetData(const ComFormat& format, ComMedium* medium, int32_t) override {
        if (medium->kind != TYMED_HGLOBAL)
            return DV_E_FORMATETC;
        // Keeps the bytes rather than the block, and replaces earlier bytes of the same format.
        data_[format.number] = com_block_bytes(medium->block);
        return S_OK;
    }

    // --- In place

    int32_t DoVerb(int32_t verb, const WsMessage*, IOleClientSite*, WsWindow, const WsRect&) override {
        // The calls below reach the site and the frame, which may drop their references to the
        // note. This one keeps it alive until the verb is done.
        const Counted<IOleObject> hold(this);
        if (is_on(u"throw"))
            throw std::runtime_error("thrown");
        // A site that hosts whole documents takes over here: it gets the note as a view and
        // activates it through UIActivate, so the steps below are not for it.
        if (const auto site = com_query<IOleDocumentSite>(site_.get()); site && verb == OLEIVERB_SHOW)
            return site->ActivateMe(this);
        // Verbs above zero give DV_E_LINDEX, so 1 does; the properties verb, which is negative,
        // gives E_NOTIMPL. Zero and the other negative verbs go on.
        if (verb > 0 || verb == OLEIVERB_PROPERTIES)
            return verb > 0 ? DV_E_LINDEX : E_NOTIMPL;
        if (verb == OLEIVERB_HIDE)
            return InPlaceDeactivate();
        // OLEIVERB_OPEN is tested first, so that it never creates a window. For other verbs
        // enter_place runs only if there is no window yet, and its failure counts as opening too.
        // Past this point the note has a window: OLEIVERB_INPLACEACTIVATE leaves it at that, and
        // so does OLEIVERB_SHOW for a note with status bits, while verb 0 takes the frame.
        if (verb == OLEIVERB_OPEN || (!window_ && !enter_place()))
            note(u"opened");
        else if (verb != OLEIVERB_INPLACEACTIVATE && !(status_ && verb == OLEIVERB_SHOW))
            take_frame();
        return S_OK;
    }
    int32_t EnumVerbs(std::vector<ComVerb>* out) override {
        *out = {{0, u"&Edit"}, {1, u"&Open"}, {OLEIVERB_HIDE, u"Hide"}};
        return S_OK;
    }
    int32_t GetWindow(WsWindow* out) override {
        *out = window_;
        return window_ ? S_OK : E_FAIL;
    }
    int32_t ContextSensitiveHelp(bool) override { return E_NOTIMPL; }
    int32_t UIDeactivate() override {
        // The flag falls before any call goes out, so a host that calls back into this method
        // finds nothing left to do. Repeated calls are harmless for the same reason.
        if (!std::exchange(is_ui_active_, false))
            return S_OK;
        hide_menus();
        // This needs context_ and place_, so InPlaceDeactivate must call UIDeactivate before it
        // clears them.
        context_.frame->SetActiveObject(nullptr, nullptr);
        return place_->OnUIDeactivate();
    }
    int32_t InPlaceDeactivate() override {
        // Refuses only while there is a window. Erasing by iterator takes away a single entry:
        // with "refuse" set twice, two calls fail and the third goes through.
        if (const auto refusal = switches.find(u"refuse"); window_ && refusal != switches.end()) {
            switches.erase(refusal);
            note(u"refused");
            return E_FAIL;
        }
        UIDeactivate();
        // window_ is zero before the window goes, so code that runs during the destruction already
        // sees a note without a window.
        ws_destroy_window(std::exchange(window_, 0));
        context_ = {};
        // place_ is emptied before the site is told, so a nested call does not tell it twice. The
        // exchanged value holds the site until the call returns. A note that was not in place
        // gives S_OK.
        return place_ ? std::exchange(place_, nullptr)->OnInPlaceDeactivate() : S_OK;
    }
    int32_t Close(ComCloseOption option) override {
        // Erasing by key removes all refusals at once, so the deactivation below cannot be refused
        // and the note does not keep its window past closing.
        switches.erase(u"refuse");
        InPlaceDeactivate();
        return Base::Close(option);
    }
    int32_t SetObjectRects(const WsRect& position, const WsRect&) override {
        ws_move_window(window_, position);
        // With "restless" the note answers each placement by asking for one a pixel further: put
        // at 10, 10 it asks for 11, 11. A host that calls SetObjectRects from within
        // OnPosRectChange comes back here and is asked again, so the host has to end the chain.
        return is_on(u"restless") ? place_->OnPosRectChange(position.moved({1, 1})) : S_OK;
    }
    int32_t TranslateAccelerator(const WsMessage&) override { return S_FALSE; }
    int32_t OnFrameWindowActivate(bool) override { return S_OK; }
    int32_t OnDocWindowActivate(bool active) override {
        // Shows or removes the menus but leaves is_ui_active_ alone, so the note stays active
        // while another document is in front. Both calls do nothing if the menus are already as
        // wanted.
        active ? show_menus() : hide_menus();
        return S_OK;
    }
    int32_t ResizeBorder(const WsRect&, IOleInPlaceUIWindow*, bool) override { return S_OK; }

    // --- As a whole document, with itself as the view

    int32_t SetInPlaceSite(IOleInPlaceSite*) override { return S_OK; }
    int32_t SetRect(const WsRect& place) override { return SetObjectRects(place, place); }
    int32_t Show(bool) override { return S_OK; }
    int32_t UIActivate(bool active) override {
        // After ActivateMe there may be no window yet, so the note enters its place first;
        // take_frame relies on what enter_place sets.
        if (active && (window_ || enter_place()))
            take_frame();
        return S_OK;
    }
    int32_t SaveViewState(IStream* state) override { return state->Write("v", 1, nullptr); }
    int32_t ApplyViewState(IStream* state) override {
        // The "?" stays if the stream yields nothing. A state written by SaveViewState is noted as
        // "state-v".
        char kept = '?';
        state->Read(&kept, 1, nullptr);
        note(u"state-" + std::u16string(1, kept));
        return S_OK;
    }

    // --- As a control

    int32_t GetControlInfo(ComControlInfo*) override { return S_OK; }
    int32_t OnMnemonic(const WsMessage&) override { return S_OK; }
    int32_t OnAmbientPropertyChange(int32_t id) override {
        // The id follows without a space, so that the entry stays one word: -501 gives
        // "ambient-501".
        note(u"ambient" + text_of(id));
        return S_OK;
    }
    int32_t FreezeEvents(bool) override { return S_OK; }
    int32_t GetClassInfo(ITypeInfo** out) override { return types_->GetTypeInfoOfGuid(HOSTED_CLASS, out); }
    int32_t FindConnectionPoint(const KX_GUID& interface, IConnectionPoint** out) override {
        // EVENTS leads to the sinks of fire; every other interface leads to the sinks that
        // set_text asks and tells.
        return interface == EVENTS ? com_give(events_.get(), out) : com_give(changes_.get(), out);
    }

    int32_t GetTypeInfoCount(uint32_t* count) override {
        *count = 1;
        return S_OK;
    }
    int32_t GetTypeInfo(uint32_t, uint32_t, ITypeInfo** out) override { return types_->GetTypeInfo(0, out); }
    int32_t GetIDsOfNames(const KX_GUID&, const char16_t* const* names, uint32_t count, uint32_t,
                          int32_t* ids) override {
        return com_find_names(members(), names, count, ids);
    }
    int32_t Invoke(int32_t id, const KX_GUID&, uint32_t, uint16_t flags, ComCall* call, ComVariant* result,
                   ComException*, uint32_t* bad_argument) override {
        return com_dispatch(members(), this, id, flags, *call, result, bad_argument);
    }

    // --- What its members do

    void set_text(std::u16string_view wanted) {
        // The list is copied once, so the sinks that are asked are those that are told, even if
        // one connects or leaves during the calls.
        const auto sinks = changes_->sinks.all();
        // A single S_FALSE vetoes the change: the text stays, and no sink hears OnChanged. The
        // sinks after the one that refused are not asked.
        if (std::ranges::any_of(sinks, [](const auto& sink) { return sink->OnRequestEdit(TEXT) == S_FALSE; }))
            return;
        text = wanted;
        // Runs after the new text is in place, so whoever reacts to it reads the new text, as do
        // the sinks told below.
        changed();
        for (const auto& sink : sinks)
            sink->OnChanged(TEXT);
    }

    int32_t fire(int32_t id, std::vector<ComVariant> arguments) {
        // A dispatch call carries its arguments last first. Callers of fire give them in declared
        // order, so {1, 2} is sent as {2, 1}.
        std::ranges::reverse(arguments);
        ComCall call = {.args = arguments.data(), .count = static_cast<uint32_t>(arguments.size())};
        // S_FALSE stays if no sink is connected. With several sinks the result of the last one
        // counts.
        int32_t result = S_FALSE;
        for (const Counted<IDispatch>& sink : events_->sinks.all())
            result = sink->Invoke(id, IID_NULL, 0, DISPATCH_METHOD, &call, nullptr, nullptr, nullptr);
        return result;
    }

    // It tells what the script has made of five references.
    std::u16string ask() {
        int32_t number = 1;
        // This is above 2'147'483'647, the largest int32_t, so it comes back intact only if the
        // number is treated as unsigned on its way.
        uint32_t size = 4'000'000'000;
        int16_t flag = 0;
        // These two are ComValue, as the script may put another text or object in their place
        // through the references.
        ComValue word(com_variant(u"a")), object(com_variant(static_cast<IDispatch*>(this)));
        fire(ASK,
             {com_variant_reference(VT_I4, &number), com_variant_reference(VT_BSTR, &word.text),
              com_variant_reference(VT_BOOL, &flag), com_variant_reference(VT_DISPATCH, &object.dispatch),
              com_variant_reference(VT_UI4, &size)});
        // The flag is an int16_t and is written as a number, so a script that sets it to true is
        // told as -1, not as a word.
        return text_of(number) + u' ' + text_of(word) + u' ' + text_of(flag) + u' ' + text_of(object) + u' ' +
               text_of({.type = VT_UI4, .ui8 = size});
    }

    int32_t ping_twice() {
        fire(PING, {com_variant(1)});
        // The result of the first event is dropped, so the caller learns what became of the
        // second.
        return fire(PING, {com_variant(2)});
    }

    bool raise_stock_error() {
        int16_t cancels = 0;
        // The variants in the list below borrow this text, so it has to live until fire returns.
        const ComValue words(com_variant(u"broken"));
        // The order and types are those of the stock Error event: number, description, code,
        // source, help file, help context, and a reference through which the handler can cancel
        // the display.
        fire(DISPID_ERROREVENT, {com_variant(5), words, com_variant(6), words, words, com_variant(7),
                                 com_variant_reference(VT_BOOL, &cancels)});
        // VARIANT_TRUE is -1, and any value other than zero turns into true.
        return cancels;
    }

    Counted<IDispatch> ambient() const { return com_query<IDispatch>(site_.get()); }
    Counted<IDispatch> extender() const {
        Counted<IDispatch> found;
        com_invoke(site_, &IOleControlSite::GetExtendedControl, found.receive());
        return found;
    }
    int32_t count_neighbours() const {
        Counted<IOleContainer> container;
        Counted<IEnumUnknown> all;
        com_invoke(site_, &IOleClientSite::GetContainer, container.receive());
        com_invoke(container, &IOleContainer::EnumObjects, 0, all.receive());
        int32_t count = 0;
        // Asks for one object at a time. Next gives S_OK only when it delivers as many as were
        // asked for, so the end of the list, or a failure, stops the loop.
        for (Counted<KX_UNKNOWN> each;
             com_invoke(all, &IEnumUnknown::Next, 1, each.receive(), nullptr) == S_OK;)
            ++count;
        return count;
    }
    std::u16string frame_menu() const {
        WsWindow frame = 0;
        com_query<IOleInPlaceFrame>(site_.get())->GetWindow(&frame);
        std::u16string titles;
        // Items without a text, such as separators, are left out. Titles "&File" and "&Note" give
        // "&File|&Note|".
        for (const WsMenuItem& item : ws_menu_items(ws_window_menu(frame)))
            titles += item.text.empty() ? u"" : item.text + u'|';
        return titles;
    }

    static ComMembers members();

    std::u16string text;
    int32_t draws = 0;
    // Zero means that the note is not active in place; the methods use this as the test for that
    // state.
    WsWindow window_ = 0;
    Counted<IOleInPlaceSite> place_;
    // enter_place fills this in, and InPlaceDeactivate clears it. Its frame may be used only
    // between the two.
    ComWindowContext context_;

private:
    static intptr_t procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
        // The pointer is set once ws_create_window has returned, so it is null for the messages
        // that come during creation. Those go to the default procedure.
        auto* self = reinterpret_cast<Note*>(ws_user_data(window));
        // The paint object lives until Draw has returned, and the S_OK of Draw, which is zero,
        // also tells the system that the message is handled.
        if (self && number == WM_PAINT)
            return self->Draw(DVASPECT_CONTENT, WsPaint(window).dc(), ws_client_rect(window));
        // The event is raised from the message loop rather than from within a call to the note,
        // with wparam as its number.
        if (self && number == WM_PING)
            self->fire(PING, {com_variant(static_cast<int32_t>(wparam))});
        // The window may also go because its parent is destroyed. Without this, window_ would keep
        // a dead handle, and the destructor would note a window that is gone.
        if (self && number == WM_NCDESTROY)
            self->window_ = 0;
        // Choosing the note's own menu item gives "command77".
        if (number == WM_COMMAND)
            note(u"command" + text_of(wparam));
        return ws_default_proc(window, number, wparam, lparam);
    }

    bool enter_place() {
        const auto site = com_query<IOleInPlaceSite>(site_.get());
        WsWindow parent = 0;
        // The order matters: the site is asked, then told, and only then gives its window and
        // context. CanInPlaceActivate must give S_OK itself, as S_FALSE is a success code that
        // means no. If any step fails, place_ stays unset and no window is made.
        if (!site || site->CanInPlaceActivate() != S_OK || site->OnInPlaceActivate() < 0 ||
            site->GetWindow(&parent) < 0 || site->GetWindowContext(&context_) < 0)
            return false;
        place_ = site;
        ws_register_class({WINDOW_CLASS, procedure});
        window_ = ws_create_window({.class_name = WINDOW_CLASS,
                                    .style = WS_CHILD | WS_VISIBLE,
                                    .rect = context_.position,
                                    .parent = parent});
        return ws_set_user_data(window_, reinterpret_cast<uintptr_t>(this));
    }

    void take_frame() {
        // Site and frame are told only on the first call; later ones just move the focus. The
        // caller must have gone through enter_place, which sets place_ and context_.
        if (!std::exchange(is_ui_active_, true)) {
            place_->OnUIActivate();
            context_.frame->SetActiveObject(this, u"");
            show_menus();
        }
        ws_set_focus(window_);
    }

    void show_menus() {
        // A note with status bits brings no menus, and a menu that is already shared is not built
        // twice.
        if (status_ || shared_menu_)
            return;
        ComMenuWidths widths = {};
        shared_menu_ = ws_create_menu();
        // The container puts in its items first and writes the size of its groups into widths,
        // which the position below is taken from.
        context_.frame->InsertMenus(shared_menu_, &widths);
        const WsMenu own = ws_create_menu();
        ws_append_menu_item(own, {MENU_COMMAND, u"&Shout"});
        // The note's menu follows the container's first group: if widths[0] is 1, it goes in at
        // position 1, as the second title. widths[1] is the size of the note's first group, which
        // the frame needs to tell whose menu a command comes from.
        widths[1] =
            ws_insert_menu_item(shared_menu_, ws_by_position(widths[0]), {.text = u"&Note", .submenu = own});
        context_.frame->SetMenu(shared_menu_, &widths, window_);
    }

    void hide_menus() {
        if (!shared_menu_)
            return;
        // The frame lets go of the menu first, then the container takes its own items out.
        // Destroying a menu destroys its submenus too, so in another order the container would
        // lose its own.
        context_.frame->SetMenu(0, nullptr, 0);
        context_.frame->RemoveMenus(shared_menu_);
        ws_destroy_menu(std::exchange(shared_menu_, 0));
    }

    static Counted<ComTypeLibrary> describe() {
        // The reference types below hold pointers to these, so they are static and outlast the
        // library that is built from them.
        static constexpr ComType LONG = {VT_I4}, WORD = {VT_BSTR}, FLAG = {VT_BOOL}, OBJECT = {VT_DISPATCH},
                                 SIZE = {VT_UI4};
        static constexpr ComParam ONE[] = {{LONG}},
                                  FIVE[] = {{{VT_PTR, &LONG}, PARAMFLAG_FOUT},
                                            {{VT_PTR, &WORD}, PARAMFLAG_FOUT},
                                            {{VT_PTR, &FLAG}, PARAMFLAG_FOUT},
                                            {{VT_PTR, &OBJECT}, PARAMFLAG_FOUT},
                                            {{VT_PTR, &SIZE}, PARAMFLAG_FOUT}},
                                  ODD[] = {{{VT_UI4}}, {{VT_CY}}};
        const Counted types(new ComTypeLibrary);
        // Calls is added first and so has index 0, the one that GetTypeInfo hands out.
        ComTypeInfo& calls = *types->add_type(TKIND_DISPATCH, u"Calls");
        ComTypeInfo& events = *types->add_type(TKIND_DISPATCH, u"Events");
        ComTypeInfo& coclass = *types->add_type(TKIND_COCLASS, u"Note");
        calls.add_members(members());
        events.guid = EVENTS;
        static_cast<void>(events.add_function({.id = ASK, .params = FIVE},
                                              {u"Ask", u"number", u"word", u"flag", u"thing", u"size"}));
        static_cast<void>(events.add_function({.id = ERROR, .params = ONE}, {u"Error", u"code"}));
        static_cast<void>(events.add_function({.id = PING, .params = ONE}, {u"Ping", u"number"}));
        static_cast<void>(
            events.add_function({.id = UNSCRIPTED, .params = ODD}, {u"Quiet", u"loop", u"price"}));
        coclass.guid = HOSTED_CLASS;
        coclass.implement(calls, IMPLTYPEFLAG_FDEFAULT);
        // The source flag marks the interface as one that the note calls and others implement. A
        // host finds the events by it.
        coclass.implement(events, IMPLTYPEFLAG_FDEFAULT | IMPLTYPEFLAG_FSOURCE);
        return types;
    }

    const Counted<ComTypeLibrary> types_ = describe();
    const Counted<ComConnectionPoint<IDispatch>> events_ = new ComConnectionPoint<IDispatch>;
    const Counted<ComConnectionPoint<IPropertyNotifySink>> changes_ =
        new ComConnectionPoint<IPropertyNotifySink>;
    std::map<uint16_t, std::string> data_;
    bool is_ui_active_ = false;
    WsMenu shared_menu_ = 0;
};

// A member whose body takes the note and the arguments, and gives the result.
template <auto BODY>
int32_t served(void* self, ComVariant* in, ComVariant* result) {
    *result = BODY(Note::of(self), in);
    return S_OK;
}
// Wraps an expression in a lambda without captures, which can therefore be a template argument.
// The expression may use "it" and "in". A comma in it must stand within parentheses, as braces do
// not keep the preprocessor from splitting there.
#define SERVED(value)                                                                                        \
    served<[]([[maybe_unused]] Note& it, [[maybe_unused]] ComVariant* in) {                                  \
        return value;                                                                                        \
    }>

// Gives back an empty variant because SERVED needs an expression with a value, even for a member
// that returns nothing.
ComVariant set_text(Note& note, const ComVariant& text) {
    note.set_text(com_text_view(text.text));
    return {};
}

ComVariant read_property(const Counted<IDispatch>& object, int32_t id) {
    ComVariant value;
    ComCall call;
    const int32_t result =
        object->Invoke(id, IID_NULL, 0, DISPATCH_PROPERTYGET, &call, &value, nullptr, nullptr);
    // A failed read becomes the text "none", so the script gets a value to compare instead of an
    // error.
    return result < 0 ? com_variant(u"none") : value;
}

// Text has two rows under one id, told apart by their flags. MoveTo takes one side for both width
// and height: 3, 4, 20 asks for a square of 20 at 3, 4. MoveTo and TakeTop use place_ and
// context_.frame, so they need a note that is active in place.
const ComMember MEMBERS[] = {
    {TEXT, u"Text", DISPATCH_PROPERTYGET, VT_BSTR, {}, SERVED(com_variant(it.text))},
    {TEXT, u"Text", DISPATCH_PROPERTYPUT, VT_VOID, {{u"text", VT_BSTR}}, SERVED(set_text(it, in[0]))},
    {2, u"Draws", DISPATCH_PROPERTYGET, VT_I4, {}, SERVED(com_variant(it.draws))},
    {3, u"Window", DISPATCH_PROPERTYGET, VT_I4, {}, SERVED(com_variant(static_cast<int32_t>(it.window_)))},
    {4, u"Extender", DISPATCH_PROPERTYGET, VT_DISPATCH, {}, SERVED(com_variant(it.extender().get()))},
    {5, u"Neighbours", DISPATCH_PROPERTYGET, VT_I4, {}, SERVED(com_variant(it.count_neighbours()))},
    {6, u"FrameMenu", DISPATCH_PROPERTYGET, VT_BSTR, {}, SERVED(com_variant(it.frame_menu()))},
    {7,
     u"Ambient",
     DISPATCH_METHOD,
     VT_VARIANT,
     {{u"id", VT_I4}},
     SERVED(read_property(it.ambient(), in[0].i4))},
    {8, u"Ask", DISPATCH_METHOD, VT_BSTR, {}, SERVED(com_variant(it.ask()))},
    {9,
     u"Fire",
     DISPATCH_METHOD,
     VT_I4,
     {{u"id", VT_I4}, {u"number", VT_VARIANT}},
     SERVED(com_variant(it.fire(in[0].i4, {in[1]})))},
    {10, u"StockError", DISPATCH_METHOD, VT_BOOL, {}, SERVED(com_variant_bool(it.raise_stock_error()))},
    {11,
     u"MoveTo",
     DISPATCH_METHOD,
     VT_I4,
     {{u"x", VT_I4}, {u"y", VT_I4}, {u"side", VT_I4}},
     SERVED(com_variant(it.place_->OnPosRectChange(WsRect::at({in[0].i4, in[1].i4}, {in[2].i4, in[2].i4}))))},
    {12,
     u"TakeTop",
     DISPATCH_METHOD,
     VT_BOOL,
     {{u"height", VT_I4}},
     SERVED(com_variant_bool(
         it.context_.frame->SetBorderSpace(std::array{WsRect{0, in[0].i4, 0, 0}}.data()) == S_OK))},
    {13, u"PingTwice", DISPATCH_METHOD, VT_I4, {}, SERVED(com_variant(it.ping_twice()))},
};

// Stands below the table, whose rows need the complete class, while describe and Invoke reach the
// table through this function.
ComMembers Note::members() {
    return MEMBERS;
}

} // namespace

#define EXPORTED extern "C" [[gnu::visibility("default")]]

EXPORTED int32_t DllGetClassObject(const KX_GUID& class_id, const KX_GUID& interface, void** out) {
    *out = nullptr;
    return class_id == HOSTED_CLASS ? ComFactory<Note>::make()->QueryInterface(interface, out)
                                    : CLASS_E_CLASSNOTAVAILABLE;
}

// The switches are "control", "label", "invisible", "keep", "throw", "unsaveable", "restless" and "refuse".
// The empty name turns all off.
EXPORTED void hosted_switch(const char16_t* name) {
    if (*name)
        switches.insert(name);
    else
        switches.clear();
}

// Reading empties it.
EXPORTED const char16_t* hosted_journal() {
    // The static string keeps the characters alive after the return. The pointer is good until the
    // next call, which replaces them.
    static std::u16string read;
    read = std::exchange(journal, {});
    return read.c_str();
}

// The objects that live once the clipboard has been emptied.
EXPORTED int32_t hosted_count() {
    // A data object on the clipboard can hold a reference to a note, which would then still be
    // counted.
    com_clipboard_set(nullptr);
    return live_objects;
}

// It uses the sites that were kept, tells how many of them refused, and lets go of them.
EXPORTED int32_t hosted_drop_sites() {
    // The global list is empty before any site is called, and the exchanged one holds the sites
    // until the count is done.
    return std::ranges::count_if(std::exchange(kept_sites, {}), [](const Counted<IOleClientSite>& site) {
        Counted<IOleContainer> container;
        WsWindow window;
        site->ShowObject();
        com_invoke(site, &IAdviseSink::OnViewChange);
        // A site counts only if all three calls fail. The first that succeeds ends the test for
        // that site. The results of the two calls above are not looked at.
        return site->SaveObject() < 0 && site->GetContainer(container.receive()) < 0 &&
               com_query<IOleInPlaceSite>(site.get())->GetWindow(&window) < 0;
    });
}

// These two do what only a painter does: insert a custom control, and keep the states of controls in a
// library.
EXPORTED int32_t hosted_insert_control(KXROICONTROL* control) {
    return KXROI_ControlInsertFromDialogResult(control, {KXROI_INSERTCHOICE::Control, HOSTED_CLASS});
}

EXPORTED void hosted_store(const char16_t* path, const char16_t* entry, const char* bytes, uint32_t size) {
    ShrLibrary* library = shr_lib_open(path, ShrLibMode::ReadWrite);
    // The entry is written and closed only if both library and entry could be opened; zero from
    // shr_lib_open_entry means success here.
    if (library && !shr_lib_open_entry(library, entry, ShrLibMode::ReadWrite, nullptr)) {
        shr_lib_write(library, bytes, size);
        static_cast<void>(shr_lib_close_entry(library));
    }
    shr_lib_close(library);
}
