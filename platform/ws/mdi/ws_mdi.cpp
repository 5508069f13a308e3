// The MDI client, and the default processing by which frames and sheets keep it informed. Scripts run in
// nearly every message that it sends, so it asks the window tree anew after each.
#include "ws/ws_mdi.h"

#include "ws/frame/ws_frame_border.h"
#include "ws/frame/ws_system_command.h"
#include "ws/mdi/ws_mdi_arrange.h"
#include "ws/mdi/ws_mdi_menus.h"
#include "ws/ws_control.h"
#include "ws/ws_screen.h"

namespace {

constexpr int32_t SCROLL_LINE = 16;
// With these flags a call changes the stacking order and nothing else.
constexpr uint32_t IN_PLACE = SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE;

bool is_shown(WsWindow sheet) {
    return ws_style(sheet) & WS_VISIBLE;
}

// A maximised sheet has its frame outside the client.
WsRect maximized_rect(WsWindow sheet) {
    return ws_frame_round(ws_client_rect(ws_parent(sheet)), ws_style(sheet), ws_ex_style(sheet));
}

// Sets a flag for as long as it lives.
class Raised {
public:
    // Keeps the value it found, so that an inner one that ends doesn't lower the flag while an
    // outer one still needs it.
    explicit Raised(bool& raised) : flag(raised), before(std::exchange(raised, true)) {}
    Raised(const Raised&) = delete;
    ~Raised() { flag = before; }

private:
    bool& flag;
    const bool before;
};

// What one client window knows of its sheets. Whoever handles a message holds a shared pointer to
// it meanwhile, so it outlives a window that a script destroys in the middle.
class Client {
public:
    static std::shared_ptr<Client> of(WsWindow window) { return ws_attached_if_any<Client>(window); }

    WsWindow active() const { return ws_is_window(active_) ? active_ : 0; }
    // Asks just the active sheet, so the answer changes as soon as active_ does.
    WsWindow maximized() const { return ws_is_maximized(active_) ? active_ : 0; }

    // Whether that is the frame's menu bar, led by the system menu of a maximised sheet.
    bool leads(WsMenu bar) const {
        // A maximised sheet's system menu is recognised by its handle in the bar's first place.
        return bar && maximized() && ws_submenu(bar, 0) == ws_system_menu(maximized());
    }

    WsWindow sheet_with_id(uint32_t id) const {
        const auto found = std::ranges::find(sheets, id, ws_window_id);
        return found != sheets.end() && ws_is_window(*found) ? *found : 0;
    }

    // --- What the sheets tell ------------------------------------------------------------------------------

    void sheet_wants_front(WsWindow sheet) {
        if (!rearranging && is_shown(sheet) && ws_is_enabled(sheet))
            activate(sheet);
    }

    void sheet_changed(WsWindow sheet) {
        if (sheet == active_ && !is_shown(sheet))
            activate(successor(sheet), Leaving::Yes);
        refresh();
    }

    void sheet_goes(WsWindow sheet) {
        // The successor is chosen while the sheet is still listed. One closing can lead here
        // several times, from WM_MDIDESTROY, WM_DESTROY and WM_NCDESTROY; once the sheet is
        // neither active nor listed, a further call just refreshes.
        if (sheet == active_)
            activate(successor(sheet), Leaving::Yes);
        std::erase(sheets, sheet);
        refresh();
    }

    void refresh() {
        // Drops dead windows first, then numbers the rest without gaps in order of arrival. Hidden
        // sheets use up a number but aren't listed: with first_id 100 and the second of three
        // hidden, the list shows 100 and 102.
        std::erase_if(sheets, std::not_fn(ws_is_window));
        std::vector<WsWindow> listed;
        for (uint32_t id = settings.first_id; const WsWindow sheet : sheets) {
            ws_set_window_id(sheet, id++);
            if (is_shown(sheet))
                listed.push_back(sheet);
        }
        list.show(settings.window_menu, listed, active_);
        buttons.show(frame(), maximized());
        update_scroll_bars();
    }

    // --- Its messages --------------------------------------------------------------------------------------

