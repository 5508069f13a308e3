// The colour well: fixed colours, the user's own, those of the system, and the transparent one.
#include "engine/errors/rterror.h"
#include "host/toolbars/popups/fntoolgrid.h"
#include "numbers/texts.h"
#include "os/os_path.h"
#include "shr/files/shr_profile.h"
#include "shr/text/shr_text.h"
#include "ws/ws_screen.h"

namespace {

// The anchor class and the pop-up class belong together: they are added and removed as one, and
// on_create opens the pop-up by the name given here.
constexpr FN_GRIDCLASSES CLASSES = {FN_WELL_CLASS, KXWellProc, u"KXWellChild110", KXWellChildProc};

// This bit lies above the 24 bits of the colour and keeps a user's colour apart from an equal
// fixed one. White is 0x00FFFFFF as a fixed colour and 0x01FFFFFF as a custom one, so a search for
// the item's colour finds the right cell.
constexpr FN_COLOR CUSTOM = 1u << 24;
constexpr WsColor BLACK = 0x000000;
constexpr WsColor WHITE = 0xFFFFFF;
constexpr int32_t CUSTOM_COLORS = 16;

struct Swatch {
    FN_COLOR color;
    uint32_t tip;
};

// The lowest byte is red and the highest blue, so 0x0000FF is red. These 20 swatches fill the
// first two rows of ten.
constexpr Swatch FIXED[] = {
    {BLACK, texts::color_black},      {WHITE, texts::color_white},          {0x0000FF, texts::color_red},
    {0xFF00FF, texts::color_fuchsia}, {0x00FF00, texts::color_lime},        {0x00FFFF, texts::color_yellow},
    {0xFF0000, texts::color_blue},    {0xFFFF00, texts::color_aqua},        {0x000080, texts::color_maroon},
    {0x800080, texts::color_purple},  {0x008000, texts::color_green},       {0x008080, texts::color_olive},
    {0x800000, texts::color_navy},    {0x808000, texts::color_teal},        {0x808080, texts::color_gray},
    {0xC0C0C0, texts::color_silver},  {0xC0DCC0, texts::color_mint},        {0xF0CAA6, texts::color_sky},
    {0xF0FBFF, texts::color_cream},   {0xA4A0A0, texts::color_medium_gray},
};

constexpr FN_COLOR indexed(uint32_t index) {
    return FN_COLOR_BY_INDEX | index;
}
// The platform's own colour indices end far below this, so the link colours can share the index
// form without a clash.
constexpr uint32_t FIRST_LINK_INDEX = 0x80;

// The transparent colour has to stay last, because on_create withholds it by dropping the last
// swatch.
constexpr Swatch SYMBOLIC[] = {
    {FN_COLOR_WINDOW, texts::color_window},
    {FN_COLOR_WINDOW_TEXT, texts::color_window_text},
    {FN_COLOR_WORKSPACE, texts::color_workspace},
    {FN_COLOR_BUTTON_FACE, texts::color_button_face},
    {indexed(COLOR_SCROLLBAR), texts::color_scroll_bar},
    {indexed(COLOR_BACKGROUND), texts::color_desktop},
    {indexed(COLOR_ACTIVECAPTION), texts::color_active_title},
    {indexed(COLOR_INACTIVECAPTION), texts::color_inactive_title},
    {indexed(COLOR_MENU), texts::color_menu_bar},
    {indexed(COLOR_WINDOWFRAME), texts::color_window_frame},
    {indexed(COLOR_MENUTEXT), texts::color_menu_text},
    {indexed(COLOR_CAPTIONTEXT), texts::color_active_title_text},
    {indexed(COLOR_ACTIVEBORDER), texts::color_active_border},
    {indexed(COLOR_INACTIVEBORDER), texts::color_inactive_border},
    {indexed(COLOR_HIGHLIGHT), texts::color_highlight},
    {indexed(COLOR_HIGHLIGHTTEXT), texts::color_highlight_text},
    {indexed(COLOR_BTNSHADOW), texts::color_button_shadow},
    {indexed(COLOR_GRAYTEXT), texts::color_disabled_text},
    {indexed(COLOR_BTNTEXT), texts::color_button_text},
    {indexed(COLOR_INACTIVECAPTIONTEXT), texts::color_inactive_title_text},
    {indexed(COLOR_BTNHIGHLIGHT), texts::color_button_highlight},
    {indexed(COLOR_3DDKSHADOW), texts::color_button_dark_shadow},
    {indexed(COLOR_3DLIGHT), texts::color_button_light_shadow},
    {indexed(COLOR_INFOTEXT), texts::color_tip_text},
    {indexed(COLOR_INFOBK), texts::color_tip},
    {indexed(FIRST_LINK_INDEX), texts::color_link},
    {indexed(FIRST_LINK_INDEX + 1), texts::color_hover_link},
    {indexed(FIRST_LINK_INDEX + 2), texts::color_active_link},
    {indexed(FIRST_LINK_INDEX + 3), texts::color_visited_link},
    {FN_COLOR_TRANSPARENT | WHITE, texts::color_transparent},
};

// The order made here is the order of the cells: 20 fixed ones, then 16 custom ones as cells 20 to
// 35, then the symbolic ones from cell 36. The letters follow the same order.
std::vector<Swatch> all_swatches() {
    std::vector<Swatch> all(std::begin(FIXED), std::end(FIXED));
    const std::string profile = os_search_path("kx.ini"); // The search is slow, so it is made once.
    // The keys end in 1 to 16, without leading zeros. White is the default for a key that has no
    // value.
    for (int32_t number = 1; number <= CUSTOM_COLORS; number++) {
        const std::u16string key =
            std::u16string(settings::custom_color.name) + shr_from_utf8(std::to_string(number));
        all.push_back({shr_profile_read_int(profile, {settings::custom_color.place, key}, WHITE) | CUSTOM,
                       texts::color_custom});
    }
    all.insert(all.end(), std::begin(SYMBOLIC), std::end(SYMBOLIC));
    return all;
}

class Well : public FN_TOOLGRID {
    static constexpr int32_t COLUMNS = 10;
    static constexpr int32_t GAP = 4;
    static constexpr int32_t ROOM_ROUND_LETTER = 6;
    static constexpr int32_t FONT_HEIGHT = ws_points_to_pixels(6);

