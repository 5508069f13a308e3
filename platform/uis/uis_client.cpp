/*
 * Manages the sheets inside a frame window: it sorts them into docked, floating and document
 * groups, sizes them, and answers the MDI messages for them. Messages to the client, the frame and
 * the sheets change two kinds of list, sheets_ for the whole client and one in each group, and
 * arrange() then brings the windows into line with them. Sending a message or moving a window can
 * run scripts that call back in here. So loops that do this run over copies, shared state is
 * changed before messages go out, and longer operations check afterwards whether they still hold.
 * Work that must wait for a window to end is posted as WM_TIDY_UP.
 */
#include "uis/uis_client.h"

#include "ws/ws_menu.h"

#include <ranges>

namespace {

constexpr char16_t CLIENT_CLASS[] = u"KXDockClient";
const WsBuiltinClass client_registration(CLIENT_CLASS, ws_control_proc<UisClient>, CS_HREDRAW | CS_VREDRAW);

// create gives the client this id, and of_frame finds it again by it.
constexpr uint16_t CLIENT_ID = 2000;
constexpr uint16_t FIRST_SHEET_ID = 200; // A sheet's id is also its command in the window menu.

// The client posts it to itself for what can't be done while a window is ending.
constexpr uint32_t WM_TIDY_UP = WM_USER;

constexpr uint32_t QUIETLY = SWP_NOZORDER | SWP_NOACTIVATE;
constexpr uint32_t SHOWN_OR_HIDDEN = SWP_SHOWWINDOW | SWP_HIDEWINDOW;

// A pane without a front sheet takes no room, and plan leaves it out.
bool is_shown_pane(const UisGroupRef& group) {
    return group->is(UisKind::Pane) && group->front();
}

uint32_t changes_of(const WsMessage& message) {
    // Any other message gives 0, so callers can test the flags without looking at the number
    // first.
    const auto* pos =
        message.number == WM_WINDOWPOSCHANGED ? ws_record<WsWindowPos>(message.lparam) : nullptr;
    return pos ? pos->flags : 0;
}

} // namespace

std::shared_ptr<UisClient> UisClient::create(WsWindow frame, const UisAppearance& appearance) {
    const auto client =
        of<UisClient>(ws_create_window({.class_name = CLIENT_CLASS,
                                        .style = WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_CLIPCHILDREN,
                                        .rect = ws_client_rect(frame),
                                        .parent = frame,
                                        .id = CLIENT_ID}));
    if (client) {
        client->appearance_ = appearance;
        // Without mirroring, x grows to the right, as on_mouse_move expects when it resizes panes
        // on the left and right.
        ws_set_ex_style(client->window(), ws_ex_style(client->window()) & ~WS_EX_LAYOUTRTL);
    }
    return client;
}

std::shared_ptr<UisClient> UisClient::of_frame(WsWindow frame) {
    return frame ? of<UisClient>(ws_child_by_id(frame, CLIENT_ID)) : nullptr;
}

std::shared_ptr<UisClient> UisClient::of_sheet(WsWindow sheet) {
    // Only a child window has its group as parent; for a popup Win32 would name the owner here.
    const UisGroupRef group = ws_style(sheet) & WS_CHILD ? of<UisGroup>(ws_parent(sheet)) : nullptr;
    return group ? group->client() : nullptr;
}

// --- The lists ---------------------------------------------------------------------------------------------

