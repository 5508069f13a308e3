/*
 * Shows a row of tabs beside a page area, lets the user pick one and informs the parent about it.
 * Messages edit tabs_ and the settings and then call changed(), which drops the cached layout;
 * layout() works it out again when painting, hit testing or scrolling next needs it. Choices by
 * the user pass through choose(), which asks the parent first and reports afterwards, while
 * TCM_SETCURSEL goes straight to select(). The layout holds one place for each tab under the same
 * index, hidden ones included, and much of the code relies on that. The pointer's tab is tracked
 * in hot_, which also decides what the tip window shows.
 */
#include "ws/controls/tabs/ws_tab.h"

#include "ws/controls/common/ws_drop_down.h"
#include "ws/controls/tabs/ws_tab_layout.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/ws_control.h"
#include "ws/ws_screen.h"

namespace {

constexpr WsSize PADDING = {10, 4};
constexpr int32_t IMAGE_GAP = 5;
constexpr int32_t PAGE_INSET = 4;
constexpr int32_t FOCUS_INSET = 3;
constexpr uint32_t LOW_HALF = 0xFFFF;
constexpr uint32_t LABEL_FORMAT = DT_SINGLELINE | DT_VCENTER | DT_END_ELLIPSIS;
// A background value with a bit outside these is not painted as a color; paint() uses the brush
// from ask_colors() instead.
constexpr WsColor PLAIN_COLOR_BITS = 0xFFFFFF;
constexpr uint32_t SIDE_BITS[] = {BF_LEFT, BF_TOP, BF_RIGHT, BF_BOTTOM}; // by WsDirection

uint32_t side_bit(WsDirection side) {
    return SIDE_BITS[static_cast<size_t>(side)];
}

// The tab's own color goes before the control's, and that before the theme's.
WsColor first_color(WsColor own, WsColor common, WsColorIndex theme) {
    return own != WS_NO_COLOR ? own : common != WS_NO_COLOR ? common : ws_color(theme);
}

class TabControl : public WsControl {
    struct Tab {
        std::u16string text;
        std::u16string tip;
        int32_t image = WS_NO_IMAGE;
        // It belongs to the program, and is only stored and handed back.
        uintptr_t data = 0;
        WsColor back_color = WS_NO_COLOR;
        WsColor selected_back_color = WS_NO_COLOR;
        WsColor text_color = WS_NO_COLOR;
        bool disabled = false;
        bool visible = true;
    };

    int32_t count() const { return static_cast<int32_t>(tabs_.size()); }
    bool exists(int32_t tab) const { return tab >= 0 && tab < count(); }
    // This limits what the user can pick. A program may still select a hidden or disabled tab,
    // since TCM_SETCURSEL asks only whether it exists.
    bool choosable(int32_t tab) const { return exists(tab) && tabs_[tab].visible && !tabs_[tab].disabled; }

    // --- Messages ------------------------------------------------------------------------------------------

    bool on_create(const WsCreation& creation) override {
        // The window style has room for the lower 16 options only, so the upper ones come in the
        // creation parameter: style 0x50000002 and parameter 0x00010004 combine to 0x00010002.
        options_ =
            (creation.style & LOW_HALF) | (reinterpret_cast<uintptr_t>(creation.parameter) & ~LOW_HALF);
        return true;
    }
    void on_destroy() override { ws_destroy_window(tips_); }
    void on_resize(WsSize) override { changed(); }
    void on_font_changed() override { changed(); }

