// What the operations of an OLE control are asked with.
#pragma once

#include "com/com_base.h"
#include "kx_context.h"
#include "ole/hosting/kxroisite.h"
#include "ws/draw/ws_dc.h"

class KXROISTORAGE;

// Longer ones are cut, since an object only shows them. Names that are looked for stay whole.
constexpr size_t KXROI_LONGEST_HOST_NAME = 127;

// For code 85 the object has locked itself in place, and for 86 unlocked.
using KXROI_CALLBACK = void (*)(uint32_t code, void* data);

struct KXROI_CONTROLCREATE {
    std::u16string display_name = {};
    std::u16string application_name = {};
    std::u16string class_name = {};
    KXROI_CALLBACK callback = nullptr;
    void* callback_data = nullptr;
    COB_THIS* ctx = nullptr;
    OB_OBJECT* instance = nullptr;
    Counted<IROIControlSite> site = {};
};

struct KXROI_ACTIVATION {
    enums::oleverbkind kind;
    int16_t verb = 0;    // for olenumberedverb!
    WsWindow window = 0; // Without one, the site gives it and the place.
    WsRect place = {};   // in tenths of a millimetre
    const WsMessage* message = nullptr;
};

std::optional<int32_t> KXROI_VerbOf(const KXROI_ACTIVATION& request); // None for a kind that is no verb.
WsRect KXROI_PixelsOf(const WsRect& tenths);

struct KXROI_VERBMENU {
    bool is_selected;
    bool adds_verbs = false;
    WsMenu menu = 0;
    uint16_t position = 0;
    uint16_t first_command = 0;
    uint16_t last_command = 0;
};

// Where an object is kept: in a member of the storage. Without a storage the name is that of a file, and a
// new object stays in memory.
struct KXROI_PLACE {
    std::u16string name = {};
    KXROISTORAGE* storage = nullptr;
};

struct KXROI_INSERT {
    std::optional<std::u16string> file = {}; // Without one the user is asked.
    std::u16string item = {};
    bool as_link = false;
    KXROI_PLACE place = {};
    WsWindow owner = 0;
};

struct KXROI_OPEN {
    KXROI_PLACE place;
    bool may_convert = false; // a file of OLE 1
};

// What the user has chosen in the dialog Insert Object.
struct KXROI_INSERTCHOICE {
    enum Kind { NewObject, Control, File, Link };
    Kind kind = NewObject;
    KX_GUID class_id = {};
    std::u16string file = {};
    bool as_icon = false;
    WsSurface icon = {}; // with its label; it may be empty
};
// The result is 0, 1 when it is cancelled, or a code.
int32_t KXOLE_InsertObjectDialog(WsWindow owner, KXROI_INSERTCHOICE* choice);

struct KXROI_SHOW {
    WsDc dc;
    WsRect rect;
    // The object then draws itself, at the device's own resolution, and also one that is active in place,
    // which otherwise shows itself in its own window.
    bool is_printing = false;
};