    std::optional<intptr_t> handle(const WsMessage& message) {
        // A handle counts as a sheet when its parent is this client; otherwise the messages below
        // work with 0. An empty answer, as opposed to 0, sends the message on to the default
        // procedure.
        const WsWindow sheet = ws_parent(message.wparam) == window ? message.wparam : 0;
        switch (message.number) {
        case WM_NCCREATE: begin(message.window, ws_record<WsCreation>(message.lparam)); return std::nullopt;
        case WM_DESTROY: end(); return std::nullopt;
        case WM_MDICREATE:
            return ws_take<const WsCreation>(message.lparam, [&](auto& sheet) { return create(sheet); });
        case WM_MDISETMENU: return set_menus(message.wparam, message.lparam);
        case WM_MDIREFRESHMENU: refresh(); return ws_window_menu(frame());
        case WM_MDIGETACTIVE:
            if (int32_t* is_maximized = ws_record<int32_t>(message.lparam))
                *is_maximized = maximized() != 0;
            return active();
        case WM_MDIDESTROY:
            // The next sheet becomes active while this one still exists, so this one still hears
            // that it is no longer active. The WM_DESTROY that follows then has no activation left
            // to pass on.
            sheet_goes(sheet);
            ws_destroy_window(sheet);
            break;
        case WM_MDIACTIVATE:
            if (sheet)
                activate(sheet);
            break;
        case WM_MDIRESTORE: ws_show_window(sheet, SW_RESTORE); break;
        case WM_MDIMAXIMIZE: ws_show_window(sheet, SW_MAXIMIZE); break;
        case WM_MDINEXT: go_on(sheet ? sheet : active(), message.lparam != 0); break;
        case WM_MDITILE:
            arrange([&] { ws_tile_sheets(window, from_the_top(), message.wparam); });
            return true;
        case WM_MDICASCADE: arrange([&] { ws_cascade_sheets(window, from_the_top()); }); return true;
        case WM_MDIICONARRANGE: ws_arrange_minimized_sheets(window, from_the_top()); break;
        case WM_NCACTIVATE: ws_send(active(), WM_NCACTIVATE, message.wparam); return true;
        case WM_SETFOCUS:
            if (ws_can_focus(active()))
                ws_set_focus(active_);
            break;
        case WM_SIZE:
            // This may be the first size that gives waiting sheets room, so they are placed before
            // the bars are worked out from what the sheets cover.
            place_waiting();
            if (const WsWindow filling = maximized())
                ws_set_window_pos(filling, 0, maximized_rect(filling), SWP_NOZORDER | SWP_NOACTIVATE);
            update_scroll_bars();
            break;
        case WM_HSCROLL: scroll(WsBar::Horizontal, message.wparam); break;
        case WM_VSCROLL: scroll(WsBar::Vertical, message.wparam); break;
        default: return std::nullopt;
        }
        return 0;
    }

private:
    enum class Leaving { No, Yes }; // A maximised sheet that is closed or hidden isn't restored first.

    // It came while the client had no size, as in the open event of a frame that places its client by a
    // script.
    struct WaitingSheet {
        WsWindow window;
        WsRect asked;
        // What it was created with. If its normal rectangle still equals this, no script has moved
        // it since.
        WsRect given;
        size_t index;
    };

    WsWindow frame() const { return ws_parent(window); }

    // --- Life ----------------------------------------------------------------------------------------------

    void begin(WsWindow handle, const WsCreation* creation) {
        window = handle;
        if (creation && creation->parameter)
            settings = *static_cast<const WsMdiClientCreation*>(creation->parameter);
        // The window's own scroll bar styles are taken as leave to show bars and then cleared. The
        // bars come back when update_scroll_bars() finds sheets outside the client; with neither
        // style set, it does nothing.
        allowed_bars = ws_style(window) & (WS_HSCROLL | WS_VSCROLL);
        ws_set_style_bits(window, WS_HSCROLL | WS_VSCROLL, false);
        ws_set_style_bits(window, WS_CLIPCHILDREN, true);
    }

    void end() {
        // From here on activate() returns early, so the sheets that are destroyed along with the
        // client don't hand the activation from one to the next.
        ending = true;
        active_ = 0;
        sheets.clear();
        refresh();
    }

