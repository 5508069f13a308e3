/*
 * Lets a pen draw, erase and select strokes over a picture, and loads and saves both. The nested
 * window takes mouse and keys and works directly on the control's own fields. When the pen draws,
 * a press begins a stroke, moves extend it, and the release hands it to lift_pen, which offers it
 * as a gesture or as a stroke. When it erases or selects, the press sets drag_, moves go through
 * drag_to, and the release settles a frame. Changes to the strokes are reported through
 * content_changed.
 */
#include "ink/ink_picture.h"

#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_icon.h"

#include <cmath>

namespace {

constexpr char16_t PICTURE_WINDOW_CLASS[] = u"KXInkPicture";
constexpr int32_t USUAL_ERASER_WIDTH = 212;
constexpr double PICKING_DISTANCE = 3;

bool write_file(std::u16string_view file, std::string_view bytes) {
    return !bytes.empty() && os_save_file(os_native_path(shr_to_utf8(file)), bytes) == OsError::None;
}

} // namespace

// --- The window --------------------------------------------------------------------------------------------

class CKXInkPicture::Window final : public WsControl {
public:
    static const WsBuiltinClass registration;

private:
    enum class Drag { None, Erasing, Framing, Moving };

    WsRect ink_area() const { return client_rect().inset(-ink_->margin_.x, -ink_->margin_.y); }
    // Each end counts as a whole pixel, so the frame is never empty and can be drawn in any
    // direction. A click gives a frame of one pixel.
    WsRect frame() const { return WsRect::at(start_, {1, 1}).united(WsRect::at(last_, {1, 1})); }

    bool on_create(const WsCreation& creation) override {
        ink_ = static_cast<CKXInkPicture*>(creation.parameter);
        return creation.parameter;
    }

    void paint(WsPainter& painter) override {
        ink_->Draw(DVASPECT_CONTENT, painter.dc(), client_rect());
        if (ink_->drawn_ && ink_->draws_at_once_)
            ink_->drawn_->draw(painter.dc());
        if (drag_ == Drag::Framing)
            painter.frame(frame(), ws_color(COLOR_ACCENT));
    }

    WsCursor cursor_at(WsPoint) const override {
        const bool has_pen = ink_->ink_enabled_ && ink_->editing_ != Editing::Select;
        return ink_->cursor_ || !has_pen ? ink_->cursor_ : ws_stock_cursor(IDC_CROSS);
    }

    void on_resize(WsSize) override {
        const WsRect place = ws_rect_in_parent(window());
        if (ink_->window_)
            ink_->raise(SIZE_CHANGED, {com_variant(place.left), com_variant(place.top),
                                       com_variant(place.right), com_variant(place.bottom)});
    }

    bool on_key(const WsKeyEvent& event) override {
        // The key is tested first, so that no other key erases the selected strokes. With nothing
        // selected, Delete is left unhandled.
        if (event.key != VK_DELETE || !std::erase_if(ink_->strokes_, std::mem_fn(&InkStroke::selected)))
            return false;
        ink_->content_changed();
        ink_->raise(SELECTION_CHANGED);
        return true;
    }

    // --- The pen -------------------------------------------------------------------------------------------

    void hover(const WsMouseEvent& event) {
        ink_->raise(NEW_IN_AIR_PACKETS, {ink_->pen_cursor(event.control), com_variant(0), ComVariant()});
    }

    void on_hover(bool inside) override {
        if (!inside && drag_ == Drag::None)
            ink_->raise(CURSOR_OUT_OF_RANGE, {ink_->pen_cursor()});
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        hover(event);
        ink_->raise_mouse(EVENTS.mouse_down, event, true);
        // Handlers of the events above may have destroyed the window, so alive() is asked before
        // anything else.
        if (!alive() || event.button != WsButton::Left || !ink_->ink_enabled_ ||
            !ink_area().contains(event.point))
            return;
        is_second_click_ = event.double_click;
        start_ = last_ = event.point;
        if (ink_->editing_ == Editing::Ink)
            return ink_->begin_stroke(event.point);
        ws_set_capture(window());
        const bool is_on_selection = std::ranges::any_of(ink_->strokes_, [&](const InkStroke& stroke) {
            return stroke.selected && stroke.passes(event.point, PICKING_DISTANCE);
        });
        drag_ = ink_->editing_ == Editing::Delete ? Drag::Erasing
                : is_on_selection                 ? Drag::Moving
                                                  : Drag::Framing;
        // The press itself counts as a move of no length: it erases under the pen without waiting
        // for a move, shows the frame, and leaves a selection where it is.
        drag_to(event.point);
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        if (!ink_->drawn_ && drag_ == Drag::None)
            hover(event);
        else
            std::ranges::for_each(event.way, [&](WsPoint point) { move_pen_to(point); });
        ink_->raise_mouse(EVENTS.mouse_move, event, true);
    }