void UisClient::catch_up() {
    // A sheet without a window is kept while it is opening. Once that is over, a missing window
    // means that the creation failed.
    const auto is_gone = [](const UisSheetRef& sheet) {
        return (sheet->window || !sheet->opening) && !ws_is_window(sheet->window);
    };
    std::erase_if(sheets_, is_gone);
    for (const UisGroupRef& group : groups_) {
        std::erase_if(group->sheets, is_gone);
        // A new window lies below its siblings.
        if (const auto coming = std::ranges::find(group->sheets, 0u, &UisSheet::window);
            coming != group->sheets.end()) {
            // Messages reach a new window before ws_create_window returns its handle. So the
            // lowest child is taken for the sheet that is still waiting, unless it belongs to a
            // known one.
            const std::vector<WsWindow> children = ws_children(group->window());
            if (!children.empty() && !std::ranges::count(sheets_, children.back(), &UisSheet::window))
                (*coming)->window = children.back();
        }
    }
    // Nobody is told here; the callers that need another active sheet choose it afterwards.
    if (active_ && !group_of(active_))
        active_ = nullptr;
}

UisSheetRef UisClient::sheet_of(WsWindow sheet) {
    // open appends the sheet before its window exists, so only the last one is checked for a
    // missing handle. catch_up may then find the window that is asking.
    if (!sheets_.empty() && !sheets_.back()->window)
        catch_up();
    const auto found = std::ranges::find(sheets_, sheet, &UisSheet::window);
    // Handle 0 must not match a sheet that is still opening.
    return sheet && found != sheets_.end() ? *found : nullptr;
}

UisGroupRef UisClient::group_of(const UisSheetRef& sheet) const {
    const auto found =
        std::ranges::find_if(groups_, [&](auto& group) { return std::ranges::count(group->sheets, sheet); });
    return found == groups_.end() ? nullptr : *found;
}

UisGroupRef UisClient::group_at(WsPoint on_screen, const UisGroupRef& ignored) const {
    // The top-level windows come first, because floating groups lie above those in the client.
    // Groups of other clients are passed over.
    for (const WsWindow above : {WsWindow{0}, window()}) {
        for (const WsWindow each : ws_children(above)) {
            const UisGroupRef group = of<UisGroup>(each);
            if (group && group != ignored && group->client().get() == this && ws_is_visible(each) &&
                ws_window_rect(each).contains(on_screen))
                return group;
        }
    }
    return nullptr;
}

UisGroupRef UisClient::group_for(const UisPlace& place) {
    // There is one group for documents, which is used again; a pane gets a new group each time.
    // While the client is ending there is no new group, and callers have to expect null.
    for (const UisGroupRef& group : groups_) {
        if (place.kind == UisKind::Documents && group->is(UisKind::Documents))
            return group;
    }
    const UisGroupRef group = ending_ ? nullptr : UisGroup::create(*this, place);
    if (group)
        groups_.push_back(group);
    return group;
}

UisGroupRef UisClient::group_for(const UisPlacement& placement, const UisSheetRef& sheet) {
    UisGroupRef group;
    if (placement.form == UisForm::Docked) {
        const UisSide side = std::clamp(placement.side, UisSide::Left, UisSide::Bottom);
        // A new pane gets at most half of what the documents have, but not less than
        // UIS_LEAST_SIZE: with 800 free, a sheet 600 wide gets 400. Before there is any room the
        // limit doesn't apply, or the pane would be squeezed for good.
        const int32_t room = uis_thickness(documents_area_.size(), side);
        const int32_t most = room > 0 ? std::max(room / 2, UIS_LEAST_SIZE) : INT32_MAX;
        group = group_for({UisKind::Pane, side, std::min(uis_thickness(sheet->own_size, side), most)});
    } else if (placement.form == UisForm::TabGroup) {
        group = group_of(sheet_of(placement.target));
    } else if (placement.form == UisForm::FromState) {
        group = loaded.take_place(*this, sheet);
    }
    // A target that has gone, or a state without a place for the sheet, ends up here as well, so
    // the sheet still gets a group.
    return group ? group : group_for(UisPlace{});
}

void UisClient::make_outermost(const UisGroupRef& group) {
    // plan hands the panes on in the order of this list. The partition is stable, so the others
    // keep their order among themselves.
    std::ranges::stable_partition(groups_, [&](auto& each) { return each == group; });
}

