#include "ole/ink/kxinkhost.h"

#include "com/com_classes.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rthost.h"
#include "host/descriptors/fnactobj.h"
#include "host/events/fnmaps.h"
#include "host/run/fnsession.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "ws/controls/text/ws_edit.h"

namespace {

constexpr char16_t EDIT_PROPERTY[] = u"IEThis";
constexpr char16_t PICTURE_PROPERTY[] = u"IPThis";

template <class Interface>
Counted<Interface> create() {
    Counted<Interface> made;
    std::ignore =
        com_create(Interface::CLASS, nullptr, CLSCTX_INPROC_SERVER, Interface::IID, com_receive(made));
    return made;
}

// --- The arguments of events -------------------------------------------------------------------------------
// A call whose arguments don't fit its handler's parameters never reaches it.

using Parameters = std::initializer_list<ComParameter>;
constexpr ComParameter ANY = {u"", VT_VARIANT}, NUMBER = {u"", VT_I4}, CURSOR = {u"cursor", VT_DISPATCH},
                       CANCEL = {u"cancel", VT_BOOL | VT_BYREF};
const Parameters STROKE = {ANY, ANY, CANCEL};
const Parameters GESTURE = {ANY, ANY, ANY, CANCEL};
const Parameters MOUSE = {NUMBER, NUMBER, NUMBER, NUMBER, {u"cancel", VT_VARIANT, true}};
enum MouseArgument { BUTTON, KEYS, X, Y };
enum GestureArgument { GESTURES = 2, GESTURE_CANCEL };
constexpr size_t STROKE_CANCEL = 2;

// Adapts a handler, which gets its host and the arguments.
template <class Host, auto HANDLER>
constexpr ComMember handler(int32_t event, Parameters parameters) {
    return {
        event, u"", DISPATCH_METHOD, VT_VOID, parameters, [](void* self, ComVariant* arguments, ComVariant*) {
            auto& host = static_cast<Host&>(KXInkAxContainer::of(self));
            if (host.control())
                HANDLER(host, arguments);
            return S_OK;
        }};
}

uint32_t key_state(const ComVariant* mouse) {
    return mouse[BUTTON].i4 | (mouse[KEYS].i4 & INK_SHIFT ? MK_SHIFT : 0) |
           (mouse[KEYS].i4 & INK_CONTROL ? MK_CONTROL : 0);
}

std::optional<int32_t> property_of(const ComVariant& object, const char16_t* name) {
    ComValue value;
    if (object.type != VT_DISPATCH || !object.dispatch ||
        com_call(object.dispatch, name, DISPATCH_PROPERTYGET, {}, &value) < 0 ||
        com_variant_change(&value, value, VT_I4) < 0)
        return std::nullopt;
    return value.i4;
}

InkGesture first_gesture(const ComVariant& gestures) {
    if (!(gestures.type & VT_ARRAY) || !gestures.array || !com_array_count(gestures.array))
        return InkGesture::None;
    const auto id = property_of(com_variant_value(com_array_element(gestures.array, 0)), u"Id");
    return id ? InkGesture{*id} : InkGesture::None;
}

OBDATA integer(int32_t value) {
    return ob_node(static_cast<uint16_t>(value), OB_NEW_WORD, OB_INT);
}

OBDATA long_value(int32_t value, uint16_t type = OB_LONG) {
    return ob_node(static_cast<uint32_t>(value), OB_NEW_LONG, type);
}

} // namespace

// --- Both hosts --------------------------------------------------------------------------------------------

bool KXInkAxContainer::Create(WsWindow host_window, bool design_mode) {
    host_window_ = host_window;
    design_mode_ = design_mode;
    if (!control_) {
        control_ = CreateControl();
        if (!control_)
            return false;
        control_->FindConnectionPoint(events_.interface, point_.receive());
        point_->Advise(this, &cookie_);
    }
    const Counted<CKXInkBase> control = control_;
    control->InPlaceDeactivate();
    if (control->DoVerb(OLEIVERB_INPLACEACTIVATE, nullptr, nullptr, host_window,
                        ws_client_rect(host_window)) < 0)
        return false;
    ws_set_property(control->get_hWnd(), property_, reinterpret_cast<uintptr_t>(this));
    previous_ = ws_set_window_proc(control->get_hWnd(), procedure);
    if (!design_mode)
        PostCreateInitialization();
    return true;
}

