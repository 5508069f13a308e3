// What scripts do with the pages of a tab. They count them from 1.
#include "builtins/windows/fnopener.h"
#include "classes/queries/obclassinfo.h"
#include "controls/tabs/fntab.h"
#include "controls/userobjects/fnuserobject.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlcall.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"
#include "ws/controls/tabs/ws_tab.h"

namespace {

bool add_page(FN_CTLDATA& tab, OB_OBJECT* instance, const FN_PARAMETER& parameter, int32_t index) {
    const FN_CTLREF page = FN_FieldGetCtl(tab.context, instance);
    if (!page || !page->is(classes::userobject))
        return false;
    // The page starts without a size, and FN_TabResize below gives it the room of the tab.
    page->width = page->height = 0;
    if (tab.send(TCM_GETITEMCOUNT)) // Only the very first tab is selected by itself.
        page->style &= ~WS_VISIBLE;
    const bool on_demand = tab.data<FN_TABINFO>().create_on_demand;
    ws_set_property(tab.hwnd, FN_ON_DEMAND_PROPERTY, on_demand);
    const bool created = FN_CtlCreate(*page, tab.hwnd);
    ws_remove_property(tab.hwnd, FN_ON_DEMAND_PROPERTY);
    // The page has to have its window before it is attached, and its tab index is looked up only
    // after that.
    if (!created || !FN_UserObjectAttach(tab, page))
        return false;
    // Without waiting, the constructor runs now and finds the parameter that open_tab put into the
    // message. A waiting page keeps the parameter for later, unless it is already the selected
    // one, as the first page is, and is made at once.
    if (!on_demand) {
        FN_ConstructControl(*page);
    } else {
        FN_TabKeepParameter(*page, parameter);
        if (tab.send(TCM_GETCURSEL) == FN_TabIndexOf(*page))
            FN_TabCreatePage(*page);
    }
    FN_TabResize(tab);
    // The page begins as the last tab. With 3 others it stands at index 3: a script's 2 moves it
    // to index 1, while 0 or 4 leaves it last.
    if (const int32_t last = FN_TabIndexOf(*page); index >= 0 && index < last)
        FN_TabMoveItem(tab, last, index);
    return true;
}

uint32_t open_tab(COB_THIS* ctx, FN_WITH with) {
    const FN_CTLREF tab = FN_ActObjFromInstance(ctx, ctx->curr_instance);
    FN_OPENER opener(ctx, with);
    const int32_t index = opener.arguments.next<int16_t>() - 1;
    if (opener.met_null() || !tab)
        return fn_return(ctx, fn_status(false), opener.met_null());
    // The parameter has to be in the message before the instance is created, so that scripts that
    // run from then on can read it.
    opener.parameter().put_into_message(ctx);
    RootHolder instance = opener.create(tab->instance.get());
    // Creating the instance may run scripts that close the tab, so it is checked again before the
    // page is added.
    const bool opened = instance && tab->alive() && add_page(*tab, instance.get(), opener.parameter(), index);
    instance.release(ctx);
    opener.finish();
    return fn_return(ctx, fn_status(opened));
}

int16_t close_tab(FN_CTLDATA& tab, OB_OBJECT* instance) {
    const FN_CTLREF page = FN_ActObjFromInstance(tab.context, instance);
    // A page of another tab is refused, even though it is a valid page.
    return fn_status(page && page->parentWnd == tab.hwnd && FN_UserObjectClose(*page));
}

// It takes a number, the name of a page's class, or a page.
int32_t index_of(FN_CTLDATA& tab, const FnValue& which) {
    if (which.is_number())
        return which.as<int32_t>() - 1;
    const auto is_meant = [&](const FN_CTLREF& page) {
        if (which.type() != OB_STRING)
            return page->instance == which.as<OB_OBJECT*>();
        return page->instance &&
               !shr_compare_lowered(ob_get_obinst_class_name(tab.context, page->instance.get()),
                                    which.as<const char16_t*>());
    };
    // If several pages share the class name, the first among the children is meant. The result
    // comes from the control's items, not from the place among the children.
    const auto found = std::ranges::find_if(tab.children, is_meant);
    return found == tab.children.end() ? -1 : FN_TabIndexOf(*FN_CTLREF(*found));
}

// That the script of the change refuses it is no failure.
int16_t select_tab(FN_CTLDATA& tab, FnValue which) {
    const int32_t index = index_of(tab, which);
    // This catches a number such as 0, which has become -1, as well as a name or page that was not
    // found.
    if (index < 0 || index >= tab.send(TCM_GETITEMCOUNT))
        return fn_status(false);
    FN_TabSetCurSel(tab, index);
    return fn_status(true);
}

} // namespace

uint32_t fnTCOpenTab(COB_THIS* ctx, uint32_t) {
    return open_tab(ctx, FN_WITH::Nothing);
}

uint32_t fnTCOpenTabWithParm(COB_THIS* ctx, uint32_t) {
    return open_tab(ctx, FN_WITH::Parameter);
}

uint32_t fnTCCloseTab(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, close_tab);
}

uint32_t fnTCMoveTab(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& tab, int16_t source, int16_t destination) {
        // A destination of 0 becomes -1, which FN_TabMoveItem takes as the last place.
        return fn_status(FN_TabMoveItem(tab, source - 1, destination - 1));
    });
}

uint32_t fnTCSelectTab(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, select_tab);
}

uint32_t fnPageCreated(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& page) {
        const auto& state = page.state<FN_USER_OBJECT_STATE>();
        // The mark is set before the controls are made, so this is already true while
        // FN_TabCreatePage is at work.
        return state.is_tab_page && state.has_controls;
    });
}

uint32_t fnCreatePage(COB_THIS* ctx, uint32_t) {
    // A page that has its controls already counts as a failure, because FN_TabCreatePage does its
    // work once.
    return fn_call_control(ctx, [](FN_CTLDATA& page) { return fn_status(FN_TabCreatePage(page)); });
}
