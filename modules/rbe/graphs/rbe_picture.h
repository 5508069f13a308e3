// What the parts of a graph's picture are drawn with. There is no layout besides the drawing: to learn what
// lies at a point, the picture is drawn on nothing.
#pragma once

#include "rbe/graphs/rbe_graph.h"
#include "shr/values/shr_display.h"
#include "ws/draw/ws_painter.h"

namespace rbe {

constexpr int32_t GRAPH_GAP = 8; // between the parts

class Picture;

// How one kind of text is shown. Where the attributes say nothing, it has the usual colour and font.
class Lettering {
public:
    Lettering(const Picture& picture, const FN_DISPATTR& attributes, WsColor usual_color,
              const WsLogFont& usual_font = {});

    int32_t height() const { return ws_font_metrics(font_).height; }
    int32_t width(TextView text) const { return ws_text_extent(font_, text).width; }
    double angle() const; // against the clock, from 0 to a quarter turn

    // Without a format a number has that many decimals, further ones that aren't 0, and groups of three, or
    // else its plain form.
    Text spell(const Value& value, std::optional<int32_t> decimals = std::nullopt, int32_t further = 0) const;
    Text spell_datum(const Value& value) const; // Two decimals, or what tells two digits of a small number.

    void draw(WsDc dc, TextView text, const WsRect& rect, uint32_t alignment = DT_CENTER) const;
    void draw_upwards(WsDc dc, TextView text, const WsRect& rect) const;
    void draw_slanted(WsDc dc, TextView whole, WsPoint end, int32_t room) const; // cut to the room

private:
    const FN_DISPATTR& attributes_;
    const Culture& culture_;
    WsColor color_;
    WsOwned font_;
};

class Picture {
public:
    Picture(const Graph& graph, WsDc dc, std::optional<WsPoint> probe = std::nullopt);

    const Graph& graph;
    const FN_GRAPH_DATA& settings;
    const WsDc dc;
    const WsColor paper; // also where the background is transparent

    // The numbers of the series and the categories, in the order in which they are shown.
    const std::vector<int32_t> series;
    const std::vector<int32_t> categories;

    // The text's colour, paled by so many per cent.
    WsColor ink(int32_t paled = 0) const { return ws_mix(graph.description.text_color, paper, paled); }
    WsColor quiet_ink() const { return ink(32); }

    // It is null for a gap.
    Value shown_value(int32_t series, int32_t item) const;

    void fill(const WsPath& shape, const Look& look) const;
    void stroke(const WsPath& line, const Look& look) const;

    // A rim of the paper's colour sets a symbol off from the line and from its neighbours. It is drawn before
    // them.
    void rim(WsPathPoint center, double radius, const Look& look) const;
    void symbol(WsPathPoint center, double radius, const Look& look) const;

    // Of the parts that hold the probe, the last one is found.
    const std::optional<WsPoint> probe;
    Part found;
    void note(const WsRect& rect, Part part) { found = probe && rect.contains(*probe) ? part : found; }
};

// Each takes a strip off one side of the rectangle.
WsRect cut_top(WsRect& rest, int32_t height);
WsRect cut_bottom(WsRect& rest, int32_t height);
WsRect cut_left(WsRect& rest, int32_t width);

void draw_plot(Picture& picture, WsRect area); // the axes, with columns, lines or points
void draw_pie(Picture& picture, WsRect area);

} // namespace rbe
