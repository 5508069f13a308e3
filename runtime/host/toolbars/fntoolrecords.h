// The records of toolbars. A window with toolbars has one `fn_toolbar`; each toolbar that the user sees is a
// group of it, and a group has items.
//
// Whatever tells or asks a window can run a script, which may change any menu and close any window. So the
// caller of any operation holds the record, loops run over copies of the lists, and whoever needs a group or
// an item afterwards holds it too. One that has been released stays where it is, but has no window and no
// links.
#pragma once

#include "host/toolbars/bars/fntoolrenderer.h"
#include "ws/controls/tips/ws_tooltip.h"

#include <array>
#include <memory>

// The values are those of the scripts' `toolbaralignment`.
enum class FN_TOOLSIDE : uint16_t { Left, Top, Right, Bottom, Floating };

constexpr bool FN_IsVertical(FN_TOOLSIDE side) {
    return side == FN_TOOLSIDE::Left || side == FN_TOOLSIDE::Right;
}

// --- Items -------------------------------------------------------------------------------------------------

enum class FN_TOOLKIND : uint16_t { Button, OwnControl, DropDown, ColorDropDown, TextDropDown, GivenControl };

enum FN_TOOLSTATE : uint16_t {
    FN_TOOL_DOWN = 0x01,
    FN_TOOL_DISABLED = 0x02,
    FN_TOOL_CHECKED = 0x04,
    FN_TOOL_MIXED = 0x08,
    FN_TOOL_ARROW_DOWN = 0x10,
    FN_TOOL_FACE_DISABLED = 0x20, // The arrow can still be used.
    FN_TOOL_HOT = 0x40,
};

constexpr uint16_t FN_ToolStateWith(uint16_t state, uint16_t bits, bool on) {
    return on ? state | bits : state & ~bits;
}

constexpr uint16_t FN_TOOL_SEPARATOR = 0xFFFF; // in place of a command

// A picture that is clear where the face shows.
struct FN_TOOLIMAGE : WsSurface {
    FN_TOOLIMAGE() = default;
    FN_TOOLIMAGE(WsSurface pixels, bool has_shades = false)
        : WsSurface(std::move(pixels)), is_shaded(has_shades) {}

    bool is_shaded = false; // Its mid grey and its white are drawn as the system's shadow and highlight.
};

struct fn_toolitem : std::enable_shared_from_this<fn_toolitem> {
    FN_TOOLKIND kind = FN_TOOLKIND::Button;
    uint16_t id = 0;     // The command; for a cascade its position in its menu, which others may share.
    uint32_t serial = 0; // No other item of the record has it. It is the id of the item's tip.
    uint16_t state = 0;
    bool visible = true;
    std::u16string text; // "label,tip", or one text for both
    FN_TOOLIMAGE image;
    FN_TOOLIMAGE down_image;

    // The layout writes these.
    WsRect rect;
    bool placed = false; // In a horizontal row a control shows itself, and an arrow lies beside its face.

    // An item that mirrors a menu item has these.
    std::shared_ptr<struct rtmen> source;
    WsMenu menu = 0;
    uint16_t order = 0;
    uint16_t space = 0;
    bool animation = false;

    // What drop-downs have. Both links lead to items of the same group.
    fn_toolitem* parent = nullptr;  // The item is one of that one's choices, and not on the bar itself.
    fn_toolitem* current = nullptr; // the choice that this one shows
    uint16_t dropdown_id = 0;       // the command for which it stands
    std::array<uintptr_t, 2> dropdown_info = {};
    FN_COLOR color = 0;
    std::u16string drop_text;
    uint32_t drop_value = 0;

    // What controls on the bar have:
    WsWindow control = 0;
    int32_t control_y = 0;     // how far its top lies above the middle of the row
    bool natural_size = false; // It was given no size, and is stretched across the bar.

    bool is_separator() const { return id == FN_TOOL_SEPARATOR; }
    bool is_control() const { return kind == FN_TOOLKIND::OwnControl || kind == FN_TOOLKIND::GivenControl; }
    bool has_arrow() const { return kind != FN_TOOLKIND::Button && !is_control(); }
    bool is_on_bar() const { return visible && !parent; }
    const fn_toolitem& shown() const { return current ? *current : *this; }
};

using FN_TOOLITEMREF = std::shared_ptr<fn_toolitem>;
using FN_TOOLITEMLIST = std::vector<FN_TOOLITEMREF>;

// --- Groups ------------------------------------------------------------------------------------------------

constexpr uint16_t FN_TOOLBAR_SLOTS = 16;
constexpr uint16_t FN_FIRST_TOOLGROUP_ID = 500;
constexpr uint16_t FN_LAST_TOOLGROUP_ID = 599;

// A tool set is the groups of one window's menu, at most one in each slot.
enum class FN_TOOLSET : uint16_t { Frame = 1000, Sheet = 1001 };

