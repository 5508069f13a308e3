// How the lines of an object look, on the screen and on paper.
//
// A formula may call a script, and that may change anything. So the painter has the columns and the
// definition with which it began, and paints no more values once the object's stamp is another.
#pragma once

#include "rbe/grid/rbe_layout.h"
#include "ws/draw/ws_painter.h"

namespace rbe {

constexpr int32_t DROP_BUTTON_WIDTH = 20;

// It tells a button, in the rows or in another band.
struct Spot {
    int32_t row = 0;
    RbColumn item = 0;

    bool operator==(const Spot&) const = default;
};

// What people are doing with the grid. Paper has none of it.
struct Activity {
    bool disabled = false;
    bool focused = false;
    Spot hot, pressed;
};

// A list or a calendar drops down from it.
bool has_drop_button(const Item& item);

// In a row that is high enough texts do. Figures and dates are never broken.
bool takes_more_lines(const Item& item);
bool is_wrapping(const WsRect& cell, const Item& field);

// That of a row in which the whole text can be read.
int32_t height_for(const Item& item, TextView text, int32_t cell_width);

// It lies where the painted text would.
WsRect editor_place(const WsRect& cell, const Item& field, TextView text);
WsRect fold_sign(const WsRect& line, int32_t level);

class LinePainter {
public:
    // The columns count from `left`.
    LinePainter(Object& object, const Columns& columns, const WsPainter& painter, int32_t left,
                std::optional<Activity> activity = std::nullopt);

    bool is_outdated() const { return object_.stamp() != stamp_; }

    // Each fills its rectangle, which is the part of the line that is to be seen.
    void titles(const WsRect& rect) const;
    void line(const WsRect& rect, const Line& line) const;
    void group_again(const WsRect& rect, const Line& line) const; // its name alone
    void summary(const WsRect& rect, Band::Kind head_or_foot) const;

private:
    WsRect cell_of(const WsRect& line, const Place& place) const;
    uint32_t format_of(const Item& item) const;
    WsColor ink(WsColorIndex color) const;
    Text text_of(int32_t row, RbColumn item) const;

    void row(const WsRect& rect, int32_t row) const;
    void cell(const WsRect& rect, int32_t row, RbColumn item, WsColor color) const;
    void current_cell(const WsRect& rect) const;
    void cell_text(const WsRect& cell, const Item& item, TextView text, WsColor color) const;
    void border(const WsRect& rect, RbBorder style) const;
    void button(const WsRect& rect, Spot spot) const;
    void indicator(const WsRect& rect, WsColor color) const;
    void group(const WsRect& rect, const Line& line) const;
    Text group_name(const Line& line) const;
    int32_t band_items(const WsRect& rect, Band band, int32_t row, int32_t from) const;

    Object& object_;
    const Object::Stamp stamp_;
    const DefinitionPtr definition_;
    const Columns columns_;
    const WsPainter& painter_;
    const int32_t left_;
    const bool reads_right_to_left_;
    const bool is_live_;
    const Activity activity_;
};

} // namespace rbe