void UisClient::move_sheets(const UisSheets& moved, const UisGroupRef& to, size_t index) {
    for (const UisSheetRef& sheet : moved) {
        const UisGroupRef from = group_of(sheet);
        // A sheet that has no group, or whose window can't change its parent, stays where it is,
        // and the lists stay true to the windows.
        if (!from || (from != to && !ws_set_parent(sheet->window, to->window())))
            continue;
        const auto found = std::ranges::find(from->sheets, sheet);
        // The index counts places before the removal. Moving A in A B C D to 3 lowers it to 2,
        // since A stood before it, and gives B C A D.
        index -= from == to && std::cmp_less(found - from->sheets.begin(), index);
        from->sheets.erase(found);
        index = std::min(index, to->sheets.size());
        // The next sheet goes behind this one, so the moved sheets keep their order.
        to->sheets.insert(to->sheets.begin() + index++, sheet);
    }
}

// A group that still has sheets ends with its frame, as a rule; so nobody is activated now.
void UisClient::group_ends(UisGroup& group) {
    // Once the group is out of this list, group_of no longer finds its sheets, which is how they
    // are picked out of sheets_ below.
    std::erase_if(groups_, [&](auto& each) { return each.get() == &group; });
    if (group.sheets.empty())
        return;
    std::erase_if(sheets_, [&](auto& sheet) { return !group_of(sheet); });
    group.sheets.clear();
    // Drops active_ if it was one of these sheets. The posted message finds a successor later.
    catch_up();
    ws_post(window(), WM_TIDY_UP);
}

// --- Opening and closing -----------------------------------------------------------------------------------

WsWindow UisClient::open(WsCreation creation, const UisPlacement& placement) {
    catch_up();
    const auto sheet = std::make_shared<UisSheet>(
        UisSheet{{placement.id, placement.class_name}, placement.allowed, creation.rect.size()});
    const UisGroupRef group = group_for(placement, sheet);
    if (!group)
        return 0;
    // This has to be asked before the sheet is added.
    const bool is_first = group->sheets.empty();
    // The sheet is in both lists before its window exists, since messages during the creation
    // already look for it through sheet_of.
    sheets_.push_back(sheet);
    group->sheets.push_back(sheet);
    raise(*sheet);

    // The neighbours make room only afterwards, so that no script comes between here and the creation.
    plan();
    // A docked group that has just been made isn't at its place yet. Its content must have the
    // right size before the sheet is created in it.
    if (is_first && !group->floats())
        ws_move_window(group->window(), group->planned.rect);
    // A sheet fills its group, so it can't start minimized or maximized.
    creation.style = uis_sheet_style(creation.style) & ~(WS_MINIMIZE | WS_MAXIMIZE);
    creation.ex_style |= WS_EX_MDICHILD;
    creation.rect = group->content();
    creation.parent = group->window();
    // The same number that list_sheets gives: the third sheet gets 202.
    creation.id = FIRST_SHEET_ID + sheets_.size() - 1;
    creation.menu = 0;
    sheet->window = ws_create_window(creation);
    // If the creation failed, the sheet now has neither a window nor this excuse. arrange then
    // drops it and ends a group that was made only for it.
    sheet->opening = false;

    arrange();
    if (sheet->is_visible())
        activate(sheet);
    // A script may have closed the sheet while it was being activated.
    return ws_is_window(sheet->window) ? sheet->window : 0;
}

void UisClient::remove(const UisSheetRef& sheet) {
    // A sheet without a group, or none at all, is ignored. So the calls on WM_MDIDESTROY,
    // WM_DESTROY and WM_NCDESTROY can follow each other for the same window.
    if (const UisGroupRef group = group_of(sheet)) {
        std::erase(group->sheets, sheet);
        std::erase(sheets_, sheet);
        // active_ still names the removed sheet, so activate can tell its window that it loses the
        // activation.
        if (sheet == active_)
            activate_successor(group);
    }
}