void KXInkAxContainer::Destroy() {
    host_window_ = 0;
    if (const Counted<CKXInkBase> control = control_) {
        point_->Unadvise(cookie_);
        control->put_MousePointer(0);
        control->Close(OLECLOSE_NOSAVE);
        unsubclass();
        control_ = nullptr;
    }
}

void KXInkAxContainer::unsubclass() {
    if (previous_ && control_) {
        ws_set_window_proc(control_->get_hWnd(), std::exchange(previous_, nullptr));
        ws_remove_property(control_->get_hWnd(), property_);
    }
}

intptr_t KXInkAxContainer::procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const Counted<KXInkAxContainer> host = reinterpret_cast<KXInkAxContainer*>(
        ws_property(window, EDIT_PROPERTY) | ws_property(window, PICTURE_PROPERTY));
    if (!host)
        return ws_default_proc(window, number, wparam, lparam);
    const WsWindowProc previous = host->previous_;
    if (number == WM_SETFOCUS && !host->design_mode_)
        ws_post(ws_parent(window), WM_SETFOCUS, 0, lparam);
    if (host->intercept({window, number, wparam, lparam}))
        return 0;
    if (number == WM_DESTROY)
        host->unsubclass();
    return previous(window, number, wparam, lparam);
}

std::optional<int16_t> KXInkAxContainer::fire(uint32_t slot, std::initializer_list<OBDATA> arguments) const {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(host_window_);
    if (!ctl || !ctl->instance || FN_RtSuspended(ctl->context))
        return std::nullopt;
    COB_THIS* ctx = ctl->context;
    const RT_CALL call = {0, ctl->instance.get()};
    std::vector<OBDATA> cells = arguments;
    std::optional<int16_t> answer;
    rt_nested(ctx, [&] {
        const KeptResult interrupted(ctx);
        if (rtRoutineExec(ctx, &call, cells.data(), cells.size(), slot, true, false) != RT_RAN)
            return;
        if (const OB_VALUE_SLOT* result = rtReturnValGet(ctx))
            answer = FnValue(ctx, &result->node).as<int16_t>();
        rtReturnValFree(ctx);
    });
    return answer;
}

void KXInkAxContainer::fire_cancellable(uint32_t slot, std::initializer_list<OBDATA> arguments,
                                        const ComVariant& cancel) const {
    if (const std::optional<int16_t> answer = fire(slot, arguments))
        std::ignore = com_variant_store(cancel, com_variant_bool(*answer));
}

void KXInkAxContainer::fire_right_button(uint32_t slot, const ComVariant* mouse) const {
    fire(slot, {long_value(key_state(mouse), OB_ULONG), integer(mouse[X].i4), integer(mouse[Y].i4)});
}

// --- The Ink edit ------------------------------------------------------------------------------------------

struct KXAxInkEdit::Events {
    using Slots = slots::inkedit;

    static void post_mouse(KXAxInkEdit& host, uint32_t message, const ComVariant* mouse) {
        if (host.host_window_)
            ws_post(host.host_window_, message, key_state(mouse), ws_pack(mouse[X].i4, mouse[Y].i4));
    }

    static void Stroke(KXAxInkEdit& host, const ComVariant* arguments) {
        host.fire_cancellable(Slots::on_stroke, {}, arguments[STROKE_CANCEL]);
    }

    static void Gesture(KXAxInkEdit& host, const ComVariant* arguments) {
        const std::span all = CKXInkEdit::GESTURES;
        const auto found = std::ranges::find(all, first_gesture(arguments[GESTURES]));
        host.fire_cancellable(Slots::on_gesture, {integer(found == all.end() ? -1 : found - all.begin())},
                              arguments[GESTURE_CANCEL]);
    }

    static void RecognitionResult(KXAxInkEdit& host, const ComVariant*) {
        host.fire(Slots::on_recognitionresult);
    }

