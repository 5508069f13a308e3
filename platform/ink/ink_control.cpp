/*
 * Gives an ink control its embedding, its events and the life of a stroke, and leaves the window
 * to the derived class. DoVerb activates the control in its container and has make_window create
 * the window, which InPlaceDeactivate takes down. While the pen is down the stroke grows in drawn_
 * through begin_stroke and extend_stroke. end_stroke takes it out, and offer_stroke puts it among
 * strokes_ and asks the sinks whether it may stay.
 */
#include "ink/ink_control.h"

#include "ink/ink_files.h"

namespace {

constexpr char16_t INK_STREAM[] = u"Ink";
constexpr WsSize FIRST_SIZE = {160, 100};

// An argument of an event, which has one property.
class Fact final : public ComDispatchObject<Fact> {
public:
    Fact(ComMembers property, ComVariant value) : ComDispatchObject(property), value_(value) {}

    static int32_t get(void* self, ComVariant*, ComVariant* result) {
        return com_variant_copy(result, of(self).value_);
    }

private:
    const ComVariant value_;
};
const ComMember CURSOR[] = {{1, u"Inverted", DISPATCH_PROPERTYGET, VT_BOOL, {}, Fact::get}};
const ComMember GESTURE[] = {{1, u"Id", DISPATCH_PROPERTYGET, VT_I4, {}, Fact::get}};

constexpr ComVariant NO_OBJECT = {.type = VT_DISPATCH, .dispatch = nullptr};

} // namespace

CKXInkBase::CKXInkBase(const KX_GUID& class_id, const char16_t* name, const InkEventIds& events)
    : ComExtended(class_id), events_(events), name_(name) {
    extent_ = com_pixels_to_extent(FIRST_SIZE);
    // Asks the container to activate the control whenever it is visible, and to set its site
    // before loading it.
    status_ = OLEMISC_ACTIVATEWHENVISIBLE | OLEMISC_SETCLIENTSITEFIRST;
}

// --- Settings ----------------------------------------------------------------------------------------------

void CKXInkBase::put_BackColor(WsColor color) {
    back_color_ = color;
    redraw();
}

void CKXInkBase::put_Enabled(bool on) {
    enabled_ = on;
    // Without a window only enabled_ keeps the setting, and DoVerb turns it into WS_DISABLED when
    // it has one made.
    ws_enable_window(window_, on);
}

void CKXInkBase::SetGestureStatus(InkGesture gesture, bool wanted) {
    if (wanted)
        gestures_.insert(gesture);
    else
        gestures_.erase(gesture);
}

// While the window is hidden its parent may draw the control.
void CKXInkBase::redraw() const {
    ws_invalidate(ws_style(window_) & WS_VISIBLE ? window_ : ws_parent(window_));
}

void CKXInkBase::content_changed() {
    redraw();
    changed();
}

// --- Events ------------------------------------------------------------------------------------------------

int32_t CKXInkBase::FindConnectionPoint(const KX_GUID& interface, IConnectionPoint** out) {
    com_give(interface == events_.interface ? listeners_.get() : nullptr, out);
    return *out ? S_OK : CONNECT_E_NOCONNECTION;
}

void CKXInkBase::raise(int32_t event, std::initializer_list<ComVariant> arguments) {
    for (const Counted<IDispatch>& sink : listeners_->sinks.all()) {
        // IDispatch takes arguments last first, so {button, keys, x, y} goes out with y at index
        // 0. The array is built anew for each sink, but an argument by reference points to the
        // raiser's variable, so a later sink finds what an earlier one has put there.
        std::vector<ComVariant> reversed(std::rbegin(arguments), std::rend(arguments));
        ComCall call = {.args = reversed.data(), .count = static_cast<uint32_t>(reversed.size())};
        com_invoke(sink, &IDispatch::Invoke, event, IID_NULL, COM_SYSTEM_LOCALE, DISPATCH_METHOD, &call,
                   nullptr, nullptr, nullptr);
    }
}