    WsWindow create(WsCreation creation) {
        constexpr uint32_t ALWAYS_FREE =
            WS_MINIMIZE | WS_MAXIMIZE | WS_HSCROLL | WS_VSCROLL | WS_CLIPCHILDREN;
        // Without MDIS_ALLCHILDSTYLES the caller decides just the bits in ALWAYS_FREE; the rest
        // becomes an ordinary visible window with a full frame.
        if (!(ws_style(window) & MDIS_ALLCHILDSTYLES))
            creation.style = (creation.style & ALWAYS_FREE) | WS_OVERLAPPEDWINDOW | WS_VISIBLE;
        creation.style = (creation.style & ~WS_POPUP) | WS_CHILD | WS_CLIPSIBLINGS;
        creation.ex_style |= WS_EX_MDICHILD;
        creation.parent = window;
        // Agrees with what refresh() hands out: after three sheets from first_id 100, the new one
        // gets 103.
        creation.id = settings.first_id + sheets.size();
        creation.menu = 0;

        const WsRect asked = creation.rect;
        // Taken before the window is made, since scripts that run during creation can add sheets
        // and change the count.
        const size_t index = sheets.size();
        creation.rect = place_for(asked, index);

        // Asked before creation too, because a script may give the client its size while the sheet
        // is being made.
        const bool has_room = !ws_client_rect(window).empty();
        const WsWindow sheet = ws_create_window(creation);
        if (!has_room) {
            waiting.push_back({sheet, asked, creation.rect, index});
            // If the client got its size during creation, its WM_SIZE came before this sheet was
            // in the list, so the placing is tried again at once. While the client is still empty
            // this does nothing and the sheet keeps waiting.
            place_waiting();
        }
        adopt(sheet);
        if (is_shown(sheet))
            activate(sheet);
        refresh();
        // Activation runs scripts, which may have destroyed the new sheet already.
        return ws_is_window(sheet) ? sheet : 0;
    }

    WsRect place_for(const WsRect& asked, size_t index) const {
        const WsRect usual = ws_cascade_rect(window, index);
        // Corner and size fall back separately, but the corner as a whole: left 10 with top
        // WS_DEFAULT_PLACE takes both coordinates from the cascade, while a size that isn't empty
        // is kept.
        const bool placed = asked.left != WS_DEFAULT_PLACE && asked.top != WS_DEFAULT_PLACE;
        return WsRect::at((placed ? asked : usual).origin(), (asked.empty() ? usual : asked).size());
    }

    // What a script has given a place meanwhile keeps it.
    void place_waiting() {
        const WsRect area = ws_client_rect(window);
        if (area.empty())
            return;
        // The list is emptied before the loop, so a call that comes in while a sheet is being
        // placed finds nothing to do, and the loop doesn't walk a vector that changes under it.
        for (const WaitingSheet& sheet : std::exchange(waiting, {})) {
            if (!ws_is_window(sheet.window))
                continue;
            const WsRect now = ws_normal_rect(sheet.window);
            // A sheet whose request was left blank fills the client here. One that was made while
            // there was room went through place_for() alone.
            const bool fills = sheet.asked == WsRect{};
            if (now.empty() || now == sheet.given)
                ws_set_normal_rect(sheet.window, fills ? area : place_for(sheet.asked, sheet.index));
        }
    }

    void adopt(WsWindow sheet) {
        // A sheet can be adopted during its own creation, when a message from it makes it active,
        // and again when create() has its handle. The check keeps it from being listed twice.
        if (sheet && !std::ranges::count(sheets, sheet))
            sheets.push_back(sheet);
    }

    WsMenu set_menus(WsMenu bar, WsMenu window_menu) {
        const WsMenu before = ws_window_menu(frame());
        // Both handles are checked before either is used, so a bad one changes nothing. A 0 leaves
        // that menu as it is.
        if ((bar && !ws_is_menu(bar)) || (window_menu && !ws_is_menu(window_menu)))
            return 0;
        if (window_menu)
            settings.window_menu = window_menu;
        if (bar && bar != before)
            ws_set_window_menu(frame(), bar);
        refresh();
        return before;
    }

    // --- The active sheet ----------------------------------------------------------------------------------

    std::vector<WsWindow> from_the_top() const {
        // Keeps the order of ws_children() and drops hidden windows and children that aren't
        // sheets. Callers get a copy, which stays whole while the sheets are restacked.
        std::vector<WsWindow> shown = ws_children(window);
        std::erase_if(shown,
                      [&](WsWindow child) { return !is_shown(child) || !std::ranges::count(sheets, child); });
        return shown;
    }

    std::vector<WsWindow> others_than(WsWindow sheet) const {
        std::vector<WsWindow> others = from_the_top();
        std::erase_if(others, [&](WsWindow other) { return other == sheet || !ws_is_enabled(other); });
        return others;
    }

    WsWindow successor(WsWindow sheet) const {
        const std::vector<WsWindow> others = others_than(sheet);
        return others.empty() ? 0 : others.front();
    }

