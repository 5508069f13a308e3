/*
 * Keeps the pages of a tab control, each a child window, in step with the control's items. An item
 * carries the address of its page's descriptor, and that link turns a page into an index and an
 * index into a page. A change to a page goes to its item first, and the stored selection and the
 * pages' room follow where they are affected. A selection sends two notices to the tab's parent
 * around TCM_SETCURSEL, and the second leads to the handler that builds a waiting page, shows it
 * and hides its siblings. Scripts may run in between, so indexes are read anew and lists are
 * copied before loops.
 */
#include "controls/tabs/fntab.h"

#include "builtins/windows/fnopener.h"
#include "controls/userobjects/fnuserobject.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/events/fnfire.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnwindow.h"
#include "numbers/fields.h"
#include "shr/text/shr_text.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/draw/ws_text.h"
#include "ws/ws_input.h"

namespace {

using Page = fields::userobject;

// It lies in a tab's class extension.
struct TabState {
    bool has_selected = false; // Until then, `selectedtab` says which page is to come first.
};

// It lies in the class extension of a page that waits to be shown.
struct OpenedWith {
    // It is empty for a page that was given none, and again once construct_late has taken it out.
    std::optional<FN_PARAMETER> parameter;
};

intptr_t send_item(WsWindow tab, uint32_t message, int32_t index, const WsTabItem& item) {
    return ws_send(tab, message, index, ws_address(&item));
}

WsTabItem read_item(WsWindow tab, int32_t index, uint32_t mask) {
    WsTabItem item = {.mask = mask};
    ws_send(tab, TCM_GETITEM, index, ws_address(&item));
    return item;
}

int32_t selection(const FN_CTLDATA& tab) {
    const auto index = static_cast<int32_t>(tab.send(TCM_GETCURSEL));
    // The control may have died while it answered, and then its number counts for nothing.
    return tab.alive() ? index : -1;
}

// --- What a tab shows --------------------------------------------------------------------------------------

constexpr uint32_t BACK_COLORS = TCIF_BACK_COLOR | TCIF_SELECTED_BACK_COLOR;
constexpr uint32_t WHOLE_ITEM = TCIF_TEXT | TCIF_PARAM | TCIF_DISABLED | TCIF_TIP | BACK_COLORS |
                                TCIF_TEXT_COLOR | TCIF_IMAGE | TCIF_VISIBLE;

// It borrows the page's texts.
WsTabItem describe(FN_CTLDATA& page, uint32_t mask, int32_t image = WS_NO_IMAGE) {
    // The descriptor's own address goes in as the item's data, which FN_TabIndexOf and
    // FN_TabPageAt compare later. The item has to be sent before the page's texts can change.
    const auto& data = page.data<FN_USER_OBJECT_DATA>();
    return {.mask = mask,
            .text = WsTextBuffer::to_set(page.text.c_str()),
            .image = image,
            .data = reinterpret_cast<uintptr_t>(&page),
            .back_color = FN_ResMapColor(data.tab_back_color),
            .selected_back_color = FN_ResMapColor(data.tab_back_color),
            .text_color = FN_ResMapColor(data.tab_text_color),
            .tip = WsTextBuffer::to_set(data.tip.c_str()),
            .disabled = !page.fields().flag(Page::enabled),
            .visible = page.fields().flag(Page::visible)};
}

// It gives the picture's index in the tab's image list.
int32_t FN_TabLoadPagePicture(FN_CTLDATA& page) {
    const auto& data = page.data<FN_USER_OBJECT_DATA>();
    if (data.picture_name.empty())
        return WS_NO_IMAGE;
    auto list = static_cast<WsImageList>(ws_send(page.parentWnd, TCM_GETIMAGELIST));
    const bool is_first = !list;
    FN_PICTURE_FORMAT format = {ws_image_list_size(list), data.picture_mask};
    int32_t number = FN_ResLoadPicture(page.context, page.parentWnd, data.picture_name, &format, &list);
    if (number < 0)
        number = FN_ResLoadPicture(page.context, page.parentWnd, u"NotFound!", &format, &list);
    // The list came into being during the load, so the control has not seen it yet and is given it
    // here. A list that it had before needs no such step.
    if (is_first)
        ws_send(page.parentWnd, TCM_ADOPTIMAGELIST, 0, list);
    // Picture numbers count from 1 and image indexes from 0, so number 3 gives 2. The lower bound
    // turns a load that failed twice into the plain mark for no image.
    return std::max(number - 1, WS_NO_IMAGE);
}

void FN_TabRemovePagePicture(WsWindow tab, int32_t index) {
    const int32_t image = read_item(tab, index, TCIF_IMAGE).image;
    if (image == WS_NO_IMAGE)
        return;
    ws_send(tab, TCM_REMOVEIMAGE, image);
    // With its last image gone the control gives up the list, so that FN_TabLoadPagePicture treats
    // the next picture as the first again.
    if (!ws_image_list_count(ws_send(tab, TCM_GETIMAGELIST)))
        ws_send(tab, TCM_ADOPTIMAGELIST);
}

uint32_t mask_for(uint32_t field) {
    switch (field) {
    case Page::visible: return TCIF_VISIBLE;
    case Page::enabled: return TCIF_DISABLED;
    case Page::text: return TCIF_TEXT;
    case Page::tabtextcolor: return TCIF_TEXT_COLOR;
    case Page::tabbackcolor: return BACK_COLORS;
    case Page::picturename: return TCIF_IMAGE;
    case Page::korvtiptext: return TCIF_TIP;
    // A field without a counterpart in the item gives an empty mask, with which FN_TabUpdatePage
    // neither loads a picture nor resizes the pages.
    default: return 0;
    }
}

// --- The page in front -------------------------------------------------------------------------------------

void show_page(FN_CTLDATA& page, bool shown) {
    ws_show_window(page.hwnd, shown ? SW_SHOW : SW_HIDE);
}

// The selected tab has a new index, since others have come, gone or moved.
void follow_selection(FN_CTLDATA& tab) {
    const int32_t selected = selection(tab);
    // While pages are first inserted the field still holds the wanted start page. Without the
    // check, the tab that is selected by itself at index 0 would overwrite a wanted 3 with 1.
    if (selected >= 0 && tab.state<TabState>().has_selected)
        tab.fields().set_integer(fields::tab::selectedtab, selected + 1);
}

// The message is a script's that may still be running, so that gets it back as it was.
void construct_late(FN_CTLDATA& page) {
    COB_THIS* ctx = page.context;
    // Taking the parameter out leaves the state empty, so it serves one construction and is
    // released once.
    std::optional<FN_PARAMETER> own = std::exchange(page.state<OpenedWith>().parameter, std::nullopt);
    if (!own)
        return FN_ConstructControl(page);
    // The running script's values are saved before the page's own overwrite them, and they are put
    // back before either set is released.
    FN_PARAMETER others = FN_PARAMETER::in_message(ctx);
    own->put_into_message(ctx);
    FN_ConstructControl(page);
    others.put_into_message(ctx);
    own->release(ctx);
    others.release(ctx);
}

} // namespace