    void move_pen_to(WsPoint point) {
        // The right and bottom edges lie outside the area, so with 0 to 200 a pen at 250 is held
        // at 199. An empty area is skipped because std::clamp needs a lower limit that is not
        // above the upper one.
        if (const WsRect area = ink_area(); ink_->drawn_ && !area.empty())
            ink_->extend_stroke({std::clamp(point.x, area.left, area.right - 1),
                                 std::clamp(point.y, area.top, area.bottom - 1)});
        else if (drag_ != Drag::None)
            drag_to(point);
    }

    void on_mouse_up(const WsMouseEvent& event) override {
        if (event.button == WsButton::Left) {
            // drag_ is reset before any event is raised here, so a handler or a loss of capture
            // finds no drag in progress.
            const Drag ended = std::exchange(drag_, Drag::None);
            if (std::optional<InkStroke> stroke = ink_->end_stroke())
                lift_pen(std::move(*stroke));
            else if (ended == Drag::Framing)
                select_framed();
        }
        ink_->raise_mouse(EVENTS.mouse_up, event, true);
    }

    void on_capture_lost() override {
        // With gestures alone no stroke is to be kept, so the unfinished one is ended and its
        // result dropped first.
        if (ink_->collection_ == Collection::Gestures)
            ink_->end_stroke();
        ink_->interrupt_stroke();
        // What was erased or moved so far stays that way; only a frame has to vanish.
        if (std::exchange(drag_, Drag::None) == Drag::Framing)
            invalidate();
    }

    void lift_pen(InkStroke stroke) {
        const InkGesture shape = ink_gesture_of(stroke);
        const InkGesture gesture =
            shape == InkGesture::Tap && is_second_click_ ? InkGesture::DoubleTap : shape;
        // Copied because put_CollectionMode could be called while the gesture is offered, and both
        // tests must see the same mode.
        const Collection mode = ink_->collection_;
        // With ink alone no gesture is offered. With both, the stroke is offered when the gesture
        // is turned down, and with gestures alone it is dropped either way.
        if ((mode == Collection::Ink || !ink_->offer_gesture(gesture)) && mode != Collection::Gestures)
            ink_->offer_stroke(std::move(stroke));
    }

    // --- Erasing and selecting -----------------------------------------------------------------------------

    void drag_to(WsPoint point) {
        const WsPoint from = std::exchange(last_, point);
        if (drag_ == Drag::Framing)
            return invalidate();
        if (drag_ == Drag::Erasing ? erase(from, point - from) : move_selection(point - from))
            ink_->content_changed();
    }

    bool erase(WsPoint from, WsPoint way) {
        const double radius =
            ink_pixels(ink_->eraser_width_ > 0 ? ink_->eraser_width_ : USUAL_ERASER_WIDTH) / 2;
        const auto rub = ink_->eraser_ == Eraser::Points ? ink_erase_points : ink_erase_strokes;
        // The way is cut into steps no longer than the radius, or than a pixel if the radius is
        // less, so a fast pen leaves no gaps. A way of 10 pixels with a radius of 4 takes 1 + 2 =
        // 3 steps, at 3, 6 and 10. Step 0 is left out because the call before ended there.
        const int32_t steps = 1 + static_cast<int32_t>(std::hypot(way.x, way.y) / std::max(radius, 1.0));
        bool erased = false;
        for (int64_t step = 1; step <= steps; ++step)
            erased |=
                rub(ink_->strokes_,
                    from + WsPoint{int32_t(way.x * step / steps), int32_t(way.y * step / steps)}, radius);
        return erased;
    }

    bool move_selection(WsPoint by) {
        for (InkStroke& stroke : ink_->strokes_) {
            if (stroke.selected)
                stroke.move(by);
        }
        return by != WsPoint{};
    }

    // A click takes the strokes that it touches, and a frame those of which it holds more than half.
    void select_framed() {
        // The frame is copied, so both uses below judge by the same area, whatever a handler of
        // SELECTION_CHANGING does. Of 10 points 5 inside are too few, as 10 is not above 10, and 6
        // are enough.
        const auto is_chosen = [&, area = frame(), is_click = start_ == last_](const InkStroke& stroke) {
            const size_t inside =
                std::ranges::count_if(stroke.points, [&](WsPoint at) { return area.contains(at); });
            return is_click ? stroke.passes(area.origin(), PICKING_DISTANCE)
                            : 2 * inside > stroke.points.size();
        };
        // This comes before the early return, since the frame has to vanish even when the
        // selection stays the same.
        invalidate();
        if (std::ranges::all_of(ink_->strokes_,
                                [&](const InkStroke& each) { return each.selected == is_chosen(each); }))
            return;
        ink_->raise(SELECTION_CHANGING, {{.type = VT_DISPATCH, .dispatch = nullptr}});
        for (InkStroke& stroke : ink_->strokes_)
            stroke.selected = is_chosen(stroke);
        invalidate();
        ink_->raise(SELECTION_CHANGED);
    }

