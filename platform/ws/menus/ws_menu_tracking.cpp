// The user finds his way through a menu. What is open forms a chain, from the bar or the first pop-up to the
// innermost submenu.
#include "ws/menus/ws_menu_tracking.h"

#include "os/os_thread.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_icon.h"
#include "ws/frame/ws_frame_border.h"
#include "ws/frame/ws_frame_layout.h"
#include "ws/frame/ws_mouse_loop.h"
#include "ws/frame/ws_system_command.h"
#include "ws/menus/ws_menu_table.h"
#include "ws/menus/ws_open_menu.h"
#include "ws/ws_input.h"
#include "ws/ws_records.h"
#include "ws/ws_screen.h"

#include <deque>

namespace {

// A submenu follows the pointer so late that the pointer can cross other items on its way into it.
constexpr uint32_t SUBMENU_DELAY_MS = 250;
constexpr int32_t SUBMENU_LIFT = 4; // It makes a submenu's first item stand level with the one that opens it.

// An item with a mnemonic answers to that alone, any other to the first letter of its text: "Save"
// without a mnemonic answers to both S and s. An item without text has neither, and a separator
// never answers.
bool answers_to(const WsMenuItem& item, char16_t character) {
    const char16_t mnemonic = ws_mnemonic(item.text);
    const char16_t key = mnemonic || item.text.empty() ? mnemonic : item.text.front();
    return !(item.type & MF_SEPARATOR) && shr_lower_unit(key) == shr_lower_unit(character);
}

class Tracker;
thread_local Tracker* current = nullptr; // the innermost

// One passage through a menu, from its opening to the choice. run() holds the loop: each message
// goes through take() to handle(), inside act(), which marks the chain as in use and afterwards
// brings it up to date. Level 0 of the chain is the bar or the first pop-up. Whatever ends the
// passage only sets `ended`; run() then closes the levels and posts the choice.
class Tracker {
public:
    // An ended tracker doesn't stand in the way, even if its loop hasn't returned yet. The new one
    // then runs inside it, which is why run() keeps `outer`.
    static bool can_begin(WsWindow owner) {
        return !ws_menu_is_open() && ws_window_thread(owner) == os_thread_id() && ws_user_is_present();
    }

    Tracker(WsWindow menu_owner, uint32_t popup_flags) : owner(menu_owner), flags(popup_flags) {}

    // `begin` opens the first menu. The result is the id of the item chosen.
    std::optional<uint32_t> run(WsMenu menu, const std::function<void()>& begin) {
        ws_cancel_capture();
        Tracker* const outer = std::exchange(current, this);
        ws_set_menu_owner(menu, owner);
        ws_send(owner, WM_ENTERMENULOOP, menu != ws_window_menu(owner));
        // The owner may change the menu on this message, so it goes out before `begin` opens
        // anything.
        ws_send(owner, WM_INITMENU, menu);
        // The capture must be taken before the loop starts, since is_over() ends it as soon as the
        // owner hasn't got it.
        ws_set_capture(owner);
        ws_set_cursor(ws_stock_cursor(IDC_ARROW));
        ws_set_hot_part(owner, {}); // The menus show the selection alone.
        ws_tell_typing();
        act(begin);
        ws_run_until([&] { return is_over(); }, [&](const WsMessage& message) { return take(message); });

        // The loop may also have ended through a lost capture or an empty chain. From here on
        // has_ended() holds in those cases too.
        ended = true;
        ws_timer_kill(0, timer);
        close_from(0);
        // Another window may have taken the capture meanwhile, and it must keep it.
        if (ws_capture() == owner)
            ws_release_capture();
        // The handlers of the messages below find the outer tracker, or none, as the current one.
        current = outer;
        ws_tell_typing();
        ws_send(owner, WM_MENUSELECT, ws_pack(0, WS_MENU_CLOSED));
        ws_send(owner, WM_EXITMENULOOP, menu != ws_window_menu(owner));
        if (!choice)
            return std::nullopt;
        // Posted, not sent, so that the command is carried out after the menus have closed. With
        // TPM_RETURNCMD the caller gets the id alone.
        if (!(flags & TPM_RETURNCMD))
            ws_post(choice->window, choice->number, choice->wparam);
        return choice->wparam;
    }

