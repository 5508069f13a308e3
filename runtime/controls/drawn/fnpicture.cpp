/*
 * Loads, fits, paints and animates the image of a picture control. The state of the control holds
 * the image beside the name it was loaded under, and FN_PictureLoad compares that name with the
 * field to decide between fitting and loading again. Animation is a loop through painting:
 * FN_DrawPicture sets the timer, its tick moves to the next frame and invalidates the window, and
 * the paint that follows sets the timer again.
 */
#include "controls/drawn/fnpicture.h"

#include "controls/drawn/fnpainters.h"
#include "host/descriptors/fnctlclass.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnroad.h"
#include "host/procedures/fntranslucent.h"
#include "host/resources/stock/fnstock.h"
#include "host/run/fnsession.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "shr/text/shr_text.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

// Trailing spaces don't count: in "Stop! " the last other character is at 4, so the first 5 are
// tested and end in "!". For an empty or blank name npos + 1 wraps to 0, which leaves nothing to
// test.
bool may_be_stock(std::u16string_view name) {
    return name.substr(0, name.find_last_not_of(u' ') + 1).ends_with(u'!');
}

// An empty size stands for the picture's own.
std::optional<WsPicture> load(COB_THIS* ctx, std::u16string name, WsSize size) {
    name.erase(name.find_last_not_of(u' ') + 1);
    if (may_be_stock(name)) {
        const WsSize drawn = size.empty() ? FN_STOCK_PICTURE_SIZE : size;
        if (std::optional<WsPicture> stock = WsPicture::from_surface(FN_ResStockImage(ctx, name, drawn)))
            return stock;
    }
    // A name ending in "!" that gives no stock picture gets here too, so it is still tried as a
    // library picture.
    const std::optional<std::string> bytes = FN_ResLoadLibraryPicture(ctx, name);
    return bytes ? WsPicture::for_screen(ws_bytes_of(*bytes), size) : std::nullopt;
}

// A negative inset adds the border on both sides: a 16 by 16 image with border 3 makes a window of
// 22 by 22. A window that already has that size is neither moved nor stored.
void fit(FN_CTLDATA& ctl, WsSize image, int32_t border) {
    const WsSize size = WsRect::of(image).inset(-border).size();
    if (size == ws_window_rect(ctl.hwnd).size())
        return;
    ws_set_window_pos(ctl.hwnd, 0, WsRect::of(size), SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    FN_CtlStoreSize(ctl, fields::dragobject::width);
}

void draw_empty_frame(const WsDrawItem& item) {
    const WsOwned pen(ws_create_pen(PS_DOT, 1, ws_color(COLOR_WINDOWFRAME)));
    ws_select_pen(item.dc, pen);
    ws_rectangle(item.dc, item.rect);
}

// What lies behind the control is asked for each time, so it is never out of date.
void paint_behind_image(FN_CTLDATA& ctl, const WsDrawItem& item) {
    const WsPicture& image = *ctl.state<FN_PICTURE_STATE>().image;
    // An image of 100 by 50 in a rectangle of 120 by 50 leaves a strip bare, so even an opaque one
    // needs the backdrop there.
    const bool covers_all = ctl.transparency < 1 && !image.has_transparency() &&
                            WsRect::at(item.rect.origin(), image.size()).contains(item.rect);
    // The parent's own DC already holds what lies behind, so the backdrop is asked for only when
    // painting elsewhere.
    const bool is_drawn_on_parent = ws_dc_window(item.dc) == ws_parent(ctl.hwnd);
    if (!covers_all && !is_drawn_on_parent)
        FN_PaintBackdrop(ctl.hwnd, item.dc);
}

// The painter draws the frame with all that lies behind and over it, and sets the timer again.
void show_next_frame(FN_CTLDATA& ctl) {
    // A window timer repeats until it is killed. Left running, it could step past frames that
    // haven't been painted yet.
    ws_timer_kill(ctl.hwnd, FN_PICTURE_TIMER);
    if (std::optional<WsPicture>& image = ctl.state<FN_PICTURE_STATE>().image) {
        image->next_frame();
        ws_invalidate(ctl.hwnd, WsErase::No);
    }
}

} // namespace

// The result changes with the enabled state of a button, so loading again after that state changes
// picks the other image.
const std::u16string& FN_PictureName(const FN_CTLDATA& ctl) {
    const auto& data = ctl.data<FN_PICTURE_DATA>();
    return ctl.is(classes::picturebutton) && !ws_is_enabled(ctl.hwnd) ? data.disabled_name : data.name;
}