ComValue CKXInkBase::pen_cursor(bool inverted) const {
    return ComValue(com_variant(new Fact(CURSOR, com_variant_bool(inverted))));
}

void CKXInkBase::raise_mouse(int32_t event, const WsMouseEvent& mouse, bool with_cancel) {
    constexpr int16_t BUTTONS[] = {INK_LEFT_BUTTON, INK_RIGHT_BUTTON, INK_MIDDLE_BUTTON};
    // A move reports a button only while the left one is held, and otherwise 0.
    const bool has_button = event != events_.mouse_move || mouse.left_held;
    const ComVariant button = {.type = VT_I2, .i2 = has_button ? BUTTONS[size_t(mouse.button)] : int16_t{0}};
    const ComVariant keys = {
        .type = VT_I2, .i2 = int16_t((mouse.shift ? INK_SHIFT : 0) | (mouse.control ? INK_CONTROL : 0))};
    const ComVariant x = com_variant(mouse.point.x), y = com_variant(mouse.point.y);
    int16_t unheeded = 0;
    if (with_cancel)
        raise(event, {button, keys, x, y, com_variant_reference(VT_BOOL, &unheeded)});
    else
        raise(event, {button, keys, x, y});
}

bool CKXInkBase::offer_gesture(InkGesture gesture) {
    constexpr ComBounds ONE[] = {{1, 0}};
    if (!gestures_.contains(gesture))
        return false;
    const ComValue all(com_variant(com_array_make(VT_DISPATCH, ONE)));
    const ComValue first(com_variant(new Fact(GESTURE, com_variant(static_cast<int32_t>(gesture)))));
    // If the array can't be built no event is raised, and the false result makes the caller treat
    // the line as an ordinary stroke.
    if (!all.array || com_variant_store(com_array_element(all.array, 0), first) < 0)
        return false;
    // Stays 0 when no sink sets it, so a wanted gesture is accepted by default.
    int16_t cancel = 0;
    raise(events_.gesture, {pen_cursor(), NO_OBJECT, all, com_variant_reference(VT_BOOL, &cancel)});
    return !cancel;
}

bool CKXInkBase::offer_stroke(InkStroke stroke) {
    strokes_.push_back(stroke);
    int16_t cancel = 0;
    raise(events_.stroke, {pen_cursor(), NO_OBJECT, com_variant_reference(VT_BOOL, &cancel)});
    if (cancel && !strokes_.empty() && strokes_.back() == stroke) // A sink may have replaced the ink.
        strokes_.pop_back();
    content_changed();
    return !cancel;
}

// --- The pen -----------------------------------------------------------------------------------------------

void CKXInkBase::begin_stroke(WsPoint point) {
    ws_set_capture(window_);
    // The pen is copied, so a color or width set meanwhile applies from the next stroke on.
    drawn_ = {pen_, {}};
    extend_stroke(point);
}

void CKXInkBase::extend_stroke(WsPoint point) {
    // The first point has no predecessor and makes a segment from itself to itself. Only the
    // newest segment is invalidated, not the whole stroke. drawn_ must hold a stroke here.
    const WsPoint from = drawn_->points.empty() ? point : drawn_->points.back();
    drawn_->extend_to(point);
    redraw(InkStroke{drawn_->pen, {from, drawn_->points.back()}}.bounds());
}

std::optional<InkStroke> CKXInkBase::end_stroke() {
    // drawn_ is emptied before the capture is released, because the release reports the lost
    // capture at once, and interrupt_stroke would otherwise find the stroke and offer it a second
    // time.
    std::optional<InkStroke> stroke = std::exchange(drawn_, std::nullopt);
    if (stroke)
        redraw(stroke->bounds());
    // Another window may have taken the capture by now and must keep it.
    if (ws_capture() == window_)
        ws_release_capture();
    return stroke;
}

void CKXInkBase::interrupt_stroke() {
    std::optional<InkStroke> stroke = end_stroke();
    if (!stroke)
        return;
    if (ws_is_visible(window_))
        offer_stroke(std::move(*stroke));
    else // Its window may be closing, whose scripts have had their last event.
        strokes_.push_back(std::move(*stroke));
}

