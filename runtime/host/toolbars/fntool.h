// The operations on toolbar records (fntoolrecords.h has the rule for holding them). A group that is named by
// its id may be missing; nothing is done then. The rest of the engine calls fntoolbar.h.
#pragma once

#include "host/toolbars/fntoolrecords.h"
#include "kx_unknown.h"

// --- What the bars tell ------------------------------------------------------------------------------------

// The high half of a WM_COMMAND's wparam. The low half is a group's id, unless more is said.
enum class FN_TOOLCODE : uint16_t {
    Shown = 100,
    Hidden,
    MovedLeft,
    MovedRight,
    MovedTop,
    MovedBottom,
    Floated,
    DragBegun, // or free space was pressed
    DragEnded,
    Customize,
    LabelsSwitched, // the new state
    MenuHelp,       // the kind of the context menu's entry
    DoubleClicked,
    TipsSwitched, // the new state
    NewBar,       // 0
    DropDown,     // It is the code of a WM_NOTIFY.
};

void FN_ToolBarNotify(const fn_toolbar& record, FN_TOOLCODE code, uint16_t subject, WsWindow sender);
void FN_ToolGroupNotifyMoved(const fn_toolbar& record, const fn_toolgroup& group); // by the code of its side
void FN_ToolBarFireResize(fn_toolbar& record);                                     // only for a frame bar

// Both send WM_MENUSELECT, which shows the microhelp of the item's command or clears it.
void FN_ToolItemNotifySelected(const fn_toolbar& record, const fn_toolitem& item);
void FN_ToolBarNotifyMenuClosed(const fn_toolbar& record);

// The faces of colour and text drop-downs send these by WM_NOTIFY.
struct FN_TOOL_COLOR_NOTIFY {
    static constexpr int32_t CODE = -1001;
    WsNotify head;
    FN_COLOR color;
};
struct FN_TOOL_TEXT_NOTIFY {
    static constexpr int32_t CODE = -601;
    WsNotify head;
    char16_t text[41];
    uint32_t value;
};

// --- The record --------------------------------------------------------------------------------------------

// The window becomes the client. The frame is its parent, unless it has none or is a window object itself.
KX_API FN_TOOLBARREF FN_ToolBarInit(COB_THIS* ctx, WsWindow window, int32_t bottom_reserve);

// Every record gets this call before its end. It takes the groups and the bar windows along.
KX_API void FN_ToolBarUninit(fn_toolbar& record);

FN_TOOLBARREF FN_ToolBarOfBar(WsWindow bar);                // of a bar window
KX_API FN_TOOLBARREF FN_ToolBarFromWindow(WsWindow window); // of a window object; a sheet has its frame's

inline void FN_ToolBarSetFlags(fn_toolbar& record, uint16_t flags) {
    record.flags |= flags;
}
inline void FN_ToolBarSetDropDown(fn_toolbar& record, WsWindow window) {
    record.dropdown = window;
}
inline bool FN_ToolBarTextMode(const fn_toolbar& record) {
    return record.has(FN_TOOLBAR_LABELS);
}
inline bool FN_ToolBarTipsMode(const fn_toolbar& record) {
    return record.has(FN_TOOLBAR_TIPS);
}
inline WsSize FN_ToolItemGetExtents(const fn_toolbar& record) {
    return record.metrics.face;
}
KX_API WsWindow FN_ToolBarTipsControl(fn_toolbar& record);
bool FN_ToolBarIsRightToLeft(const fn_toolbar& record);

// The sample label and the size of the pictures decide on the size of a labelled button.
struct FN_TOOLFONT {
    std::optional<std::u16string> face = {};
    std::optional<int32_t> height = {};
    std::optional<WsSize> picture = {};
    std::optional<std::u16string> sample = {};
};
KX_API void FN_ToolBarSetFont(fn_toolbar& record, const FN_TOOLFONT& font = {});
void FN_ToolBarSetMetrics(fn_toolbar& record);

KX_API void FN_ToolBarShowText(fn_toolbar& record, bool show);
KX_API void FN_ToolBarShowTips(fn_toolbar& record, bool show);
KX_API void FN_ToolBarSetRenderer(COB_THIS* ctx, OB_OBJECT* menu, fn_toolbar& record);
KX_API void FN_ToolBarActivate(fn_toolbar& record, bool active); // for the captions of floating bars
KX_API void FN_ToolBarShowAll(fn_toolbar& record, bool show);    // The places and the layout stay.
void FN_ToolBarClosePopup(fn_toolbar& record);

