// The colour dialog: a palette, the sixteen custom colours, a field of hues and shades, and the numbers.
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/dialogs/ws_choosers.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/dialogs/ws_dialog_door.h"
#include "ws/ws_screen.h"

#include <cmath>

namespace {

// The numbers' ids must stay consecutive and last: ask() counts up from RED to place them, and
// on_command takes every id from RED on for a number.
enum ColorId : uint16_t { COLOR_LABEL = 100, BASIC, CUSTOM, ADD, RED, GREEN, BLUE };

constexpr char16_t SWATCHES_CLASS[] = u"Swatches";
constexpr int32_t COLUMNS = 8;
constexpr WsSize SWATCH = {28, 24};
constexpr uint32_t SWATCH_CHOSEN = 1; // the code of WM_COMMAND
constexpr int32_t FULL = 255;

constexpr WsSize COLOR_DIALOG_SIZE = {520, 350};
constexpr WsRect BASIC_LABEL = {16, 14, 240, 32};
// Eight columns of 28 by six rows of 24 make 224 by 144, room for the 48 colours of
// basic_colors().
constexpr WsRect BASIC_GRID = WsRect::at({14, 34}, {COLUMNS * SWATCH.width, 6 * SWATCH.height});
constexpr WsRect CUSTOM_LABEL = {16, 188, 240, 206};
constexpr WsRect CUSTOM_GRID = WsRect::at({14, 208}, {COLUMNS * SWATCH.width, 2 * SWATCH.height});
constexpr WsRect ADD_BUTTON = {16, 264, 236, 290};
constexpr WsRect SHADES = {260, 16, 476, 198};
// Top and bottom must equal those of SHADES, whose height also serves to paint the hues and to
// turn a mouse position into one.
constexpr WsRect HUES = {486, 16, 504, 198};
constexpr WsRect PREVIEW = {260, 210, 384, 290};
constexpr WsRect FIRST_NUMBER_LABEL = {400, 210, 448, 234};
constexpr WsRect FIRST_NUMBER = {452, 210, 504, 234};
// The three fields start at 210, 238 and 266, and the last ends at 290, level with the preview.
constexpr int32_t NUMBER_PITCH = 28;

// All three run from 0 to 1.
struct Shade {
    double hue = 0;
    double saturation = 0;
    double value = 0;

    WsColor color() const {
        // Each part falls from full to its lowest and rises again as the hue goes round, shifted
        // by its offset. For hue 0 at full saturation and value, the sectors are 5, 3 and 1;
        // clamped, they give 0, 1 and 1, so the result is 255, 0, 0.
        const auto part = [&](double offset) {
            const double sector = std::fmod(offset + hue * 6, 6);
            return static_cast<uint8_t>(std::lround(
                FULL * value * (1 - saturation * std::clamp(std::min(sector, 4 - sector), 0.0, 1.0))));
        };
        return ws_rgb(part(5), part(3), part(1));
    }

    // A grey has no hue, and leaves the one that there is.
    void take(WsColor from) {
        const double red = ws_red(from), green = ws_green(from), blue = ws_blue(from);
        const double most = std::max({red, green, blue});
        const double spread = most - std::min({red, green, blue});
        value = most / FULL;
        saturation = spread > 0 ? spread / most : 0;
        // The strongest part picks the sector, counted in sixths of the circle. The 6 for red
        // keeps the sum positive: 255, 0, 128 gives 6 - 0.5 = 5.5, and so a hue of about 0.92,
        // while 255, 128, 0 gives 6.5, which fmod brings back to 0.5.
        if (spread > 0)
            hue = std::fmod(most == red     ? 6 + (green - blue) / spread
                            : most == green ? 2 + (blue - red) / spread
                                            : 4 + (red - green) / spread,
                            6) /
                  6;
    }
};

// Five shades of eight hues, and a row of greys.
std::vector<WsColor> basic_colors() {
    // One for each column, so the table's length is tied to COLUMNS.
    constexpr double DEGREES[COLUMNS] = {0, 30, 60, 120, 180, 210, 240, 300};
    std::vector<WsColor> colors;
    for (const auto& [saturation, value] :
         {std::pair{0.25, 1.0}, {0.5, 1.0}, {1.0, 1.0}, {1.0, 0.75}, {1.0, 0.5}}) {
        for (const double degrees : DEGREES)
            colors.push_back(Shade{degrees / 360, saturation, value}.color());
    }
    // Eight greys fill the sixth row, after the 5 * 8 = 40 colours above.
    for (const uint8_t grey : {0x00, 0x40, 0x60, 0x80, 0xA0, 0xC0, 0xE0, 0xFF})
        colors.push_back(ws_rgb(grey, grey, grey));
    return colors;
}

// A grid of colours that tells its parent of a choice by WM_COMMAND; the parent then reads
// current. It must have colours before it is painted, because paint() looks up the current one.
class Swatches : public WsControl {
public:
    std::vector<WsColor> colors;
    int32_t current = 0;
    WsColor marked = WS_NO_COLOR; // The current swatch has a ring while it is of this colour.

private:
    // Index 10 lies in column 2 of row 1, at 56, 24.
    static WsRect cell(int32_t index) {
        return WsRect::at({index % COLUMNS * SWATCH.width, index / COLUMNS * SWATCH.height}, SWATCH);
    }

