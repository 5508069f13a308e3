// From a descriptor to a live control, and back. Whoever creates a control then registers it
// (FN_ActObjRegister) and subclasses it. A window object does all that by itself, inside WM_CREATE.
#pragma once

#include "host/descriptors/fnclassdata.h"

#include <optional>

// --- Creation ----------------------------------------------------------------------------------------------

// Makes the window and gives it its resources and contents. False when a class that needs a window got none.
KX_API bool FN_CtlCreate(FN_CTLDATA& ctl, WsWindow parent);

// What the window of any class is made from.
WsCreation FN_CtlCreation(const FN_CTLDATA& ctl, WsWindow parent);

// The control of an engine that isn't installed is an empty window.
WsWindow FN_CreateEngineControl(const WsCreation& creation);

// Describes the controls of a window, user object or tab, and with a parent creates them there. When one
// fails, nothing is left of any.
KX_API std::optional<FN_CTLLIST> FN_CtlCreateAll(COB_THIS* ctx, OB_OBJECT* container, WsWindow parent);

// Puts a window or control behind a sibling or, as WS_TO_... says, elsewhere. Group boxes stay beneath all
// other controls, and beneath the smaller boxes that they frame: that is the bottom for them, and for others
// the bottom lies above them. Only a script that asks for the top gets a box there.
bool FN_CtlRank(FN_CTLDATA& ctl, WsWindow behind);

// What is to be shown comes to the top, but a box stays where it is.
void FN_CtlComeForward(FN_CTLDATA& ctl);

// The field that lists the controls of such a class.
std::optional<uint32_t> FN_ControlArrayField(uint16_t class_id);

// A response window can't be sized, and neither it nor a frame has scroll bars of its own.
void FN_FitStylesToType(enums::windowtype type, uint32_t* style, uint32_t* ex_style);

// One of the fields that tell how a docking frame looks, with its colour mapped.
uint32_t FN_DockingValue(const FN_FIELDS& window, uint32_t field);

// What a window's decorations add to its size: as applications reckon them, and as they are on this screen.
// A stored size has the first, so that it means the same client area everywhere.
KX_API WsSize FN_NormalizeWindowSize(uint32_t style, uint32_t ex_style, bool has_menu);
WsSize FN_AdjustWindowSize(uint32_t style, uint32_t ex_style, bool has_menu);

// The size on this screen of a window with that stored size.
WsSize FN_RealWindowSize(WsSize stored, uint32_t style, uint32_t ex_style, bool has_menu);

// --- Set-up ------------------------------------------------------------------------------------------------

// Gives a new window its resources and contents.
void FN_CtlInit(FN_CTLDATA& ctl);

// Makes the controls of a user object or a tab in its window.
void FN_CtlCreateChildren(FN_CTLDATA& container);

// Both add to an image list, which they make with the first picture. One that can't be loaded has a stand-in,
// so that the others keep their numbers.
void FN_LoadPicture(FN_CTLDATA& ctl, const std::u16string& name, uint32_t width_field, WsOwned& images);
void FN_LoadPictures(FN_CTLDATA& ctl, const FN_PICTURE_SET& set, uint32_t width_field, WsOwned& images);

// Each makes its resources anew from the descriptor, and hands them to the window.
KX_API void FN_CtlResCreate(FN_CTLDATA& ctl);
void FN_CtlResCreateBrush(FN_CTLDATA& ctl);
void FN_CtlResCreateCursor(FN_CTLDATA& ctl);
void FN_CtlResCreateFont(FN_CTLDATA& ctl, bool redraw);
void FN_CtlResLoadIcons(FN_CTLDATA& ctl);
KX_API void FN_CtlResFree(FN_CTLDATA& ctl);

WsWindow FN_TypingWindow(const FN_CTLDATA& ctl); // in which the user types; 0 if the control has none

// Each sends one setting of the class data to the window.
void FN_CtlApplyLimit(FN_CTLDATA& ctl);
void FN_CtlApplyTabStops(FN_CTLDATA& ctl);

// From characters to the steps in which lists and edits take them.
std::vector<int32_t> FN_MakeTabStops(std::vector<int32_t> stops);

// Selects the item with that text, or else the first that begins with it. An empty text takes the selection
// away unless it is an item's.
void FN_DropDownSelect(FN_CTLDATA& ctl, const std::u16string& text);

// --- What the set-up leaves in the class extension ---------------------------------------------------------

// Picture lists.
struct FN_LIST_PICTURES {
    WsOwned images;
    WsSize size;
};

// List views and trees, by their LVSIL_... or TVSIL_... number.
struct FN_VIEW_PICTURES {
    WsOwned images[3];
};

struct FN_USER_OBJECT_STATE {
    bool is_tab_page = false;
    bool has_controls = false; // A page that is made on demand has none until it is shown.
};

// A control with a transparent back colour paints its background with a brush of what lies behind it.
struct FN_BACKDROP {
    WsOwned brush;       // It counts from the corner of the control, whichever part asks.
    WsOwned list_brush;  // The list of a drop-down list has its own, which counts from the list's corner.
    WsWindow asking = 0; // the drop-down list or its part that is about to paint
};

// The procedures that a drop-down list's parts had before the engine's.
struct FN_DROP_DOWN_PROCEDURES {
    WsWindowProc edit = nullptr;
    WsWindowProc list = nullptr;
};

// --- Life --------------------------------------------------------------------------------------------------

// Subclassing puts the engine's procedure for the class in the place of the window's own.
void FN_CtlSubclass(FN_CTLDATA& ctl);
void FN_CtlUnsubclass(FN_CTLDATA& ctl);

// Ends what a descriptor has, but not its window.
KX_API void FN_CtlFree(FN_CTLDATA& ctl);

// Does that with one that is listed in the registry, if it still is. Its instance may end, which runs
// scripts.
void FN_CtlRelease(FN_CTLREF ctl);

// Destroys the windows of controls that aren't listed, and frees them and their children.
KX_API void FN_CtlFreeAll(FN_CTLLIST controls);

// Paints the control now, and has its parent repaint what shows it through.
bool FN_CtlRedrawNotify(WsWindow window);

bool FN_IsNativeUserObject(FN_CTLDATA& ctl); // Its class comes from an extension module.
WsWindow FN_FindChildByClass(WsWindow parent, std::u16string_view class_name);

// --- Colours -----------------------------------------------------------------------------------------------
// Both set the DC's colours and give the brush for the background; 0 leaves that to default processing.

// The answer to WM_CTLCOLOR.... `own` is a drop-down list that answers for its parts, and else 0.
WsBrush FN_CtlColorMessage(WsWindow own, WsWindow child, WsDc dc);
KX_API WsBrush FN_CtlColor(FN_CTLDATA& ctl, WsDc dc);
