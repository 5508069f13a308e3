// The object's picture, and keeping its extent in step with the control.
#include "ole/hosting/kxolecontrol.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_position.h"

// --- The picture -------------------------------------------------------------------------------------------

WsSurface KXOLECONTROL::icon() const {
    // The stored icon is preferred, then one drawn by the object, and last one made from the
    // class's short name.
    WsSurface picture = com_cached_picture(content_.storage.get(), DVASPECT_ICON);
    if (picture.empty())
        picture = com_take_picture(content_.object, DVASPECT_ICON);
    return picture.empty() ? com_labelled_icon(ClassName(USERCLASSTYPE_SHORT)) : picture;
}

WsSize KXOLECONTROL::natural_size() const {
    WsSize extent;
    return com_invoke(content_.object, &IOleObject::GetExtent, DVASPECT_CONTENT, &extent) < 0
               ? WsSize{}
               : com_extent_to_pixels(extent);
}

// Every mode begins in the upper left corner.
WsRect KXOLECONTROL::drawn_rect(const WsRect& room) const {
    using enum enums::sizemode;
    // A custom control and an icon take the whole room whatever the size mode, and so does an
    // object without a known extent.
    const bool fills_it = size_mode_ == stretch || IsOCX() || is_icon();
    const WsSize own = fills_it ? WsSize{} : natural_size();
    if (own.empty())
        return room;
    if (size_mode_ != zoom)
        return WsRect::at(room.origin(), own);
    // Cross-multiplying compares the two scales without rounding, and 64 bits keep the products
    // from overflowing. For a room of 200 by 100 and an object of 50 by 50 they are 10000 and
    // 5000, so the height limits and the result is 100 by 100.
    const int64_t by_width = int64_t{room.width()} * own.height,
                  by_height = int64_t{room.height()} * own.width;
    const WsSize fitting = by_width < by_height
                               ? WsSize{room.width(), static_cast<int32_t>(by_width / own.width)}
                               : WsSize{static_cast<int32_t>(by_height / own.height), room.height()};
    return WsRect::at(room.origin(), fitting);
}

// With autosize! the control takes its object's size.
void KXOLECONTROL::fit_control() {
    const bool follows = size_mode_ == enums::sizemode::autosize && !IsOCX() && !is_icon() && !IsInPlace();
    const WsSize own = follows ? natural_size() : WsSize{};
    if (!own.empty() && own != Site()->GetPosRect().size())
        Site()->OnPosRectChange(WsRect::of(own));
}

WsSurface KXOLECONTROL::render(WsSize size) const {
    const WsRect bounds = WsRect::of(size);
    const WsOffscreen canvas(size);
    // The background is laid down first, since an object may leave parts of its rectangle
    // unpainted.
    ws_fill_color(canvas.dc(), bounds, Site()->GetBackColor());
    const bool is_package = content_.ClassId() == COM_PACKAGE_CLASS; // Its content is an icon too.
    if (is_icon() || is_package) {
        const WsSurface picture = is_package ? com_take_picture(content_.object, DVASPECT_CONTENT) : icon();
        ws_draw_surface(canvas.dc(), bounds.centered(picture.size()), picture);
    } else if (draws_natural && !natural_size().empty()) {
        // The picture is taken first and then drawn into the bounds, instead of asking the object
        // to draw at that size.
        ws_draw_surface(canvas.dc(), bounds, com_take_picture(content_.object, DVASPECT_CONTENT));
    } else {
        com_invoke(content_.object, &IViewObject::Draw, DVASPECT_CONTENT, canvas.dc(), bounds);
    }
    return canvas.surface();
}

int32_t KXOLECONTROL::Show(const KXROI_SHOW& request) {
    if (!content_.object || is_drawing_ || (IsInPlace() && !request.is_printing))
        return 0;
    // While this is raised, on_view_change returns at once, so an object that reports a change as
    // it draws can't discard the picture in the making or start another Show.
    const KXOLE_RAISED drawing(is_drawing_);
    // Printing bypasses the held picture, and the object draws straight to the printer's context.
    // An icon is printed from the picture.
    if (request.is_printing && !is_icon()) {
        com_invoke(content_.object, &IViewObject::Draw, DVASPECT_CONTENT, request.dc,
                   drawn_rect(request.rect));
        return 0;
    }
    UpdateObjectRect();
    if (IsInvisibleAtRuntime() && in_user_mode())
        return 0;
    const WsRect place = drawn_rect(request.rect);
    if (!WsSurface::possible(place.size()))
        return 0;
    // The picture is kept until the size differs or Invalidate empties it.
    if (held_.picture.size() != place.size())
        held_.picture = render(place.size());
    ws_draw_surface(request.dc, place, held_.picture);
    return 0;
}

int32_t KXOLECONTROL::Invalidate() {
    held_.picture = {};
    return 0;
}

// The script isn't told again of a change that its own event makes.
void KXOLECONTROL::on_view_change() {
    if (!content_.object || is_saving_ || is_drawing_)
        return;
    // The picture and the size are brought up to date even when the script isn't told.
    Invalidate();
    fit_control();
    if (!IsInPlace())
        Site()->InvalidateControl();
    if (is_telling_of_view_)
        return;
    const KXOLE_RAISED telling(is_telling_of_view_);
    notify(KXROI_NOTICE::ViewChange);
}

int32_t KXOLECONTROL::SetDisplayType(enums::omdisplaytype type) {
    if (IsOCX() || std::exchange(display_type_, type) == type)
        return 0;
    fit_control();
    Site()->InvalidateControl();
    // Content and icon may have the same size, so the size test in Show wouldn't notice the
    // change.
    return Invalidate();
}

int32_t KXOLECONTROL::SetSizeMode(enums::sizemode mode) {
    // The held picture can stay: render depends on the size alone, and Show makes a new one if the
    // mode changes that.
    size_mode_ = mode;
    fit_control();
    Site()->InvalidateControl();
    return 0;
}

// --- The extent --------------------------------------------------------------------------------------------

int32_t KXOLECONTROL::UpdateObjectRect() {
    if ((!IsOCX() && !IsInPlace()) || is_placing_)
        return 0;
    const WsRect position = Site()->GetPosRect();
    // The new rectangle is remembered even when nothing is pushed. The first one is only recorded,
    // unless is_resized asks for it to be passed on.
    const WsRect before = std::exchange(held_.rect, position);
    if (before == position || (before == WsRect{} && !is_resized))
        return 0;
    is_resized = false;
    return is_icon() ? 0 : push_extent();
}

int32_t KXOLECONTROL::push_extent() {
    const KXOLE_RAISED placing(is_placing_);
    // This reference keeps the object alive through calls that may come back into the control.
    const Counted<IOleObject> object = content_.object;
    const WsSize size = held_.rect.size();
    // SetExtent needs a running object, so this comes first.
    com_run(object);
    com_invoke(object, &IOleObject::SetExtent, DVASPECT_CONTENT, com_pixels_to_extent(size));
    place_object();
    com_invoke(held_.view, &IOleDocumentView::SetRect, held_.rect);
    // A custom control may keep a size of its own; comparing in pixels after the call finds that
    // out.
    if (IsOCX() && natural_size() != size)
        return roi::extent_refused;
    com_invoke(object, &IOleObject::Update);
    return 0;
}