void UisClient::on_destroy() {
    // Set first: from here on arrange and activate return at once, and group_for makes no more
    // groups.
    ending_ = true;
    active_ = lit_ = nullptr;
    sheets_.clear();
    list_sheets();
    // The list is emptied before the windows end, because an ending group changes it. Docked
    // groups end with the client as its children, but floating ones are windows of their own.
    for (const UisGroupRef& group : std::exchange(groups_, {})) {
        group->sheets.clear();
        if (group->floats())
            ws_destroy_window(group->window());
    }
}

// --- Arranging ---------------------------------------------------------------------------------------------

void UisClient::plan() {
    // This computes the places and moves no window, which is why open can call it before the
    // creation.
    std::vector<UisPlace> panes;
    for (const UisGroupRef& pane : groups_ | std::views::filter(is_shown_pane))
        panes.push_back(pane->place);
    const UisDivision division = uis_divide(client_rect(), panes);
    documents_area_ = division.rest;
    // The results come in the order of the panes given, so the same filter keeps both in step.
    // Other groups get the rest and no splitter.
    for (auto next = division.panes.begin(); const UisGroupRef& group : groups_) {
        const WsRect splitter_before = group->planned.splitter;
        group->planned = is_shown_pane(group) ? *next++ : UisDivision::Pane{division.rest, {}};
        // Both the old and the new place have to be painted, or a moved splitter would leave its
        // picture behind.
        if (group->planned.splitter != splitter_before)
            invalidate(group->planned.splitter.united(splitter_before));
    }
}

// A floating group is seen only with its frame.
void UisClient::place_group(UisGroup& group) const {
    const bool shown =
        group.front() && (!group.floats() || (ws_is_visible(frame()) && !ws_is_minimized(frame())));
    // Floating groups keep the place where the user put them, and a hidden group isn't moved until
    // it is shown.
    uint32_t flags = QUIETLY | (group.floats() || !shown ? SWP_NOMOVE | SWP_NOSIZE : 0);
    // The group's own style is compared, since real visibility also depends on the windows around
    // it.
    if (shown != group.has_style(WS_VISIBLE))
        flags |= shown ? SWP_SHOWWINDOW : SWP_HIDEWINDOW;
    ws_set_window_pos(group.window(), 0, group.planned.rect, flags);
}

void UisClient::arrange() {
    if (ending_)
        return;
    // Moving windows and telling sheets can lead to another arrange. That one does the whole work
    // with newer lists, so the older one sees a different number and stops.
    const uint64_t turn = ++arrangements_;
    const auto overtaken = [&] {
        return turn != arrangements_ || ending_;
    };
    catch_up();
    plan();
    list_sheets();
    for (const UisGroupRef& group : std::vector(groups_)) {
        place_group(*group);
        // Whatever changes these two brings the next arrangement.
        const UisSheetRef front = group->front();
        const WsRect content = group->content();
        for (const UisSheetRef& sheet : UisSheets(group->sheets)) {
            if (overtaken())
                return;
            // A sheet that is already on top and in place isn't touched. Without this test each
            // arrangement would send position messages, and these could bring on the next.
            const bool rises = sheet == front && ws_first_child(group->window()) != sheet->window;
            if (rises || ws_rect_in_parent(sheet->window) != content)
                ws_set_window_pos(sheet->window, WS_TO_TOP, content, rises ? SWP_NOACTIVATE : QUIETLY);
        }
        group->refresh();
        tell_sheets(*group);
        if (overtaken())
            return;
    }
    // Comes last, when no sheet is on its way to another group any more.
    end_empty_groups();
}

