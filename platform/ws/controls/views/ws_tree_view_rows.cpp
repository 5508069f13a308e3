// The tree view as the user meets it: its rows, how they look, and what keys and the mouse do with them.
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/controls/views/ws_tree_view_control.h"

namespace {

constexpr int32_t LEFT_MARGIN = 2;
constexpr int32_t BUTTON_SIZE = 13;
constexpr int32_t SHORTEST_LINE = 3; // A shorter one would look like a speck.
constexpr int32_t SCROLL_STEP = 8;
constexpr uint32_t ON_ITEM = TVHT_ONITEMICON | TVHT_ONITEMLABEL;

// A text's width in Latin characters, guessed without measuring it.
int32_t rough_length(std::u16string_view text) {
    constexpr char16_t FIRST_WIDE = 0x1100;
    return text.size() + std::ranges::count_if(text, [](char16_t unit) { return unit >= FIRST_WIDE; });
}

} // namespace

// --- Layout ------------------------------------------------------------------------------------------------

// Of all labels only the one that looks widest is measured.
void WsTreeView::lay_out() {
    const WsFontMetrics metrics = ws_font_metrics(font());
    const int32_t height =
        std::max({metrics.height + 2 * WS_ROW_PADDING, ws_image_list_size(images_).height + 2,
                  ws_image_list_size(state_images_).height + 2});
    const Node* widest = nullptr;
    int32_t widest_guess = -1;
    rows_.clear();
    for (Node* node = model_.root().first_child; node; node = node->next_visible()) {
        node->row = static_cast<int32_t>(rows_.size());
        rows_.push_back(node->handle);
        const int32_t guess =
            node->depth * indent_ + (node->text ? rough_length(*node->text) : 0) * metrics.average_width;
        if (guess > widest_guess) {
            widest = node;
            widest_guess = guess;
        }
    }
    extent_ = {{0, static_cast<int32_t>(rows_.size()) * height}, {SCROLL_STEP, height}};
    if (widest)
        extent_.content.width =
            parts_of(*widest, {widest->text.value_or(u""), widest->image}).label.right + scroll_origin().x;
}

void WsTreeView::on_scrolled(WsPoint before) {
    set_hot(0);
    WsItemView::on_scrolled(before);
}

int32_t WsTreeView::row_of(WsTreeHandle item) {
    settle();
    const Node* node = model_.find(item);
    return node && item_in_row(node->row) == item ? node->row : -1;
}

WsRect WsTreeView::place_of_row(int32_t row) const {
    return WsRect::at({scroll_origin().x, row * extent_.unit.height}, {1, extent_.unit.height});
}

std::optional<WsRect> WsTreeView::current_place() {
    const int32_t row = row_of(caret_);
    return row < 0 ? std::nullopt : std::optional(place_of_row(row));
}

WsTreeHandle WsTreeView::item_in_row(int32_t row) const {
    return row >= 0 && row < std::ssize(rows_) ? rows_[row] : 0;
}

int32_t WsTreeView::content_left(const Node& node) const {
    const bool root_indented = has_style(TVS_LINESATROOT) && has_style(TVS_HASLINES | TVS_HASBUTTONS);
    return LEFT_MARGIN + (node.depth + root_indented) * indent_ - scroll_origin().x;
}

WsTreeView::Parts WsTreeView::parts_of(const Node& node, const Content& content) const {
    const int32_t top = top_of(node);
    int32_t x = content_left(node) - indent_;
    const auto take = [&](int32_t width, int32_t gap) {
        const WsRect rect = {x, top, x + width, top + extent_.unit.height};
        x += width ? width + gap : 0;
        return rect;
    };
    const WsOwned bold = node.state & TVIS_BOLD ? font_variant(true, false) : WsOwned();
    Parts parts;
    parts.row = {0, top, client_rect().right, top + extent_.unit.height};
    parts.button = take(indent_, 0);
    parts.state_image =
        take(ws_state_image_of(node.state) ? ws_image_list_size(state_images_).width : 0, WS_IMAGE_GAP);
    parts.image = take(content.image >= 0 ? ws_image_list_size(images_).width : 0, WS_IMAGE_GAP);
    parts.label =
        take(ws_text_extent(bold ? bold.get() : font(), content.text).width + 2 * WS_LABEL_PADDING, 0);
    return parts;
}

std::optional<WsTreeView::Parts> WsTreeView::parts_of(WsTreeHandle item) {
    const Content content = content_of(item);
    return row_of(item) < 0 ? std::nullopt : std::optional(parts_of(*model_.find(item), content));
}