    // A step beyond either end is ignored, so current stays a valid index. Left from index 8 goes
    // to 7, the end of the row above, but up from 3 would be -5 and does nothing.
    void choose(int32_t index) {
        if (index < 0 || index >= std::ssize(colors))
            return;
        // Set before the command goes out, since the dialog reads it while handling that.
        current = index;
        command(SWATCH_CHOSEN);
    }

    void paint(WsPainter& painter) override {
        painter.fill(client_rect(), ws_color(COLOR_BTNFACE));
        // The inset of 2 leaves room for the ring around the current swatch.
        for (int32_t index = 0; const WsColor color : colors)
            painter.rounded_box(cell(index++).inset(2), color, ws_mix(color, ws_color(COLOR_WINDOWTEXT), 20));
        if (focused() || colors[current] == marked)
            painter.rounded_box(cell(current), WS_NO_COLOR,
                                ws_color(focused() ? COLOR_ACCENT : COLOR_WINDOWTEXT), WS_CORNER_RADIUS + 2);
    }

    // Without this the dialog would use the arrow keys to move the focus between controls.
    uint32_t wanted_keys() const override { return DLGC_WANTARROWS; }

    bool on_key(const WsKeyEvent& event) override {
        switch (event.key) {
        case VK_SPACE: choose(current); return true;
        case VK_LEFT: choose(current - 1); return true;
        case VK_RIGHT: choose(current + 1); return true;
        case VK_UP: choose(current - COLUMNS); return true;
        case VK_DOWN: choose(current + COLUMNS); return true;
        }
        return false;
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        ws_set_focus(window());
        // A click at 60, 30 is in row 30 / 24 = 1 and column 60 / 28 = 2, which makes index 10.
        choose(event.point.y / SWATCH.height * COLUMNS + event.point.x / SWATCH.width);
    }
};

const WsBuiltinClass registration(SWATCHES_CLASS, ws_control_proc<Swatches>);

// Swatches, typed numbers and drags all end in show_color(), which brings every part of the dialog
// into line. The dialog keeps both the colour and its Shade, because a grey's three parts can't
// tell which hue the field should show.
class ColorDialog : WsDialog {
public:
    WsChoice ask(WsWindow owner, std::u16string_view caption, WsColor& color, WsCustomColors& custom) {
        if (!ws_user_is_present() || !create(owner, caption, COLOR_DIALOG_SIZE))
            return WsChoice::Failed;
        // Both grids must exist before set_color() below, which marks the colour in them.
        basic_ = add_swatches(BASIC, BASIC_LABEL, shr_text(ShrText::BasicColors), BASIC_GRID, basic_colors());
        // A copy, so that cancelling leaves the caller's custom colours as they were.
        custom_ = add_swatches(CUSTOM, CUSTOM_LABEL, shr_text(ShrText::CustomColors), CUSTOM_GRID,
                               {custom.begin(), custom.end()});
        if (!basic_ || !custom_)
            return WsChoice::Failed;
        add(WS_BUTTON_CLASS, ADD, ADD_BUTTON, WS_TABSTOP, shr_text(ShrText::AddColor));
        for (uint16_t id = RED; const ShrText label : {ShrText::Red, ShrText::Green, ShrText::Blue}) {
            // The id still belongs to this row here; it is raised only when the edit field is
            // added.
            const WsPoint down = {0, (id - RED) * NUMBER_PITCH};
            add(WS_STATIC_CLASS, COLOR_LABEL, FIRST_NUMBER_LABEL.moved(down), SS_CENTERIMAGE,
                shr_text(label));
            add(WS_EDIT_CLASS, id++, FIRST_NUMBER.moved(down), WS_TABSTOP | ES_RIGHT, {}, WS_EX_CLIENTEDGE);
        }
        const WsRect last =
            WsRect::at({COLOR_DIALOG_SIZE.width - WS_DIALOG_MARGIN - WS_DIALOG_BUTTON.width,
                        COLOR_DIALOG_SIZE.height - WS_DIALOG_MARGIN - WS_DIALOG_BUTTON.height},
                       WS_DIALOG_BUTTON);
        add(WS_BUTTON_CLASS, IDOK, last.moved({-last.width() - WS_DIALOG_GAP, 0}),
            WS_TABSTOP | BS_DEFPUSHBUTTON, ws_answer_name(IDOK));
        add(WS_BUTTON_CLASS, IDCANCEL, last, WS_TABSTOP, ws_answer_name(IDCANCEL));
        // Put together anew from its three parts, so that it compares equal to a swatch with the
        // same parts.
        set_color(ws_rgb(ws_red(color), ws_green(color), ws_blue(color)));
        // When no basic swatch matches, the first stays current, but gets no ring unless it has
        // the focus.
        if (const auto found = std::ranges::find(basic_->colors, color_); found != basic_->colors.end())
            basic_->current = found - basic_->colors.begin();

        const std::optional<uint16_t> button = run(IDOK);
        // An empty result differs from IDOK too, and means that the dialog failed rather than was
        // cancelled.
        if (button != IDOK)
            return button ? WsChoice::Cancelled : WsChoice::Failed;
        color = color_;
        std::ranges::copy(custom_->colors, custom.begin());
        return WsChoice::Chosen;
    }

private:
    std::shared_ptr<Swatches> add_swatches(uint16_t id, const WsRect& label_place, std::u16string_view label,
                                           const WsRect& place, std::vector<WsColor> colors) {
        add(WS_STATIC_CLASS, COLOR_LABEL, label_place, SS_CENTERIMAGE, label);
        auto swatches = WsControl::of<Swatches>(add(SWATCHES_CLASS, id, place));
        // Null when the control couldn't be made; ask() then gives up.
        if (swatches)
            swatches->colors = std::move(colors);
        return swatches;
    }