// --- Groups ------------------------------------------------------------------------------------------------

struct fn_toolgroupdef {
    FN_TOOLSET kind = {};
    uint16_t slot = 0;
    WsWindow set_id = 0;
    fn_toolgroupinfo place = {}; // A row below 0 asks for a new last one.
    uint16_t state = 0;
};

// It activates the group's set. The result is the id, and 0 when there is none left.
KX_API uint16_t FN_ToolGroupCreate(fn_toolbar& record, const fn_toolgroupdef& definition);
KX_API void FN_ToolGroupDestroy(fn_toolbar& record, uint16_t id);
KX_API bool FN_ToolGroupRemove(fn_toolbar& record, uint16_t id); // It releases the items, not the group.
KX_API void FN_ToolGroupShow(fn_toolbar& record, uint16_t id, bool visible, bool notify = false);
KX_API void FN_ToolGroupMove(fn_toolbar& record, uint16_t id, FN_TOOLSIDE side); // into a new last row
KX_API void FN_ToolGroupSetRow(fn_toolbar& record, uint16_t id, int32_t row, int32_t offset, bool insert);
KX_API void FN_ToolGroupSetCaption(fn_toolbar& record, uint16_t id, const std::u16string& caption);

// The set's groups take the places of the other sets of that kind, or of all when the sets are shared.
KX_API void FN_ToolSetActivate(fn_toolbar& record, WsWindow set_id, bool of_frame);
KX_API void FN_ToolSetDestroy(fn_toolbar& record, WsWindow set_id);

FN_TOOLGROUPREF FN_ToolGroupLookup(const fn_toolbar& record, uint16_t id);
FN_TOOLGROUPREF FN_ToolGroupOfSlot(const fn_toolbar& record, WsWindow set_id, int32_t slot);
FN_TOOLGROUPREF FN_ToolGroupOfItem(const fn_toolbar& record, const fn_toolitem& item); // null once released
FN_TOOLGROUPLIST FN_ToolSetGroups(const fn_toolbar& record, WsWindow set_id);
FN_TOOLGROUPLIST FN_ToolBarActiveGroups(const fn_toolbar& record);
FN_TOOLGROUPLIST FN_ToolBarGroupsIn(const fn_toolbar& record, WsWindow bar); // in FN_ToolGroupComp's order
KX_API bool FN_ToolGroupComp(const fn_toolgroup& first, const fn_toolgroup& second); // The first comes first.

// --- Places ------------------------------------------------------------------------------------------------

struct FN_TOOLTELL {
    bool resize = false; // FN_ToolBarFireResize, for a docked group
    bool change = false; // the codes Shown and Hidden
};
void FN_ToolGroupToggle(fn_toolbar& record, const FN_TOOLGROUPREF& group, FN_TOOLTELL tell);

// One group gets a window, one leaves its own, or the first takes that of the second.
void FN_ToolGroupPlace(fn_toolbar& record, const FN_TOOLGROUPREF& incoming, const FN_TOOLGROUPREF& outgoing);

void FN_ToolGroupDock(fn_toolbar& record, const FN_TOOLGROUPREF& group, FN_TOOLSIDE side, int32_t row,
                      int32_t offset);
void FN_ToolBarFloatAttach(fn_toolbar& record, const FN_TOOLGROUPREF& group); // It floats a docked one.
void FN_ToolGroupRaise(const fn_toolgroup& group);                            // its window and its controls

WsWindow FN_ToolBarSideWindow(const fn_toolbar& record, FN_TOOLSIDE side);
WsWindow FN_ToolGroupWindowByCaption(const fn_toolbar& record, std::u16string_view caption);
int32_t FN_ToolBarNextRow(const FN_TOOLGROUPLIST& groups); // the one after the last of theirs

// A window object that is no frame has its docked bars on its edges (ws_edges.h), and grows by them. A frame
// has them in its client area, from whose corner its scripts' places count.
bool FN_ToolBarLiesOnEdges(const fn_toolbar& record);

// Both give such a window the edges that its bars need now. The first is for bars that came, went or changed
// their size, and has it grow by a row for each bar at the right and the bottom; the second is for one that
// has moved.
void FN_ToolBarBuildFromMenu(fn_toolbar& record);
void FN_ToolBarShiftChildren(fn_toolbar& record);

