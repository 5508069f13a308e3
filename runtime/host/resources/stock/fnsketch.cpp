/*
 * Turns the text of a sketch into an image. A Hand takes the text word by word: a word changes its
 * colours or line width, draws a figure, or names a shape, which a copy of the Hand draws in turn,
 * so that nothing leaks back. A Placement maps grid points to pixels before any path is made, so
 * shapes are scaled and turned as geometry and not as pixels. The finished image keeps the text to
 * be drawn anew in other sizes.
 */
#include "host/resources/stock/fnsketch.h"

#include "os/os_assert.h"
#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_redrawing.h"

#include <charconv>
#include <cmath>
#include <numbers>
#include <optional>

namespace {

constexpr double GRID = 16;
constexpr double BADGE_SCALE = 0.56;
constexpr double BADGE_HALO = 1.6;     // by which the lines behind a badge are wider than its own
constexpr double THINNEST_SCALE = 0.8; // The lines of a smaller shape don't get any thinner.

// Dark and bright colours are for lines, pale ones for what these enclose.
constexpr std::pair<std::string_view, uint32_t> PALETTE[] = {
    {"ink", 0x475161},   {"grey", 0x98A1AE},  {"mist", 0xE3E7ED},   {"paper", 0xFFFFFF}, {"blue", 0x2563EB},
    {"sky", 0xD3E2FD},   {"green", 0x16954A}, {"mint", 0xCDF0D8},   {"red", 0xDC2626},   {"rose", 0xFDD9D9},
    {"amber", 0xD98406}, {"gold", 0xFCD675},  {"violet", 0x7C4DDB}, {"lilac", 0xE6DCFB},
};

std::optional<WsColor> color_named(std::string_view name) {
    for (const auto& [known, rgb] : PALETTE) {
        if (known == name)
            return ws_hex_color(rgb);
    }
    return std::nullopt;
}

// Takes from the text what stands before the separator, and that too.
std::string_view take(std::string_view& text, char separator) {
    const std::string_view first = text.substr(0, text.find(separator));
    // The separator goes too, if there was one. For the last word, "W2" say, size plus one would
    // be 3 and pass the end, so the smaller number counts.
    text.remove_prefix(std::min(text.size(), first.size() + 1));
    return first;
}

std::vector<double> numbers_in(std::string_view text) {
    std::vector<double> numbers;
    while (!text.empty()) {
        const std::string_view digits = take(text, ',');
        // Each number is read straight into its new element. from_chars takes no notice of the
        // locale, so the decimal point stays a point everywhere.
        [[maybe_unused]] const auto read =
            std::from_chars(digits.begin(), digits.end(), numbers.emplace_back());
        KX_ASSERT(read.ptr == digits.end());
    }
    return numbers;
}

// Where a grid lies on the image: the pixels of its middle, and of one step along each of its axes.
struct Placement {
    WsPathPoint middle;
    WsPathPoint across;
    WsPathPoint down;

    double step() const { return std::hypot(across.x, across.y); }

    WsPathPoint at(double x, double y) const {
        constexpr double MIDDLE = (GRID - 1) / 2;
        return {middle.x + (x - MIDDLE) * across.x + (y - MIDDLE) * down.x,
                middle.y + (x - MIDDLE) * across.y + (y - MIDDLE) * down.y};
    }

    // The corner given is that of a pixel, not its middle. For "table@5,5,0.7" to_middle is (11.2
    // - 1) / 2 = 5.1, so the new middle is at 10.1; half the part's width, 5.6, to the left of it
    // is 4.5, the left edge of pixel 5.
    Placement part(double x, double y, double scale) const {
        const double to_middle = (GRID * scale - 1) / 2;
        return {at(x + to_middle, y + to_middle),
                {across.x * scale, across.y * scale},
                {down.x * scale, down.y * scale}};
    }

    Placement mirrored() const { return {middle, {-across.x, -across.y}, down}; }
    // What pointed right now points down, and what pointed down points left, which is a quarter
    // with the clock as y grows downwards.
    Placement turned() const { return {middle, down, {-across.x, -across.y}}; }
};

struct Arc {
    double x, y, radius_x, radius_y;
    double from = 0;
    double to = 360;
};

// What a sketch is drawn with. A shape gets a copy.
class Hand {
public:
    Hand(WsDc dc, Placement place) : dc_(dc), place_(place), unit_(place.step()) {}

    void draw(std::string_view sketch) {
        while (!sketch.empty()) {
            const std::string_view word = take(sketch, ' ');
            if (word[0] == '+')
                draw_badge(word.substr(1));
            else if (word[0] >= 'A' && word[0] <= 'Z')
                draw_figure(word[0], numbers_in(word.substr(1)));
            else if (!choose_colors(word))
                draw_shape(word);
        }
    }

private:
    bool choose_colors(std::string_view word) {
        // This has to be known before take() removes the slash: afterwards "red" and "red/" both
        // leave nothing, though the first fills with red and the second not at all.
        const bool has_two = word.find('/') != word.npos;
        const std::optional<WsColor> line = color_named(take(word, '/'));
        if (!line)
            return false;
        line_ = *line;
        fill_ = !has_two ? line_ : word.empty() ? WS_NO_COLOR : color_named(word).value();
        return true;
    }