    static void MouseDown(KXAxInkEdit& host, const ComVariant* mouse) {
        if (mouse[BUTTON].i4 == INK_LEFT_BUTTON) {
            post_mouse(host, WM_LBUTTONDOWN, mouse);
        } else if (mouse[BUTTON].i4 == INK_RIGHT_BUTTON) {
            post_mouse(host, WM_RBUTTONDOWN, mouse);
            host.fire_right_button(Slots::on_rbuttondown, mouse);
        }
    }

    static void MouseUp(KXAxInkEdit& host, const ComVariant* mouse) {
        if (mouse[BUTTON].i4 == INK_LEFT_BUTTON)
            post_mouse(host, WM_LBUTTONUP, mouse);
    }

    static void Change(KXAxInkEdit& host, const ComVariant*) {
        const WsWindow window = host.host_window_;
        const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
        if (!ctl)
            return;
        // The events follow later, but a script that has changed the text reads it at once.
        ctl->fields().set_text(fields::inkedit::text, host.edit()->get_Text());
        ws_post(ws_parent(window), WM_COMMAND, ws_pack(0, EN_CHANGE), window);
        if (!host.modified_) {
            ws_post(ws_parent(window), WM_COMMAND, ws_pack(0, FN_EN_MODIFIED), window);
            host.SetModified(true);
        }
    }

    static ComMembers table() {
        static const Parameters ONE = {ANY};
        static const ComMember HANDLERS[] = {
            handler<KXAxInkEdit, Change>(CKXInkEdit::CHANGE, {}),
            handler<KXAxInkEdit, MouseUp>(CKXInkEdit::EVENTS.mouse_up, MOUSE),
            handler<KXAxInkEdit, MouseDown>(CKXInkEdit::EVENTS.mouse_down, MOUSE),
            handler<KXAxInkEdit, Stroke>(CKXInkEdit::EVENTS.stroke, STROKE),
            handler<KXAxInkEdit, Gesture>(CKXInkEdit::EVENTS.gesture, GESTURE),
            handler<KXAxInkEdit, RecognitionResult>(CKXInkEdit::RECOGNITION_RESULT, ONE),
        };
        return HANDLERS;
    }
};

KXAxInkEdit::KXAxInkEdit() : KXInkAxContainer(Events::table(), CKXInkEdit::EVENTS, EDIT_PROPERTY) {}

Counted<CKXInkBase> KXAxInkEdit::CreateControl() {
    return create<CKXInkEdit>().get();
}

void KXAxInkEdit::PostCreateInitialization() {
    for (const InkGesture gesture : CKXInkEdit::GESTURES)
        control_->SetGestureStatus(gesture, true);
    panel_ = create<IPenInputPanel>();
    com_invoke(panel_, &IPenInputPanel::put_AttachedEditWindow, control_->get_hWnd());
    com_invoke(panel_, &IPenInputPanel::put_AutoShow, false);
}

bool KXAxInkEdit::intercept(const WsMessage& message) {
    const bool goes_to_designer = design_mode_ && message.number == WM_LBUTTONDBLCLK;
    if (goes_to_designer || (!design_mode_ && message.number == WM_KILLFOCUS))
        ws_post(ws_parent(message.window), message.number, message.wparam, message.lparam);
    if (message.number == WM_DESTROY)
        com_invoke(std::exchange(panel_, nullptr), &IPenInputPanel::put_AttachedEditWindow, 0);
    return goes_to_designer;
}

void KXAxInkEdit::SetModified(bool modified) {
    modified_ = modified;
    if (control_)
        edit()->put_Modify(modified);
}

// --- The Ink picture ---------------------------------------------------------------------------------------

struct KXAxInkPicture::Events {
    using Slots = slots::inkpicture;

    static void Stroke(KXAxInkPicture& host, const ComVariant* arguments) {
        host.fire_cancellable(Slots::on_stroke, {}, arguments[STROKE_CANCEL]);
    }

    static void Gesture(KXAxInkPicture& host, const ComVariant* arguments) {
        const InkGesture gesture = first_gesture(arguments[GESTURES]);
        const int32_t taps = gesture == InkGesture::Tap ? 1 : gesture == InkGesture::DoubleTap ? 2 : 0;
        host.fire_cancellable(Slots::on_gesture, {integer(taps)}, arguments[GESTURE_CANCEL]);
    }