    // The menus vanish at once, though their loop may lie under another for a long time yet.
    void end() {
        // The levels are hidden but stay in the chain, because callers further up the stack still
        // use them: release() looks at chain.back() after choose() may have ended the menu. run()
        // removes them.
        ended = true;
        for (const WsOpenMenu& menu : chain)
            menu.hide();
    }
    bool has_ended() const { return ended; }

    // An empty rectangle when the menu isn't open in this chain.
    WsRect item_rect(WsMenu menu, int32_t position) const {
        const auto found = std::ranges::find(chain, menu, [](auto& open) { return open.layout().menu; });
        return found != chain.end() ? found->item_rect(position) : WsRect{};
    }

    // --- Ways to begin -------------------------------------------------------------------------------------

    void enter_bar_by_key(char16_t character) {
        chain.emplace_back(owner);
        if (!character)
            step(0, 1);
        else if (!type(character))
            end();
    }

    void enter_bar_by_mouse(WsPoint point) {
        chain.emplace_back(owner);
        press(point);
        // If the press has opened a system menu from an item of the bar, that item serves as the
        // icon, and a quick second click on it closes the window.
        if (!chain.empty() && chain.back().layout().system_window)
            icon = chain.front().item_rect(chain.back().position_in_parent());
    }

    // The owner hears of the pop-up first and may fill, empty or destroy the menu or end the
    // tracking. Therefore `ended` and the count are looked at only afterwards; an empty menu or
    // one that is gone (-1) doesn't open.
    void open_popup(WsMenu menu, const WsMenuAnchor& anchor, int32_t position = 0) {
        ws_send(owner, WM_INITMENUPOPUP, menu, ws_pack(position, ws_system_menu_window(menu) != 0));
        if (!ended && ws_menu_count(menu) > 0)
            chain.emplace_back(menu, owner, anchor, position);
    }

    void open_system_menu(WsMenu menu, bool by_key) {
        const WsFrameLayout frame = WsFrameLayout::of(owner);
        const WsPoint corner = ws_window_rect(owner).origin();
        // The frame's rectangles count from the window's corner, those of the mouse from the
        // screen's, so both are moved by `corner`.
        icon = frame.icon.moved(corner);
        open_popup(menu, {frame.caption.moved(corner)});
        // The chain is empty if the menu had no items or has ended.
        if (by_key && !chain.empty())
            step(0, 1);
    }

    const WsWindow owner;

private:
    // --- The loop ------------------------------------------------------------------------------------------

    // A script that runs meanwhile may retrieve messages; the chain must not change under it.
    void act(const std::function<void()>& action) {
        // While this is set, a message that arrives through a nested retrieval starts no second
        // action: take() swallows input, and is_over() leaves the chain alone.
        busy = true;
        action();
        // A level that can't be brought up to date goes, with all those inside it. After
        // close_from() the chain ends at this level, and so does the loop.
        for (size_t level = 0; level < chain.size() && !ended; level++) {
            if (!chain[level].refresh())
                close_from(level);
        }
        busy = false;
    }

    // The empty action brings the chain up to date between messages too, so that changes which a
    // script makes to an open menu show without any input.
    bool is_over() {
        if (!busy)
            act([] {});
        return ended || chain.empty() || ws_capture() != owner;
    }

    // True means that the message is used up. The delay's timer belongs to no window, and `timer`
    // must not be 0, or a stray message with id 0 would pass for it. Input that comes while an
    // action runs is swallowed without effect.
    bool take(const WsMessage& message) {
        const bool is_delay =
            message.number == WM_TIMER && !message.window && timer && message.wparam == timer;
        if (!is_delay && !ws_is_input(message))
            return false;
        if (!busy)
            act([&] { handle(message); });
        return true;
    }

    void handle(const WsMessage& message) {
        const bool right_counts = flags & TPM_RIGHTBUTTON;
        switch (message.number) {
        case WM_TIMER: return follow_selection();
        case WM_MOUSEMOVE: return hover(message.point);
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
        case WM_RBUTTONDOWN:
        case WM_RBUTTONDBLCLK:
        case WM_MBUTTONDOWN:
            // The capture brings the second click of a double-click here. It counts as one only
            // within the double-click time since the tracker was made.
            if (icon.contains(message.point) && message.time - began <= WS_DOUBLE_CLICK_MS)
                return close_by_icon();
            return press(message.point);
        case WM_LBUTTONUP: return release(message.point);
        case WM_RBUTTONUP: return right_counts ? release(message.point) : void();
        case WM_KEYDOWN:
        case WM_SYSKEYDOWN: return key_down(message);
        case WM_CHAR:
        case WM_SYSCHAR:
            // Enter and Escape have been served as keys in key_down(), which doesn't translate
            // them. A space and control characters select nothing.
            if (message.wparam > u' ')
                type(message.wparam);
            return;
        }
    }

