/*
 * Draws a window and what is to show through it on two surfaces, blends them, and copies the
 * result to the target in one go. The three painting functions differ in what they put behind: the
 * window without its text, the parent's picture, or a brush. For the parent's picture
 * FN_PaintBackdrop asks the parent by message, which can lead back into it for other windows.
 */
#include "host/procedures/fntranslucent.h"

#include "host/creation/fncontrol.h"
#include "host/descriptors/fnwndinfo.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

#include <map>

namespace {

constexpr uint32_t ERASED_CLIENT = PRF_CLIENT | PRF_ERASEBKGND;

// The front begins as a copy of what `paint_behind` has drawn, for the controls that don't cover all of it.
void paint_blended(FN_CTLDATA& ctl, WsWindow window, WsDc dc, uint32_t print_flags, auto paint_behind) {
    // It stays empty when a DC is given. Otherwise it must live until blendTo has drawn, since its
    // end closes the painting.
    std::optional<WsPaint> painting;
    if (!dc)
        dc = painting.emplace(window).dc();
    const FN_BlendBuffer buffer(ws_client_rect(window).size(), dc);
    // Where paint_behind draws nothing, the target's present pixels remain.
    ws_copy_bits(buffer.behind(), buffer.rect(), dc, {});
    paint_behind(buffer);
    buffer.copyToFront();
    ws_print_window(window, buffer.front(), print_flags);
    buffer.blendTo(dc, {}, ctl.transparency);
}

void ask_for_backdrop(WsWindow window, WsDc dc) {
    const WsSavedDc saved(dc);
    ws_intersect_clip(dc, ws_client_rect(window));
    // The list of a combo box isn't a child of the box's parent, so the request goes to the parent
    // of the box.
    const WsWindow combo = ws_combo_of_list(window);
    ws_send(ws_parent(combo ? combo : window), FN_WM_PAINT_BACKGROUND, dc, window);
}

uint32_t print_flags(FN_PRINTED printed) {
    switch (printed) {
    case FN_PRINTED::Client: return PRF_CLIENT;
    case FN_PRINTED::Erased: return ERASED_CLIENT;
    default: return ERASED_CLIENT | PRF_CHECKVISIBLE | PRF_CHILDREN | PRF_OWNED;
    }
}

} // namespace

void FN_BlendBuffer::copyToFront() const {
    ws_copy_bits(front(), rect(), behind(), {});
}

void FN_BlendBuffer::blendTo(WsDc target, WsPoint place, int32_t transparency) const {
    // The front is laid over the other surface: at a transparency of 30 it counts for 70 per cent
    // and what lies behind for 30.
    ws_blend_bits(behind(), rect(), front(), rect(), FN_Opacity(transparency));
    ws_copy_bits(target, rect().moved(place), behind(), {});
}

// The controls behind this one may ask for their backdrops in turn. Each is painted once and kept until the
// first request is answered, or the work would double with every control in a pile.
void FN_PaintBackdrop(WsWindow window, WsDc dc) {
    using Backdrops = std::map<WsWindow, WsOffscreen>;
    thread_local Backdrops* nested = nullptr;
    if (nested) {
        const WsSize size = ws_client_rect(window).size();
        // The entry is made before its parent is asked, so a request that comes back to the same
        // window finds it and copies what is there, and doesn't go round for ever. Entries of a
        // map stay in place while inner requests add more.
        const auto [kept, is_new] = nested->try_emplace(window, size, dc);
        if (is_new)
            ask_for_backdrop(window, kept->second.dc());
        ws_copy_bits(dc, WsRect::of(size), kept->second.dc(), {});
        return;
    }
    Backdrops backdrops;
    nested = &backdrops;
    ask_for_backdrop(window, dc);
    nested = nullptr;
}

void FN_PaintTranslucentText(FN_CTLDATA& ctl, WsWindow window, WsDc dc) {
    paint_blended(ctl, window, dc, ERASED_CLIENT, [&](const FN_BlendBuffer& buffer) {
        // Both surfaces hold the same picture but for the text, so blending leaves all else
        // unchanged.
        ws_print_window(window, buffer.behind(), ERASED_CLIENT | PRF_WITHOUT_TEXT);
    });
}

void FN_PaintTranslucentOverParent(FN_CTLDATA& ctl, WsWindow window, WsDc dc, FN_PRINTED printed) {
    paint_blended(ctl, window, dc, print_flags(printed),
                  [&](const FN_BlendBuffer& buffer) { FN_PaintBackdrop(window, buffer.behind()); });
}

void FN_PaintTranslucentOverBrush(FN_CTLDATA& ctl, WsWindow window, WsDc dc) {
    paint_blended(ctl, window, dc, ERASED_CLIENT, [&](const FN_BlendBuffer& buffer) {
        // For a transparent control this is the brush that erase stores under
        // FN_ERASING::WithBackdrop, so erasing has to come first.
        const WsBrush brush =
            FN_IsTransparent(ctl.backColor) ? ctl.state<FN_BACKDROP>().brush.get() : WsBrush{ctl.backBrush};
        ws_fill_rect(buffer.behind(), buffer.rect(), brush);
    });
}