    // For colours that come as three parts. Drags call show_color() directly, since taking the
    // shade back from the rounded colour would lose it: at the bottom of the field all is black,
    // and the saturation would drop to 0.
    void set_color(WsColor color, uint16_t typed_in = 0) {
        shade_.take(color);
        show_color(color, typed_in);
    }

    void show_color(WsColor color, uint16_t typed_in = 0) {
        color_ = basic_->marked = custom_->marked = color;
        // Setting a text makes the field send EN_CHANGE, which on_command() would otherwise take
        // for typing and answer with another set_color().
        showing_ = true;
        for (const auto& [id, part] :
             {std::pair{RED, ws_red(color)}, {GREEN, ws_green(color)}, {BLUE, ws_blue(color)}}) {
            // The field in which the user types keeps its text, so 300 stays there while it counts
            // as 255. The default of 0 is no field's id, and then all three are set.
            if (id != typed_in)
                ws_set_window_text(item(id), shr_from_utf8(std::to_string(part)));
        }
        showing_ = false;
        ws_redraw_window(window(), RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
    }

    uint8_t number_in(uint16_t id) const {
        // Text without a leading number counts as 0, as does a negative one; strtol reads 12a as
        // 12.
        return std::clamp<long>(std::strtol(shr_to_utf8(ws_window_text(item(id))).c_str(), nullptr, 10), 0,
                                FULL);
    }

    void on_command(uint16_t id, uint16_t code) override {
        if (id == BASIC || id == CUSTOM) {
            const Swatches& swatches = id == BASIC ? *basic_ : *custom_;
            set_color(swatches.colors[swatches.current]);
        } else if (id == ADD) {
            // Overwrites the current custom swatch and moves on to the next, from the last back to
            // the first, so repeated presses fill the grid. The caller gets these colours only
            // after OK.
            custom_->colors[custom_->current] = color_;
            custom_->current = (custom_->current + 1) % custom_->colors.size();
            custom_->invalidate();
        } else if (id >= RED && code == EN_CHANGE && !showing_) {
            set_color(ws_rgb(number_in(RED), number_in(GREEN), number_in(BLUE)), id);
        } else {
            WsDialog::on_command(id, code);
        }
    }

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        const WsPoint point = ws_unpack_point(message.lparam);
        if (message.number == WM_LBUTTONDOWN && (SHADES.contains(point) || HUES.contains(point))) {
            // Decided once for the whole drag, so the pointer may cross into the other field
            // without changing it.
            drags_hue_ = HUES.contains(point);
            ws_set_capture(window());
        }
        // The capture marks a drag in progress; all else is left to the normal handling.
        if (ws_capture() != window())
            return std::nullopt;
        if (message.number == WM_LBUTTONUP)
            ws_release_capture();
        if (message.number != WM_LBUTTONDOWN && message.number != WM_MOUSEMOVE)
            return std::nullopt;
        // The clamp holds a drag that leaves the field at its edge. With a width of 216, x = 260
        // gives 0 and x = 475 gives 215 / 215 = 1.
        const double across = std::clamp((point.x - SHADES.left) / (SHADES.width() - 1.0), 0.0, 1.0);
        const double down = std::clamp((point.y - SHADES.top) / (SHADES.height() - 1.0), 0.0, 1.0);
        // Only the dragged part changes. Down is the hue in the strip, but in the field the value
        // is 1 at the top and 0 at the bottom.
        shade_ =
            drags_hue_ ? Shade{down, shade_.saturation, shade_.value} : Shade{shade_.hue, across, 1 - down};
        show_color(shade_.color());
        return 0;
    }