WsTreeHandle WsTreeView::hit_test(WsTreeHit& hit) {
    settle();
    hit = {hit.point};
    const WsTreeHandle item =
        client_rect().contains(hit.point) ? item_in_row(to_content(hit.point).y / extent_.unit.height) : 0;
    const std::optional<Parts> parts = parts_of(item);
    if (!parts)
        return 0;
    const bool has_button = has_style(TVS_HASBUTTONS) && model_.find(item)->has_children();
    const int32_t x = hit.point.x;
    hit.flags = x >= parts->label.right                 ? TVHT_ONITEMRIGHT
                : x >= parts->label.left                ? TVHT_ONITEMLABEL
                : x >= parts->image.left                ? TVHT_ONITEMICON
                : x >= parts->state_image.left          ? TVHT_ONITEMSTATEICON
                : x >= parts->button.left && has_button ? TVHT_ONITEMBUTTON
                                                        : TVHT_ONITEMINDENT;
    return hit.item = item;
}

void WsTreeView::invalidate_item(WsTreeHandle item) {
    if (const Node* node = model_.find(item))
        invalidate(WsRect::at({0, top_of(*node)}, {client_rect().width(), extent_.unit.height}));
}

// --- Painting ----------------------------------------------------------------------------------------------

// Whoever paints what lies behind a clear one also tells its colour for the border.
WsBrush WsTreeView::background(WsDc dc) const {
    return is_clear_ ? ask_colors(dc, WM_CTLCOLORSTATIC) : WsItemView::background(dc);
}

void WsTreeView::paint(WsPainter& painter) {
    if (!is_clear_)
        paint_background(painter);
    const Rows rows = rows_in(painter.clip_box());
    for (int32_t row = rows.first; row < rows.end; ++row)
        paint_item(painter, item_in_row(row));
}

void WsTreeView::paint_item(WsPainter& painter, WsTreeHandle item) {
    const Content content = content_of(item);
    const Node* node = model_.find(item);
    if (!node)
        return;
    const Parts parts = parts_of(*node, content);
    const uint32_t state = node->state;
    const bool target = state & TVIS_DROPHILITED;
    const bool selected =
        state & TVIS_SELECTED && !drop_target_ && (focused() || has_style(TVS_SHOWSELALWAYS));
    const WsLook look = {.disabled = !enabled(),
                         .hot = item == hot_,
                         .focused = focused() || target,
                         .selected = selected || target};
    const bool full_row = has_style(TVS_FULLROWSELECT);
    const WsColor color = painter.item(full_row ? parts.row : parts.label, look, text_color());

    const bool indented = node->depth > 0 || has_style(TVS_LINESATROOT);
    const bool has_button = indented && has_style(TVS_HASBUTTONS) && node->has_children();
    if (indented && has_style(TVS_HASLINES))
        paint_lines(painter, *node, parts, has_button);
    if (has_button)
        painter.glyph(node->expanded() ? WsGlyph::ArrowDown : WsGlyph::ArrowRight, parts.button,
                      full_row && look.selected ? color : ws_mix(text_color(), back_color(), 35));

    if (const int32_t image = ws_state_image_of(state);
        image && state_images_ == check_boxes_ && !parts.state_image.empty())
        painter.check_box(parts.state_image, image == WS_ITEM_CHECKED ? WsCheck::On : WsCheck::Off,
                          {.disabled = look.disabled});
    else if (image)
        paint_image(painter, state_images_, image, parts.state_image);
    if (full_row && look.selected && images_ && content.image >= 0)
        painter.picture_ground(parts.image, back_color());
    paint_image(painter, images_, content.image, parts.image, state & TVIS_CUT, ws_overlay_of(state));

    const bool underlined = look.hot && has_style(TVS_TRACKSELECT);
    const WsOwned variant =
        state & TVIS_BOLD || underlined ? font_variant(state & TVIS_BOLD, underlined) : WsOwned();
    painter.set_font(variant ? variant.get() : font());
    painter.text(content.text, parts.label, color, (DT_CELL & ~DT_END_ELLIPSIS) | DT_CENTER | reading());
}