// --- Layout ------------------------------------------------------------------------------------------------

struct FN_TOOLLAYOUT {
    bool repaint = false; // the bar windows
    bool if_pending = false;
    bool update_children = false; // The frame's children but the client are painted at once.
};
constexpr FN_TOOLLAYOUT FN_TOOLLAYOUT_PENDING = {.repaint = true, .if_pending = true};

// Places the bar windows in the area or the frame, and the client in what they leave.
KX_API void FN_ToolBarSizeRect(fn_toolbar& record, FN_TOOLLAYOUT how, std::optional<WsRect> area);
KX_API void FN_ToolBarSize(fn_toolbar& record, FN_TOOLLAYOUT how = {});
void FN_ToolBarInvalidate(
    fn_toolbar& record); // The next painting lays out; without a visible bar, this does.

// Places the groups and items of one bar window, and then tells of the groups that it had to push.
void FN_ToolBarLayoutBar(fn_toolbar& record, WsWindow bar, int32_t y_offset = 0);
void FN_ToolBarLayOutIfDue(fn_toolbar& record, WsWindow bar, int32_t y_offset = 0);
void FN_ToolGroupChanged(fn_toolgroup& group); // Its window's next painting lays it out.

// Where a docked group begins and ends along its row, as offsets count.
std::pair<int32_t, int32_t> FN_ToolGroupExtent(const fn_toolbar& record, const fn_toolgroup& group);

KX_API WsRect FN_ToolBarBorderSpace(const fn_toolbar& record); // Each member is that side's thickness.
WsRect FN_ToolBarFrameClientRect(const fn_toolbar& record);    // what the bars leave, on the screen

// The first replaces the bar's tips.
void FN_ToolBarAddTools(fn_toolbar& record, WsWindow bar);
void FN_ToolBarDeleteTools(fn_toolbar& record, WsWindow bar);

// A host that has taken a frame into its own keeps this in the frame's first word. If its object has the
// interface, it learns of the client's area.
struct FN_FRAME_HOST {
    void* reserved;
    KX_UNKNOWN* object;
};
struct IKX_ClientArea : KX_UNKNOWN {
    static constexpr KX_GUID IID = {
        0x00e541cd, 0xaf00, 0x11d1, {0xbb, 0x3e, 0x00, 0x00, 0x86, 0x09, 0x5d, 0xda}};

    virtual int32_t GetArea(WsRect* area) = 0;
    virtual int32_t SetArea(const WsRect* area) = 0;
};

// --- Items -------------------------------------------------------------------------------------------------

// These work on the items of a set that have the command. The first has them stand for the new command from
// now on when it gets a text. Without one they show that choice.
KX_API void FN_ToolItemSetItem(fn_toolbar& record, WsWindow set_id, uint16_t id, uint16_t new_id,
                               const std::optional<std::u16string>& text = {});
KX_API std::optional<uint16_t> FN_ToolItemSetState(fn_toolbar& record, WsWindow set_id, uint16_t id,
                                                   uint16_t state); // It gives the one before.
KX_API std::optional<uint16_t> FN_ToolItemGetState(const fn_toolbar& record, WsWindow set_id, uint16_t id);
KX_API void FN_ToolItemSetColor(fn_toolbar& record, WsWindow set_id, uint16_t id, FN_COLOR color);
KX_API std::optional<FN_COLOR> FN_ToolItemGetColor(const fn_toolbar& record, WsWindow set_id, uint16_t id);

KX_API void FN_ToolbarSortItems(fn_toolbar& record, fn_toolgroup& group, bool remove_spacers);
KX_API bool FN_ToolItemComp(const fn_toolitem& first, const fn_toolitem& second); // The first comes first.

FN_TOOLITEMREF FN_ToolItemAppend(fn_toolbar& record, fn_toolgroup& group);             // a plain button
void FN_ToolItemRelease(fn_toolbar& record, fn_toolgroup& group, FN_TOOLITEMREF item); // It ends `dropdown`.
// The item shows the command's stock image and this text.
void FN_ToolItemShowCommand(fn_toolbar& record, const fn_toolgroup& group, fn_toolitem& item,
                            uint16_t command, const std::u16string& text);
void FN_ToolItemSetCurrent(fn_toolbar& record, fn_toolitem& dropdown, fn_toolitem* choice);