    // --- The chain -----------------------------------------------------------------------------------------

    size_t innermost() const { return chain.size() - 1; }

    // Closes from the innermost outwards, so that no submenu outlives the menu it hangs from.
    // Level 0 empties the chain, and that ends the loop.
    void close_from(size_t level) {
        while (chain.size() > level)
            chain.pop_back();
    }

    uint32_t kind_of(size_t level) const { return chain[level].layout().system_window ? MF_SYSMENU : 0; }

    // The owner is told only of a real change, and not of a selection that is merely cleared.
    void select(size_t level, std::optional<int32_t> position) {
        WsOpenMenu& menu = chain[level];
        if (menu.selected() == position)
            return;
        menu.select(position);
        if (const std::optional<WsMenuItem> item = menu.selected_item()) {
            // The bits of right order and justification have other meanings in this message.
            const uint32_t told = (ws_flags_of(*item) & ~(MF_RIGHTORDER | MF_RIGHTJUSTIFY)) | MF_HILITE |
                                  kind_of(level) | (by_mouse ? MF_MOUSESELECT : 0);
            // An item with a submenu is named by its position, any other by its id. For a submenu
            // at position 2 the low word is 2, whatever id the item has.
            ws_send(owner, WM_MENUSELECT, ws_pack(item->submenu ? *position : item->id, told),
                    menu.layout().menu);
        }
    }

    void step(size_t level, int32_t direction) {
        select(level, chain[level].neighbour(chain[level].selected(), direction));
    }

    // The selected item as it is now: the script that heard of its selection may have changed it.
    std::optional<WsMenuItem> usable_item(size_t level) {
        const std::optional<WsMenuItem> item =
            !ended && chain[level].refresh() ? chain[level].selected_item() : std::nullopt;
        return item && ws_is_choosable(*item) ? item : std::nullopt;
    }

    // A submenu that is already open for the selected item stays as it is. Otherwise the levels
    // inside this one close first, so that the new pop-up becomes the next level.
    void open_submenu(size_t level) {
        if (level < innermost() && chain[level].selected() == chain[level + 1].position_in_parent())
            return;
        close_from(level + 1);
        const std::optional<WsMenuItem> item = usable_item(level);
        if (!item || !item->submenu)
            return;
        // There is a selection here, since usable_item() has just given its item.
        const int32_t position = *chain[level].selected();
        const WsRect rect = chain[level].item_rect(position);
        const bool mirrored = item->type & MF_RIGHTORDER;
        if (chain[level].is_bar())
            open_popup(item->submenu, {rect, WsDirection::Down, mirrored ? TPM_RIGHTALIGN : 0}, position);
        else
            open_popup(item->submenu,
                       {rect.moved({0, -SUBMENU_LIFT}), mirrored ? WsDirection::Left : WsDirection::Right},
                       position);
    }

    // Closes the submenus that the pointer has left behind.
    void close_stale_submenus() {
        // The id is cleared as well, so that a timer message which is already waiting is no longer
        // taken for the delay.
        ws_timer_kill(0, std::exchange(timer, 0));
        for (size_t level = 1; level < chain.size(); level++) {
            if (chain[level - 1].selected() != chain[level].position_in_parent())
                close_from(level);
        }
    }

    // Runs when the delay is over. If the pointer has reached the submenu by then, point_at() has
    // selected its parent item again, so it isn't stale and stays open.
    void follow_selection() {
        close_stale_submenus();
        open_submenu(innermost());
    }

    // An item that is disabled, has a submenu or has vanished chooses nothing, and the menu stays
    // open. The choice is only kept here; run() posts it, to the window of the system menu or else
    // to the owner.
    void choose(size_t level) {
        const std::optional<WsMenuItem> item = usable_item(level);
        if (!item || item->submenu)
            return;
        const WsWindow system_window = chain[level].layout().system_window;
        choice = system_window ? WsMessage{system_window, WM_SYSCOMMAND, item->id}
                               : WsMessage{owner, WM_COMMAND, item->id};
        end();
    }

