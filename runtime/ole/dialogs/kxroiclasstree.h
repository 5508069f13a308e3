// The registered classes in a tree view: under three roots the classes, and under each its members and its
// registration. A branch is filled when it is first opened.
#pragma once

#include "com/com_base.h"
#include "kx_export.h"
#include "ws/controls/views/ws_tree_view.h"

// Empties the trees, of which the second may be 0, and gives the first its roots, or else that one class,
// opened. The result is 0 or a packed failure; with `reload` they stay empty, and that is one.
KX_API int32_t KXROI_FindListLoadTree(WsWindow tree, WsWindow second, bool reload,
                                      const KX_GUID* only = nullptr);

// For TVN_ITEMEXPANDING. It also selects the item.
KX_API void KXROI_TreeViewExpand(WsWindow tree, const WsTreeNotify& notification);

// What a script would write for the selected item: a class's ProgID, or a dot and a member's name. It is null
// for other items, and good until the thread next calls one of the three.
KX_API const char16_t* KXROI_TreeViewGetPasteText(WsWindow tree);
KX_API void KXROI_TreeViewFreePasteText();
KX_API void KXROI_TreeViewCleanup(WsWindow tree);

// The dialog with such a tree of one class.
void KXROI_BrowseClasses(WsWindow owner, const KX_GUID& class_id);