// --- Pages -------------------------------------------------------------------------------------------------

void FN_TabInsertPage(FN_CTLDATA& page) {
    // The picture comes first, because the item is inserted with its index. INT32_MAX lies past
    // the last tab, which puts the new one at the end.
    const int32_t image = FN_TabLoadPagePicture(page);
    send_item(page.parentWnd, TCM_INSERTITEM, INT32_MAX, describe(page, WHOLE_ITEM, image));
    if (const FN_CTLREF tab = FN_ActObjFromHwnd(page.parentWnd))
        follow_selection(*tab);
}

void FN_TabRemovePage(FN_CTLDATA& page) {
    const FN_CTLREF tab = FN_ActObjFromHwnd(page.parentWnd);
    const int32_t index = FN_TabIndexOf(page);
    if (!tab || index < 0)
        return;
    // The picture's index is known from the item alone, so the picture has to go before
    // TCM_DELETEITEM.
    FN_TabRemovePagePicture(tab->hwnd, index);
    tab->send(TCM_DELETEITEM, index);
    follow_selection(*tab);
    FN_TabResize(*tab);
}

void FN_TabUpdatePage(FN_CTLDATA& page, uint32_t field) {
    const FN_CTLREF tab = FN_ActObjFromHwnd(page.parentWnd);
    const int32_t index = FN_TabIndexOf(page);
    if (!tab || index < 0)
        return;
    const uint32_t mask = mask_for(field);
    int32_t image = WS_NO_IMAGE;
    if (mask & TCIF_IMAGE) {
        // The old picture goes before the new one is loaded, so the new index fits the list as it
        // stands after the removal.
        FN_TabRemovePagePicture(tab->hwnd, index);
        image = FN_TabLoadPagePicture(page);
    }
    const WsTabItem item = describe(page, mask, image);
    send_item(tab->hwnd, TCM_SETITEM, index, item);
    // A page that is not in front stays hidden whatever the field says. FN_TabSelChange reads the
    // field when the page's turn comes.
    if (mask & TCIF_VISIBLE && index == selection(*tab))
        show_page(page, item.visible);
    if (mask & (TCIF_VISIBLE | TCIF_TEXT | TCIF_IMAGE))
        FN_TabResize(*tab);
}

void FN_TabKeepParameter(FN_CTLDATA& page, const FN_PARAMETER& parameter) {
    page.state<OpenedWith>().parameter = parameter;
}