    // A second click on the icon does this.
    void close_by_icon() {
        // The menu ends in either case, but the window is asked to close only if its close command
        // is allowed.
        const WsWindow closed = chain.back().layout().system_window;
        if (closed && ws_allows_command(closed, SC_CLOSE))
            choice = {closed, WM_SYSCOMMAND, SC_CLOSE};
        end();
    }

    // --- The mouse -----------------------------------------------------------------------------------------

    std::optional<size_t> level_at(WsPoint point) const {
        // From the innermost outwards, as a submenu may lie over the menu that opened it. With two
        // levels the loop visits 1, then 0.
        for (size_t level = chain.size(); level-- > 0;) {
            if (chain[level].rect().contains(point))
                return level;
        }
        return std::nullopt;
    }

    void point_at(size_t level, WsPoint point) {
        by_mouse = true;
        // On its way the pointer may have selected other items of the outer menus. Their selection
        // returns to the items that lead here, without a message to the owner.
        for (size_t outer = 0; outer < level; outer++)
            chain[outer].select(chain[outer + 1].position_in_parent());
        select(level, chain[level].item_at(point));
    }

    void hover(WsPoint point) {
        // A move message without a change of place must not take the selection away from the
        // keyboard.
        if (std::exchange(pointer, point) == point)
            return;
        armed = true;
        const std::optional<size_t> level = level_at(point);
        if (!level || !chain[*level].item_at(point)) {
            // Beside all items a pop-up loses its selection, while the bar keeps its own.
            if (!chain.back().is_bar())
                select(innermost(), std::nullopt);
            return;
        }
        const std::optional<int32_t> before = chain[*level].selected();
        point_at(*level, point);
        // The pointer still moves within the same item, so a delay that is running isn't started
        // anew.
        if (chain[*level].selected() == before)
            return;
        // Each newly selected item of a pop-up starts the whole delay again. The bar doesn't wait:
        // once a menu has dropped, the next one opens at once.
        ws_timer_kill(0, std::exchange(timer, 0));
        if (!chain[*level].is_bar())
            timer = ws_timer_set(0, 0, SUBMENU_DELAY_MS);
        else if (dropping)
            open_submenu(0);
    }

    // A press outside all menus ends them. With the menu of bar item 2 open, a press on item 2
    // ends the tracking, while one on item 3 opens that item's menu in its place, without a delay.
    void press(WsPoint point) {
        armed = true;
        const std::optional<size_t> level = level_at(point);
        if (!level)
            return end();
        if (chain[*level].is_bar()) {
            const std::optional<int32_t> position = chain[0].item_at(point);
            if (!position || (position == chain[0].selected() && innermost() > 0))
                return end();
            dropping = true;
        }
        point_at(*level, point);
        open_submenu(*level);
    }

    void release(WsPoint point) {
        const std::optional<size_t> level = level_at(point);
        if (armed && level && chain[*level].item_at(point)) {
            point_at(*level, point);
            choose(*level);
        }
        // Only the bar is left when the pressed item has opened nothing, and then the release ends
        // the menu. The chain still has its levels even if choose() has ended it.
        if (chain.back().is_bar())
            end();
    }

    // --- The keys ------------------------------------------------------------------------------------------

    // False when the selected item has no submenu that opens.
    bool enter_submenu() {
        const size_t level = innermost();
        dropping = true;
        open_submenu(level);
        if (innermost() > level)
            step(innermost(), 1);
        // Asked again, because the owner hears of the step and may have changed things.
        return innermost() > level;
    }

    void run_selection() {
        if (!enter_submenu())
            choose(innermost());
    }

    // Without a bar at level 0 there is nowhere to go. If menus are dropping, the one of the old
    // item closes and that of the new item opens with its first item selected.
    void step_along_bar(int32_t direction) {
        if (!chain[0].is_bar())
            return;
        close_from(1);
        step(0, direction);
        if (dropping)
            enter_submenu();
    }

    // Into the submenu if there is one, otherwise to the next item of the bar. On the bar itself
    // it only moves along.
    void go_on() {
        if (chain.back().is_bar() || !enter_submenu())
            step_along_bar(1);
    }

    // A nested submenu closes and leaves its parent. From a pop-up that hangs directly from the
    // bar the way leads to the bar's previous item.
    void go_back() {
        if (innermost() > 0 && !chain[innermost() - 1].is_bar())
            close_from(innermost());
        else
            step_along_bar(-1);
    }