    void go_on(WsWindow from, bool backwards) {
        const std::vector<WsWindow> others = others_than(from);
        if (others.empty())
            return;
        // With A, B, C from the top, a step forward raises B and sinks A, which leaves B, C, A, so
        // repeated steps visit each sheet in turn. A step back raises the last one and gives A, B,
        // C again.
        activate(backwards ? others.back() : others.front());
        // A script may have made the sheet that was left active again, and then it must not sink.
        if (!backwards && from != active_)
            ws_set_window_pos(from, WS_TO_BOTTOM, {}, IN_PLACE);
    }

    void restore_quietly(WsWindow sheet) {
        const Raised quiet(rearranging);
        ws_show_window(sheet, SW_RESTORE);
    }

    // Whenever a script has made another sheet the active one, that call has done the rest.
    void activate(WsWindow sheet, Leaving leaving = Leaving::No) {
        // A sheet that has been destroyed counts as 0 here, so nothing is sent to it.
        const WsWindow before = active();
        if (sheet == before && sheet && ws_focus() == window) // It has been restored.
            ws_set_focus(sheet);
        if (ending || sheet == before)
            return;
        adopt(sheet);
        // Must be read before active_ changes, since maximized() asks the active sheet.
        const bool was_maximized = maximized();
        // Set before the first message goes out, so scripts that ask already get the new sheet,
        // and a nested call can be noticed below by active_ no longer being equal to sheet.
        active_ = sheet;
        ws_send(before, WM_NCACTIVATE, false, sheet);
        ws_send(before, WM_MDIACTIVATE, before, sheet);
        // The maximised state passes from sheet to sheet: when B takes over from a maximised A, A
        // is restored here and B is maximised further down, if it has a maximise box. A sheet that
        // leaves skips the restoring, but its successor is still maximised.
        if (was_maximized && leaving == Leaving::No && active_ != before)
            restore_quietly(before);
        if (active_ != sheet)
            return;
        ws_set_window_pos(sheet, WS_TO_TOP, {}, IN_PLACE);
        if (was_maximized && is_shown(sheet) && ws_style(sheet) & WS_MAXIMIZEBOX)
            ws_show_window(sheet, SW_MAXIMIZE);
        refresh();
        // While another top level window is active, the sheet gets neither an active title nor the
        // focus.
        if (active_ == sheet && ws_active_window() == ws_top_level(window)) {
            ws_send(sheet, WM_NCACTIVATE, true, before);
            // A control inside the sheet that has the focus already keeps it. Without a sheet that
            // can take it, the client does.
            if (!sheet || !ws_is_descendant(ws_focus(), sheet))
                ws_set_focus(ws_can_focus(sheet) ? sheet : window);
        }
        // Title and focus messages run scripts as well, so it is asked once more whether this
        // sheet is still the active one.
        if (active_ == sheet)
            ws_send(sheet, WM_MDIACTIVATE, before, sheet);
    }

    // --- Scrolling -----------------------------------------------------------------------------------------
    // The range is what the sheets cover, in the client's own coordinates, so the position at rest is 0.

    // The sheets get the whole client, as it is without bars.
    void arrange(const std::function<void()>& place_sheets) {
        restore_quietly(maximized());
        {
            // Each sheet that moves reports back through sheet_changed(), which would bring the
            // bars back halfway. The block ends before the update below, which would return at
            // once if the flag were still raised.
            const Raised quiet(scrolling);
            hide_scroll_bars();
            place_sheets();
        }
        update_scroll_bars();
    }

    void hide_scroll_bars() const {
        for (const WsBar bar : {WsBar::Horizontal, WsBar::Vertical})
            ws_show_scroll_bar(window, bar, false);
    }