    // It answers with the old value, as the setters must. The layout can be dropped before the new
    // value is stored, because it is not worked out again until somebody asks for it.
    template <typename Member>
    intptr_t change(Member& member, intptr_t value) {
        changed();
        return std::exchange(member, static_cast<Member>(value));
    }

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        const auto index = static_cast<int32_t>(message.wparam);
        const intptr_t lparam = message.lparam;
        // Both pointers view the same lparam, and only the one that fits the message may be used.
        // They are null-checked where they are needed.
        auto* const item = ws_record<WsTabItem>(lparam);
        auto* const rect = ws_record<WsRect>(lparam);
        switch (message.number) {
        case TCM_SETSTYLE: return change(options_, lparam);
        case TCM_SETBKCOLOR: return change(back_color_, lparam);
        case TCM_SETTEXTBKCOLOR: return change(tab_color_, lparam);
        case TCM_SETTEXTCOLOR: return change(text_color_, lparam);
        // Adopting differs from setting in that adopted_images_ holds the list as well. Both then
        // store it in images_, which is the one used for drawing.
        case TCM_ADOPTIMAGELIST: adopted_images_.reset(lparam); [[fallthrough]];
        case TCM_SETIMAGELIST: return change(images_, lparam);
        case TCM_GETIMAGELIST: return images_;
        case TCM_REMOVEIMAGE: return remove_image(index);
        case TCM_GETITEMCOUNT: return count();
        case TCM_INSERTITEM: return item ? insert(index, *item) : -1;
        case TCM_SETITEM: return item && set(index, *item);
        case TCM_GETITEM: return item && get(index, *item);
        case TCM_DELETEITEM: return remove(index);
        case TCM_DELETEALLITEMS:
            tabs_.clear();
            // Even if nothing was selected, this call is needed to drop the layout of the deleted
            // tabs.
            change(selected_, -1);
            return true;
        case TCM_GETCURSEL: return selected_;
        case TCM_SETCURSEL: return exists(index) ? select(index) : -1;
        case TCM_HITTEST:
            return ws_take<WsTabHit>(
                lparam, [&](auto& hit) { return tab_at(hit.point); }, -1);
        case TCM_GETITEMRECT:
            if (!rect || !exists(index))
                return false;
            *rect = layout().tabs[index].rect;
            return true;
        case TCM_ADJUSTRECT:
            if (rect)
                adjust(*rect, message.wparam);
            return rect != nullptr;
        }
        return std::nullopt;
    }

    int32_t insert(int32_t index, const WsTabItem& from) {
        if (index < 0)
            return -1;
        // An index past the end appends.
        index = std::min(index, count());
        tabs_.emplace(tabs_.begin() + index);
        // The first tab becomes the selected one. Otherwise the selection stays with its tab,
        // which moves up if the new one goes in at or before it: selected 2 and an insertion at 1
        // give 3. With none selected, -1 stays -1.
        selected_ = count() == 1 ? 0 : selected_ + (selected_ >= index);
        set(index, from);
        return index;
    }

    bool remove(int32_t index) {
        if (!exists(index))
            return false;
        tabs_.erase(tabs_.begin() + index);
        // The selection follows its tab down, so selected 3 becomes 2 when tab 1 goes. Removing
        // the selected tab leaves none selected, and the parent is not notified.
        change(selected_, selected_ == index ? -1 : selected_ - (selected_ > index));
        return true;
    }

    bool set(int32_t index, const WsTabItem& from) {
        if (!exists(index))
            return false;
        Tab& tab = tabs_[index];
        // Members whose bit is not in the mask keep their values; for a tab just inserted these
        // are the defaults of Tab. The strings are handled apart because the record holds them in
        // another form.
        copy_values(tab, from, from.mask);
        if (from.mask & TCIF_TEXT)
            tab.text = from.text.view();
        if (from.mask & TCIF_TIP)
            tab.tip = from.tip.view();
        changed();
        return true;
    }

    bool get(int32_t index, WsTabItem& into) const {
        if (!exists(index))
            return false;
        // Here the mask comes from the caller's own record and says which members he wants filled
        // in. The others are left as he set them.
        copy_values(into, tabs_[index], into.mask);
        if (into.mask & TCIF_TEXT)
            into.text.receive(tabs_[index].text);
        if (into.mask & TCIF_TIP)
            into.tip.receive(tabs_[index].tip);
        return true;
    }

    // It serves both ways between a tab and the record of a message, which name their members alike.
    template <typename To, typename From>
    static void copy_values(To& to, const From& from, uint32_t mask) {
        // A member whose bit is missing is assigned to itself, which leaves it unchanged.
        const auto copy = [mask](uint32_t bit, auto& member, auto value) {
            member = mask & bit ? value : member;
        };
        copy(TCIF_IMAGE, to.image, from.image);
        copy(TCIF_PARAM, to.data, from.data);
        copy(TCIF_VISIBLE, to.visible, from.visible);
        copy(TCIF_DISABLED, to.disabled, from.disabled);
        copy(TCIF_BACK_COLOR, to.back_color, from.back_color);
        copy(TCIF_SELECTED_BACK_COLOR, to.selected_back_color, from.selected_back_color);
        copy(TCIF_TEXT_COLOR, to.text_color, from.text_color);
    }

