// For the painters of a development environment: tools in which windows, menus, toolbars and controls are
// drawn, and which have toolbars of their own.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "host/toolbars/fntool.h"

// --- Toolbars: the record ----------------------------------------------------------------------------------

// The window itself shows the groups: its procedure calls FN_ToolBarPaint and FN_ToolBarMouse.
KX_API FN_TOOLBARREF FN_ToolBarInitForMenuPainter(WsWindow window);
KX_API void FN_ToolBarSetFrame(fn_toolbar& record, WsWindow frame);
// The items take their states from the frame's menu. With `reset` none stays down or hot.
KX_API void FN_ToolBarInitMenu(fn_toolbar& record, bool reset);

// --- Toolbars: groups --------------------------------------------------------------------------------------

KX_API WsWindow FN_ToolGroupFind(const fn_toolbar& record, uint16_t id);
KX_API fn_toolgroupdef FN_ToolGroupInfo(const fn_toolbar& record, uint16_t id);
KX_API uint16_t FN_ToolGroupFirst(fn_toolbar& record); // A walk over the active groups ends with 0.
KX_API uint16_t FN_ToolGroupNext(fn_toolbar& record);
KX_API void FN_ToolGroupSetClass(fn_toolbar& record, uint16_t id, FN_TOOLSET kind);
KX_API void FN_ToolGroupEnable(fn_toolbar& record, uint16_t id, bool enable);
KX_API void FN_ToolGroupReset(fn_toolbar& record, uint16_t id); // All its buttons come up.

// --- Toolbars: items ---------------------------------------------------------------------------------------

struct fn_toolitemdef {
    FN_TOOLKIND kind = FN_TOOLKIND::Button;
    uint16_t id = 0;
    std::u16string class_name = {}; // of an own control
    WsWindow window = 0;            // a given control
    uint32_t style = 0;
    WsSize size = {}; // Without one a control is stretched across the bar.
    uint16_t dropdown_id = 0;
    std::array<uintptr_t, 2> dropdown_info = {};
};

// Without a bitmap an item shows the stock image of its command. Both give null for an unknown group.
KX_API FN_TOOLITEMREF FN_ToolItemAddBitmap(fn_toolbar& record, uint16_t group, uint16_t id,
                                           const std::u16string& text, WsOwned bitmap = {});
KX_API FN_TOOLITEMREF FN_ToolItemAddControl(fn_toolbar& record, uint16_t group,
                                            const fn_toolitemdef& definition, const std::u16string& text);

// A command's items change in one set, or for FN_ToolItemReplace in all with the set 0.
KX_API void FN_ToolItemReplace(fn_toolbar& record, WsWindow set_id, uint16_t id, uint16_t new_id,
                               const std::u16string& text);
KX_API bool FN_ToolItemDisabled(fn_toolbar& record, WsWindow set_id, uint16_t id);
KX_API WsWindow FN_ToolItemHwndFirst(fn_toolbar& record, WsWindow set_id, uint16_t id); // of their controls
KX_API WsWindow FN_ToolItemHwndNext(fn_toolbar& record, WsWindow set_id, uint16_t id);

// Whole classic faces. An odd id asks for the pressed face of the even one below it.
KX_API WsOwned FN_ToolItemGetBitmap(const fn_toolbar& record, uint16_t stock_id, const std::u16string& text,
                                    WsOwned bitmap = {});
KX_API void FN_ToolItemDrawStock(const fn_toolbar& record, WsDc dc, WsPoint at, const std::u16string& name);

// Sends each stock picture's name as lparam, and gives their number plus one.
KX_API uint32_t FN_ToolItemListStock(WsWindow window, uint32_t message);

// --- Menus and controls ------------------------------------------------------------------------------------

// Without an owner no records are kept: the items are plain, and the bar is the caller's. It gives 0 when the
// bar can't be built.
KX_API WsMenu FN_MenuBarCreate(COB_THIS* ctx, OB_OBJECT* menu, WsWindow owner, bool right_to_left);

KX_API FN_CTLREF FN_FieldGetUO(COB_THIS* ctx, OB_OBJECT* instance); // FN_FieldGetCtl for a user object
KX_API void FN_CtlRecreate(COB_THIS* ctx, WsWindow window); // with the style that its fields ask for now

KX_API uint32_t FN_SysEvtCount(); // of the system events, which FN_SysEvtNameSorted names

// --- Pictures ----------------------------------------------------------------------------------------------

// The ids and names of stock pictures. They are 0 and null where there is none.
KX_API uint16_t FN_ResGetBitmapID(std::u16string_view name);
KX_API uint16_t FN_ResGetIconID(std::u16string_view name);
KX_API const char16_t* FN_ResGetBitmapName(uint32_t index);

KX_API FN_RESOURCE FN_ResCreateIcon(COB_THIS* ctx, OsHandle window, const std::u16string& name);
KX_API bool FN_ResDestroy(COB_THIS* ctx, OsHandle handle); // gives one reference back
// Pictures for the faces of buttons. In a bitmap light grey has become the face's colour. What comes from an
// icon lies on that colour, and is never shared. With a stock name both are tried.
KX_API FN_RESOURCE FN_ResCreateBitmap3D(COB_THIS* ctx, const std::u16string& name,
                                        FN_NAMES names = FN_NAMES::All);
KX_API FN_RESOURCE FN_ResCreateBitmapFromIcon(COB_THIS* ctx, const std::u16string& name, WsSize size,
                                              FN_NAMES names = FN_NAMES::All);
KX_API FN_RESOURCE FN_ResCreateStockBitmap(COB_THIS* ctx, const std::u16string& name, WsSize icon_size);

// The colour that stands for "nothing" in the cached bitmap of that name; 0 when there is none.
KX_API FN_COLOR FN_ResGetTransColor(COB_THIS* ctx, const std::u16string& name, bool for_buttons);
