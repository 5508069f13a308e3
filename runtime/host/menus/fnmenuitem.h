// The records that connect the items of live menus with their menu objects, and a session's registry of them.
//
// One object has a record for each place where it stands: in bars, and in pop-up menus that are open. Any
// script can end any record, so lists are copies, and an ended record does nothing when it is changed.
#pragma once

#include "host/descriptors/fnfields.h"
#include "host/menus/fnmenurenderer.h"

#include <functional>

constexpr uint32_t FN_MENU_TYPE_MASK = 0x6B64; // the parts of a record's flags
constexpr uint32_t FN_MENU_STATE_MASK = 0x108B;

constexpr uint16_t FN_FIRST_MENU_ID = 10001;

struct rtmen {
    COB_THIS* context = nullptr;
    RootHolder menu_object; // A script can destroy it while the item lives.

    WsWindow owner = 0;     // It is 0 until the window has been created.
    WsMenu menu_bar = 0;    // the top of its tree: a bar, or the menu that PopMenu shows
    WsMenu parent_menu = 0; // It holds the item; 0 when the record has ended.
    WsMenu popup = 0;       // of a cascade
    uint16_t id = 0;        // Cascades and separators have none.
    bool in_bar = false;    // It is an item of the bar itself.
    bool transient = false; // PopMenu has made it.

    std::u16string text;
    std::u16string tag;
    uint32_t flags = 0; // MF_...
    uint32_t shortcut = 0;
    bool visible = true;
    bool animation = false;
    FN_MENU_RENDERER renderer; // The items of one menu share it; it is null for the classic look.

    bool alive() const { return parent_menu; }
    bool enabled() const { return !(flags & MF_GRAYED); }
    bool is_cascade() const { return flags & MF_POPUP; }
    bool is_separator() const { return flags & MF_SEPARATOR; }
    void set_flag(uint32_t flag, bool on) { flags = on ? flags | flag : flags & ~flag; }
    FN_FIELDS fields() const { return {context, menu_object.get()}; }

    // The id that the window layer knows: a cascade's is the handle of its pop-up.
    uint32_t item_id() const { return is_cascade() ? popup : id; }
    WsMenuItem item() const;
};

using FN_MENUREF = std::shared_ptr<rtmen>;
using FN_MENULIST = std::vector<FN_MENUREF>;
using FN_MENUTEST = std::function<bool(const rtmen&)>;

// --- The registry ------------------------------------------------------------------------------------------
// Records are listed as they were registered, which for those of one menu is their order in it.

void FN_MenuItemRegister(const FN_MENUREF& item);

// Ends records, and destroys the pop-ups of hidden cascades, which no menu holds. The other menus live on
// with plain items. The result keeps the menu objects until FN_MenuItemFree, which runs scripts, or its own
// end.
FN_MENULIST FN_MenuUnregister(COB_THIS* ctx, const FN_MENUTEST& test);
void FN_MenuItemFree(const FN_MENULIST& ended);

FN_MENULIST FN_MenuItemFind(COB_THIS* ctx, const FN_MENUTEST& test);
FN_MENULIST FN_MenuItemsOfTree(COB_THIS* ctx, WsMenu menu_bar);
FN_MENULIST FN_MenuItemsOfMenu(COB_THIS* ctx, WsMenu parent_menu); // hidden ones too
FN_MENULIST FN_MenuItemsOfInstance(COB_THIS* ctx, OB_OBJECT* object);

// Each gives the first that fits, or null.
FN_MENUREF FN_MenuItemFindFirst(COB_THIS* ctx, const FN_MENUTEST& test);
FN_MENUREF FN_MenuItemFromId(COB_THIS* ctx, uint32_t command);
FN_MENUREF FN_MenuItemFromPopup(COB_THIS* ctx, WsWindow window, WsMenu popup);
FN_MENUREF FN_MenuItemFromInstance(COB_THIS* ctx, OB_OBJECT* object);
FN_MENUREF FN_MenuItemFromSelection(COB_THIS* ctx, WsWindow window, uintptr_t wparam,
                                    WsMenu menu); // WM_MENUSELECT

// Makes a renderer for a menu, and sends it the menu's WM_MEASUREITEM and WM_DRAWITEM as long as it lives.
FN_MENU_RENDERER FN_MenuNewRenderer(COB_THIS* ctx, WsMenu menu, FN_MENU_PLACE place,
                                    const FN_MENU_LOOK& look);
FN_MENU_RENDERER FN_MenuRenderer(COB_THIS* ctx, WsMenu menu); // null for a classic menu

// --- Live items --------------------------------------------------------------------------------------------
// Changing an item of a bar can resize its window, and so run scripts.

// How many visible items of its own menu stand before it. What a maximised sheet adds to a bar isn't counted.
uint32_t FN_MenuItemPosition(const rtmen& item);

void FN_MenuItemShow(rtmen& item, bool visible);
bool FN_MenuItemEnable(rtmen& item, bool enabled); // False when its menu is gone.
bool FN_MenuItemCheck(rtmen& item, bool checked);  // False unless the mark can be seen.

// The renderer learns the picture and the title from the item's object.
void FN_MenuItemLoadPicture(const rtmen& item);
void FN_MenuItemShowTitle(const rtmen& item);
