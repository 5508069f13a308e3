/*
 * Lays out and paints a window that holds sheets, and answers the mouse in it. The layout isn't
 * stored: `areas` and `tab_row` compute it anew from the sheets that take room, and painting, hit
 * tests and drops share the result. A press goes through `begin_press`, which takes the capture
 * and, for a title or a tab, makes a drag; a release, Escape, a lost capture or the end of the
 * window leads to `end_press`. The front sheet is the one with the highest `raised`, so after a
 * change of it `refresh` has to renew the caption, the scrolling and the header.
 */
#include "uis/uis_group.h"

#include "uis/uis_client.h"
#include "uis/uis_drag.h"

namespace {

constexpr char16_t GROUP_CLASS[] = u"KXDockGroup";
const WsBuiltinClass group_registration(GROUP_CLASS, ws_control_proc<UisGroup>, CS_HREDRAW | CS_VREDRAW);

constexpr int32_t INDENT = 4; // before the first tab and behind the last
constexpr int32_t TAB_GAP = 2;
constexpr WsSize ARROW = {18, 20};
constexpr int32_t SCROLL_STEP = 100;

// The default procedure is asked directly, so the sheet's own message handler doesn't run. The
// result is 0 when neither icon is set.
WsIcon icon_of(WsWindow sheet) {
    const WsIcon small = ws_default_proc(sheet, WM_GETICON, ICON_SMALL, 0);
    return small ? small : ws_default_proc(sheet, WM_GETICON, ICON_BIG, 0);
}

} // namespace

UisSheetRef uis_last_raised(const UisSheets& sheets) {
    UisSheetRef last;
    for (const UisSheetRef& sheet : sheets) {
        // With 4, 9 and 7 as `raised` and the second sheet hidden, the third is the result. Among
        // equals the earlier one stays.
        if (sheet->takes_room() && (!last || sheet->raised > last->raised))
            last = sheet;
    }
    return last;
}

UisGroupRef UisGroup::create(const UisClient& client, const UisPlace& place) {
    WsCreation creation = {.class_name = GROUP_CLASS,
                           .style = WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN,
                           .ex_style = WS_EX_NOINHERITLAYOUT,
                           .parent = client.window()};
    if (place.kind == UisKind::Floating) {
        creation.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_CLIPCHILDREN;
        creation.ex_style = WS_EX_TOOLWINDOW;
        creation.rect = uis_onto_screen(place.rect);
    }
    const UisGroupRef group = of<UisGroup>(ws_create_window(creation));
    // While the window is being created, `client_` is still 0 and the place is the default one, so
    // messages that arrive then find no client and aren't treated as those of a floating group.
    if (group) {
        group->client_ = client.window();
        group->place = place;
    }
    return group;
}

std::shared_ptr<UisClient> UisGroup::client() const {
    return of<UisClient>(client_);
}

UisDockState UisGroup::state() const {
    if (is(UisKind::Pane))
        return tab_count() > 1 ? UisDockState::Tabbed : UisDockState::Docked;
    return floats() ? UisDockState::Floating : UisDockState::Document;
}

// --- Its parts ---------------------------------------------------------------------------------------------

size_t UisGroup::tab_count() const {
    return std::ranges::count_if(sheets, &UisSheet::takes_room);
}

// Each strip is cut off `content`, so what remains at the end is the sheets' part. Documents have
// a tab strip even for a single sheet; panes and floating groups have one from the second sheet
// that takes room.
UisGroup::Areas UisGroup::areas() const {
    Areas areas = {{}, {}, client_rect()};
    if (is(UisKind::Pane))
        areas.title = uis_cut_strip(areas.content, UisSide::Top, UIS_TITLE_HEIGHT);
    if (is(UisKind::Documents))
        areas.tabs = uis_cut_strip(areas.content, UisSide::Top, UIS_TABS_HEIGHT);
    else if (tab_count() > 1)
        areas.tabs = uis_cut_strip(areas.content, UisSide::Bottom, UIS_TABS_HEIGHT);
    return areas;
}

UisTabLook UisGroup::tab_look() const {
    const auto owner = client();
    return {owner ? owner->appearance() : UisAppearance{}, place.kind};
}