FN_TOOLITEMREF FN_ToolItemFind(const fn_toolgroup& group, uint16_t id);
FN_TOOLITEMREF FN_ToolItemHitTest(const fn_toolgroup& group, WsPoint point);
bool FN_ToolItemArrowHitTest(const fn_toolbar& record, const fn_toolitem& item, WsPoint point);
int32_t FN_ToolItemWidth(const fn_toolbar& record, const fn_toolitem& item); // in a horizontal row

enum class FN_TOOLTEXT { Label, Tip };
std::u16string FN_ToolItemTextPart(std::u16string_view text, FN_TOOLTEXT part);

// It first opens the item's menus in thought, so that their scripts can enable it.
bool FN_ToolItemIsDisabled(fn_toolbar& record, const fn_toolitem& item);

// The WM_INITMENUPOPUP by which the frame hears that a cascade opens.
WsMessage FN_ToolBarOpeningMessage(const fn_toolbar& record, const rtmen& cascade);

// --- Images ------------------------------------------------------------------------------------------------

// The window of a set is asked for the image of a command by this message, unless it is a window object:
// wparam is the question, lparam the command, and 0 the answer that leaves it to FN_ToolItemMap.
constexpr uint32_t FN_WM_TOOL_QUERY = WM_USER + 30;
constexpr uintptr_t FN_TOOL_QUERY_IMAGE = 18;

KX_API uint16_t FN_ToolItemMap(uint16_t stock_id);
void FN_ToolItemLoadStockImage(fn_toolitem& item, WsWindow set_id, uint16_t stock_id);
KX_API void FN_ToolItemLoad(fn_toolbar& record, fn_toolitem& item, uint16_t stock_id);

// A stock picture, or a picture or icon of the application's libraries or of a file; empty when there is
// none.
FN_TOOLIMAGE FN_ToolItemLoadPicture(COB_THIS* ctx, const std::u16string& name, WsSize stock_size);
FN_TOOLIMAGE FN_ToolItemImageOf(WsBitmap bitmap); // Light grey is its background, and its greys are shades.
void FN_ToolItemDrawColor(fn_toolitem& item);     // It puts a patch of the item's colour on its image.

// --- Painting ----------------------------------------------------------------------------------------------

KX_API void FN_ToolBarPaint(WsWindow bar, WsDc dc, int32_t y_offset = 0);

// Paints an item in its rectangle and its state, over its share of the panel's background. It needn't be an
// item of any group.
KX_API void FN_ToolBarPaintItem(const fn_toolbar& record, const fn_toolitem& item, WsDc dc,
                                const FN_TOOLPANEL& panel);
void FN_ToolItemPaintClassic(const FN_TOOLMETRICS& metrics, WsFont font, const fn_toolitem& item, WsDc dc);

// Stores the state, also in the menu object, and paints just that item, if it is on a bar.
void FN_ToolItemRepaint(fn_toolbar& record, fn_toolitem& item, uint16_t state);
void FN_ToolBarForgetHotItem(fn_toolbar& record); // It is painted as it is without the mouse.

// --- Bar windows -------------------------------------------------------------------------------------------

// The groups of one side share a window of the first class; a floating group has one of the second.
constexpr char16_t FN_FIXED_BAR_CLASS[] = u"FNFIXEDBAR126";
constexpr char16_t FN_FLOAT_BAR_CLASS[] = u"FNFLOATBAR126";

KX_API void FN_ToolBarMouse(const WsMessage& message); // It also takes WM_TIMER and WM_MOUSELEAVE.
void FN_ToolBarCancelMode(WsWindow bar);
void FN_ToolBarDragBegin(fn_toolbar& record, const FN_TOOLGROUPREF& group, WsPoint on_screen);

// Without an answer the message is served as for a docked bar.
std::optional<intptr_t> FN_ToolBarFloatMessage(fn_toolbar& record, const WsMessage& message);

void FN_ToolBarFloatCreate(fn_toolbar& record, const FN_TOOLGROUPREF& group);
KX_API void FN_ToolBarSizeFloat(fn_toolbar& record, uint16_t id); // It fits the window to its items.
WsSize FN_ToolBarFloatLayoutSize(const fn_toolbar& record, const fn_toolgroup& group, int32_t width);
void FN_ToolBarFloatPlaceItems(fn_toolbar& record, const FN_TOOLGROUPREF& group);
void FN_ToolItemPlaceControl(const fn_toolitem& item, WsWindow bar, WsPoint at,
                             std::optional<WsSize> size = {});