    bool remove_image(int32_t image) {
        if (image < 0 || !ws_image_list_remove(images_, image))
            return false;
        // The list closes the gap, so higher numbers drop by one. When image 2 goes, a tab with 2
        // has none, 3 becomes 2 and 1 stays. Tabs without an image have a negative number and are
        // not touched.
        for (Tab& tab : tabs_)
            tab.image = tab.image == image ? WS_NO_IMAGE : tab.image - (tab.image > image);
        changed();
        return true;
    }

    int32_t select(int32_t index) {
        const int32_t before = change(selected_, index);
        // A tab before the first one shown is reached by going straight back to it.
        first_shown_ = std::min(first_shown_, index);
        // A tab that is cut off is reached by moving forwards one tab at a time until it fits, or
        // until it is the first one shown. Each change drops the layout, so the test sees the new
        // one. An empty window is left out, as nothing could fit there and the row would scroll
        // for no reason.
        while (first_shown_ < index && layout().tabs[index].cut && !client_rect().empty())
            change(first_shown_, first_shown_ + 1);
        return before;
    }

    // --- Layout --------------------------------------------------------------------------------------------

    void changed() {
        // Whatever the layout depends on must pass through here when it changes: tabs, options,
        // font, selection, first tab shown and window size. References obtained from layout() end
        // here too.
        layout_.reset();
        invalidate();
    }

    // Without TCS_BOLD_SELECTION this is an equal copy of the control's font, so callers need not
    // distinguish the cases. The caller owns it.
    WsOwned bold_font() const {
        WsLogFont description = ws_font_description(font());
        if (options_ & TCS_BOLD_SELECTION)
            description.weight = FW_BOLD;
        return WsOwned(ws_create_font(description));
    }

    // The view points into the tab's own string, and is valid only until that changes.
    std::u16string_view label_of(const Tab& tab) const {
        return options_ & TCS_NO_TEXT ? std::u16string_view() : tab.text;
    }

    // Its width runs along the text, also where that is turned.
    WsSize image_size(const Tab& tab) const {
        const WsSize size =
            tab.image < 0 || options_ & TCS_NO_PICTURE ? WsSize{} : ws_image_list_size(images_);
        // The picture itself is not turned, so for turned text its height is what it takes up
        // along the text.
        return ws_tab_text_is_turned(options_) ? WsSize{size.height, size.width} : size;
    }

    WsSize content_size(const Tab& tab, WsFont with) const {
        const WsSize text = ws_measure_text(with, label_of(tab), LABEL_FORMAT);
        const WsSize image = image_size(tab);
        // The gap counts only between a text and an image. A text of 40 by 15 with an image of 16
        // by 16 takes 40 + 16 + 5 = 61 by 16.
        return {text.width + image.width + (text.width && image.width ? IMAGE_GAP : 0),
                std::max(text.height, image.height)};
    }

    // Every tab has room for being selected, so that choosing one moves none.
    WsTabLayout layout_in(const WsRect& area) const {
        WsTabPlan plan = {options_, area, {}, selected_, first_shown_};
        // Measured in the font of the selected tab, which may be wider than the normal one.
        const WsOwned widest = bold_font();
        for (const Tab& tab : tabs_) {
            // The negative inset adds the padding on both sides, so a content of 61 by 16 becomes
            // 81 by 24.
            const WsSize padded =
                WsRect::of(content_size(tab, widest)).inset(-PADDING.width, -PADDING.height).size();
            // A hidden tab is passed on without a size rather than skipped, which keeps the
            // indexes of the places equal to those of tabs_.
            plan.sizes.push_back(tab.visible ? std::optional(padded) : std::nullopt);
        }
        return ws_lay_out_tabs(plan);
    }

    // The reference is good until the next changed(). Code that alters something has to call this
    // again.
    const WsTabLayout& layout() {
        if (!layout_)
            layout_ = layout_in(client_rect());
        return *layout_;
    }

    void adjust(WsRect& rect, bool grow) const {
        // The tabs are laid out in the caller's rectangle, not in the window, so the cached layout
        // is of no use here.
        const WsRect page = layout_in(rect).page.inset(PAGE_INSET);
        // Growing mirrors each margin outwards. If 0, 0, 200, 100 has the page 4, 28, 196, 96, the
        // grown rectangle is -4, -28, 204, 104. Shrinking gives the page itself, with a negative
        // size cut to 0.
        rect = grow ? WsRect{2 * rect.left - page.left, 2 * rect.top - page.top, 2 * rect.right - page.right,
                             2 * rect.bottom - page.bottom}
                    : WsRect::at(page.origin(), {std::max(page.width(), 0), std::max(page.height(), 0)});
    }

