/*
 * Gives the window procedures of the controls a plain form that hands each message on unchanged,
 * to the procedure saved in the descriptor or else to that of the window's class. No fields are
 * kept up to date and no events are fired on the way.
 */
#include "host/creation/fncontrol.h"
#include "host/procedures/fnprocedures.h"
#include "host/windows/fnactobj.h"
#include "kx_trace.h"
#include "ws/controls/lists/ws_combo_box.h"

static intptr_t pass_on(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    KX_NOT_BUILT_SILENT("the window procedures of controls");
    // A window may have no descriptor, or one without a saved procedure; both lead to the class's
    // procedure.
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    return (ctl && ctl->savedWndProc ? ctl->savedWndProc
                                     : ws_window_class(window)->procedure)(window, number, wparam, lparam);
}

// The definitions are weak, so the linker prefers an ordinary one of the same name, such as
// FN_CONTROL_PROCEDURE makes, without a clash.
#define PASSES_ON(name)                                                                                      \
    [[gnu::weak]] intptr_t name(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {       \
        return pass_on(window, number, wparam, lparam);                                                      \
    }
PASSES_ON(FN_PictureWnd)
PASSES_ON(FN_StaticTextWnd)
PASSES_ON(FN_CheckBoxWnd)
PASSES_ON(FN_CommandButtonWnd)
PASSES_ON(FN_RadioButtonWnd)
PASSES_ON(FN_GroupBoxWnd)
PASSES_ON(FN_GraphWnd)
PASSES_ON(FN_OleControlWnd)
PASSES_ON(FN_AnimationWnd)
PASSES_ON(FN_SingleLineEditWnd)
PASSES_ON(FN_MultiLineEditWnd)
PASSES_ON(FN_EditMaskWnd)
PASSES_ON(FN_RichTextEditWnd)
PASSES_ON(FN_DropDownMainWnd)
PASSES_ON(FN_ListBoxWnd)
PASSES_ON(FN_ListViewWnd)
PASSES_ON(FN_TreeViewWnd)
PASSES_ON(FN_TabControlWnd)
PASSES_ON(FN_ProgressBarWnd)
PASSES_ON(FN_HScrollBarWnd)
PASSES_ON(FN_VScrollBarWnd)
PASSES_ON(FN_HTrackBarWnd)
PASSES_ON(FN_VTrackBarWnd)
PASSES_ON(FN_MonthCalendarWnd)
PASSES_ON(FN_DatePickerWnd)
PASSES_ON(FN_InkEditWnd)
PASSES_ON(FN_InkPictureWnd)
PASSES_ON(FN_MDIClientWnd)
PASSES_ON(FN_RowboardWnd)
PASSES_ON(FN_DataStoreWnd)
PASSES_ON(FN_UserExternalWnd)
PASSES_ON(FN_UserVBXWnd)
PASSES_ON(FN_DropDownEditWnd)
PASSES_ON(FN_DropDownListWnd)

[[gnu::weak]] intptr_t FN_UserCustomWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    // No descriptor is looked up here, so a saved procedure would have no effect.
    return ws_default_proc(window, number, wparam, lparam);
}