bool FN_TabCreatePage(FN_CTLDATA& page) {
    auto& state = page.state<FN_USER_OBJECT_STATE>();
    const FN_CTLREF window = FN_ActObjFromHwnd(page.owner);
    // The exchange stands last, so a page is marked only when the other conditions hold. The mark
    // is set before the controls are made, so a script that asks for the same page meanwhile gets
    // false and not a second set.
    if (!window || !state.is_tab_page || std::exchange(state.has_controls, true))
        return false;
    FN_CTLLIST controls =
        FN_CtlCreateAll(page.context, page.instance.get(), page.hwnd).value_or(FN_CTLLIST{});
    // When the creation fails, the list is empty and the page is constructed all the same. When
    // the page itself has gone, nothing else would own the new controls, so they are freed here.
    if (!page.alive()) {
        FN_CtlFreeAll(std::move(controls));
        return false;
    }
    page.children = std::move(controls);
    FN_WindowInitControls(*window, page);
    construct_late(page);
    return true;
}

void FN_TabCreateAllPages(FN_CTLDATA& tab) {
    // The loop runs over a copy, because a constructor may close or reorder pages.
    for (const FN_CTLREF& page : FN_CTLLIST(tab.children))
        FN_TabCreatePage(*page);
}

void FN_TabResize(FN_CTLDATA& tab) {
    WsRect room = ws_client_rect(tab.hwnd);
    // The client rectangle goes in, and the room beside the tabs comes back in the same variable.
    tab.send(TCM_ADJUSTRECT, false, &room);
    for (const FN_CTLREF& page : FN_CTLLIST(tab.children))
        ws_move_window(page->hwnd, room);
}

// --- Order -------------------------------------------------------------------------------------------------

int32_t FN_TabIndexOf(const FN_CTLDATA& page) {
    const FN_CTLREF tab = FN_ActObjFromHwnd(page.parentWnd);
    int32_t index = tab ? tab->ask(TCM_GETITEMCOUNT) : 0;
    // It searches from the last tab to the first. With 3 tabs it tries 2, 1 and 0, and the next
    // test finds 0 and leaves -1, which is also the result when there is no tab control.
    while (index-- &&
           read_item(page.parentWnd, index, TCIF_PARAM).data != reinterpret_cast<uintptr_t>(&page)) {
    }
    return index;
}

// A script's own messages can give a tab any data, so that is only compared.
FN_CTLREF FN_TabPageAt(FN_CTLDATA& tab, int32_t index) {
    const auto* page = reinterpret_cast<const FN_CTLDATA*>(read_item(tab.hwnd, index, TCIF_PARAM).data);
    const auto found =
        std::ranges::find(tab.children, page, [](const FN_CTLREF& child) { return child.get(); });
    return found == tab.children.end() ? nullptr : *found;
}

bool FN_TabMoveItem(FN_CTLDATA& tab, int32_t source, int32_t destination) {
    const FN_CTLREF page = FN_TabPageAt(tab, source);
    if (!page)
        return false;
    // Deleting the item can change the selection, so the selected page itself is held here and its
    // new index is looked up after the insertion.
    const FN_CTLREF selected = FN_TabPageAt(tab, selection(tab));
    const int32_t image = read_item(tab.hwnd, source, TCIF_IMAGE).image;
    tab.send(TCM_DELETEITEM, source);
    // The deletion moves later tabs down by one. Moving tab 1 before tab 4 therefore inserts at 3,
    // while moving tab 4 before tab 1 inserts at 1. The picture stays in the list, so its index is
    // used again.
    send_item(tab.hwnd, TCM_INSERTITEM, destination < 0 ? INT32_MAX : destination - (source < destination),
              describe(*page, WHOLE_ITEM, image));
    tab.send(TCM_SETCURSEL, selected ? FN_TabIndexOf(*selected) : -1);
    follow_selection(tab);
    FN_TabRenumber(tab);
    FN_TabResize(tab);
    return true;
}

// Each page found is swapped into the next free place. With children A B C and tabs C A B, the
// children become C B A and then C A B. A tab that names no child takes no place, and children
// without a tab end up last. The size check matters when several tabs name the same child.
void FN_TabRenumber(FN_CTLDATA& tab) {
    size_t placed = 0;
    for (int32_t index = 0; index < tab.ask(TCM_GETITEMCOUNT); ++index) {
        const FN_CTLREF page = FN_TabPageAt(tab, index);
        const auto found = std::ranges::find(tab.children, page);
        if (found != tab.children.end() && placed < tab.children.size())
            found->swap(tab.children[placed++]);
    }
    FN_CtlRebuildControlArray(tab);
}

// --- Selection ---------------------------------------------------------------------------------------------