// The tabs are first laid out from 0 at their natural widths, then moved into the view. Three tabs
// of 100 end at 304 and make a total of 306 with the gaps. In a view of 300 without scrolling they
// are squeezed, and the third goes from 204 * 300 / 306 = 200 to 298. With scrolling the arrows
// take 36, which leaves 264, and `scrolled_` counts from 0 to 42.
UisGroup::TabRow UisGroup::tab_row() const {
    const WsRect area = areas().tabs;
    if (area.empty())
        return {};
    const UisTabLook look = tab_look();
    TabRow row = {{}, area.inset(INDENT, 0), {}, {}};
    int32_t total = 0;
    for (const UisSheetRef& sheet : sheets) {
        if (!sheet->takes_room())
            continue;
        Tab tab = {{ws_stored_text(sheet->window), look.icons ? icon_of(sheet->window) : 0}, sheet};
        tab.rect = {total, area.top, total + tab.natural_width(look), area.bottom};
        total = tab.rect.right + TAB_GAP;
        row.tabs.push_back(tab);
    }

    // Without tabs the total is 0 and nothing overflows, so a row with arrows has at least one
    // tab. `paint` and `on_mouse_down` rely on that when they ask for the first and the last.
    const bool overflows = total > std::max(row.view.width(), 0);
    if (overflows && look.scrolls) {
        row.forward = uis_cut_strip(row.view, UisSide::Right, ARROW.width).centered(ARROW);
        row.back = uis_cut_strip(row.view, UisSide::Right, ARROW.width).centered(ARROW);
    }
    const int32_t room = std::max(row.view.width(), 0);
    const auto placed = [&](int32_t x) {
        // An overflow means that `total` exceeds `room`, which the bounds of the clamp need.
        // `scrolled_` itself may lie outside them, as it is limited here and not where it is set.
        return row.view.left + (!overflows     ? x
                                : look.scrolls ? x - std::clamp(scrolled_, 0, total - room)
                                               : static_cast<int32_t>(int64_t{x} * room / total));
    };
    for (Tab& tab : row.tabs)
        tab.rect = {placed(tab.rect.left), area.top, placed(tab.rect.right), area.bottom};
    return row;
}

UisGroup::Hit UisGroup::hit_at(WsPoint point) const {
    if (const WsRect title = areas().title; title.contains(point) && front())
        return {uis_title_close_button(title).contains(point) ? Part::TitleButton : Part::Title, front()};
    const TabRow row = tab_row();
    // Outside the view just the arrows count, so the part of a tab that is scrolled out of sight
    // can't be hit.
    if (!row.view.contains(point))
        return {row.back.contains(point)      ? Part::Back
                : row.forward.contains(point) ? Part::Forward
                                              : Part::None};
    for (const Tab& tab : row.tabs) {
        if (tab.rect.contains(point))
            return {tab.close_button(tab_look()).contains(point) ? Part::TabButton : Part::Tab, tab.sheet};
    }
    return {};
}

std::optional<size_t> UisGroup::joining_index(WsPoint on_screen) const {
    const WsPoint point = ws_screen_to_client(window(), on_screen);
    // The caption lies outside the client area, so its points have a negative y there but are
    // still within the window.
    const bool on_caption = floats() && point.y < 0 && ws_window_rect(window()).contains(on_screen);
    if (!on_caption && !areas().title.contains(point) && !areas().tabs.contains(point))
        return std::nullopt;
    // The sheets go before the first tab whose middle is right of the point. With middles at 50
    // and 152, a point at 120 gives the second tab; beyond 152, or on a title, they go to the end.
    // The index is one in `sheets`, which also counts hidden sheets that have no tab.
    for (const Tab& tab : tab_row().tabs) {
        if (areas().tabs.contains(point) && point.x < tab.rect.center().x)
            return std::ranges::find(sheets, tab.sheet) - sheets.begin();
    }
    return sheets.size();
}

// --- Painting ----------------------------------------------------------------------------------------------

