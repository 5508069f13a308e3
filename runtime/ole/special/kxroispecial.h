// Contents of an OLE control that need a handling of their own: .NET controls, and Ink pictures. The results
// are packed, as those of ole/hosting/kxroict.h, and the control may be null.
#pragma once

#include "ink/ink_files.h"
#include "ole/hosting/kxroict.h"

// --- .NET controls -----------------------------------------------------------------------------------------
// They come from the module "kxRTH126.dll". Without it the control keeps what it has.

KX_API int32_t KXROI_ControlInsert_XPS(KXROICONTROL* control);
KX_API int32_t KXROI_ControlInsert_WPF(KXROICONTROL* control);
KX_API int32_t KXROI_ControlActivate_DNET(KXROICONTROL* control, const KXROI_ACTIVATION& request);

// --- Ink pictures ------------------------------------------------------------------------------------------
// One control serves many cells. It is active in one of them, and paints the others. After each stroke its
// site gets the ink of the active one.

struct KXROI_INKCELL {
    KXROI_INKIDENTITY identity;
    std::u16string picture = {}; // a file; what is empty or can't be loaded shows nothing
    std::string_view ink = {};
};

constexpr auto KXROI_RELOAD_INK = static_cast<enums::oleverbkind>(98); // It only loads the cell.

struct KXROI_INKPAINT {
    KXROI_INKCELL cell;
    KXROI_SHOW target;
    WsSurface cache = {}; // The caller keeps it from call to call, and empties it when the cell changes.
};

enum class KXROI_INKPROPERTY : uint32_t {
    BackColor = 23,
    CollectionMode,
    DynamicRendering,
    EditingMode,
    Enabled,
    EraserMode,
    EraserWidth,
    SupportHighContrastInk,
    InkEnabled,
    MarginX,
    MarginY,
    MousePointer, // the id of a stock cursor, or 0
    SizeMode,
    InkAntiAliased,
    IgnorePressure = 38,
    InkColor,
    InkHeight,
    InkWidth,
    PenTip,
    InkTransparency = 44,
};

KX_API int32_t KXROI_ControlInsert_InkPic(KXROICONTROL* control);
// The code is 2 when the picture has become active in a cell, and none was before.
KX_API int32_t KXROI_ControlActivate_InkPic(KXROICONTROL* control, const KXROI_INKCELL& cell,
                                            const KXROI_ACTIVATION& request);
KX_API int32_t KXROI_ControlUpdate_InkPic(KXROICONTROL* control, KXROI_INKPROPERTY property, int32_t value);
KX_API int32_t KXROI_ControlShow_InkPic(KXROICONTROL* control, KXROI_INKPAINT& request);
KX_API int32_t KXROI_ControlSaveData_InkPic(KXROICONTROL* control);

// The first saves the active cell, and the second the one that was last drawn anew.
KX_API bool KXROI_ControlSaveInk_InkPic(KXROICONTROL* control, std::u16string_view file, InkFormat format,
                                        InkCompression compression);
KX_API bool KXROI_ControlSavePicture_InkPic(KXROICONTROL* control, std::u16string_view file, int32_t format,
                                            bool with_ink);