// Where the bar of one slot is. The groups of all sheets share it; the first of them fills it.
struct fn_toolgroupinfo {
    bool visible = false;
    FN_TOOLSIDE side = FN_TOOLSIDE::Left;
    FN_TOOLSIDE last_side = FN_TOOLSIDE::Left; // at which it was docked
    int32_t offset = 0;                        // along its row
    int32_t row = 0;                           // Only the order of the rows counts.
    std::u16string caption = {};
    WsRect dock_rect = {};  // in its bar window
    WsRect float_rect = {}; // in the frame; at 0, 0 it hasn't been placed yet
    uintptr_t user_data = 0;
};

enum FN_TOOLGROUPSTATE : uint16_t {
    FN_TOOLGROUP_POPS_UP = 0x01,   // A clicked button doesn't wait for FN_ToolBarInitMenu to come up.
    FN_TOOLGROUP_EXCLUSIVE = 0x02, // Setting one item down releases the others.
};

struct fn_toolgroup {
    uint16_t id = 0;
    FN_TOOLSET kind = FN_TOOLSET::Frame;
    uint16_t slot = 0;
    WsWindow set_id = 0; // the window whose menu it shows
    uint16_t state = 0;
    fn_toolgroupinfo* place = nullptr; // It lies in the record.
    FN_TOOLITEMLIST items;

    bool active = false; // Its set is in use, so it has a window while its place is visible.
    WsWindow window = 0;
    bool needs_layout = true;
    bool keeps_float_rect = false; // Its floating window is being moved for this once only.

    FN_TOOLSIDE side() const { return place->side; }
    bool floats() const { return side() == FN_TOOLSIDE::Floating; }
};

using FN_TOOLGROUPREF = std::shared_ptr<fn_toolgroup>;
using FN_TOOLGROUPLIST = std::vector<FN_TOOLGROUPREF>;

// --- The record --------------------------------------------------------------------------------------------

enum FN_TOOLBARFLAGS : uint16_t {
    FN_TOOLBAR_OF_TOOLS = 0x01,  // It belongs to a development tool, and can be customized.
    FN_TOOLBAR_FRAME_BAR = 0x02, // The layout leaves the client alone: the window's resize event sees to it.
    FN_TOOLBAR_LABELS = 0x04,
    FN_TOOLBAR_TIPS = 0x08,
    FN_TOOLBAR_LAYOUT_PENDING = 0x10,
    FN_TOOLBAR_SHARED_SET = 0x20, // A sheet's bars take the places of the frame's.
    FN_TOOLBAR_PAINTER = 0x40,    // The bars lie in `painter_rect`.
    FN_TOOLBAR_KEEPS_SIZE = 0x80, // The frame doesn't grow by its bars.
};

// All are pixels.
struct FN_TOOLMETRICS {
    static constexpr int32_t BORDER = 1;
    static constexpr int32_t ARROW_WIDTH = 12;

    bool labels = false;
    WsSize face = {23, 22};
    WsRect image = {3, 3, 19, 19}; // on the face
    int32_t pad = 1;               // between a face and its row's border
    int32_t separator = 6;
    int32_t bar_width = 27;  // of a row at the left or right
    int32_t bar_height = 26; // of a row at the top or bottom
};

// The left button is held on a bar window, which has the capture.
struct FN_TOOLPRESS {
    WsWindow bar = 0;
    FN_TOOLGROUPREF group = {};
    FN_TOOLITEMREF item = {}; // It is null for a disabled one.
    bool on_arrow = false;
    std::shared_ptr<class FN_TOOLDRAG> drag = {};
};

struct fn_toolbar : std::enable_shared_from_this<fn_toolbar> {
    COB_THIS* ctx = nullptr; // It is null unless the frame is a window object.
    WsWindow frame = 0;      // the parent of the bar windows
    WsWindow notify = 0;
    WsWindow client = 0; // It gets what the bars leave.
    int32_t bottom_reserve = 0;
    WsRect painter_rect;
    uint16_t flags = 0;
    bool closing = false; // Nothing is laid out any more.
    WsSize growth;        // of a window whose bars lie on its edges
    WsRect told_space;    // what the bars took at the last resize event that they caused

    std::array<fn_toolgroupinfo, FN_TOOLBAR_SLOTS> frame_places;
    std::array<fn_toolgroupinfo, FN_TOOLBAR_SLOTS> sheet_places;
    FN_TOOLGROUPLIST groups;
    size_t cursor = 0; // of the ...First and ...Next functions
    uint32_t last_serial = 0;

    FN_TOOLMETRICS metrics;
    WsSize text_extent; // of the sample label
    WsSize ref_bitmap_size;
    WsOwned label_font;
    WsOwned control_font;
    std::optional<KXContempToolBar> renderer; // Without one the look is classic.

    WsWindow tooltip = 0; // FN_ToolBarTipsControl makes it.
    std::vector<WsToolInfo> tools;
    WsWindow dropdown = 0;
    uint32_t dropped_item = 0;  // the serial number of the item whose arrow was pressed last
    uint16_t current_group = 0; // the one that the mouse or the context menu is about
    FN_TOOLITEMREF hot_item;    // The mouse is on it. A disabled one isn't lit.
    FN_TOOLPRESS press;
    bool click_consumed = false; // The last click has activated an item.

    bool has(uint16_t flag) const { return flags & flag; }
};

using FN_TOOLBARREF = std::shared_ptr<fn_toolbar>;
