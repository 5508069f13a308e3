// The class data of descriptors: what the fillers read for one family of controls. It is reached as
// `ctl.data<FN_BUTTON_DATA>()`, and a class has every record that names it. Graphs have theirs in
// fngraphdata.h.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/draw/ws_picture.h"

constexpr char16_t FN_WINDOW_CLASS[] = u"FNWND3126";
constexpr char16_t FN_POPUP_CLASS[] = u"FNWNS3126";
constexpr char16_t FN_USER_OBJECT_CLASS[] = u"FNUDO3126";
constexpr char16_t FN_MICROHELP_CLASS[] = u"FNHELP126";
constexpr char16_t FN_ROWBOARD_CLASS[] = u"kxrb126";
constexpr char16_t FN_RICH_TEXT_CLASS[] = u"KXRTC126";

// The names of a control's pictures of one size, and how they go into their image list.
struct FN_PICTURE_SET {
    std::vector<std::u16string> names;
    FN_PICTURE_FORMAT format;
};

// --- Containers --------------------------------------------------------------------------------------------

struct FN_WINDOW_DATA {
    std::u16string menu_name; // A blank one is as good as none.
    enums::windowtype type;
    bool center;
};

// Windows and Rowboards.
struct FN_ICON_DATA {
    std::u16string name;
};

// Windows and custom user objects.
struct FN_SCROLL_DATA {
    int32_t units_per_line;
    int32_t lines_per_page;
    int32_t units_per_column;
    int32_t columns_per_page;
};

struct FN_USER_OBJECT_DATA {
    enums::userobjects type;
    std::u16string class_name; // This and the next are for those that aren't custom ones.
    std::u16string library_name;
    FN_COLOR tab_text_color; // The rest tell how a tab shows it as a page.
    FN_COLOR tab_back_color;
    std::u16string picture_name;
    FN_COLOR picture_mask;
    std::u16string tip;
};

struct FN_TABINFO {
    uint32_t tab_style; // the creation parameter of the tab's window
    int32_t selected_tab;
    bool create_on_demand;
};

// --- Buttons, texts and pictures ---------------------------------------------------------------------------

// Check boxes and radio buttons.
struct FN_CHECK_DATA {
    bool checked;
    bool third_state;
};

// Command buttons, picture buttons and OLE custom controls.
struct FN_BUTTON_DATA {
    bool cancel;
    bool is_default;
    bool flat;
};

// Pictures, picture hyperlinks and picture buttons.
struct FN_PICTURE_DATA {
    std::u16string name;
    std::u16string disabled_name; // Only buttons have this and the two alignments.
    enums::alignment text_across;
    enums::vtextalign text_down;
    bool original_size;
    bool map_3d_colors;
    bool invert;
    bool focus_rectangle;
    std::u16string tip;
};

// What they show. It lies in the class extension.
struct FN_PICTURE_STATE {
    std::optional<WsPicture> image;
    std::u16string name; // by which it was loaded; empty for one that a script has set
};

// Static texts and static hyperlinks.
struct FN_STATIC_DATA {
    enums::alignment alignment;
    enums::fillpattern fill_pattern;
    FN_COLOR border_color;
    bool focus_rectangle;
    bool disabled_look;
};

// Both kinds of hyperlink.
struct FN_LINK_DATA {
    std::u16string url;
};

struct FN_ANIMATION_DATA {
    std::u16string name;
    std::u16string tip;
    bool original_size;
    bool auto_play;
    bool transparent;
};

// Lines, ovals and both rectangles. The sizes are pixels.
struct FN_DRAWING_DATA {
    int32_t line_thickness;
    enums::linestyle line_style;
    FN_COLOR line_color;
    FN_COLOR fill_color;
    enums::fillpattern fill_pattern;
    WsSize corner;
};

// --- Edits and lists ---------------------------------------------------------------------------------------

// Single-line and multi-line edits, edit masks, Ink edits, and for the limit drop-down lists.
struct FN_EDIT_DATA {
    int32_t limit;
    std::vector<int32_t> tab_stops; // in characters
    bool display_only;
    bool ignore_default_button;
};

constexpr uint32_t FN_CALENDAR_COLORS = 5; // text, title text, trailing text, back, title back

struct FN_EDIT_MASK_DATA {
    enums::maskdatatype type;
    std::u16string mask;
    bool auto_skip;
    bool spin;
    std::u16string display_data;
    double increment;
    std::u16string min_max;
    bool use_code_table;
    bool drop_down_calendar;
    bool drop_down_right;
    WsColor calendar_colors[FN_CALENDAR_COLORS];
};