// --- As an embedded object ---------------------------------------------------------------------------------

int32_t CKXInkBase::GetUserType(uint32_t, char16_t** out) {
    *out = com_alloc_name(name_);
    return *out ? S_OK : E_OUTOFMEMORY;
}

int32_t CKXInkBase::DoVerb(int32_t verb, const WsMessage*, IOleClientSite* site, WsWindow parent,
                           const WsRect& place) {
    if (verb == OLEIVERB_HIDE)
        return InPlaceDeactivate();
    // The accepted verbs run from OLEIVERB_INPLACEACTIVATE, -5, to OLEIVERB_PRIMARY, 0. So 1 and
    // -6 are refused, while OLEIVERB_SHOW, -1, and OLEIVERB_OPEN, -2, activate in place too.
    if (verb > OLEIVERB_PRIMARY || verb < OLEIVERB_INPLACEACTIVATE)
        return OLEOBJ_E_NOVERBS;
    // The container's code runs during activation and may drop its last reference to the control.
    const Counted<CKXInkBase> hold(this);
    if (!ws_is_window(window_)) {
        ComWindowContext context;
        context.position = place;
        const Counted<IOleInPlaceSite> host = com_query<IOleInPlaceSite>(site ? site : site_.get());
        // A site refuses with S_FALSE, which is a success code too, so only S_OK counts. Without a
        // willing site the window goes into the given parent at the given place.
        if (host && com_invoke(host, &IOleInPlaceSite::CanInPlaceActivate) == S_OK) {
            place_ = host;
            com_invoke(host, &IOleInPlaceSite::OnInPlaceActivate);
            com_invoke(host, &IOleWindow::GetWindow, &parent);
            com_invoke(host, &IOleInPlaceSite::GetWindowContext, &context);
        }
        extent_ = com_pixels_to_extent(context.position.size());
        drawn_.reset();
        window_ = make_window({.class_name = {},
                               .style = WS_CHILD | WS_VISIBLE | (enabled_ ? 0 : WS_DISABLED),
                               .rect = context.position,
                               .parent = parent});
    }
    if ((verb == OLEIVERB_PRIMARY || verb == OLEIVERB_UIACTIVATE) && window_)
        ws_set_focus(window_);
    return window_ ? S_OK : E_FAIL;
}

int32_t CKXInkBase::InPlaceDeactivate() {
    const Counted<CKXInkBase> hold(this);
    // A stroke still being drawn is dropped first, so a capture lost along with the window leaves
    // nothing to offer to the sinks.
    drawn_.reset();
    ws_destroy_window(window_);
    window_ = 0;
    // place_ is emptied before the call, so a container that deactivates the control again from
    // inside it isn't notified twice.
    com_invoke(std::exchange(place_, nullptr), &IOleInPlaceSite::OnInPlaceDeactivate);
    return S_OK;
}

int32_t CKXInkBase::Close(ComCloseOption option) {
    InPlaceDeactivate();
    return ComEmbeddedObject::Close(option);
}

int32_t CKXInkBase::GetWindow(WsWindow* out) {
    *out = window_;
    return window_ ? S_OK : E_FAIL;
}

int32_t CKXInkBase::SetObjectRects(const WsRect& position, const WsRect&) {
    extent_ = com_pixels_to_extent(position.size());
    ws_move_window(window_, position);
    return S_OK;
}

int32_t CKXInkBase::Load(IStorage* storage) {
    std::optional<InkStrokes> loaded = ink_load(com_read_stream(storage, INK_STREAM).value_or(""));
    if (!loaded)
        return STG_E_DOCFILECORRUPT;
    // The old strokes are replaced only once the stream has been read successfully, so corrupt
    // data leaves them as they were.
    strokes_ = std::move(*loaded);
    return S_OK;
}

int32_t CKXInkBase::Save(IStorage* storage, bool) {
    return com_write_stream(storage, INK_STREAM,
                            ink_save(strokes_, InkFormat::Serialized, InkCompression::Default));
}