void UisClient::tell_sheets(const UisGroup& group) {
    for (const UisSheetRef& sheet : UisSheets(group.sheets)) {
        // A script that ran for an earlier sheet may have moved this one or closed it.
        if (ws_parent(sheet->window) != group.window())
            continue;
        const WsPoint corner = ws_window_rect(sheet->window).origin();
        // The new values are stored before anything is sent, so an arrangement that starts within
        // the message doesn't tell the same news twice. The corner is that on the screen, and so a
        // moved frame counts too.
        const bool moved = std::exchange(sheet->told_corner, corner) != corner;
        const bool changed = std::exchange(sheet->told_state, group.state()) != group.state();
        if (changed)
            ws_send(sheet->window, UIS_WM_STATE_CHANGED);
        if (changed || moved)
            ws_send(sheet->window, UIS_WM_MOVED);
    }
}

// A group waits for a sheet that has left its list and is still ending.
void UisClient::end_empty_groups() {
    // Ending a group changes the list, hence the copy. The documents' group may end as well;
    // group_for makes another when one is needed.
    for (const UisGroupRef& group : std::vector(groups_)) {
        if (group->sheets.empty() && !ws_first_child(group->window()))
            ws_destroy_window(group->window());
    }
}

void UisClient::list_sheets() {
    std::vector<WsWindow> listed;
    for (uint16_t id = FIRST_SHEET_ID; const UisSheetRef& sheet : sheets_) {
        // The ids stay without gaps, because on_frame_message uses them as an index: when the
        // second of three sheets goes, the third changes from 202 to 201. Hidden sheets are
        // numbered too but not listed.
        ws_set_window_id(sheet->window, id++);
        if (sheet->is_visible())
            listed.push_back(sheet->window);
    }
    list_.show(window_menu_, listed, active_ ? active_->window : 0);
}

void UisClient::hold_in_place(const UisSheetRef& sheet, WsWindowPos& pos) const {
    const UisGroupRef group = group_of(sheet);
    // Whatever place was asked for, the sheet gets the content of its group, and only the front
    // one may rise.
    pos.rect = group->content();
    pos.behind = WS_TO_TOP;
    pos.flags |= sheet == group->front() ? 0 : SWP_NOZORDER;
}

void UisClient::set_field(uint32_t field, uint32_t value) {
    // A field below the first wraps to a huge index and fails the same test as one beyond the end.
    if (const uint32_t index = field - UIS_FIRST_APPEARANCE_FIELD; index < appearance_.size())
        appearance_[index] = value;
    for (const UisGroupRef& group : groups_)
        group->refresh();
}

// --- The active sheet --------------------------------------------------------------------------------------

bool UisClient::is_ours(WsWindow top_level) const {
    const UisGroupRef group = of<UisGroup>(top_level);
    return group ? group->client().get() == this : top_level && top_level == ws_top_level(frame());
}

void UisClient::light(const UisSheetRef& sheet, WsWindow other) {
    if (sheet == lit_)
        return;
    // lit_ is cleared before the message goes out, so a script that comes back here doesn't put
    // out the same sheet again.
    if (const UisSheetRef before = std::exchange(lit_, nullptr))
        ws_send(before->window, WM_NCACTIVATE, false, other);
    // The script may have changed the active sheet, which then isn't lit here, or lit this one
    // already, which then gets no second message.
    if (sheet && sheet == active_ && !std::exchange(lit_, sheet))
        ws_send(sheet->window, WM_NCACTIVATE, true, other);
}

// The frame and its floating groups count as one window.
void UisClient::follow_activation(bool active, WsWindow other) {
    if (active || !is_ours(other))
        light(active ? UisSheetRef(active_) : nullptr, other);
}