void UisGroup::refresh() {
    const UisSheetRef shown = front();
    if (!shown)
        return;
    if (const std::u16string title = ws_stored_text(shown->window); title != text())
        ws_set_window_text(window(), title);
    const TabRow row = tab_row();
    if (const auto tab = std::ranges::find(row.tabs, shown, &Tab::sheet); tab != row.tabs.end()) {
        const int32_t start = row.tabs.front().rect.left;
        // This scrolls just as far as the front tab needs. In a view of 264, a tab from 204 to 304
        // needs at least 304 - 264 = 40. The left edge is applied second, so a tab wider than the
        // view shows its beginning. When the tabs fit or are squeezed, the result is 0.
        scrolled_ = std::max(row.view.left - start, tab->rect.right - start - row.view.width());
        scrolled_ = std::min(scrolled_, tab->rect.left - start);
    }
    invalidate_header();
}

void UisGroup::invalidate_header() const {
    invalidate(areas().title);
    invalidate(areas().tabs);
}

WsLook UisGroup::state_of(const Hit& part) const {
    // A held button looks pressed just while the pointer is on it, which matches `on_mouse_up`: a
    // release elsewhere doesn't close.
    return {.hot = hot_ == part, .pressed = hot_ == part && pressed_ == part};
}

void UisGroup::paint(WsPainter& painter) {
    const auto owner = client();
    const UisSheetRef shown = front();
    if (!owner || !shown)
        return painter.fill(client_rect(), ws_color(COLOR_BTNFACE));
    const Areas parts = areas();
    const bool active = shown == owner->active();
    if (!parts.title.empty())
        uis_draw_title(painter, owner->appearance(), parts.title, text(), active,
                       state_of({Part::TitleButton, shown}));
    if (parts.tabs.empty())
        return;

    const UisTabLook look = tab_look();
    const TabRow row = tab_row();
    uis_draw_tab_area(painter, look, parts.tabs);
    if (!row.back.empty()) {
        WsLook back = state_of({Part::Back});
        WsLook forward = state_of({Part::Forward});
        back.disabled = row.tabs.front().rect.left >= row.view.left;
        forward.disabled = row.tabs.back().rect.right <= row.view.right;
        painter.glyph_button(WsGlyph::ArrowLeft, row.back, back);
        painter.glyph_button(WsGlyph::ArrowRight, row.forward, forward);
    }
    // The clip lasts to the end of the method and keeps tabs that are partly scrolled out from
    // painting over the arrows.
    const auto clip = painter.clip_to(row.view);
    for (const Tab& tab : row.tabs) {
        const WsLook state = {.hot = hot_.sheet == tab.sheet,
                              .focused = active && tab.sheet == shown,
                              .selected = tab.sheet == shown};
        if (painter.visible(tab.rect))
            uis_draw_tab(painter, look, tab, state, state_of({Part::TabButton, tab.sheet}));
    }
}

// --- Messages ----------------------------------------------------------------------------------------------

std::optional<intptr_t> UisGroup::on_message(const WsMessage& message) {
    switch (message.number) {
    // A sheet's parent stands for the client.
    case WM_MDIACTIVATE:
    case WM_MDIDESTROY:
    case WM_MDIGETACTIVE:
    case WM_MDINEXT:
    case WM_MDIREFRESHMENU:
    case WM_MDISETMENU: return ws_send(client_, message.number, message.wparam, message.lparam);
    case WM_SETFOCUS:
        // During a drag the group keeps the focus, for `on_key` must hear of Escape. Otherwise the
        // focus goes on to the front sheet.
        if (const UisSheetRef shown = drag_ ? nullptr : front())
            ws_set_focus(shown->window);
        return 0;
    default: return floats() ? on_floating_message(message) : std::nullopt;
    }
}

std::optional<intptr_t> UisGroup::on_floating_message(const WsMessage& message) {
    const auto owner = client();
    const UisSheetRef shown = front();
    // Without a client or a front sheet the message becomes WM_NULL, which no case takes, so the
    // cases can use both pointers.
    switch (owner && shown ? message.number : WM_NULL) {
    case WM_SIZE: owner->arrange(); break;
    case WM_MOVE: owner->tell_sheets(*this); break;
    case WM_NCACTIVATE: owner->follow_activation(message.wparam, message.lparam); break;
    // Closing a floating window asks just its front sheet to close; the window itself isn't closed
    // by this message.
    case WM_CLOSE: return ws_send(shown->window, WM_CLOSE);
    case WM_SYSCOMMAND: // The menu bar is the frame's.
        // The system uses the low four bits of the command itself, so they are masked off. Alt
        // with the space bar stays here, as it opens the window's own system menu.
        if ((message.wparam & SC_MASK) == SC_KEYMENU && message.lparam != u' ')
            return ws_send(owner->frame(), WM_SYSCOMMAND, message.wparam, message.lparam);
        break;
    case WM_NCLBUTTONDOWN:
        if (message.wparam != HTCAPTION)
            break;
        // The 0 returned below keeps the system from starting its own move of the window; UisDrag
        // moves it instead.
        begin_press({Part::Title, shown}, sheets);
        return 0;
    }
    return std::nullopt;
}

