// The base of the list view and the tree view: layout that waits until it is needed, the telling of clicks
// from drags, the editing of labels, and colours.
#pragma once

#include "ws/controls/common/ws_inline_editor.h"
#include "ws/controls/common/ws_scrolled_control.h"
#include "ws/controls/common/ws_selection.h"
#include "ws/controls/views/ws_view_records.h"

constexpr int32_t WS_LABEL_PADDING = 4; // on either side of a label's text
constexpr int32_t WS_IMAGE_GAP = 2;     // behind an image
constexpr int32_t WS_ROW_PADDING = 3;   // above and below a line of text
constexpr uint32_t WS_ITEM_STATE_BITS = 0xFFFF;
constexpr int32_t WS_ASKED_TEXT_UNITS = 520; // the buffer in which a parent is asked for a text

// For each new place, the old place of the item that goes there. `revision` counts the changes of the
// items: once it moves, their data may be gone, so the comparator isn't called again and there is no result.
std::optional<std::vector<int32_t>> ws_sorted_order(std::span<const uintptr_t> data, WsItemCompare compare,
                                                    uintptr_t context, const WsLooseItems* loose,
                                                    const uint64_t& revision);

class WsItemView : public WsScrolledControl {
protected:
    static constexpr uint32_t RENAME_TIMER = WS_FIRST_CONTROL_TIMER;
    static constexpr uint32_t FIRST_VIEW_TIMER = RENAME_TIMER + 1;

    // Changes only mark the layout, so that filling stays linear. It is brought up to date before painting
    // and input; whatever else needs places calls `settle` itself.
    void changed();
    void settle();
    virtual void lay_out() = 0;

    // The place of the item with the focus in the content, as it was last laid out.
    virtual std::optional<WsRect> current_place() = 0;

    // The press ends either in on_click or, when the pointer moves away first, in on_item_drag.
    void track_press(const WsMouseEvent& event, bool may_drag);
    virtual void on_click(const WsMouseEvent&) {}
    virtual void on_item_drag(const WsMouseEvent& press) = 0;

    // on_rename_due follows, unless a second click or a key comes first.
    void rename_soon();
    virtual void on_rename_due() = 0;

    WsWindow open_editor(const WsRect& label, std::u16string_view text);
    void close_editor(bool accept) { editor_.close(accept); }
    WsWindow editor() const { return editor_.window(); }
    virtual void on_label_edited(const char16_t* text) = 0; // It is null when the user has cancelled.

    // Some fixed point of the item whose label is being edited; nothing while the item isn't shown.
    virtual std::optional<WsPoint> edited_place() = 0;

    intptr_t notify_key(int32_t code, uint32_t key) const;

    WsColor back_color() const { return back_color_ == WS_NO_COLOR ? ws_color(COLOR_WINDOW) : back_color_; }
    WsColor text_color() const {
        return text_color_ == WS_NO_COLOR ? ws_color(COLOR_WINDOWTEXT) : text_color_;
    }
    WsColor set_color(WsColor& member, intptr_t color); // It gives the one before.
    WsImageList set_images(WsImageList& member, intptr_t list);
    WsBrush background(WsDc) const override { return solid_brush(back_color()); }
    uint32_t reading() const {
        return has_ex_style(WS_EX_RTLREADING) ? uint32_t{DT_RTLREADING} : 0;
    } // of all texts
    int32_t line_height() const { return ws_font_metrics(font()).height; }
    WsOwned font_variant(bool bold, bool underlined) const;
    void paint_image(WsPainter& painter, WsImageList list, int32_t image, const WsRect& place,
                     bool cut = false, int32_t overlay = 0) const;

    std::optional<intptr_t> on_message(const WsMessage& message) override;
    uint32_t wanted_keys() const override { return DLGC_WANTARROWS | DLGC_WANTCHARS; }
    void on_focus(bool gained, WsWindow other) override;
    void on_font_changed() override;
    void on_resize(WsSize size) override;
    void on_scrolled(WsPoint) override { close_editor(true); }
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_mouse_up(const WsMouseEvent& event) override;
    void on_capture_lost() override;
    void on_timer(uint32_t id) override;

    WsColor back_color_ = WS_NO_COLOR;
    WsColor text_color_ = WS_NO_COLOR;
    WsTypeAhead type_ahead_;

private:
    void follow_edited_item();

    std::optional<WsMouseEvent> press_;
    bool may_drag_ = false;
    bool stale_ = true;
    WsInlineEditor editor_;
    std::optional<WsPoint> editor_place_; // what `edited_place` gave when the editor was put where it is
};