// Lines stop short of a button, so that it needs no background of its own.
void WsTreeView::paint_lines(WsPainter& painter, const Node& node, const Parts& parts,
                             bool has_button) const {
    const WsColor color = ws_mix(back_color(), text_color(), 22);
    const WsPoint joint = parts.button.center();
    const int32_t gap = has_button ? BUTTON_SIZE / 2 + 1 : 0;
    if (node.previous || node.depth > 0)
        painter.vertical_line(joint.x, parts.row.top, joint.y - gap, color);
    if (node.next)
        painter.vertical_line(joint.x, joint.y + gap, parts.row.bottom, color);
    if (const int32_t end = parts.button.right - 1; end - joint.x - gap >= SHORTEST_LINE)
        painter.horizontal_line(joint.x + gap, end, joint.y, color);
    int32_t x = joint.x - indent_;
    for (const Node* above = node.parent; above->depth >= 0 && x >= 0; above = above->parent, x -= indent_) {
        if (above->next)
            painter.vertical_line(x, parts.row.top, parts.row.bottom, color);
    }
}

// --- Input -------------------------------------------------------------------------------------------------

void WsTreeView::choose(WsTreeHandle item, uint32_t cause) {
    WsTreeHandle left = caret_;
    if (!item || !select(item, cause) || !has_style(TVS_SINGLEEXPAND) || cause != TVC_BYMOUSE)
        return;
    for (; model_.find(left) && model_.find(item) && !model_.find(item)->is_within(*model_.find(left));
         left = related(left, TVGN_PARENT))
        expand(left, TVE_COLLAPSE, Telling::Always);
    expand(item, TVE_TOGGLE, Telling::Always);
}

// The state images follow each other in a ring, which for check boxes has two.
void WsTreeView::toggle_check(WsTreeHandle item) {
    Node* node = model_.find(item);
    const int32_t images = ws_image_list_count(state_images_) - 1;
    if (!node || !has_style(TVS_CHECKBOXES) || images < 1 || !ws_state_image_of(node->state))
        return;
    node->state = (node->state & ~WS_STATE_IMAGE_MASK) |
                  ws_state_image_bits(ws_state_image_of(node->state) % images + 1);
    invalidate_item(item);
}

bool WsTreeView::on_key(const WsKeyEvent& event) {
    if (event.alt)
        return false;
    notify_key(TVN_KEYDOWN, event.key);
    const int32_t caret_row = row_of(caret_);
    if (const auto row = ws_row_for_key(event.key, caret_row, rows_.size(), rows_in_sight())) {
        choose(item_in_row(*row), TVC_BYKEYBOARD);
        return true;
    }
    const bool open = describe(caret_).state & TVIS_EXPANDED && related(caret_, TVGN_CHILD);
    if (event.key == VK_RIGHT && open) {
        choose(related(caret_, TVGN_CHILD), TVC_BYKEYBOARD);
        return true;
    }
    if (event.key == VK_BACK || (event.key == VK_LEFT && !open)) {
        choose(related(caret_, TVGN_PARENT), TVC_BYKEYBOARD);
        return true;
    }
    switch (event.key) {
    case VK_RIGHT:
    case VK_ADD: expand(caret_, TVE_EXPAND, Telling::Always); return true;
    case VK_LEFT:
    case VK_SUBTRACT: expand(caret_, TVE_COLLAPSE, Telling::Always); return true;
    case VK_MULTIPLY:
        if (caret_)
            expand_all(caret_);
        return true;
    case VK_SPACE:
        if (!type_ahead_.goes_on())
            toggle_check(caret_);
        return true;
    case VK_RETURN: notify(NM_RETURN); return true;
    case VK_F2: edit_label(caret_); return true;
    }
    return false;
}

bool WsTreeView::on_char(char16_t typed) {
    if (typed < u' ' || (typed == u' ' && !type_ahead_.goes_on()))
        return false;
    const int32_t current = row_of(caret_);
    const auto row = type_ahead_.find(typed, current, rows_.size(),
                                      [this](int32_t at) { return content_of(item_in_row(at)).text; });
    choose(item_in_row(row.value_or(-1)), TVC_BYKEYBOARD);
    return true;
}