    void paint(WsPainter& painter) override {
        WsSurface field(SHADES.size());
        for (int32_t y = 0; y < SHADES.height(); ++y) {
            const double down = y / (SHADES.height() - 1.0);
            // One line for each hue, at full saturation and value, whatever the current shade is.
            painter.fill({HUES.left, HUES.top + y, HUES.right, HUES.top + y + 1}, Shade{down, 1, 1}.color());
            // Every pixel has the current hue, so the whole field is computed again whenever the
            // dialog is painted.
            for (int32_t x = 0; x < SHADES.width(); ++x)
                field.row(y)[x] = ws_pixel(Shade{shade_.hue, x / (SHADES.width() - 1.0), 1 - down}.color());
        }
        ws_draw_surface(painter.dc(), SHADES, field);
        painter.frame(SHADES.inset(-1), ws_color(COLOR_LINE));
        painter.frame(HUES.inset(-1), ws_color(COLOR_LINE));
        painter.rounded_box(PREVIEW, color_, ws_color(COLOR_LINE));

        constexpr int32_t RING = 6;
        // Turns a part back into pixels, the reverse of the drag's division: 1 in a width of 216
        // gives 215, the last column.
        const auto along = [](double part, int32_t length) {
            return static_cast<int32_t>(part * (length - 1));
        };
        const auto mark = [&](WsPoint at, WsColor color) {
            // A single pixel grown by 6 on each side makes a ring 13 wide; the disc of colour
            // inside it is 7 wide.
            const WsRect ring = WsRect::at(at, {1, 1}).inset(-RING);
            painter.disc(ring, ws_color(COLOR_WINDOW), ws_color(COLOR_GLYPH));
            painter.disc(ring.inset(RING / 2), color);
        };
        mark(SHADES.origin() +
                 WsPoint{along(shade_.saturation, SHADES.width()), along(1 - shade_.value, SHADES.height())},
             color_);
        mark({HUES.center().x, HUES.top + along(shade_.hue, HUES.height())}, Shade{shade_.hue, 1, 1}.color());
    }

    WsColor color_ = 0;
    Shade shade_;
    std::shared_ptr<Swatches> basic_;
    std::shared_ptr<Swatches> custom_;
    bool showing_ = false; // The numbers are being set, not typed.
    bool drags_hue_ = false;
};

} // namespace

WsChoice ws_choose_color(WsWindow owner, WsColor& color, WsCustomColors& custom) {
    const char16_t* caption = shr_text(ShrText::Color);
    // An answer from here takes the place of the dialog, and leaves the custom colours untouched.
    const std::optional<WsDialogAnswer> answer = WsDialogDoor::ask({WsDialogKind::Color, caption});
    if (!answer)
        return ColorDialog().ask(owner, caption, color, custom);
    if (answer->button != IDOK)
        return WsChoice::Cancelled;
    color = answer->color;
    return WsChoice::Chosen;
}
