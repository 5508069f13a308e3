#include "ws/controls/tabs/ws_tab_layout.h"

#include "ws/controls/tabs/ws_tab.h"

namespace {

constexpr int32_t ARROW_LENGTH = 18;
constexpr uint32_t TWO_SIDES = TCS_ON_LEFT_AND_RIGHT | TCS_ON_TOP_AND_BOTTOM;

using Row = std::vector<int32_t>;

WsDirection first_side(uint32_t style) {
    const WsDirection side = style & (TCS_ON_LEFT | TCS_ON_LEFT_AND_RIGHT) ? WsDirection::Left
                             : style & TCS_ON_RIGHT                        ? WsDirection::Right
                             : style & TCS_ON_BOTTOM                       ? WsDirection::Down
                                                                           : WsDirection::Up;
    return style & TWO_SIDES && style & TCS_SIDES_SWAPPED ? ws_opposite(side) : side;
}

// It measures along a side and outwards from the page, which makes all four sides alike.
class Layouter {
public:
    explicit Layouter(const WsTabPlan& plan) : plan_(plan), side_(first_side(plan.style)) {
        room_ = ws_is_upright(side_) ? plan.area.height() : plan.area.width();
        const bool across = plan.style & TCS_PERPENDICULAR_TEXT;
        int32_t longest = 0;
        for (const std::optional<WsSize>& size : plan.sizes) {
            lengths_.push_back(!size ? 0 : across ? size->height : size->width);
            if (!size)
                continue;
            shown_.push_back(lengths_.size() - 1);
            thickness_ = std::max(thickness_, across ? size->width : size->height);
            longest = std::max(longest, lengths_.back());
        }
        if (plan.style & TCS_FIXEDWIDTH)
            std::ranges::fill(lengths_, longest);
    }

    WsTabLayout run() {
        const bool two_sides = plan_.style & TWO_SIDES;
        const auto depth = static_cast<int32_t>(rows_of(shown_).size()) * thickness_;
        layout_.tabs.resize(lengths_.size());
        layout_.page = plan_.area;
        give_way(side_, depth);
        if (two_sides)
            give_way(ws_opposite(side_), depth);
        const auto split = two_sides && plan_.selected >= 0 ? std::ranges::upper_bound(shown_, plan_.selected)
                                                            : shown_.end();
        place_side(side_, {shown_.begin(), split}, true);
        place_side(ws_opposite(side_), {split, shown_.end()}, false);
        return std::move(layout_);
    }

private:
    void give_way(WsDirection side, int32_t depth) {
        WsRect& page = layout_.page;
        switch (side) {
        case WsDirection::Left: page.left += depth; break;
        case WsDirection::Up: page.top += depth; break;
        case WsDirection::Right: page.right -= depth; break;
        case WsDirection::Down: page.bottom -= depth; break;
        }
    }

    WsRect rect_at(WsDirection side, int32_t along, int32_t length, int32_t row) const {
        const WsRect& page = layout_.page;
        const int32_t out = row * thickness_;
        if (ws_is_upright(side))
            return WsRect::at({side == WsDirection::Left ? page.left - out - thickness_ : page.right + out,
                               page.top + along},
                              {thickness_, length});
        return WsRect::at(
            {page.left + along, side == WsDirection::Up ? page.top - out - thickness_ : page.bottom + out},
            {length, thickness_});
    }

    int32_t length_of(const Row& row) const {
        int32_t length = 0;
        for (const int32_t tab : row)
            length += lengths_[tab];
        return length;
    }

    std::vector<Row> rows_of(const Row& tabs) const {
        std::vector<Row> rows;
        int32_t used = 0;
        for (const int32_t tab : tabs) {
            if (rows.empty() || (plan_.style & TCS_MULTILINE && used + lengths_[tab] > room_)) {
                rows.emplace_back();
                used = 0;
            }
            rows.back().push_back(tab);
            used += lengths_[tab];
        }
        return rows;
    }

    void place_side(WsDirection side, const Row& tabs, bool may_scroll) {
        std::vector<Row> rows = rows_of(tabs);
        // The row of the selected tab comes next to the page.
        std::ranges::rotate(rows, std::ranges::find_if(rows, [&](const Row& row) {
                                return std::ranges::binary_search(row, plan_.selected);
                            }));
        for (int32_t index = 0; index < std::ssize(rows); ++index) {
            Row& row = rows[index];
            int32_t end = room_;
            int32_t spare =
                rows.size() > 1 && !(plan_.style & TCS_RAGGEDRIGHT) ? std::max(room_ - length_of(row), 0) : 0;
            if (may_scroll && row.size() > 1 && length_of(row) > room_) {
                end -= 2 * ARROW_LENGTH;
                layout_.back_arrow = rect_at(side, end, ARROW_LENGTH, 0);
                layout_.forward_arrow = rect_at(side, end + ARROW_LENGTH, ARROW_LENGTH, 0);
                layout_.arrow_side = side;
                row.erase(row.begin(), std::lower_bound(row.begin(), row.end() - 1, plan_.first_shown));
            }
            int32_t along = 0;
            auto left = static_cast<int32_t>(row.size());
            for (const int32_t tab : row) {
                const int32_t extra = spare / left--;
                const int32_t length = lengths_[tab] + extra;
                layout_.tabs[tab] = {along < end ? rect_at(side, along, std::min(length, end - along), index)
                                                 : WsRect{},
                                     side, along + length > end};
                spare -= extra;
                along += length;
            }
        }
    }

    const WsTabPlan& plan_;
    const WsDirection side_;
    int32_t room_ = 0;
    int32_t thickness_ = 0;
    std::vector<int32_t> lengths_;
    Row shown_;
    WsTabLayout layout_;
};

} // namespace

bool ws_tab_text_is_turned(uint32_t style) {
    return ws_is_upright(first_side(style)) != static_cast<bool>(style & TCS_PERPENDICULAR_TEXT);
}

WsTabLayout ws_lay_out_tabs(const WsTabPlan& plan) {
    return Layouter(plan).run();
}