    Counted<CKXInkPicture> ink_;
    Drag drag_ = Drag::None;
    WsPoint start_;
    WsPoint last_;
    bool is_second_click_ = false;
};

// CS_DBLCLKS makes the system send double clicks, which lift_pen needs for DoubleTap. The two
// redraw styles repaint the whole window on a change of size, as a centred or stretched picture
// then moves.
const WsBuiltinClass CKXInkPicture::Window::registration(PICTURE_WINDOW_CLASS, ws_control_proc<Window>,
                                                         CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW);

WsWindow CKXInkPicture::make_window(WsCreation creation) {
    creation.class_name = PICTURE_WINDOW_CLASS;
    // on_create casts this back to CKXInkPicture without a check, so nothing else may be passed.
    creation.parameter = this;
    window_ = 0; // Its first size is no change.
    return ws_create_window(creation);
}

// --- The control -------------------------------------------------------------------------------------------

int32_t CKXInkPicture::QueryInterface(const KX_GUID& interface, void** out) {
    return interface == IID ? com_give(this, reinterpret_cast<CKXInkPicture**>(out))
                            : CKXInkBase::QueryInterface(interface, out);
}

void CKXInkPicture::draw_background(WsDc dc, const WsRect& area) const {
    ws_fill_color(dc, area, back_color_);
    if (!picture_)
        return;
    const WsSize own = picture_->own_size();
    ws_draw_surface(dc,
                    sizing_ == Sizing::Stretched  ? area
                    : sizing_ == Sizing::Centered ? area.centered(own)
                                                  : WsRect::at(area.origin(), own),
                    picture_->image());
}

int32_t CKXInkPicture::Draw(uint32_t, WsDc dc, const WsRect& bounds) {
    const WsSavedDc saved(dc);
    ws_intersect_clip(dc, bounds);
    // The background is placed by bounds, while strokes count from the control's corner, so the
    // origin moves only after the background is drawn. The clip set before keeps ink beyond the
    // edge out of the surroundings.
    draw_background(dc, bounds);
    ws_offset_viewport_origin(dc, bounds.origin());
    ink_draw(dc, strokes_);
    return S_OK;
}

void CKXInkPicture::put_EditingMode(Editing mode) {
    if (std::exchange(editing_, mode) == mode)
        return;
    for (InkStroke& stroke : strokes_)
        stroke.selected = false;
    redraw();
}

void CKXInkPicture::put_SizeMode(Sizing mode) {
    sizing_ = mode;
    redraw();
}

// --- Contents ----------------------------------------------------------------------------------------------

bool CKXInkPicture::LoadInk(std::string_view bytes) {
    std::optional<InkStrokes> loaded = ink_load(bytes);
    if (!loaded)
        return false;
    end_stroke(); // The pen may be down, and what it draws is none of the new ink.
    strokes_ = std::move(*loaded);
    ink_file_.clear();
    content_changed();
    return true;
}

bool CKXInkPicture::LoadInk(std::u16string_view file) {
    if (!LoadInk(shr_picture_bytes(file, {}).value_or("")))
        return false;
    // Set last, because the other LoadInk clears the name.
    ink_file_ = file;
    return true;
}

std::string CKXInkPicture::SaveInk(InkFormat format, InkCompression compression) const {
    return ink_save(strokes_, format, compression);
}

bool CKXInkPicture::SaveInk(std::u16string_view file, InkFormat format, InkCompression compression) {
    if (!write_file(file, SaveInk(format, compression)))
        return false;
    ink_file_ = file;
    return true;
}

void CKXInkPicture::ClearInk() {
    end_stroke();
    strokes_.clear();
    ink_file_.clear();
    content_changed();
}

bool CKXInkPicture::LoadPicture(std::string_view bytes) {
    std::optional<WsPicture> loaded = WsPicture::from_bytes(ws_bytes_of(bytes));
    if (!loaded)
        return false;
    ClearPicture();
    picture_ = std::move(loaded);
    return true;
}

bool CKXInkPicture::LoadPicture(std::u16string_view file) {
    if (!LoadPicture(shr_picture_bytes(file, {}).value_or("")))
        return false;
    picture_file_ = file;
    return true;
}

std::string CKXInkPicture::SavePicture(bool with_ink, int32_t format) const {
    const WsOffscreen page(size());
    draw_background(page.dc(), WsRect::of(size()));
    // The copy leaves out `selected`, so the halo of a selection does not get into the file. A
    // stroke still under the pen is not drawn either.
    for (const InkStroke& stroke : with_ink ? std::span(strokes_) : std::span<const InkStroke>())
        InkStroke{stroke.pen, stroke.points}.draw(page.dc());
    return ink_picture_file(page.surface(), format);
}

bool CKXInkPicture::SavePicture(std::u16string_view file, bool with_ink, int32_t format) const {
    return write_file(file, SavePicture(with_ink, format));
}

void CKXInkPicture::ClearPicture() {
    picture_.reset();
    picture_file_.clear();
    redraw();
}