    // The source has to be taken first, since the toolbar and the owner used below come from it.
    // The swatches and letters are already there as members, but the font has to be made before
    // open asks for the cell size.
    bool on_create(const WsCreation& creation) override {
        auto* info = static_cast<WellCreateInfo*>(creation.parameter);
        if (!info || !take_source(info->source))
            return false;
        // The colour goes into the caller's block before the owner hears that the well opens, so
        // the owner can read it there. An item without a colour counts as black.
        info->colour = FN_ToolItemGetColor(*toolbar, source.owner, source.dropdown_id).value_or(0);
        // A colour that is not among the swatches selects the first cell. Silver, 0xC0C0C0, is
        // found as cell 15.
        const size_t found = std::ranges::find(swatches, info->colour, &Swatch::color) - swatches.begin();
        selected = found < swatches.size() ? found : 0;
        // This has to come before the tips are made, so that there are as many tips as swatches.
        if (tell_owner(WsNotify{window(), id(), FN_WELL_OPENS}))
            swatches.pop_back();

        // A negative height asks for the height of the characters themselves, without the internal
        // leading.
        WsLogFont description = {.height = -FONT_HEIGHT};
        description.set_face(u"Small Fonts");
        letter_font = WsOwned(ws_create_font(description));
        std::vector<std::u16string> tips;
        for (const Swatch& swatch : swatches)
            tips.push_back(rt_format_message(swatch.tip, {}));
        return open(CLASSES.popup, {COLUMNS, cell_size(), GAP, GAP}, tips);
    }

    // The cells are square and all alike: the largest width or height of any letter, plus the room
    // round it. If that is 9, each cell is 15 by 15.
    WsSize cell_size() const {
        int32_t largest = 0;
        for (const char16_t& letter : letters) {
            const WsSize size = ws_text_extent(letter_font, {&letter, 1});
            largest = std::max({largest, size.width, size.height});
        }
        return {largest + ROOM_ROUND_LETTER, largest + ROOM_ROUND_LETTER};
    }

    void paint_cell(const WsPainter& painter, size_t cell, const WsRect& rect, WsLook look) const override {
        constexpr uint8_t DARK = 128;
        constexpr int32_t OUTLINE = 25; // the share of black, in per cent
        if (look.selected || look.hot) {
            const auto& renderer = toolbar->renderer;
            const WsColor accent = renderer ? FN_ResMapColor(renderer->highlight) : ws_color(COLOR_ACCENT);
            // The box reaches 2 pixels out, half of the gap, so the marks of two neighbours can
            // touch but not overlap. A cell that is merely hot gets the outline without the
            // filling.
            painter.rounded_box(rect.inset(-GAP / 2), look.selected ? accent : WS_NO_COLOR, accent);
        }
        const WsColor color = FN_ResMapColor(swatches[cell].color);
        // The strongest channel decides the colour of the letter. Gray, 0x808080, has 128 and gets
        // a white one; red has 255 and gets a black one.
        const bool is_dark = std::max({ws_red(color), ws_green(color), ws_blue(color)}) <= DARK;
        painter.fill(rect, color);
        painter.frame(rect, look.selected ? WHITE : ws_mix(color, BLACK, OUTLINE));
        painter.set_font(letter_font);
        painter.text(letters.substr(cell, 1), rect, is_dark ? WHITE : BLACK,
                     DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    }

    // The item is coloured before the owner is told, so an owner that asks the item already finds
    // the new colour. A custom colour keeps its extra bit in both places.
    void on_release(std::optional<size_t> cell) override {
        if (!cell)
            return;
        const FN_TOOL_COLOR_NOTIFY told = {{window(), id(), FN_TOOL_COLOR_NOTIFY::CODE},
                                           swatches[*cell].color};
        FN_ToolItemSetColor(*toolbar, source.owner, source.dropdown_id, told.color);
        tell_owner(told);
    }

    template <class Notice>
    intptr_t tell_owner(const Notice& notice) const {
        // The id is narrowed to 16 bits and then extended with its sign, so 0x8001 arrives as
        // -32767.
        return ws_send(source.owner, WM_NOTIFY, static_cast<int16_t>(id()), ws_address(&notice));
    }

    // The list is built anew for each well, so changes to the user's colours show the next time
    // one opens.
    std::vector<Swatch> swatches = all_swatches();
    const std::u16string letters = rt_format_message(texts::color_well_letters, {}); // one for each swatch
    WsOwned letter_font;
};

} // namespace

intptr_t KXWellProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return ws_control_proc<Well>(window, number, wparam, lparam);
}

void FN_WellRegister() {
    CLASSES.add();
}

void FN_WellUnregister() {
    CLASSES.remove();
}
