// The contemporary look of menus: a font and colours of their own, pictures beside the items, and a title
// that runs up the side of a pop-up.
#pragma once

#include "host/resources/fnresource.h"
#include "ws/ws_menu.h"
#include "ws/ws_records.h"

#include <map>
#include <memory>

class WsPainter;

constexpr int32_t FN_MENU_PICTURE_SIZE = 16;

enum class FN_MENU_PLACE { Bar, Popup };

struct FN_MENU_COLORS {
    FN_COLOR text = 0;
    FN_COLOR back = 0;
    FN_COLOR highlight = 0;
    FN_COLOR title = 0;
    FN_COLOR behind_bitmaps = 0;
};

// Without a face or a size the font has the theme's.
struct FN_MENU_LOOK {
    std::u16string face;
    int32_t points = 0;
    bool bold = false;
    bool italic = false;
    bool underline = false;
    FN_MENU_COLORS colors;
    bool shows_title = false;
    bool title_gradient = false;
    bool shows_bitmaps = false;
    bool bitmap_gradient = false;
};

// It draws the items of one menu from what the menu says of them, and needs no records. Their data is the
// menu's handle, so no item can lead to freed memory. When the renderer ends, its items become plain ones.
class KXContempMenuRenderer {
public:
    KXContempMenuRenderer(WsMenu menu, FN_MENU_PLACE place, const FN_MENU_LOOK& look);
    KXContempMenuRenderer(const KXContempMenuRenderer&) = delete;
    ~KXContempMenuRenderer();

    const FN_MENU_LOOK& Look() const { return look_; }
    void SetColors(const FN_MENU_COLORS& colors);
    void SetTitleBarText(std::u16string text) { title_ = std::move(text); }
    void SetBitmap(uint32_t id, WsOwned image_list); // The list's first image counts; 0 removes the picture.

    // An item is drawn here once it is marked. The second marks all that the menu has now.
    void Mark(WsMenuItem& item) const;
    void MarkAll() const;

    void OnMeasureItem(WsMeasureItem& record) const;
    void OnDrawItem(const WsDrawItem& record) const;

private:
    struct Row;

    WsFont font_of(const WsMenuItem& item) const;
    int32_t title_width() const;
    int32_t height_of(const WsMenuItem& item) const;

    void draw_in_bar(const Row& row) const;
    void draw_in_popup(const Row& row) const;
    void draw_title(const Row& row, const WsRect& whole) const;
    void draw_mark(const Row& row, const WsRect& cell) const;
    void draw_highlight(const Row& row, const WsRect& rect) const;
    WsColor text_color(const Row& row) const;

    WsMenu menu_;
    FN_MENU_PLACE place_;
    FN_MENU_LOOK look_;
    std::u16string title_;
    WsOwned font_;
    WsOwned bold_font_;
    WsOwned brush_;
    std::map<uint32_t, WsOwned> bitmaps_; // by the ids of their items
};

using FN_MENU_RENDERER = std::shared_ptr<KXContempMenuRenderer>;