    void step_up_or_down(int32_t direction) {
        if (chain.back().is_bar())
            enter_submenu();
        else
            step(innermost(), direction);
    }

    void leave_innermost() {
        close_from(innermost());
        // Back on the bar, the arrow keys move along it without opening menus until one is opened
        // again.
        if (chain.size() == 1)
            dropping = false;
    }

    void ask_for_help(WsPoint point) {
        const WsHelpInfo info = {HELPINFO_MENUITEM, chain.back().selected_item().value_or(WsMenuItem{}).id,
                                 chain.back().layout().menu, point};
        ws_send(owner, WM_HELP, 0, ws_address(&info));
    }

    void key_down(const WsMessage& message) {
        by_mouse = false;
        // The pointer may have selected another item while the old submenu waits for the delay. It
        // closes first, so that the key works on the menu with the current selection.
        close_stale_submenus();
        switch (message.wparam) {
        case VK_MENU:
        // A repeat of the key that opened the menu must not close it at once; only a fresh press
        // does.
        case VK_F10: return message.lparam & WS_KEY_WAS_DOWN ? void() : end();
        case VK_ESCAPE: return leave_innermost();
        case VK_RETURN: return run_selection();
        case VK_UP: return step_up_or_down(-1);
        case VK_DOWN: return step_up_or_down(1);
        // From no selection, one step forward finds the first item and one step back the last.
        case VK_HOME: return select(innermost(), chain.back().neighbour(std::nullopt, 1));
        case VK_END: return select(innermost(), chain.back().neighbour(std::nullopt, -1));
        case VK_LEFT:
        case VK_RIGHT:
            // In a menu read from left to right, Right goes on and Left goes back; in a mirrored
            // one it is the other way round.
            return (message.wparam == VK_LEFT) == chain[0].layout().is_mirrored() ? go_on() : go_back();
        case VK_F1: return ask_for_help(message.point);
        // This makes the character message that handle() passes to type().
        default: ws_translate(message);
        }
    }

    // An item runs when it alone has the mnemonic; of several, the next one is selected.
    uint32_t search(char16_t character) const {
        const WsOpenMenu& menu = chain.back();
        std::vector<int32_t> found;
        for (int32_t position = 0; const WsMenuLayout::Cell& cell : menu.layout().cells) {
            if (answers_to(cell.item, character))
                found.push_back(position);
            position++;
        }
        // Items that are known by their first letter give way to those with a mnemonic.
        const auto is_unmarked = [&](int32_t position) {
            return !ws_mnemonic(menu.layout().cell(position)->item.text);
        };
        if (!std::ranges::all_of(found, is_unmarked))
            std::erase_if(found, is_unmarked);
        if (found.empty())
            return ws_pack(0, MNC_IGNORE);
        // `found` is in ascending order, so this is the next match after the selected item, and
        // past the last it starts again. Of 1, 4 and 6, selection 4 leads to 6, and 6 leads to 1;
        // without a selection, -1 leads to 1.
        const auto next = std::ranges::upper_bound(found, menu.selected().value_or(-1));
        return ws_pack(next != found.end() ? *next : found.front(),
                       found.size() == 1 ? MNC_EXECUTE : MNC_SELECT);
    }

    // The owner is asked first.
    uint32_t find(char16_t character) const {
        const uint32_t kind = kind_of(innermost()) | (chain.back().is_bar() ? 0 : MF_POPUP);
        const uint32_t answer =
            ws_send(owner, WM_MENUCHAR, ws_pack(character, kind), chain.back().layout().menu);
        // The low word of either answer is a position in the innermost menu, the high word says
        // what to do with it.
        return ws_high(answer) == MNC_IGNORE ? search(character) : answer;
    }

    // False when the character leads to no item.
    bool type(char16_t character) {
        uint32_t answer = find(character);
        // A second try with the letter from ws_latin_letter(), only if neither the owner nor the
        // items knew the character itself.
        if (const char16_t latin = ws_latin_letter(character); latin && ws_high(answer) == MNC_IGNORE)
            answer = find(latin);
        if (ws_high(answer) == MNC_CLOSE) {
            end();
            return false;
        }
        // The position may come from the owner, so it is checked against the layout before it is
        // used.
        if (ws_high(answer) == MNC_IGNORE || !chain.back().layout().cell(ws_low(answer))) {
            ws_beep();
            return false;
        }
        select(innermost(), ws_low(answer));
        // MNC_EXECUTE opens the item's submenu or chooses the item; any other answer that gets
        // here only selects it.
        if (ws_high(answer) == MNC_EXECUTE)
            run_selection();
        return true;
    }