// Whenever a script has made another sheet the active one, that call has done the rest.
void UisClient::activate(UisSheetRef sheet) {
    if (ending_ || (sheet && !group_of(sheet)))
        return;
    // The state changes before the first message. Scripts that ask for the active sheet already
    // see the new one, and stands() notices if they choose another.
    const UisSheetRef before = std::exchange(active_, sheet);
    const WsWindow losing = before ? before->window : 0;
    const WsWindow winning = sheet ? sheet->window : 0;
    const auto stands = [&] {
        return active_ == sheet && !ending_;
    };
    if (sheet && (sheet != before || sheet != group_of(sheet)->front()))
        raise(*sheet);
    if (sheet != before) {
        // The losing sheet hears of it before anything moves, and the winning one only at the end,
        // when it is in place and has the focus.
        light(nullptr, winning);
        ws_send(losing, WM_MDIACTIVATE, losing, winning);
    }
    if (stands())
        arrange();
    // While another application's window is active the sheet is neither lit nor given the focus.
    if (stands() && is_ours(ws_active_window()))
        light(sheet, losing);
    if (stands() && is_ours(ws_active_window())) {
        // The focus may lie in the sheet while that has gone to another top-level window.
        const WsWindow target = !sheet ? window() : ws_focus_is_within(winning) ? ws_focus() : winning;
        ws_set_focus(target);
    }
    // Activating the sheet that is active already still arranges and sets the focus, but sends no
    // WM_MDIACTIVATE.
    if (stands() && sheet != before)
        ws_send(winning, WM_MDIACTIVATE, losing, winning);
}

// A sheet that is still opening is activated when that is over.
void UisClient::activate_successor(const UisGroupRef& group) {
    // The neighbours in the same group come first. If it has nothing left to show, or no group is
    // given, the choice is among all sheets.
    UisSheets others = group && group->front() ? group->sheets : sheets_;
    std::erase_if(others, [](auto& sheet) { return sheet->opening; });
    activate(uis_last_raised(others));
}

void UisClient::activate_next(const UisSheetRef& from, bool backwards) {
    UisSheets ring = sheets_;
    if (backwards)
        std::ranges::reverse(ring);
    // Turned so that the search begins at the given sheet and wraps around. From C in A B C D the
    // ring is C D A B and D is next; backwards it is C B A D and B is next. Without a given sheet
    // the ring isn't turned.
    std::ranges::rotate(ring, std::ranges::find(ring, from));
    const auto next = std::ranges::find_if(ring, [&](auto& sheet) {
        return sheet != from && sheet->is_visible() && ws_is_enabled(sheet->window);
    });
    if (next != ring.end())
        activate(*next);
}

// --- Messages ----------------------------------------------------------------------------------------------

WsMenu UisClient::set_menus(WsMenu bar, WsMenu window_menu) {
    const WsMenu before = ws_window_menu(frame());
    // Both handles are tested before either is used, so a wrong one changes nothing. A 0 leaves
    // that menu as it is, and with two of them only the list is renewed.
    if ((bar && !ws_is_menu(bar)) || (window_menu && !ws_is_menu(window_menu)))
        return 0;
    if (window_menu)
        window_menu_ = window_menu;
    if (bar && bar != before)
        ws_set_window_menu(frame(), bar);
    list_sheets();
    return before;
}

std::optional<intptr_t> UisClient::on_message(const WsMessage& message) {
    switch (message.number) {
    case WM_SIZE:
    case WM_MOVE: arrange(); break;
    case WM_ERASEBKGND:
        ws_fill_color(message.wparam, client_rect(), ws_color(COLOR_APPWORKSPACE));
        return true;
    case WM_SETFOCUS: // A floating sheet would take the activation from the frame.
        if (active_ && ws_is_descendant(active_->window, window()))
            ws_set_focus(active_->window);
        break;
    // Arranges first, so that sheets whose windows have gone are out of the lists before a
    // successor is chosen.
    case WM_TIDY_UP:
        arrange();
        if (!active_)
            activate_successor(nullptr);
        break;

    case WM_MDISETMENU: return set_menus(message.wparam, message.lparam);
    case WM_MDIREFRESHMENU: return set_menus(0, 0);
    case WM_MDIGETACTIVE:
        // Sheets fill their groups without ever being maximized in this sense.
        if (int32_t* is_maximized = ws_record<int32_t>(message.lparam))
            *is_maximized = false;
        return active_ && ws_is_window(active_->window) ? active_->window : 0;
    case WM_MDIACTIVATE:
        if (const UisSheetRef sheet = sheet_of(message.wparam); sheet && sheet->takes_room())
            activate(sheet);
        break;
    case WM_MDINEXT:
        activate_next(message.wparam ? sheet_of(message.wparam) : active_, message.lparam);
        break;
    case WM_MDIRESTORE:
        if (sheet_of(message.wparam))
            ws_show_window(message.wparam, SW_RESTORE);
        break;
    case WM_MDIDESTROY:
        // Only for a window in one of this client's groups. The sheet leaves the lists first, so
        // that its successor is active before the window ends.
        if (of_sheet(message.wparam).get() == this) {
            remove(sheet_of(message.wparam));
            ws_destroy_window(message.wparam);
            arrange();
        }
        break;
    default: return std::nullopt;
    }
    return 0;
}

