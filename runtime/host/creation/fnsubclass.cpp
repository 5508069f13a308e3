// Handing controls to the engine's window procedures, and ending them.
#include "host/creation/fncontrol.h"
#include "host/procedures/fnprocedures.h"
#include "host/windows/fnwndinfo.h"
#include "numbers/classes.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/ws_numbers.h"
#include "ws/ws_paint.h"

namespace {

WsWindowProc user_object_procedure(FN_CTLDATA& ctl) {
    switch (ctl.data<FN_USER_OBJECT_DATA>().type) {
    case enums::userobjects::customvisual: return FN_IsNativeUserObject(ctl) ? FN_UserExternalWnd : nullptr;
    case enums::userobjects::externalvisual: return FN_UserExternalWnd;
    case enums::userobjects::vbxvisual: return FN_UserVBXWnd;
    }
    return nullptr;
}

WsWindowProc procedure_for(FN_CTLDATA& ctl) {
    using namespace classes;
    switch (ctl.classId) {
    // clang-format off
    case picture: case picturehyperlink: return FN_PictureWnd;
    case statictext: case statichyperlink: return FN_StaticTextWnd;
    case checkbox: return FN_CheckBoxWnd;
    case commandbutton: case picturebutton: return FN_CommandButtonWnd;
    case radiobutton: return FN_RadioButtonWnd;
    case groupbox: return FN_GroupBoxWnd;
    case graph: return FN_GraphWnd;
    case olecontrol: case olecustomcontrol: return FN_OleControlWnd;
    case animation: return FN_AnimationWnd;
    case singlelineedit: return FN_SingleLineEditWnd;
    case multilineedit: return FN_MultiLineEditWnd;
    case editmask: return FN_EditMaskWnd;
    case richtextedit: return FN_RichTextEditWnd;
    case dropdownlistbox: case dropdownpicturelistbox: return FN_DropDownMainWnd;
    case listbox: case picturelistbox: return FN_ListBoxWnd;
    case listview: return FN_ListViewWnd;
    case treeview: return FN_TreeViewWnd;
    case tab: return FN_TabControlWnd;
    case hprogressbar: case vprogressbar: return FN_ProgressBarWnd;
    case hscrollbar: case vscrollbar: case htrackbar: case vtrackbar: return FN_SliderWnd;
    case monthcalendar: return FN_MonthCalendarWnd;
    case datepicker: return FN_DatePickerWnd;
    case inkedit: return FN_InkEditWnd;
    case inkpicture: return FN_InkPictureWnd;
    case mdiclient: return FN_MDIClientWnd;
    case rowboard: return FN_RowboardWnd;
    case datastore: return FN_DataStoreWnd;
    case userobject: return user_object_procedure(ctl);
    default: return nullptr;
        // clang-format on
    }
}

void restore(WsWindow window, WsWindowProc* saved) {
    if (*saved)
        ws_set_window_proc(window, std::exchange(*saved, nullptr));
}

} // namespace

void FN_CtlSubclass(FN_CTLDATA& ctl) {
    const WsWindowProc procedure = procedure_for(ctl);
    if (!procedure || !ctl.hwnd || ws_window_proc(ctl.hwnd) == procedure)
        return;
    ctl.savedWndProc = ws_set_window_proc(ctl.hwnd, procedure);
    if (const std::optional<WsComboParts> parts = ws_combo_parts(ctl.hwnd)) {
        ctl.state<FN_DROP_DOWN_PROCEDURES>() = {ws_set_window_proc(parts->edit, FN_DropDownEditWnd),
                                                ws_set_window_proc(parts->list, FN_DropDownListWnd)};
    }
}

void FN_CtlUnsubclass(FN_CTLDATA& ctl) {
    restore(ctl.hwnd, &ctl.savedWndProc);
    if (const std::optional<WsComboParts> parts = ws_combo_parts(ctl.hwnd)) {
        restore(parts->edit, &ctl.state<FN_DROP_DOWN_PROCEDURES>().edit);
        restore(parts->list, &ctl.state<FN_DROP_DOWN_PROCEDURES>().list);
    }
}

void FN_CtlFree(FN_CTLDATA& ctl) {
    KX_ASSERT(!ctl.registration);
    if (std::exchange(ctl.freed, true))
        return;
    FN_CtlUnsubclass(ctl);
    FN_CtlResFree(ctl);
    FN_CtlDataFree(ctl);
    ctl.children.clear();
    ctl.instance.reset();
    ctl.hwnd = 0;
}

void FN_CtlFreeAll(FN_CTLLIST controls) {
    for (const FN_CTLREF& ctl : controls) {
        FN_CtlFreeAll(std::move(ctl->children));
        ws_destroy_window(ctl->hwnd);
        FN_CtlFree(*ctl);
    }
}

bool FN_CtlRedrawNotify(WsWindow window) {
    ws_update_window(window);
    const WsWindow parent = ws_parent(window);
    return parent && ws_post(parent, FN_WM_REDRAWN, window);
}

bool FN_IsNativeUserObject(FN_CTLDATA& ctl) {
    return ctl.is(classes::userobject) &&
           ctl.data<FN_USER_OBJECT_DATA>().type == enums::userobjects::customvisual && ctl.instance &&
           ob_get_underlying_object(ctl.context, ctl.instance.get());
}

WsWindow FN_FindChildByClass(WsWindow parent, std::u16string_view class_name) {
    WsWindow child = parent ? ws_first_child(parent) : 0;
    while (child && !ws_is_of_class(child, class_name))
        child = ws_next_sibling(child);
    return child;
}
