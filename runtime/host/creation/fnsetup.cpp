// The steps by which the classes set up a new control.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlclass.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_position.h"

// The resources exist before the class's own step runs, and `load` serves as that step for a class
// without `set_up`. The rank comes last, when the window has its contents.
void FN_CtlInit(FN_CTLDATA& ctl) {
    FN_CtlResCreate(ctl);
    const FN_CTLCLASS& type = FN_ClassOf(ctl);
    if (const auto set_up = type.set_up ? type.set_up : type.load)
        set_up(ctl);
    if (ctl.exStyle & WS_EX_LAYOUTRTL) {
        ws_set_ex_style(ctl.hwnd, ws_ex_style(ctl.hwnd) | WS_EX_LAYOUTRTL);
        ws_frame_changed(ctl.hwnd); // A scroll bar that the contents brought changes sides.
    }
    if (ctl.bringToTop)
        FN_CtlRank(ctl, WS_TO_TOP);
}

// When the children can't be created, the container has an empty list and no error is passed on.
void FN_CtlCreateChildren(FN_CTLDATA& container) {
    container.children =
        FN_CtlCreateAll(container.context, container.instance.get(), container.hwnd).value_or(FN_CTLLIST{});
}

// The raw handle is passed so that the call can replace it. Nothing owns the list between release
// and reset, so no return may come between them.
void FN_LoadPicture(FN_CTLDATA& ctl, const std::u16string& name, uint32_t width_field, WsOwned& images) {
    WsImageList list = images.release();
    if (FN_ResLoadPicture(ctl.fields(), width_field, ctl.hwnd, name, &list) < 0)
        FN_ResLoadPicture(ctl.fields(), width_field, ctl.hwnd, u"NotFound!", &list);
    images.reset(list);
}

// A name that can't be loaded gets the NotFound! picture and isn't skipped.
void FN_LoadPictures(FN_CTLDATA& ctl, const FN_PICTURE_SET& set, uint32_t width_field, WsOwned& images) {
    for (const std::u16string& name : set.names)
        FN_LoadPicture(ctl, name, width_field, images);
}

// Only edits are capped: 40000 reaches a drop-down unchanged but an edit as 32768. 0 passes as 0,
// which Windows reads as its own greatest length.
void FN_CtlApplyLimit(FN_CTLDATA& ctl) {
    constexpr uint16_t MOST_IN_EDITS = 32768;
    const auto limit = static_cast<uint16_t>(ctl.data<FN_EDIT_DATA>().limit);
    if (FN_IsDropDown(ctl))
        ctl.send(CB_LIMITTEXT, limit);
    else
        ctl.send(EM_LIMITTEXT, std::min(limit, MOST_IN_EDITS));
}

// Windows counts tab stops in quarters of an average character, so a stop at 5 characters becomes
// 20. The stops come by value, and the control's data keeps its characters.
std::vector<int32_t> FN_MakeTabStops(std::vector<int32_t> stops) {
    constexpr int32_t STEPS_PER_CHARACTER = 4;
    for (int32_t& stop : stops)
        stop *= STEPS_PER_CHARACTER;
    return stops;
}

void FN_CtlApplyTabStops(FN_CTLDATA& ctl) {
    const bool lists = ctl.is(classes::listbox, classes::picturelistbox);
    const std::vector<int32_t> stops =
        FN_MakeTabStops(lists ? ctl.data<FN_LIST_DATA>().tab_stops : ctl.data<FN_EDIT_DATA>().tab_stops);
    ctl.send(lists ? uint32_t{LB_SETTABSTOPS} : EM_SETTABSTOPS, stops.size(), ws_address(std::span(stops)));
}

// An exact match wins over a prefix: "Re" selects "Red" only if no item reads "Re". Empty text
// never gets to the prefix search; without an empty item it clears the selection.
void FN_DropDownSelect(FN_CTLDATA& ctl, const std::u16string& text) {
    constexpr uintptr_t FROM_THE_START = -1;
    const intptr_t exact = ctl.send(CB_FINDSTRINGEXACT, FROM_THE_START, text.c_str());
    if (exact == CB_ERR && !text.empty())
        ctl.send(CB_SELECTSTRING, FROM_THE_START, text.c_str());
    else
        ctl.send(CB_SETCURSEL, exact); // CB_ERR leaves no item selected.
}
