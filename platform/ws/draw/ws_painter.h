// What controls paint with: a DC, and the parts of the layer's look, each drawn in one place. A painter owns
// nothing and keeps no state; only set_font and clip_to change the DC.
#pragma once

#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_text.h"

// How a part is to be shown: `{.hot = true, .focused = has_focus()}`.
struct WsLook {
    bool disabled = false;
    bool hot = false; // under the mouse
    bool pressed = false;
    bool focused = false;
    bool selected = false;
    bool is_default = false;
};

enum class WsCheck { Off, On, Mixed };
enum class WsDirection { Left, Up, Right, Down };
enum class WsOrientation { Horizontal, Vertical };

enum class WsGlyph {
    ArrowLeft, // The four arrows are chevrons.
    ArrowUp,
    ArrowRight,
    ArrowDown,
    Check,
    Bullet,
    Dash,
    Plus,
    Close,
    Minimize,
    Maximize,
    Restore,
    Help,
    Calendar,
    Folder,
    File,
};

constexpr int32_t WS_CHECK_SIZE = 13; // the side of a check box and of a radio button

class WsPainter {
public:
    explicit WsPainter(WsDc target) : context(target) {}

    WsDc dc() const { return context; }

    // --- The DC --------------------------------------------------------------------------------------------

    WsRect clip_box() const { return ws_clip_box(context); } // Paint only the rows that meet it.
    bool visible(const WsRect& rect) const { return ws_rect_visible(context, rect); }

    // Until the result goes, nothing is drawn outside the rectangle; then all of the DC is as it was.
    class Clip : WsSavedDc {
    public:
        Clip(WsDc dc, const WsRect& rect) : WsSavedDc(dc) { ws_intersect_clip(dc, rect); }
    };
    [[nodiscard]] Clip clip_to(const WsRect& rect) const { return {context, rect}; }

    void set_font(WsFont font) const { ws_select_font(context, font); }
    WsFont font() const { return ws_dc_font(context); }

    // As the answer to a colour message has left them.
    WsColor text_color() const { return ws_text_color(context); }

    // --- Plain drawing -------------------------------------------------------------------------------------

    void fill(const WsRect& rect, WsColor color) const { ws_fill_color(context, rect, color); }
    void fill_brush(const WsRect& rect, WsBrush brush) const { ws_fill_rect(context, rect, brush); }
    void frame(const WsRect& rect, WsColor color, uint32_t sides = BF_RECT) const {
        ws_draw_sides(context, rect, color, sides);
    }

    // For lines that stand alone. An area is made of filled rectangles, between which no gap can be.
    void horizontal_line(int32_t left, int32_t right, int32_t y, WsColor color) const {
        ws_draw_sides(context, {left, y, right, y + 1}, color, BF_TOP);
    }
    void vertical_line(int32_t x, int32_t top, int32_t bottom, WsColor color) const {
        ws_draw_sides(context, {x, top, x + 1, bottom}, color, BF_LEFT);
    }

    // Either colour may be WS_NO_COLOR. The outline is 1 pixel wide and lies inside the rectangle. What lies
    // behind the corners shows, so paint the background first.
    void rounded_box(const WsRect& rect, WsColor fill, WsColor outline = WS_NO_COLOR,
                     int32_t radius = WS_CORNER_RADIUS) const;
    void disc(const WsRect& rect, WsColor fill, WsColor outline = WS_NO_COLOR) const;

    // Text in the DC's font, never with a background. The format is that of ws_draw_text.
    void text(std::u16string_view text, const WsRect& rect, WsColor color, uint32_t format = DT_CELL) const;

    // The same turned by a quarter, to be read upwards or downwards; the format holds for the turned
    // rectangle.
    void turned_text(std::u16string_view text, const WsRect& rect, WsColor color, WsDirection reading,
                     uint32_t format = DT_CELL) const;

    // A mark in the middle of the rectangle: about 9 pixels wide, and less where there is no room.
    void glyph(WsGlyph glyph, const WsRect& rect, WsColor color) const;

    // --- The look ------------------------------------------------------------------------------------------

    // A push button's face and outline. Without a colour of its own it has the theme's.
    void button(const WsRect& rect, WsLook look, WsColor face = WS_NO_COLOR) const;

    // A button that shows a face only when it is hot, pressed or selected: the arrows of scroll bars, combo
    // boxes, spinners and calendars, and the buttons of captions.
    void flat_button(const WsRect& rect, WsLook look) const;
    void glyph_button(WsGlyph glyph, const WsRect& rect, WsLook look) const;

    // Both are WS_CHECK_SIZE pixels wide, in the middle of the rectangle.
    void check_box(const WsRect& rect, WsCheck check, WsLook look) const;
    void radio_button(const WsRect& rect, bool checked, WsLook look) const;

    // The outermost pixels of a field: a hairline, in the accent colour when it has the focus.
    void field_outline(const WsRect& rect, WsLook look) const;

    // What lies behind an item of a list, tree or menu; nothing for a plain one. `focused` says that the
    // control has the focus. The result is the colour for the item's text, which is `text` for a plain one.
    WsColor item(const WsRect& rect, WsLook look, WsColor text) const;

    // Behind the picture of an item that is selected from end to end: many pictures have the selection's
    // colour, and would vanish in it.
    void picture_ground(const WsRect& picture, WsColor ground) const;

    // The ring round what the keyboard works on. Unlike ws_draw_focus_rect it doesn't invert.
    void focus_ring(const WsRect& rect) const;

    // The slim thumb of a scroll bar, in the bar's whole width.
    void scroll_thumb(const WsRect& rect, WsOrientation orientation, WsLook look) const;

private:
    WsDc context;
};

// The colour of a label: `text`, or grey when it is disabled.
inline WsColor ws_label_color(WsLook look, WsColor text) {
    return look.disabled ? ws_color(COLOR_GRAYTEXT) : text;
}