void WsTreeView::on_mouse_down(const WsMouseEvent& event) {
    if (event.button == WsButton::Middle)
        return;
    const bool left = event.button == WsButton::Left;
    const bool had_focus = focused();
    ws_set_focus(window());
    WsTreeHit hit = {event.point};
    const WsTreeHandle item = hit_test(hit);
    if (left && hit.flags == TVHT_ONITEMBUTTON) {
        expand(item, TVE_TOGGLE, Telling::Always);
        return;
    }
    const bool on_box = hit.flags == TVHT_ONITEMSTATEICON && has_style(TVS_CHECKBOXES);
    const bool on_item =
        item && !on_box && (hit.flags & (ON_ITEM | TVHT_ONITEMSTATEICON) || has_style(TVS_FULLROWSELECT));
    if (event.double_click && !on_box) {
        if (!left)
            notify(NM_RDBLCLK);
        else if (item && !notify(NM_DBLCLK) && on_item)
            expand(item, TVE_TOGGLE, Telling::Always);
        return;
    }
    pressed_ = on_item ? item : 0;
    click_renames_ = had_focus && item == caret_ && hit.flags == TVHT_ONITEMLABEL;
    track_press(event, on_item && !has_style(TVS_DISABLEDRAGDROP));
}

void WsTreeView::on_click(const WsMouseEvent& press) {
    WsTreeHit hit = {press.point};
    const WsTreeHandle item = hit_test(hit);
    const bool left = press.button == WsButton::Left;
    if (notify(left ? NM_CLICK : NM_RCLICK) || !left)
        return;
    if (hit.flags == TVHT_ONITEMSTATEICON)
        toggle_check(item);
    choose(pressed_, TVC_BYMOUSE);
    if (click_renames_ && has_style(TVS_EDITLABELS))
        rename_soon();
}

void WsTreeView::on_item_drag(const WsMouseEvent& press) {
    if (model_.find(pressed_))
        notify_items(press.button == WsButton::Left ? TVN_BEGINDRAG : TVN_BEGINRDRAG, 0, 0, pressed_,
                     press.point);
}

void WsTreeView::on_mouse_move(const WsMouseEvent& event) {
    WsItemView::on_mouse_move(event);
    WsTreeHit hit = {event.point};
    hit_test(hit);
    set_hot(hit.flags & ON_ITEM || has_style(TVS_FULLROWSELECT) ? hit.item : 0);
    const WsMessage move = {window(),     WM_MOUSEMOVE,         0, ws_pack(as_told(event.point)),
                            ws_tick_ms(), ws_message_position()};
    ws_send(tips_, TTM_RELAYEVENT, 0, ws_address(&move));
}

void WsTreeView::on_hover(bool inside) {
    if (!inside)
        set_hot(0);
}

// A label that the window cuts off is shown whole in a tip.
void WsTreeView::set_hot(WsTreeHandle item) {
    if (item == hot_)
        return;
    invalidate_item(std::exchange(hot_, item));
    invalidate_item(item);
    WsToolInfo tool = {.window = window()};
    ws_send(tips_, TTM_DELTOOL, 0, ws_address(&tool));
    if (!item || has_style(TVS_NOTOOLTIPS))
        return;
    const std::u16string text = content_of(item).text;
    if (const std::optional<Parts> parts = parts_of(item);
        parts && parts->label.right > client_rect().right) {
        tool.rect = as_told(parts->label);
        tool.text = text.c_str();
        ws_send(tips_, TTM_ADDTOOL, 0, ws_address(&tool));
    }
}

// --- Editing labels ----------------------------------------------------------------------------------------

WsWindow WsTreeView::edit_label(WsTreeHandle item) {
    close_editor(true);
    if (!has_style(TVS_EDITLABELS) || !ensure_visible(item))
        return 0;
    const std::u16string text = content_of(item).text;
    WsTreeItemNotify record = {.item = describe(item)};
    record.item.text = WsTextBuffer::to_set(text.c_str());
    if (notify(TVN_BEGINLABELEDIT, record))
        return 0;
    const std::optional<Parts> parts = parts_of(item);
    if (!parts || editor())
        return 0;
    edited_ = item;
    return open_editor(parts->label, text);
}

std::optional<WsPoint> WsTreeView::edited_place() {
    const Node* node = model_.find(edited_);
    return node && item_in_row(node->row) == edited_
               ? std::optional(WsPoint{content_left(*node), top_of(*node)})
               : std::nullopt;
}

void WsTreeView::on_label_edited(const char16_t* text) {
    const WsTreeHandle item = edited_;
    WsTreeItemNotify record = {.item = describe(item)};
    record.item.mask |= TVIF_TEXT;
    record.item.text = WsTextBuffer::to_set(text);
    if (!record.item.item || !notify(TVN_ENDLABELEDIT, record) || !text)
        return;
    if (Node* node = model_.find(item); node && node->text)
        model_.set_text(*node, text);
    changed();
}