std::optional<intptr_t> UisClient::on_frame_message(const WsMessage& message) {
    switch (message.number) {
    case WM_COMMAND:
        // An id below the first sheet's wraps to a huge index and is left to the frame, as is what
        // a control sends, which has an lparam.
        if (const size_t index = ws_low(message.wparam) - FIRST_SHEET_ID;
            !message.lparam && index < sheets_.size())
            return send(WM_MDIACTIVATE, sheets_[index]->window);
        break;
    case WM_NCACTIVATE: follow_activation(message.wparam, message.lparam); break;
    // The client passes the focus on to the active sheet.
    case WM_SETFOCUS: ws_set_focus(window()); break;
    case WM_SIZE:
        // A minimized frame has no useful size, and the panes would be squeezed to fit it.
        if (message.wparam != SIZE_MINIMIZED)
            ws_move_window(window(), ws_client_rect(frame()));
        break;
    // Floating groups aren't children of the frame, so they have to be disabled along with it, as
    // for a modal dialog.
    case WM_ENABLE:
        for (const UisGroupRef& group : std::vector(groups_)) {
            if (group->floats())
                ws_enable_window(group->window(), message.wparam);
        }
        break;
    case WM_WINDOWPOSCHANGED:
        // place_group shows floating groups only with a visible frame that isn't minimized.
        if (changes_of(message) & (SHOWN_OR_HIDDEN | SWP_STATECHANGED))
            arrange();
        break;
    }
    return std::nullopt;
}

intptr_t UisClient::on_sheet_message(const WsMessage& message) {
    const UisSheetRef sheet = sheet_of(message.window);
    // Closing takes the same way as WM_MDIDESTROY, so the lists are put right before the window
    // ends.
    if (message.number == WM_CLOSE)
        return send(WM_MDIDESTROY, message.window);
    // A window that isn't in the lists gets the default handling alone.
    switch (sheet ? message.number : WM_NULL) {
    case WM_CHILDACTIVATE:
    case WM_MOUSEACTIVATE:
    case WM_PARENTNOTIFY: // A control can keep WM_MOUSEACTIVATE for itself.
    case WM_SETFOCUS:
        if (sheet != active_ && sheet->is_visible() && ws_is_enabled(message.window))
            activate(sheet);
        break;
    case WM_DESTROY:
    case WM_NCDESTROY:
        // Reached when something other than WM_MDIDESTROY ends the sheet. Its window still exists
        // now, so the arranging is posted.
        remove(sheet);
        ws_post(window(), WM_TIDY_UP);
        break;
    case WM_WINDOWPOSCHANGING:
        if (auto* pos = ws_record<WsWindowPos>(message.lparam))
            hold_in_place(sheet, *pos);
        break;
    case WM_SYSCOMMAND:
        if (const uint32_t command = message.wparam & SC_MASK;
            command == SC_NEXTWINDOW || command == SC_PREVWINDOW)
            return send(WM_MDINEXT, message.window, command == SC_PREVWINDOW);
        break;
    }
    const intptr_t answer = ws_default_proc(message.window, message.number, message.wparam, message.lparam);
    // The default handling may have run scripts that closed the sheet.
    if (!sheet || !group_of(sheet))
        return answer;

    const uint32_t changes = changes_of(message);
    // Posted, so that the change under way is complete before it is undone.
    if (changes & SWP_STATECHANGED && ws_style(message.window) & (WS_MINIMIZE | WS_MAXIMIZE))
        ws_post(window(), WM_MDIRESTORE, message.window);
    // The successor is chosen before the arrangement, which then already brings it to the front.
    if (changes & SWP_HIDEWINDOW && sheet == active_)
        activate_successor(group_of(sheet));
    if (changes & SHOWN_OR_HIDDEN)
        arrange();
    if (message.number == WM_SETTEXT || message.number == WM_SETICON || message.number == WM_ENABLE) {
        // The menu and the group may show the title, the icon or the state that has just changed.
        list_sheets();
        group_of(sheet)->refresh();
    }
    return answer;
}