int32_t FN_TabHitTestAtCursor(FN_CTLDATA& tab) {
    WsTabHit hit = {ws_screen_to_client(tab.hwnd, ws_message_position())};
    const auto index = static_cast<int32_t>(tab.send(TCM_HITTEST, 0, &hit));
    return index < 0 || !tab.alive() ? -1 : index + 1;
}

// The constructor of a page that is made now may select another one, and so the selection is read again.
void FN_TabSelChange(FN_CTLDATA& tab) {
    tab.state<TabState>().has_selected = true;
    const int32_t selected = selection(tab);
    tab.fields().set_integer(fields::tab::selectedtab, selected + 1);
    // This is noted before the page is constructed, since its script may move the focus.
    const bool had_focus = ws_is_descendant(ws_focus(), tab.hwnd);
    // FN_TabCreatePage answers false for a page that has its controls already, and then the
    // constructor is called for directly.
    if (const FN_CTLREF page = FN_TabPageAt(tab, selection(tab)); page && !FN_TabCreatePage(*page))
        FN_ConstructControl(*page);

    const FN_CTLREF front = FN_TabPageAt(tab, selection(tab));
    if (front) {
        show_page(*front, front->fields().flag(Page::visible));
        // The focus moves on only if it was inside the control before and the new page does not
        // hold it yet. Otherwise it could stay in a page that is about to be hidden.
        const bool leads_in = had_focus && tab.alive() && !ws_is_descendant(ws_focus(), front->hwnd);
        if (const WsWindow next = leads_in ? FN_NextTabStop(tab, false) : 0)
            ws_pass_focus(next);
    }
    for (const FN_CTLREF& page : FN_CTLLIST(tab.children)) {
        if (page != front)
            show_page(*page, false);
    }
}

bool FN_TabSetCurSel(FN_CTLDATA& tab, int32_t index) {
    tab.state<TabState>().has_selected = true;
    const FN_CTLREF page = FN_TabPageAt(tab, index);
    // One record serves both notices. A nonzero answer to the first refuses the change, and the
    // page is held by reference because that event may close or move it.
    WsTabNotify notice = {{tab.hwnd, ws_window_id(tab.hwnd), TCN_SELCHANGING}, selection(tab), index};
    const auto tell_parent = [&] {
        return ws_send(ws_parent(tab.hwnd), WM_NOTIFY, notice.head.id, ws_address(&notice));
    };
    if (tell_parent() || !page || !page->alive())
        return false;
    notice.requested = FN_TabIndexOf(*page); // The event may have moved it.
    if (notice.requested < 0)
        return false;
    // The control has to have its new selection before the second notice, because FN_TabSelChange
    // reads it from there.
    tab.send(TCM_SETCURSEL, notice.requested);
    notice.head.code = TCN_SELCHANGE;
    tell_parent();
    return true;
}

static bool is_choosable(const FN_CTLDATA& tab, int32_t index) {
    const WsTabItem item = read_item(tab.hwnd, index, TCIF_VISIBLE | TCIF_DISABLED);
    return item.visible && !item.disabled;
}

bool FN_TabTurnPage(FN_CTLDATA& tab, bool backwards) {
    const int32_t count = tab.ask(TCM_GETITEMCOUNT);
    if (count < 2)
        return false;
    int32_t index = selection(tab);
    for (int32_t steps = 0; steps < count; ++steps) {
        // Both ways wrap around. With 3 tabs, backwards from 0 gives 2 and forwards from 2 gives
        // 0. From -1, which is no selection, they give 2 and 0. The last step comes back to the
        // tab it started from.
        index = backwards ? (index > 0 ? index : count) - 1 : (index + 1) % count;
        if (is_choosable(tab, index)) {
            FN_TabSetCurSel(tab, index);
            break;
        }
    }
    return true;
}

bool FN_TabTakeLetter(FN_CTLDATA& tab, char16_t letter) {
    const int32_t count = tab.ask(TCM_GETITEMCOUNT);
    for (int32_t index = 0; index < count; ++index) {
        const FN_CTLREF page = FN_TabPageAt(tab, index);
        // The letter has to arrive in lower case, since only the mnemonic is lowered here. If
        // several tabs mark the same letter, the first that can be chosen gets it.
        if (!page || shr_lower_unit(ws_mnemonic(page->text)) != letter || !is_choosable(tab, index))
            continue;
        if (!ws_is_descendant(ws_focus(), tab.hwnd))
            ws_set_focus(tab.hwnd);
        // Moving the focus may have closed the control. A tab that is already selected gets the
        // focus without the events of a change.
        if (tab.alive() && selection(tab) != index)
            FN_TabSetCurSel(tab, index);
        return true;
    }
    return false;
}