    int32_t tab_at(WsPoint point) {
        const std::vector<WsTabPlace>& places = layout().tabs;
        const auto found =
            std::ranges::find_if(places, [&](const WsTabPlace& place) { return place.rect.contains(point); });
        return found == places.end() ? -1 : static_cast<int32_t>(found - places.begin());
    }

    bool can_scroll_forward() {
        const WsDirection side = layout().arrow_side;
        // Only tabs on the side of the arrows count, since a cut one elsewhere would not be
        // reached by them.
        return std::ranges::any_of(layout().tabs,
                                   [&](const WsTabPlace& place) { return place.cut && place.side == side; });
    }

    // --- Painting ------------------------------------------------------------------------------------------

    WsColor face_of(int32_t index) const {
        // The page is painted with this color too, and with no tab selected it falls back to the
        // common one.
        const WsColor own = !exists(index)       ? WS_NO_COLOR
                            : index == selected_ ? tabs_[index].selected_back_color
                                                 : tabs_[index].back_color;
        return first_color(own, tab_color_, COLOR_BTNFACE);
    }

    void paint(WsPainter& painter) override {
        if (back_color_ & ~PLAIN_COLOR_BITS)
            painter.fill_brush(client_rect(), ask_colors(painter.dc(), WM_CTLCOLORSTATIC));
        else
            painter.fill(client_rect(), back_color_);
        const WsTabLayout& all = layout();
        painter.fill(all.page, face_of(selected_));
        painter.frame(all.page, ws_color(COLOR_LINE));
        for (int32_t index = 0; index < count(); ++index) {
            if (index != selected_)
                paint_tab(painter, index, all.tabs[index]);
        }
        // The selected tab comes last because it paints over the frame of the page and must not be
        // covered by its neighbours.
        if (exists(selected_))
            paint_tab(painter, selected_, all.tabs[selected_]);
        if (all.back_arrow.empty())
            return;
        const bool upright = ws_is_upright(all.arrow_side);
        painter.glyph_button(upright ? WsGlyph::ArrowUp : WsGlyph::ArrowLeft, all.back_arrow,
                             {.disabled = first_shown_ == 0});
        painter.glyph_button(upright ? WsGlyph::ArrowDown : WsGlyph::ArrowRight, all.forward_arrow,
                             {.disabled = !can_scroll_forward()});
    }

    void paint_tab(WsPainter& painter, int32_t index, const WsTabPlace& place) const {
        if (place.rect.empty())
            return;
        const Tab& tab = tabs_[index];
        const WsLook look = {.disabled = !enabled() || tab.disabled};
        const bool upright = ws_is_upright(place.side);
        const WsColor face = face_of(index);
        // The edge towards the page is left out, so a tab looks joined to it.
        const uint32_t open_frame = BF_RECT & ~side_bit(ws_opposite(place.side));
        if (index == selected_) {
            // It reaches one pixel into the page, which opens the page's frame.
            const int32_t inwards = place.side == WsDirection::Left || place.side == WsDirection::Up ? 1 : -1;
            // For a tab above the page the shift is one pixel down; for one below it is one pixel
            // up.
            const WsRect joined =
                place.rect.united(place.rect.moved(upright ? WsPoint{inwards, 0} : WsPoint{0, inwards}));
            painter.fill(joined, face);
            painter.frame(joined, ws_color(COLOR_LINE), open_frame);
            ws_draw_sides(painter.dc(), place.rect, ws_color(look.disabled ? COLOR_GRAYTEXT : COLOR_ACCENT),
                          side_bit(place.side), WS_EDGE_WIDTH);
            if (focused())
                painter.focus_ring(place.rect.inset(FOCUS_INSET));
        } else {
            const bool hot = index == hot_ && !look.disabled;
            painter.fill(place.rect, hot ? ws_mix(face, ws_color(COLOR_ACCENT), 8) : face);
            // Neighbours share the line between them, which is the last of the one before.
            const WsRect shared =
                place.rect.united(place.rect.moved(upright ? WsPoint{0, -1} : WsPoint{-1, 0}));
            painter.frame(shared.intersected(client_rect()), ws_mix(face, ws_color(COLOR_LINE), 55),
                          open_frame);
        }
        paint_label(painter, tab, place, look, index == selected_);
    }

