// The three controls that drop a grid of cells from a toolbar item: buttons, a palette of commands, and
// colours. Any module may create them by the names of their classes, as children of the toolbar's frame and
// with the blocks below, which are needed only during the creation.
//
// The window that is created is an anchor without a size. It takes the focus, becomes the toolbar's
// `dropdown` and shows the grid in a pop-up. It ends when it loses the focus, or when a press on a cell is
// over.
#pragma once

#include "host/toolbars/fntool.h"
#include "shr/text/shr_string_object.h"

#include <span>

struct OsModule;

KX_API uint32_t FN_ColorCtlRegisterAll();
KX_API uint32_t FN_ColorCtlUnregisterAll();

enum class FN_DROPSIDE : uint16_t { Left = 1, Above, Right, Below };

// The toolbar item from which a grid drops.
struct FN_DROPSOURCE {
    fn_toolbar* toolbar = nullptr;
    WsWindow owner = 0; // It hears of the choice, and is the set of the item.
    uint16_t dropdown_id = 0;
    WsRect item_rect = {}; // on the screen
    FN_DROPSIDE side = FN_DROPSIDE::Below;
};

// --- Buttons -----------------------------------------------------------------------------------------------
// The owner gets WM_MENUSELECT as from a menu. The chosen button becomes the item's face, and its command is
// posted.

constexpr char16_t FN_BUTTON_GRID_CLASS[] = u"ButtonDD32_100";

// Without items it shows the commands. Their texts are the modules' resources "help\nlabel,tip" of the same
// number, or "label,tip" of the next.
struct ButtonDDCreateInfo {
    FN_DROPSOURCE source;
    int32_t columns = 0; // Below 1 there is one row.
    std::span<const FN_TOOLITEMREF> items = {};
    std::span<const uint16_t> ids = {};
    OsModule* module_a = nullptr;
    OsModule* module_b = nullptr; // for the commands from 600 to 1256
};

// --- The palette -------------------------------------------------------------------------------------------
// It works as the buttons do. They are the values "000" and up of the host's key "Palettes\Palette1", each
// "kind,anything,command,label,tip".

constexpr char16_t FN_PALETTE_CLASS[] = u"CPalette32_100";

// All results are negative on failure, and what is given comes with a reference.
struct IKX_SettingsKey : ShrObject {
    virtual int32_t ReadValue(const ShrString* name, ShrString** value) = 0;
};
struct IKX_SettingsStore : ShrObject {
    static constexpr KX_GUID IID = {
        0x00e541ac, 0xaf00, 0x11d1, {0xbb, 0x3e, 0x00, 0x00, 0x86, 0x09, 0x5d, 0xda}};
    static constexpr uint32_t FOR_READING = 0x20019;

    virtual int32_t Open(const ShrString* path, uint32_t access, IKX_SettingsKey** key) = 0;
};
struct IKX_Services : ShrObject {
    virtual int32_t GetService(const KX_GUID& interface, void** service) = 0;
};

struct CPaletteCreateInfo {
    FN_DROPSOURCE source;
    IKX_Services* context = nullptr;
};

// --- The colour well ---------------------------------------------------------------------------------------
// The item gets the chosen colour, and then the owner a FN_TOOL_COLOR_NOTIFY.

constexpr char16_t FN_WELL_CLASS[] = u"Well32_100";

// This WM_NOTIFY comes during the creation. An answer other than 0 withholds the transparent colour.
constexpr int32_t FN_WELL_OPENS = -1000;

struct WellCreateInfo {
    FN_DROPSOURCE source;
    FN_COLOR colour = 0; // The well stores the item's colour here.
};
