// The engine's window procedures for controls. They turn messages into events, and pass the rest on to the
// procedure whose place they have taken.
#pragma once

#include "ws/ws_window.h"

#include <type_traits>

using FN_PROCEDURE = std::remove_pointer_t<WsWindowProc>;

FN_PROCEDURE FN_PictureWnd;
FN_PROCEDURE FN_StaticTextWnd;
FN_PROCEDURE FN_CheckBoxWnd;
FN_PROCEDURE FN_CommandButtonWnd;
FN_PROCEDURE FN_RadioButtonWnd;
FN_PROCEDURE FN_GroupBoxWnd;
FN_PROCEDURE FN_GraphWnd;
FN_PROCEDURE FN_OleControlWnd;
FN_PROCEDURE FN_AnimationWnd;
FN_PROCEDURE FN_SingleLineEditWnd;
FN_PROCEDURE FN_MultiLineEditWnd;
FN_PROCEDURE FN_EditMaskWnd;
FN_PROCEDURE FN_RichTextEditWnd;
FN_PROCEDURE FN_DropDownMainWnd;
FN_PROCEDURE FN_ListBoxWnd;
FN_PROCEDURE FN_ListViewWnd;
FN_PROCEDURE FN_TreeViewWnd;
FN_PROCEDURE FN_TabControlWnd;
FN_PROCEDURE FN_ProgressBarWnd;
FN_PROCEDURE FN_SliderWnd; // scroll bars and track bars
FN_PROCEDURE FN_MonthCalendarWnd;
FN_PROCEDURE FN_DatePickerWnd;
FN_PROCEDURE FN_InkEditWnd;
FN_PROCEDURE FN_InkPictureWnd;
FN_PROCEDURE FN_MDIClientWnd;
FN_PROCEDURE FN_RowboardWnd;
FN_PROCEDURE FN_DataStoreWnd;
FN_PROCEDURE FN_UserExternalWnd;
FN_PROCEDURE FN_UserVBXWnd;

// These two are for the parts of a drop-down list.
FN_PROCEDURE FN_DropDownEditWnd;
FN_PROCEDURE FN_DropDownListWnd;

// Custom user objects have a window class of the engine's, with this procedure.
FN_PROCEDURE FN_UserCustomWnd;