// --- Splitters ---------------------------------------------------------------------------------------------

void UisClient::paint(WsPainter& painter) {
    for (const UisGroupRef& group : groups_)
        uis_draw_splitter(painter, group->planned.splitter, group->place.side);
}

UisGroupRef UisClient::pane_split_at(WsPoint point) const {
    const auto found =
        std::ranges::find_if(groups_, [=](auto& group) { return group->planned.splitter.contains(point); });
    return found == groups_.end() ? nullptr : *found;
}

WsCursor UisClient::cursor_at(WsPoint point) const {
    const UisGroupRef pane = pane_split_at(point);
    return !pane ? 0 : ws_stock_cursor(uis_is_upright(pane->place.side) ? IDC_SIZEWE : IDC_SIZENS);
}

// From now on the panes of that direction ask for what they have, so that only this one changes.
void UisClient::on_mouse_down(const WsMouseEvent& event) {
    const UisGroupRef pane = event.button == WsButton::Left ? pane_split_at(event.point) : nullptr;
    if (!pane)
        return;
    const UisSide side = pane->place.side;
    for (const UisGroupRef& each : groups_ | std::views::filter(is_shown_pane)) {
        // place.size is what a pane asks for, and the plan may have given it less.
        if (uis_is_upright(each->place.side) == uis_is_upright(side))
            each->place.size = uis_thickness(each->planned.rect.size(), side);
    }
    // What the documents can give up. With a pane of 200 and documents of 500, the pane may grow
    // to 700 less UIS_LEAST_SIZE.
    const int32_t spare = uis_thickness(documents_area_.size(), side) - UIS_LEAST_SIZE;
    ws_set_capture(window());
    split_ = {pane, event.point, pane->place.size, pane->place.size + spare};
}

void UisClient::on_mouse_move(const WsMouseEvent& event) {
    // The pane is held weakly, so one that ends during the drag gives null here.
    const UisGroupRef pane = split_.pane.lock();
    if (!pane)
        return;
    const UisSide side = pane->place.side;
    // Measured from the start of the drag and not from the last event, so the pane meets the mouse
    // again after it has been beyond a limit.
    const WsPoint way = event.point - split_.start;
    const int32_t along = uis_is_upright(side) ? way.x : way.y;
    // Panes on the right and at the bottom grow the other way: a right pane of 200 becomes 230
    // when the mouse goes 30 to the left.
    const int32_t size = split_.size + (side == UisSide::Left || side == UisSide::Top ? along : -along);
    // The least size is applied last and wins if the documents had nothing to give.
    pane->place.size = std::max(std::min(size, split_.most), UIS_LEAST_SIZE);
    arrange();
}

void UisClient::on_mouse_up(const WsMouseEvent& event) {
    if (event.button == WsButton::Left && captured())
        ws_release_capture();
}