    void update_scroll_bars() {
        if (!allowed_bars || scrolling)
            return;
        // Showing or hiding a bar can change the client's size, and the WM_SIZE from that would
        // lead back here.
        const Raised quiet(scrolling);
        WsRect covered;
        if (!maximized()) {
            for (const WsWindow sheet : from_the_top())
                covered = covered.united(ws_rect_in_parent(sheet));
        }
        // Bars that stand now are added back, so that the test doesn't depend on them: with a bar
        // 16 wide, a client of 384 is judged as 400. Otherwise a bar could be the reason for its
        // own staying.
        WsRect without_bars = ws_client_rect(window);
        without_bars.right += ws_style(window) & WS_VSCROLL ? WS_SCROLL_BAR_WIDTH : 0;
        without_bars.bottom += ws_style(window) & WS_HSCROLL ? WS_SCROLL_BAR_WIDTH : 0;
        if (without_bars.contains(covered))
            return hide_scroll_bars();
        const auto set = [&](WsBar bar, int32_t from, int32_t to, int32_t page) {
            // The range ends at the last dot, hence the 1. Sheets from -50 to 700 in a client 400
            // wide give -50 to 699 with a page of 400; sheets from 20 to 300 give 0 to 399, which
            // is one page and leaves nothing to scroll.
            ws_set_scroll_state(window, bar, {std::min(from, 0), std::max(to, page) - 1, page, 0});
        };
        // Each bar takes room from the other, so the second round may still change them.
        for (int round = 0; round < 2; round++) {
            if (allowed_bars & WS_HSCROLL)
                set(WsBar::Horizontal, covered.left, covered.right, ws_client_rect(window).width());
            if (allowed_bars & WS_VSCROLL)
                set(WsBar::Vertical, covered.top, covered.bottom, ws_client_rect(window).height());
        }
    }

    void scroll(WsBar bar, uintptr_t wparam) {
        if (ws_low(wparam) == SB_ENDSCROLL)
            return update_scroll_bars();
        // Keeps the range still during the scrolling; the moving sheets would otherwise have it
        // measured again and the position set back to 0.
        const Raised quiet(scrolling);
        const int32_t target = ws_scroll_target(window, bar, wparam, SCROLL_LINE);
        // Old position less new: going from 0 to 16 gives -16, which moves the sheets up or to the
        // left.
        const int32_t by = ws_set_scroll_position(window, bar, target) - target;
        ws_scroll_window(window, bar == WsBar::Horizontal ? WsPoint{by, 0} : WsPoint{0, by});
    }

    WsWindow window = 0;
    WsMdiClientCreation settings;
    uint32_t allowed_bars = 0;
    std::vector<WsWindow> sheets; // in the order in which they came
    std::vector<WaitingSheet> waiting;
    // May still name a window that is gone, so it is read through active() where that matters.
    WsWindow active_ = 0;
    WsSheetList list;
    WsSheetButtons buttons;
    bool rearranging = false; // A sheet that is restored now doesn't become the active one by that.
    // While it is raised, update_scroll_bars() does nothing.
    bool scrolling = false;
    bool ending = false;
};

intptr_t client_proc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const std::shared_ptr<Client> client = ws_attached<Client>(window);
    // The pointer is held until the message is done. A window without a client object answers 0
    // and gets no default processing.
    const std::optional<intptr_t> answer = client ? client->handle({window, number, wparam, lparam}) : 0;
    return answer ? *answer : ws_default_proc(window, number, wparam, lparam);
}

const WsBuiltinClass registration(WS_MDI_CLIENT_CLASS, client_proc, 0, ws_system_brush(COLOR_APPWORKSPACE));

// The commands of the window list, and of a maximised sheet's buttons.
bool run_sheet_command(const Client& client, WsWindow client_window, uint32_t id) {
    // Comes before the search for a sheet, so while one is maximised, ids from SC_SIZE up are
    // system commands for it and can't pick a sheet from the list.
    if (id >= SC_SIZE && client.maximized()) {
        ws_send(client.maximized(), WM_SYSCOMMAND, id);
        return true;
    }
    const WsWindow sheet = client.sheet_with_id(id);
    if (!sheet)
        return false;
    ws_send(client_window, WM_MDIACTIVATE, sheet);
    if (ws_is_minimized(sheet))
        ws_show_window(sheet, SW_RESTORE);
    return true;
}

} // namespace