    const uint32_t flags;
    const uint32_t began = ws_tick_ms();
    // A deque, as adding or removing a level at the end leaves references to the other levels
    // valid.
    std::deque<WsOpenMenu> chain;
    // Empty until something is chosen; run() posts it after everything has closed.
    std::optional<WsMessage> choice;
    WsPoint pointer = ws_message_position();
    WsRect icon; // from which a system menu hangs, in the caption or in the bar
    // The running delay, or 0.
    uint32_t timer = 0;
    // Once set it is never cleared; a tracker serves for one run.
    bool ended = false;
    bool busy = false;
    bool by_mouse = false;
    bool dropping = false; // Each item of the bar opens as it is reached.
    bool armed =
        false; // The release of the button that opened a pop-up chooses nothing, unless it has moved.
};

void track_system_menu(WsWindow window, bool by_key) {
    const WsMenu menu = ws_system_menu(window);
    Tracker tracker(window, 0);
    // The result can be dropped: with flags 0 run() posts the choice itself.
    if (menu)
        tracker.run(menu, [&] { tracker.open_system_menu(menu, by_key); });
}

} // namespace

void ws_open_menu_by_key(WsWindow window, char16_t character) {
    if (!Tracker::can_begin(window))
        return;
    // A menu whose bar takes up no room on the screen can't be entered and counts as none.
    const WsMenu bar = ws_bar_screen_rect(window).empty() ? 0 : ws_window_menu(window);
    if (character == u' ') {
        track_system_menu(window, true);
    } else if (bar) {
        Tracker tracker(window, 0);
        // Without a bar the window itself may answer to the character, and the beep sounds only if
        // the high word of its answer is 0. No character and no bar does nothing.
        tracker.run(bar, [&] { tracker.enter_bar_by_key(character); });
    } else if (character && !ws_high(ws_send(window, WM_MENUCHAR, ws_pack(character, MF_SYSMENU),
                                             ws_system_menu(window)))) {
        ws_beep();
    }
}

void ws_open_menu_by_mouse(WsWindow window, WsPoint point) {
    if (!Tracker::can_begin(window))
        return;
    // Outside the bar the click is taken as one for the system menu.
    if (!ws_bar_screen_rect(window).contains(point))
        return track_system_menu(window, false);
    Tracker tracker(window, 0);
    tracker.run(ws_window_menu(window), [&] { tracker.enter_bar_by_mouse(point); });
}

// Nothing is returned both when the menu can't open and when the user leaves it without a choice.
// The flags serve twice: the anchor gets them for the placement, the tracker for TPM_RIGHTBUTTON
// and TPM_RETURNCMD.
std::optional<uint32_t> ws_track_popup_menu(WsMenu menu, WsWindow owner, WsPoint at, uint32_t flags) {
    if (!ws_is_menu(menu) || !Tracker::can_begin(owner))
        return std::nullopt;
    Tracker tracker(owner, flags);
    return tracker.run(menu, [&] {
        tracker.open_popup(menu, {WsRect::at(at, {}), WsDirection::Down, flags});
    });
}

// A menu that has ended counts as closed at once, even while its loop is still on the stack.
bool ws_menu_is_open() {
    return current && !current->has_ended();
}

void ws_end_menu() {
    if (current)
        current->end();
}

// Does nothing if the innermost tracker of this thread belongs to another window.
void ws_end_menu_of(WsWindow owner) {
    if (current && current->owner == owner)
        current->end();
}

// The items of the window's own bar have a place even when no menu is being tracked; those of any
// other menu only while it is open. The bar's cells count from its corner and are moved to the
// screen.
WsRect ws_menu_item_rect(WsWindow window, WsMenu menu, uint32_t position) {
    if (!menu || menu != ws_window_menu(window))
        return current ? current->item_rect(menu, position) : WsRect{};
    const WsRect bar = ws_bar_screen_rect(window);
    const WsSharedMenuLayout layout = ws_bar_layout(window);
    const WsMenuLayout::Cell* cell = layout->cell(position);
    return cell && !bar.empty() ? cell->rect.moved(bar.origin()) : WsRect{};
}