    static void SelectionChanging(KXAxInkPicture& host, const ComVariant*) {
        host.fire(Slots::on_selectionchanging);
    }
    static void SelectionChanged(KXAxInkPicture& host, const ComVariant*) {
        host.fire(Slots::on_selectionchanged);
    }

    static void SizeChanged(KXAxInkPicture& host, const ComVariant* sides) {
        host.fire(Slots::on_sizechanged, {long_value(sides[0].i4), long_value(sides[1].i4),
                                          long_value(sides[2].i4), long_value(sides[3].i4)});
    }

    static void MouseDown(KXAxInkPicture& host, const ComVariant* mouse) {
        if (ws_focus() != host.control_->get_hWnd())
            ws_set_focus(host.host_window_);
        if (mouse[BUTTON].i4 == INK_LEFT_BUTTON)
            host.fire(Slots::on_clicked);
        else if (mouse[BUTTON].i4 == INK_RIGHT_BUTTON)
            host.fire_right_button(Slots::on_rbuttondown, mouse);
    }

    static void NewInAirPackets(KXAxInkPicture& host, const ComVariant* arguments) {
        if (host.picture()->get_AutoErase())
            host.turn_pen(property_of(arguments[0], u"Inverted").value_or(0));
    }

    static void CursorOutOfRange(KXAxInkPicture& host, const ComVariant*) { host.turn_pen(false); }

    static ComMembers table() {
        static const Parameters ONE = {ANY}, PACKETS = {CURSOR, ANY, ANY},
                                SIDES = {NUMBER, NUMBER, NUMBER, NUMBER};
        static const ComMember HANDLERS[] = {
            handler<KXAxInkPicture, Stroke>(CKXInkPicture::EVENTS.stroke, STROKE),
            handler<KXAxInkPicture, NewInAirPackets>(CKXInkPicture::NEW_IN_AIR_PACKETS, PACKETS),
            handler<KXAxInkPicture, CursorOutOfRange>(CKXInkPicture::CURSOR_OUT_OF_RANGE, ONE),
            handler<KXAxInkPicture, Gesture>(CKXInkPicture::EVENTS.gesture, GESTURE),
            handler<KXAxInkPicture, SelectionChanging>(CKXInkPicture::SELECTION_CHANGING, ONE),
            handler<KXAxInkPicture, SelectionChanged>(CKXInkPicture::SELECTION_CHANGED, {}),
            handler<KXAxInkPicture, MouseDown>(CKXInkPicture::EVENTS.mouse_down, MOUSE),
            handler<KXAxInkPicture, SizeChanged>(CKXInkPicture::SIZE_CHANGED, SIDES),
        };
        return HANDLERS;
    }
};

KXAxInkPicture::KXAxInkPicture()
    : KXInkAxContainer(Events::table(), CKXInkPicture::EVENTS, PICTURE_PROPERTY) {}

Counted<CKXInkBase> KXAxInkPicture::CreateControl() {
    return create<CKXInkPicture>().get();
}

void KXAxInkPicture::PostCreateInitialization() {
    control_->SetGestureStatus(InkGesture::Tap, true);
    control_->SetGestureStatus(InkGesture::DoubleTap, true);
}

bool KXAxInkPicture::intercept(const WsMessage& message) {
    if (message.number == WM_KILLFOCUS && !design_mode_)
        ws_send(host_window_, WM_KILLFOCUS, message.wparam, message.lparam);
    return false;
}

void KXAxInkPicture::turn_pen(bool to_eraser) {
    constexpr auto ERASING = CKXInkPicture::Editing::Delete;
    if (!control_)
        return;
    if (to_eraser && picture()->get_EditingMode() != ERASING) {
        saved_mode_ = picture()->get_EditingMode();
        picture()->put_EditingMode(ERASING);
    } else if (!to_eraser && saved_mode_) {
        picture()->put_EditingMode(*std::exchange(saved_mode_, std::nullopt));
    }
}