intptr_t ws_default_frame_proc(WsWindow frame, WsWindow client_window, uint32_t number, uintptr_t wparam,
                               intptr_t lparam) {
    const std::shared_ptr<Client> client = Client::of(client_window);
    // Without a client no case applies, and the default procedure below still gets the real
    // number.
    switch (client ? number : WM_NULL) {
    case WM_COMMAND:
        // A command from a control carries its window in lparam, so it isn't mistaken for a menu
        // entry with the same id.
        if (!lparam && run_sheet_command(*client, client_window, ws_low(wparam)))
            return 0;
        break;
    case WM_SYSCOMMAND:
        // Alt and the hyphen open the active sheet's system menu, which may stand in the frame's bar.
        if ((wparam & SC_MASK) == SC_KEYMENU && lparam == u'-' && client->active() &&
            !client->leads(ws_window_menu(frame)))
            return ws_send(client->active(), WM_SYSCOMMAND, SC_KEYMENU, u' ');
        break;
    case WM_MENUCHAR:
        // Answers that the entry at position 0 is to be opened, which is where leads() has found
        // the sheet's system menu.
        if (ws_low(wparam) == u'-' && client->leads(lparam))
            return ws_pack(0, MNC_EXECUTE);
        break;
    case WM_NCACTIVATE: ws_send(client_window, WM_NCACTIVATE, wparam); break;
    case WM_SETFOCUS:
        if (ws_focus() == frame)
            ws_set_focus(client_window);
        break;
    case WM_SIZE:
        // The client fills the frame, and its own WM_SIZE then fits a maximised sheet. A minimised
        // frame has no size worth passing on.
        if (wparam != SIZE_MINIMIZED)
            ws_move_window(client_window, ws_client_rect(frame));
        break;
    }
    return ws_default_proc(frame, number, wparam, lparam);
}

intptr_t ws_default_sheet_proc(WsWindow sheet, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const WsWindow client_window = ws_parent(sheet);
    const std::shared_ptr<Client> client = Client::of(client_window);
    if (!client)
        return ws_default_proc(sheet, number, wparam, lparam);
    switch (number) {
    // Closing goes by way of the client, which activates the next sheet and then destroys this
    // one, so the default procedure doesn't see the message.
    case WM_CLOSE: return ws_send(client_window, WM_MDIDESTROY, sheet);
    case WM_CHILDACTIVATE:
    case WM_MOUSEACTIVATE:
    case WM_PARENTNOTIFY: // A control can keep WM_MOUSEACTIVATE for itself.
    case WM_SETFOCUS: client->sheet_wants_front(sheet); break;
    case WM_DESTROY:
    case WM_NCDESTROY: client->sheet_goes(sheet); break;
    case WM_GETMINMAXINFO:
        if (WsMinMax* limits = ws_record<WsMinMax>(lparam)) {
            // As the frame lies outside the client, the corner is the frame's, not the client's.
            limits->max_position = maximized_rect(sheet).origin();
            limits->max_size = maximized_rect(sheet).size();
        }
        return 0;
    case WM_SYSCOMMAND:
        if (const uint32_t command = wparam & SC_MASK; command == SC_NEXTWINDOW || command == SC_PREVWINDOW)
            return ws_send(client_window, WM_MDINEXT, sheet, command == SC_PREVWINDOW);
        break;
    }
    // The default processing goes first for the messages below, because sheet_changed() reads the
    // state that they leave behind, such as whether the sheet is still shown.
    const intptr_t answer = ws_default_proc(sheet, number, wparam, lparam);
    if (number == WM_WINDOWPOSCHANGED || number == WM_SETTEXT || number == WM_ENABLE)
        client->sheet_changed(sheet);
    // The frame window shows a maximised sheet's title and icon, so its border has to be drawn
    // again.
    if ((number == WM_SETTEXT || number == WM_SETICON) && sheet == client->maximized())
        ws_invalidate_frame(ws_parent(client_window));
    return answer;
}

bool ws_translate_mdi_accelerator(WsWindow client, const WsMessage& message) {
    const WsModifiers held = ws_modifiers();
    const bool closes = message.wparam == VK_F4;
    if (message.number != WM_KEYDOWN || !held.control || held.alt ||
        !(closes || message.wparam == VK_F6 || message.wparam == VK_TAB))
        return false;
    const WsWindow sheet = ws_send(client, WM_MDIGETACTIVE);
    if (!ws_is_enabled(sheet))
        return false;
    // Shift turns the direction: Ctrl+Shift+Tab sends SC_PREVWINDOW, which ws_default_sheet_proc()
    // turns into WM_MDINEXT with 1, and go_on() then steps back. With F4, Shift makes no
    // difference.
    if (!closes)
        ws_send(sheet, WM_SYSCOMMAND, held.shift ? SC_PREVWINDOW : SC_NEXTWINDOW);
    else if (ws_allows_command(sheet, SC_CLOSE))
        ws_send(sheet, WM_SYSCOMMAND, SC_CLOSE);
    // Ctrl+F4 counts as handled even when the sheet doesn't allow closing, so the key doesn't
    // reach the focused control.
    return true;
}