void UisGroup::on_destroy() {
    end_press();
    if (const auto owner = client())
        owner->group_ends(*this);
}

// --- The mouse ---------------------------------------------------------------------------------------------

void UisGroup::set_hot(const Hit& hit) {
    if (std::exchange(hot_, hit) != hit)
        invalidate_header();
}

// The sheet's scripts may show a box, during which the button comes up.
void UisGroup::begin_press(const Hit& hit, UisSheets dragged) {
    // The position is read before `activate`, which may take long, so the drag starts from where
    // the button went down.
    const WsPoint start = ws_message_position();
    if (const auto owner = client(); owner && !dragged.empty())
        owner->activate(hit.sheet);
    if (!ws_is_visible(window()) || !ws_key_is_down(VK_LBUTTON))
        return;
    ws_set_capture(window());
    pressed_ = hit;
    if (!dragged.empty())
        drag_ = std::make_shared<UisDrag>(of<UisGroup>(window()), std::move(dragged), start,
                                          floats() && hit.part == Part::Title);
    invalidate_header();
}

void UisGroup::end_press() {
    pressed_ = {};
    // The members are cleared before the capture is released and the drag cancelled. Either may
    // lead back here, through `on_capture_lost` for one, and the second call then finds no drag to
    // cancel.
    const std::shared_ptr<UisDrag> drag = std::exchange(drag_, nullptr);
    invalidate_header();
    if (captured())
        ws_release_capture();
    if (drag)
        drag->cancel();
}

void UisGroup::on_mouse_down(const WsMouseEvent& event) {
    if (event.button != WsButton::Left)
        return;
    const Hit hit = hit_at(event.point);
    switch (hit.part) {
    case Part::None: return;
    case Part::Title: return begin_press(hit, sheets);
    case Part::Tab: return begin_press(hit, {hit.sheet});
    case Part::Back:
    case Part::Forward: {
        const TabRow row = tab_row();
        // The position in use is read back from the row, since `scrolled_` may exceed its limit.
        // If it held 200 with a limit of 60, a step back from 200 would give 100 and move nothing;
        // from 60 it gives -40, which shows the start.
        scrolled_ = row.view.left - row.tabs.front().rect.left;
        scrolled_ += hit.part == Part::Back ? -SCROLL_STEP : SCROLL_STEP;
        [[fallthrough]];
    }
    default: return begin_press(hit, {});
    }
}

void UisGroup::on_mouse_move(const WsMouseEvent& event) {
    // The copy keeps the drag alive should `track` lead to `end_press`, which drops the member.
    if (const std::shared_ptr<UisDrag> drag = drag_)
        drag->track(ws_message_position());
    else
        set_hot(hit_at(event.point));
}

void UisGroup::on_mouse_up(const WsMouseEvent& event) {
    if (event.button != WsButton::Left)
        return;
    // Both are taken out before `end_press`, which would otherwise clear the hit and cancel the
    // drag instead of letting it drop. A button closes its sheet only if the release falls on the
    // same part of the same sheet.
    const Hit pressed = pressed_;
    const std::shared_ptr<UisDrag> drag = std::exchange(drag_, nullptr);
    end_press();
    const bool on_button = pressed.part == Part::TitleButton || pressed.part == Part::TabButton;
    if (drag)
        drag->drop(ws_message_position());
    else if (on_button && hit_at(event.point) == pressed && ws_is_enabled(pressed.sheet->window))
        ws_send(pressed.sheet->window, WM_CLOSE);
}

bool UisGroup::on_key(const WsKeyEvent& event) {
    if (event.key == VK_ESCAPE)
        end_press();
    return event.key == VK_ESCAPE;
}

void UisGroup::on_hover(bool inside) {
    if (!inside)
        set_hot({});
}

void UisGroup::on_capture_lost() {
    end_press();
}
