// The registered classes, as the dialogs list them: their names, servers and pictures.
#pragma once

#include "com/com_classes.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_input.h"

struct KXROI_CLASS {
    KX_GUID id;
    std::u16string name;
    std::u16string server = {}; // the file, without a command's arguments; none for the engine's own
};
using KXROI_CLASSES = std::vector<KXROI_CLASS>;

enum class KXROI_CLASSKIND { Control, Insertable, Programmable };

// They are in the order of their names. A class whose server isn't there is left out. The insertable ones
// take in the servers of the older kind, and have no name and no id twice.
KXROI_CLASSES KXROI_EnumRegisteredClasses(KXROI_CLASSKIND kind, std::span<const KX_GUID> excluded = {});

// What can be inserted: those, and the engine's own classes, which nobody has to register.
KXROI_CLASSES KXROI_EnumOfferedClasses(KXROI_CLASSKIND kind, std::span<const KX_GUID> excluded = {});

std::u16string KXROI_UserTypeOfClass(const KX_GUID& class_id); // It is empty for one without a name.

// --- Pictures ----------------------------------------------------------------------------------------------

WsSurface KXROI_StockImage(std::u16string_view name, WsSize size);

// That of the key "ToolboxBitmap32", which the user's settings keep from the first time on. It is empty for a
// class without the key.
WsSurface KXROI_ToolboxBitmap(const KX_GUID& class_id);

// The icons of a module, which isn't loaded for that, or the one that a picture file is.
std::vector<WsSurface> KXROI_IconsOfFile(const std::u16string& file);

struct KXROI_ICON {
    WsSurface image;
    std::u16string label;
    std::u16string source = {}; // the file that has it
    uint32_t index = 0;
};
KXROI_ICON KXROI_IconOfClass(const KX_GUID& class_id); // by its key "DefaultIcon", or else a plain one

// That of its class, with the file's name. A file without a class has its own icon, or else that of its
// program.
KXROI_ICON KXROI_IconOfFile(const std::u16string& file);

// The icon becomes the first one of the file, and keeps its label. It stays when the file has none.
bool KXROI_TakeFirstIcon(const std::u16string& file, KXROI_ICON* icon);

// The first word of the command that opens files with that extension.
std::u16string KXROI_ProgramOfFile(const std::u16string& file);

class KXROI_WAITCURSOR {
public:
    KXROI_WAITCURSOR() = default;
    KXROI_WAITCURSOR(const KXROI_WAITCURSOR&) = delete;
    ~KXROI_WAITCURSOR() { ws_set_cursor(before_); }

private:
    const WsCursor before_ = ws_set_cursor(ws_stock_cursor(IDC_WAIT));
};