    void draw_shape(std::string_view word) const {
        Hand hand = *this;
        std::string_view name = take(word, '@');
        if (const std::vector<double> where = numbers_in(word); !where.empty())
            hand.place_ = place_.part(where.at(0), where.at(1), where.at(2));
        // The "~" is looked for at the end, so it follows the quarters, as in "arrow^1~".
        // Mirroring the axes first and turning them next shows the shape turned and then mirrored,
        // in the order of the text.
        if (name.ends_with('~')) {
            hand.place_ = hand.place_.mirrored();
            name.remove_suffix(1);
        }
        const char* shape = FN_FindShape(take(name, '^'));
        for (int32_t quarters = name.empty() ? 0 : name[0] - '0'; quarters > 0; --quarters)
            hand.place_ = hand.place_.turned();
        KX_ASSERT(shape);
        hand.draw(shape);
    }

    // A halo sets the badge off from what it covers.
    void draw_badge(std::string_view shape) const {
        // 16 * 0.44 = 7.04, from where a badge of 8.96 steps reaches the far edges of the grid.
        constexpr double CORNER = GRID * (1 - BADGE_SCALE);
        Hand hand = *this;
        hand.place_ = place_.part(CORNER, CORNER, BADGE_SCALE);
        hand.width_ = 1;
        // The halo is the same shape drawn first with wider lines, all in paper. The flag is
        // copied into the shapes it names, so their own colours don't show in it either.
        Hand halo = hand;
        halo.is_halo_ = true;
        halo.draw_shape(shape);
        hand.draw_shape(shape);
    }

    void draw_figure(char kind, const std::vector<double>& numbers) {
        const auto at = [&](size_t index) {
            return numbers.at(index);
        };
        const auto optional = [&](size_t index, double otherwise) {
            return index < numbers.size() ? numbers[index] : otherwise;
        };
        switch (kind) {
        case 'W': width_ = at(0); return;
        case 'L': return stroke(line_through(numbers));
        case 'P': return fill_and_stroke(line_through(numbers));
        case 'R': return fill_and_stroke(rectangle(at(0), at(1), at(2), at(3), optional(4, 0)));
        case 'O': return fill_and_stroke(arcs({{at(0), at(1), at(2), optional(3, at(2))}}));
        default: KX_ASSERT(kind == 'A'); return stroke(arcs({{at(0), at(1), at(2), at(3), at(4), at(5)}}));
        }
    }

    WsPath line_through(const std::vector<double>& numbers) const {
        WsPath path;
        for (size_t index = 0; index < numbers.size(); index += 2)
            path.line_to(place_.at(numbers[index], numbers.at(index + 1)));
        return path;
    }

    // Each arc is joined to the one before by a straight line.
    WsPath arcs(std::initializer_list<Arc> all) const {
        constexpr double DEGREES_PER_PIECE = 6;
        WsPath path;
        for (const Arc& arc : all) {
            const double pieces = std::ceil(std::abs(arc.to - arc.from) / DEGREES_PER_PIECE);
            // Both ends are included: 90 degrees make 15 pieces and 16 points. An arc may run
            // backwards, as from 340 to 90, but its two angles must differ, or this would divide
            // zero by zero.
            for (int32_t piece = 0; piece <= pieces; ++piece) {
                const double angle = std::lerp(arc.from, arc.to, piece / pieces) * std::numbers::pi / 180;
                path.line_to(place_.at(arc.x + arc.radius_x * std::cos(angle),
                                       arc.y + arc.radius_y * std::sin(angle)));
            }
        }
        return path;
    }

    WsPath rectangle(double left, double top, double right, double bottom, double radius) const {
        // The corners follow each other with the clock from the lower right, so the lines that
        // join the arcs become the sides. The last side comes from close(). With radius 0 all
        // points of an arc fall on the corner.
        return arcs({{right - radius, bottom - radius, radius, radius, 0, 90},
                     {left + radius, bottom - radius, radius, radius, 90, 180},
                     {left + radius, top + radius, radius, radius, 180, 270},
                     {right - radius, top + radius, radius, radius, 270, 360}});
    }

    void fill_and_stroke(WsPath path) const {
        if (fill_ != WS_NO_COLOR)
            ws_fill_path(dc_, path, is_halo_ ? halo_color() : fill_);
        stroke(path.close());
    }

    void stroke(const WsPath& path) const {
        // In a 16 pixel image a badge has steps of 0.56, but its line of width 1 gets 0.8 pixels.
        // Its halo gets 0.8 + 1.6 = 2.4, which shows 0.8 on either side.
        const double width = width_ * std::max(place_.step(), unit_ * THINNEST_SCALE);
        ws_stroke_path(dc_, path, is_halo_ ? halo_color() : line_,
                       width + (is_halo_ ? BADGE_HALO * unit_ : 0));
    }

    static WsColor halo_color() { return *color_named("paper"); }

    WsDc dc_;
    Placement place_;
    double unit_; // the pixels of one step of the whole sketch
    WsColor line_ = *color_named("ink");
    WsColor fill_ = *color_named("paper");
    double width_ = 1;
    bool is_halo_ = false;
};

} // namespace

WsSurface FN_DrawSketch(std::string_view sketch, WsSize size) {
    const auto image = std::make_shared<WsSurface>(size, WS_CLEAR_PIXEL);
    const WsOwned dc(ws_create_dc({.surface = image, .origin = {}, .clip = image->bounds()}));
    const double step = std::min(size.width, size.height) / GRID;
    Hand(dc, {{size.width / 2.0, size.height / 2.0}, {step, 0}, {0, step}}).draw(sketch);
    // The callback outlives this call, so it owns a copy of the text and not the caller's view.
    image->set_drawing(
        ws_keep_last([own = std::string(sketch)](WsSize other) { return FN_DrawSketch(own, other); }));
    return std::move(*image);
}