void FN_PictureLoad(FN_CTLDATA& ctl) {
    const auto& data = ctl.data<FN_PICTURE_DATA>();
    const bool is_button = ctl.is(classes::picturebutton);
    const int32_t border = is_button ? FN_PICTURE_BUTTON_BORDER : 0;
    // A button with a client area of 106 by 56 has room for an image of 100 by 50.
    const WsRect room = ws_client_rect(ctl.hwnd).inset(border);
    const WsSize size = data.original_size ? WsSize{} : room.size();
    auto& [image, name] = ctl.state<FN_PICTURE_STATE>();
    // An image without a name was set by a script and counts as loaded whatever the fields say.
    const bool is_loaded = image && (name.empty() || name == FN_PictureName(ctl));
    if (is_loaded && !may_be_stock(name)) { // A stock picture is drawn anew for each size.
        image->set_size(size);
    } else {
        // Freeing clears the whole state, to which image and name refer, so the name must be set
        // after it. If loading fails, the name stays without an image, and the next call tries
        // again.
        FN_PictureFree(ctl);
        name = FN_PictureName(ctl);
        image = load(ctl.context, name, size);
    }
    FN_CtlSetTip(ctl, data.tip);
    if (data.original_size && image && (is_button || room.empty())) // Other controls keep a declared size.
        fit(ctl, image->own_size(), border);
}

// The timer is killed only if there was an image, so a second call does nothing.
void FN_PictureFree(FN_CTLDATA& ctl) {
    if (std::exchange(ctl.state<FN_PICTURE_STATE>(), {}).image)
        ws_timer_kill(ctl.hwnd, FN_PICTURE_TIMER);
}

// A control that asks for its background has another DC, and mustn't be sent round again by that.
void FN_PictureFollowContainer(FN_CTLDATA& ctl, WsDc dc) {
    const std::optional<WsPicture>& image = ctl.state<FN_PICTURE_STATE>().image;
    if (image && image->has_transparency() && ws_dc_window(dc) == ws_parent(ctl.hwnd))
        ws_invalidate(ctl.hwnd, WsErase::No);
}

FN_ANSWER FN_PictureNextFrame(const FN_CTLMESSAGE& message) {
    if (message.number != WM_TIMER || message.wparam != FN_PICTURE_TIMER)
        return std::nullopt;
    show_next_frame(message.ctl);
    return 0;
}

void FN_PictureAnimate(FN_CTLDATA& ctl) {
    const std::optional<WsPicture>& image = ctl.state<FN_PICTURE_STATE>().image;
    // Setting a timer under an id in use replaces it, so extra paints restart the delay and don't
    // add timers.
    if (image && image->frame_count() > 1 && image->delay_ms() && FN_RtActive(ctl.context))
        ws_timer_set(ctl.hwnd, FN_PICTURE_TIMER, image->delay_ms());
}

void FN_DrawImage(FN_CTLDATA& ctl, WsDc dc, WsPoint place, uint8_t opacity) {
    const std::optional<WsPicture>& image = ctl.state<FN_PICTURE_STATE>().image;
    if (!image)
        return;
    if (!ctl.data<FN_PICTURE_DATA>().map_3d_colors)
        return image->draw(dc, place, {.opacity = opacity});
    // The colours are changed in a bitmap made for this call, so the stored image keeps its own.
    const WsOwned mapped(ws_create_bitmap(image->image()));
    ws_map_button_colors(mapped);
    ws_draw_bitmap(dc, WsRect::at(place, image->size()), mapped);
}

void FN_DrawPicture(FN_CTLDATA& ctl, const WsDrawItem& item) {
    // Without the clip, an image larger than the control would spill over its neighbours.
    ws_intersect_clip(item.dc, item.rect);
    if (ctl.state<FN_PICTURE_STATE>().image) {
        paint_behind_image(ctl, item);
        FN_DrawImage(ctl, item.dc, item.rect.origin(), FN_Opacity(ctl.transparency));
    } else {
        draw_empty_frame(item);
    }
    const auto& data = ctl.data<FN_PICTURE_DATA>();
    if (data.invert)
        ws_invert_rect(item.dc, item.rect);
    // Drawn after the inversion, which would otherwise turn the focus rectangle round as well.
    if (data.focus_rectangle && item.state & ODS_FOCUS)
        ws_draw_focus_rect(item.dc, item.rect.inset(1));
    FN_PictureAnimate(ctl);
}

// A button fits itself to its image as that is loaded.
void FN_FieldUpdateOriginalSize(FN_CTLDATA& ctl) {
    FN_OwnerInit(ctl);
    const std::optional<WsPicture>& image = ctl.state<FN_PICTURE_STATE>().image;
    // FN_PictureLoad leaves a declared size alone, but here a field was just assigned, so the
    // control takes the image's own size.
    if (image && ctl.data<FN_PICTURE_DATA>().original_size && !ctl.is(classes::picturebutton))
        FN_ResizeControl(ctl, image->own_size());
    FN_Repaint(ctl);
}

// An empty name takes away a picture that a script has set, which has no name either.
void FN_FieldUpdatePictureName(FN_CTLDATA& ctl) {
    const auto& [image, name] = ctl.state<FN_PICTURE_STATE>();
    const bool is_scripts_own = image && name.empty();
    // This holds after a failed load as well: assigning the same name again doesn't retry it.
    if (!is_scripts_own && shr_names_equal(name, FN_PictureName(ctl)))
        return;
    // Without this, FN_PictureLoad would take a script's nameless image for loaded and keep it.
    FN_PictureFree(ctl);
    FN_FieldUpdateOriginalSize(ctl);
}
