/*
 * Draws the parts of a window that lie round its client area. A FramePainter takes the layout and
 * the frame state when it is made, and its paint() then lays the wide grounds first and what
 * stands on them later, passing over parts whose rectangle is empty. Several fills cover far more
 * than should be seen and rely on the clip to keep them off the client area, so exclusions and
 * fills can't trade places. The caption's buttons and icon have free functions that need no
 * FramePainter.
 */
#include "ws/draw/ws_icon.h"
#include "ws/frame/ws_frame_border.h"
#include "ws/frame/ws_frame_layout.h"
#include "ws/frame/ws_scroll_bar.h"
#include "ws/frame/ws_system_command.h"
#include "ws/menus/ws_menu_layout.h"
#include "ws/ws_border.h"
#include "ws/ws_control.h"
#include "ws/ws_edges.h"
#include "ws/ws_input.h"
#include "ws/ws_mdi.h"
#include "ws/ws_screen.h"

#include <cstdlib>

namespace {

// What a caption shows stands this much higher than its middle, since the border above looks like part of it.
constexpr WsPoint CAPTION_LIFT = {0, -1};

constexpr int32_t LEAST_TITLE = 16; // Less room would show only a piece of a letter.

// Any command without a case of its own gets the glyph of SC_CLOSE.
WsGlyph glyph_of(uint32_t command) {
    switch (command) {
    case SC_MINIMIZE: return WsGlyph::Minimize;
    case SC_MAXIMIZE: return WsGlyph::Maximize;
    case SC_RESTORE: return WsGlyph::Restore;
    case SC_CONTEXTHELP: return WsGlyph::Help;
    default: return WsGlyph::Close;
    }
}

class FramePainter {
public:
    FramePainter(WsWindow painted, WsDc dc) : window(painted), painter(dc) {}

    // The clip, font and brush origin set on the way hold until `saved` goes, so the caller gets
    // the context back as it was.
    void paint() const {
        const WsSavedDc saved(painter.dc());
        // This must come before the client area is excluded below, since it paints inside that
        // very rectangle.
        if (ws_edges(window) != WsRect{})
            paint_edges();
        // The fills of the client edge and of the scroll bar parts may now take whole rectangles
        // without wiping out the client's own picture.
        ws_exclude_clip(painter.dc(), layout.client);
        painter.set_font(0);
        if (!layout.client_edge.empty())
            paint_field_edge(layout.client_edge);
        paint_border();
        if (!layout.caption.empty())
            paint_caption();
        // The ground comes before the bars and the grip. It also covers the extra pixel that
        // up_to_hairline() adds, which the bars themselves don't paint.
        for (const WsRect& part : {layout.horizontal_bar, layout.vertical_bar, layout.corner}) {
            if (!part.empty())
                painter.fill(up_to_hairline(part), ws_color(COLOR_SCROLLBAR));
        }
        for (const WsBar bar : {WsBar::Horizontal, WsBar::Vertical}) {
            if (!layout.bar(bar).empty())
                WsScrollBar(window, bar).paint(painter, ws_system_brush(COLOR_SCROLLBAR));
        }
        // Two bars alone give a corner but no grip; the window must also have a border that can be
        // dragged.
        if (layout.style & WS_THICKFRAME && !layout.corner.empty())
            ws_draw_size_grip(painter.dc(), layout.corner);
        if (!layout.menu_bar.empty())
            ws_paint_menu_bar(window, painter, layout.menu_bar);
    }

private:
    // Where no bar lies on them they have its colour.
    void paint_edges() const {
        // The real client area can be smaller than the one in the layout. With it excluded, the
        // fill reaches just the strips between the two. The rectangle is moved because the layout
        // counts from the window's corner, not the screen's.
        ws_exclude_clip(painter.dc(), ws_client_screen_rect(window).moved(-ws_window_rect(window).origin()));
        painter.fill(layout.client, ws_color(COLOR_BTNFACE));
    }

    // A child without a caption is drawn as an input field: its ground comes from the control's
    // background, and its outline shows the focus.
    bool is_field() const { return layout.style & WS_CHILD && layout.caption.empty(); }

    // A frame without sheets leaves the focus to its client, in which nobody can type.
    bool has_focus() const {
        // The focus may be in a window inside the field that is marked as a part of it; then its
        // parent counts as focused.
        const WsWindow focus = ws_focus();
        return (ws_property(focus, WS_PART_OF_FIELD) ? ws_parent(focus) : focus) == window &&
               !ws_is_of_class(window, WS_MDI_CLIENT_CLASS);
    }

    // A bar also has the pixel between it and the hairline of the edge.
    WsRect up_to_hairline(WsRect bar) const {
        // Without a client edge there is no hairline to reach.
        if (layout.client_edge.empty())
            return bar;
        // Just a side that is one pixel away from the hairline moves. If the edge ends at 102, the
        // inset one ends at 101, so a bar that ends at 100 grows to 101, while its other side at
        // 84 stays.
        const WsRect edge = layout.client_edge.inset(1);
        for (const auto& [side, end] : {std::pair{&WsRect::left, edge.left},
                                        {&WsRect::top, edge.top},
                                        {&WsRect::right, edge.right},
                                        {&WsRect::bottom, edge.bottom}}) {
            if (std::abs(bar.*side - end) == 1)
                bar.*side = end;
        }
        return bar;
    }