    void paint_label(WsPainter& painter, const Tab& tab, const WsTabPlace& place, WsLook look,
                     bool selected) const {
        // It is held in a variable of the method because the font has to outlive the drawing
        // below.
        const WsOwned bold = selected ? bold_font() : WsOwned();
        const auto clip = painter.clip_to(place.rect);
        painter.set_font(selected ? bold.get() : font());
        const bool turned = ws_tab_text_is_turned(options_);
        const bool downwards = place.side == WsDirection::Right || place.side == WsDirection::Down;
        const WsRect& rect = place.rect;
        // It turns a distance along the text into a box across the whole tab. For turned text in a
        // tab from 20 to 120, a start of 10 and a length of 30 give 30 to 60 when it reads
        // downwards and 80 to 110 when it reads upwards.
        const auto stretch = [&](int32_t from, int32_t length) {
            if (!turned)
                return WsRect{rect.left + from, rect.top, rect.left + from + length, rect.bottom};
            const int32_t top = downwards ? rect.top + from : rect.bottom - from - length;
            return WsRect{rect.left, top, rect.right, top + length};
        };

        const int32_t room = std::max((turned ? rect.height() : rect.width()) - 2 * PADDING.width, 0);
        // The content is measured in the font set above, so a selected tab in bold is placed by
        // its real width, cut to the room there is.
        const int32_t length = std::min(content_size(tab, painter.font()).width, room);
        const int32_t spare = room - length;
        // In a tab 100 wide the room is 80, and a content of 61 spares 19. It starts at 10 on the
        // left, at 29 on the right and at 19 in the middle.
        const int32_t start = PADDING.width + (options_ & TCS_FORCELABELLEFT ? 0
                                               : options_ & TCS_LABEL_RIGHT  ? spare
                                                                             : spare / 2);
        const int32_t image = image_size(tab).width;
        const bool image_last = options_ & TCS_PICTURE_RIGHT;
        // The image gets its stretch along the text and is then centered there in its unturned
        // size, which keeps it upright.
        if (image)
            ws_image_list_draw(images_, tab.image, painter.dc(),
                               stretch(image_last ? start + length - image : start, image)
                                   .centered(ws_image_list_size(images_))
                                   .origin(),
                               {look.disabled ? WsImageLook::Grey : WsImageLook::Normal});
        const int32_t beside_text = image ? image + IMAGE_GAP : 0;
        // What remains beside the image goes to the text: 61 - 21 = 40 for an image of 16. With an
        // image alone, 16 - 21 would be negative, so it is cut to 0.
        const WsRect text =
            stretch(start + (image_last ? 0 : beside_text), std::max(length - beside_text, 0));
        const WsColor color = ws_label_color(look, first_color(tab.text_color, text_color_, COLOR_BTNTEXT));
        if (turned)
            painter.turned_text(label_of(tab), text, color, downwards ? WsDirection::Down : WsDirection::Up,
                                LABEL_FORMAT);
        else
            painter.text(label_of(tab), text, color, LABEL_FORMAT);
    }

    // --- Input ---------------------------------------------------------------------------------------------

    void choose(int32_t index) {
        // Indexes out of range end here as well, which lets callers pass on what tab_at() or
        // next_choosable() gave them.
        if (!choosable(index) || index == selected_)
            return;
        WsTabNotify record = {.current = selected_, .requested = index};
        // A nonzero answer forbids the change. The index is tested again because the parent may
        // have removed tabs while it handled the notification.
        if (notify(TCN_SELCHANGING, record) || !exists(index))
            return;
        select(index);
        // The record still names the tab that was left as the current one, although the selection
        // has moved by now.
        notify(TCN_SELCHANGE, record);
    }

    // It skips hidden and disabled tabs. If there are none left in that direction the result is -1
    // or count(), or beyond, so the arrow keys stop at the ends instead of going round.
    int32_t next_choosable(int32_t from, int32_t step) const {
        int32_t index = from + step;
        while (exists(index) && !choosable(index))
            index += step;
        return index;
    }

    uint32_t wanted_keys() const override { return DLGC_WANTARROWS; }
    void on_focus(bool gained, WsWindow) override { notify(gained ? NM_SETFOCUS : NM_KILLFOCUS); }

    bool on_key(const WsKeyEvent& event) override {
        if (event.alt)
            return false;
        WsKeyNotify record = {.key = event.key};
        // The parent hears of the key before it takes effect, including keys that are not handled
        // here.
        notify(TCN_KEYDOWN, record);
        switch (event.key) {
        case VK_LEFT:
        case VK_UP: choose(next_choosable(selected_, -1)); return true;
        case VK_RIGHT:
        case VK_DOWN: choose(next_choosable(selected_, 1)); return true;
        // Starting just outside the row makes the first or last choosable tab the result.
        case VK_HOME: choose(next_choosable(-1, 1)); return true;
        case VK_END: choose(next_choosable(count(), -1)); return true;
        case VK_RETURN: notify(NM_RETURN); return true;
        }
        return false;
    }