// It is the creation parameter of the rich-text engine's window.
struct FN_RICH_TEXT_DATA {
    WsColor input_field_back_color;
    FN_COLOR back_color; // It is mapped unless it is transparent.
    bool horizontal_bar;
    bool vertical_bar;
    bool modified;
    bool word_wrap;
    bool pictures_as_frames;
    bool returns_visible;
    bool spaces_visible;
    bool tabs_visible;
    bool input_fields_visible;
    bool input_field_names_visible;
    bool ruler_bar;
    bool toolbar;
    bool header_footer;
    bool pop_menu;
    bool display_only;
    int32_t undo_depth;
    WsRect margins;
    std::u16string document_name;
    std::u16string pointer_name;
    WsLogFont font;
    int32_t transparency;
};

// List boxes, drop-down lists and list views. The items are those that the control begins with.
struct FN_LIST_DATA {
    std::vector<std::u16string> items;
    std::vector<int32_t> picture_indexes; // Items beyond its end have none.
    std::vector<int32_t> tab_stops;       // of a list box, in characters
    FN_PICTURE_SET pictures;              // of a picture list
};

struct FN_LVINFO {
    bool delete_items;
    bool fixed_locations;
    enums::grsorttype sort_type;
    uint32_t extended_style;
    FN_PICTURE_SET large;
    FN_PICTURE_SET small;
    FN_PICTURE_SET states;
};

struct FN_TREE_DATA {
    int32_t indent; // in units
    bool delete_items;
    enums::grsorttype sort_type;
    FN_PICTURE_SET pictures;
    FN_PICTURE_SET states;
};

// --- Ranges and dates --------------------------------------------------------------------------------------

// Scroll bars, track bars and progress bars.
struct FN_RANGE_DATA {
    int32_t minimum;
    int32_t maximum;
    int32_t position;
};

struct FN_SCROLL_BAR_DATA {
    bool standard_size;
};

struct FN_PROGRESS_DATA {
    int32_t step;
};

struct FN_TRACK_BAR_DATA {
    int32_t tick_frequency;
    int32_t page_size;
    int32_t line_size;
    int32_t slider_size;
};

// Month calendars, and the calendars that date pickers drop.
struct FN_CALENDAR_DATA {
    FN_COLOR text_color; // A month calendar's own is the descriptor's.
    FN_COLOR title_text_color;
    FN_COLOR trailing_text_color;
    FN_COLOR month_back_color;
    FN_COLOR title_back_color;
    enums::weekday first_day;
    bool today_section;
    bool today_circle;
    bool week_numbers;
};

struct FN_MONTH_CALENDAR_DATA {
    static constexpr int32_t MOST_SELECTED = 360;

    int32_t max_select_count;
    int32_t scroll_rate;
    bool auto_size;
};

struct FN_DATE_PICKER_DATA {
    ShrDateTime value;
    ShrDateTime minimum;
    ShrDateTime maximum;
    bool up_down;
    enums::datetimeformat format;
    std::u16string custom_format;
    WsLogFont calendar_font; // Its height is in points.
};

// --- Controls of other engines -----------------------------------------------------------------------------

// Rowboards and DataStores.
struct FN_ROWBOARD_DATA {
    static constexpr uint32_t SPLIT_SCROLLING = 0x001; // style bits of the engine's window class
    static constexpr uint32_t LIVE_SCROLLING = 0x002;
    static constexpr uint32_t DATA_STORE = 0x400;
    static constexpr uint32_t RIGHT_TO_LEFT = 0x800;

    std::u16string data_object;
    std::optional<std::u16string> syntax; // It takes the name's place.
    int32_t toolbar_activation;
};

struct FN_OLE_DATA {
    bool focus_rectangle;
    bool is_drag_target;
    std::u16string binary_key;
    int32_t binary_index;
    std::u16string display_name;
    bool design_mode;               // The application wasn't running.
    enums::omactivation activation; // From here to `size_mode` all is an OLE control's.
    enums::omdisplaytype display_type;
    enums::omcontentsallowed contents_allowed;
    enums::omlinkupdateoptions link_update;
    enums::sizemode size_mode;
    enums::alignment alignment; // a custom control's
};

// Ink edits and Ink pictures.
struct FN_PEN_DATA {
    bool ignore_pressure;
    bool antialiased;
    FN_COLOR color;
    int32_t height;
    int32_t width;
    int32_t transparency;
    enums::inkpentip tip;
};

struct FN_INK_EDIT_DATA {
    std::u16string factoid;
    enums::inkmode mode;
    bool insert_as_text;
    int32_t recognition_timer;
    bool use_mouse;
    uint32_t edit_style; // Both styles are those of the edit that it hosts.
    uint32_t edit_ex_style;
};

struct FN_INK_PICTURE_DATA {
    bool auto_erase;
    enums::inkcollectionmode collection_mode;
    bool dynamic_rendering;
    enums::inkpiceditmode edit_mode;
    int32_t eraser_mode;
    int32_t eraser_width;
    bool high_contrast;
    bool ink_enabled;
    WsPoint margin;
    std::u16string picture_file;
    std::u16string tip;
    enums::displaysizemode size_mode;
};