    void paint_field_edge(const WsRect& rect) const {
        const bool enabled = ws_is_enabled(window);
        // A patterned brush then continues without a seam from the edge into the client area.
        ws_set_brush_origin(painter.dc(), layout.client.origin());
        painter.fill_brush(rect, is_field() ? WsControl::background_of(window, painter.dc())
                                            : ws_system_brush(COLOR_BTNFACE));
        painter.field_outline(rect, {.disabled = !enabled, .focused = is_field() && has_focus()});
    }

    void paint_border() const {
        // The layout counts from the window's corner, so the left side of `inside` is also the
        // border's width.
        const int32_t width = layout.inside.left;
        if (width == 0)
            return;
        // A window without a caption keeps the inactive colours even while it is active.
        const bool lit = state.active && !layout.caption.empty();
        {
            // The exclusion leaves a ring for the fill. It ends with this block, so that the
            // outline below is drawn under the earlier clip again.
            const WsSavedDc saved(painter.dc());
            ws_exclude_clip(painter.dc(), layout.inside);
            // On a dense screen a field's ground shows beside the line, which is thinner than its pixel.
            if (is_field() && width == WS_BORDER_WIDTH)
                painter.fill_brush(layout.whole, WsControl::background_of(window, painter.dc()));
            else
                painter.fill(layout.whole, ws_color(lit ? COLOR_ACTIVEBORDER : COLOR_INACTIVEBORDER));
        }
        if (is_field())
            painter.field_outline(layout.whole, {.focused = has_focus()});
        else
            painter.frame(layout.whole, ws_color(lit ? COLOR_WINDOWFRAME : COLOR_BTNSHADOW));
    }

    void paint_caption() const {
        painter.fill(layout.caption, ws_color(state.active ? COLOR_ACTIVECAPTION : COLOR_INACTIVECAPTION));
        if (!layout.icon.empty())
            ws_paint_caption_icon(painter.dc(), window, layout.icon.moved(CAPTION_LIFT));
        // With a maximized sheet the caption reads "Frame - [Sheet]".
        std::u16string title = ws_stored_text(window);
        if (state.maximized_sheet)
            title += u" - [" + ws_stored_text(state.maximized_sheet) + u"]";
        const bool to_right = layout.ex_style & (WS_EX_RIGHT | WS_EX_LAYOUTRTL);
        if (layout.title.width() >= LEAST_TITLE)
            painter.text(title, layout.title.moved(CAPTION_LIFT),
                         ws_color(state.active ? COLOR_CAPTIONTEXT : COLOR_INACTIVECAPTIONTEXT),
                         DT_CELL | (to_right ? DT_RIGHT : DT_LEFT));
        for (const WsCaptionButton& button : layout.buttons) {
            // The part is made with detail 0, so a caption button shows as hot or pressed only if
            // it was set with that detail too.
            WsLook look = state.look_of({button.hit});
            look.disabled = !ws_allows_command(window, button.command);
            ws_paint_caption_button(painter, button.command, button.rect.moved(CAPTION_LIFT), look);
        }
    }

    // Members are initialized in this order, and the layout and the state are both asked of
    // `window`, so it has to stay first.
    const WsWindow window;
    const WsPainter painter;
    const WsFrameLayout layout = WsFrameLayout::of(window);
    // A copy, so border and caption agree on whether the window is active even if another thread
    // changes that meanwhile.
    const WsFrameState state = ws_frame_state(window);
};

} // namespace

void ws_paint_caption_button(const WsPainter& painter, uint32_t command, const WsRect& rect, WsLook look) {
    // A disabled button returns before any box is drawn, so it doesn't light up under the pointer.
    if (look.disabled)
        return painter.glyph(glyph_of(command), rect, ws_color(COLOR_THUMB));
    // A button at rest gets no box, and the caption's colour stays visible behind its glyph.
    const bool lit = look.hot || look.pressed;
    const bool alarming = lit && command == SC_CLOSE;
    if (lit) {
        constexpr int32_t PRESSED_SHADE = 20;
        const WsColor face = alarming ? ws_color(COLOR_DANGER) : ws_color(COLOR_LINE);
        painter.rounded_box(rect, ws_mix(face, ws_color(COLOR_BTNTEXT), look.pressed ? PRESSED_SHADE : 0));
    }
    painter.glyph(glyph_of(command), rect, ws_color(alarming ? COLOR_ON_ACCENT : COLOR_GLYPH));
}

void ws_paint_caption_icon(WsDc dc, WsWindow window, const WsRect& rect) {
    const WsIcon own = ws_caption_icon(window);
    ws_draw_icon(dc, rect.centered(WS_SMALL_ICON_SIZE), own ? own : ws_stock_icon(IDI_APPLICATION));
}

void ws_paint_frame(WsWindow window, WsDc dc) {
    FramePainter(window, dc).paint();
}