    void scroll(int32_t step) {
        int32_t first = first_shown_ + step;
        // Hidden tabs are passed over, as starting the row with one would look as if the click had
        // done nothing.
        while (exists(first) && !tabs_[first].visible)
            first += step;
        // Going forwards stops once no tab is cut off at the end. Going back needs no such test,
        // since the clamp holds it at the first tab.
        if (step < 0 || can_scroll_forward())
            change(first_shown_, std::clamp(first, 0, count() - 1));
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        if (event.button == WsButton::Right && event.double_click)
            notify(NM_RDBLCLK);
        if (event.button != WsButton::Left)
            return;
        // The arrows are tested before the tabs, so a press on one scrolls and cannot also choose
        // a tab.
        if (layout().back_arrow.contains(event.point))
            return scroll(-1);
        if (layout().forward_arrow.contains(event.point))
            return scroll(1);
        const int32_t index = tab_at(event.point);
        // By default only a press on the tab already selected takes the focus. This has to be
        // decided before choose(), which would make the pressed tab the selected one.
        if (choosable(index) && (index == selected_ || options_ & TCS_FOCUSONBUTTONDOWN))
            ws_set_focus(window());
        choose(index);
        if (event.double_click)
            notify(NM_DBLCLK);
    }

    void on_mouse_up(const WsMouseEvent& event) override {
        if (event.button != WsButton::Middle)
            notify(event.button == WsButton::Left ? NM_CLICK : NM_RCLICK);
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        // The tool is brought up to date first, so the relayed movement is judged against the tab
        // now under the pointer.
        set_hot(tab_at(event.point));
        const WsMessage move = {window(),     WM_MOUSEMOVE,         0, ws_pack(event.point),
                                ws_tick_ms(), ws_message_position()};
        ws_send(tips_, TTM_RELAYEVENT, 0, ws_address(&move));
    }

    void on_hover(bool inside) override {
        if (!inside)
            set_hot(-1);
    }

    // The one tool of the tip window is the tab under the pointer.
    void set_hot(int32_t index) {
        // Movement within one tab ends here, which avoids repainting and replacing the tool with
        // every mouse message.
        if (std::exchange(hot_, index) == index)
            return;
        invalidate();
        WsToolInfo tool = {.window = window()};
        // The old tool goes even if the new tab has no tip, or its text would still appear.
        ws_send(tips_, TTM_DELTOOL, 0, ws_address(&tool));
        if (!(options_ & TCS_TIPS) || !exists(index) || tabs_[index].tip.empty())
            return;
        // The copy keeps the pointer in the tool valid while the messages are sent, even if the
        // tab is changed meanwhile.
        const std::u16string tip = tabs_[index].tip;
        tool.rect = layout().tabs[index].rect;
        tool.text = tip.c_str();
        // The tip window is made when a tip is first needed and then kept until on_destroy().
        if (!tips_)
            tips_ = ws_create_window({.class_name = WS_TOOLTIP_CLASS,
                                      .style = WS_POPUP,
                                      .ex_style = WS_DROP_DOWN_EX_STYLE,
                                      .parent = window()});
        ws_send(tips_, TTM_ADDTOOL, 0, ws_address(&tool));
    }

    std::vector<Tab> tabs_;
    // Empty means out of date, not that there are no tabs.
    std::optional<WsTabLayout> layout_;
    uint32_t options_ = 0; // the combined style
    // -1 means none, as it does for hot_.
    int32_t selected_ = -1;
    int32_t hot_ = -1;
    // An index into tabs_, counting hidden ones.
    int32_t first_shown_ = 0;
    WsImageList images_ = 0;
    WsOwned adopted_images_;
    WsColor back_color_ = WS_NO_COLOR;
    WsColor tab_color_ = WS_NO_COLOR;
    WsColor text_color_ = WS_NO_COLOR;
    WsWindow tips_ = 0;
};

// CS_DBLCLKS is needed for double clicks to be reported at all; without it the second press would
// arrive as an ordinary one.
const WsBuiltinClass registration(WS_TAB_CLASS, ws_control_proc<TabControl>, CS_DBLCLKS);

} // namespace
