// The control descriptor: what the window system knows of a window, a control, a drawing object or a
// DataStore. It is filled from the object's fields, becomes a window, and is then the object's record in the
// session's registry (host/descriptors/fnactobj.h).
//
// Any event can destroy any control. So whoever sends a message or fires an event holds an FN_CTLREF: the
// descriptor and all its records then stay where they are. After such a call he asks `alive()`, since a
// descriptor that has been freed has no window and no instance, and its records are as new.
//
// A descriptor owns its texts, and is used on its session's thread only.
#pragma once

#include "host/descriptors/fnfields.h"
#include "host/resources/fnresource.h"
#include "os/os_assert.h"
#include "ws/ws_window.h"

#include <memory>
#include <vector>

// The families of classes, as far as code for all controls asks for them.
enum class FN_CTLKIND : uint32_t {
    None, // windows, group boxes and MDI clients
    Other,
    Button,
    Rowboard,
    DropDown,
    Edit,
    ListBox,
    Slider,
    UserObject,
    Drawing,
    Ole,
    RichText,
    ListView,
    TreeView,
};

// At most one record of each type. A record is made on first use, and keeps its address as long as the set.
class FN_RECORDS {
public:
    template <class Record>
    Record& get() {
        if (Record* found = find<Record>())
            return *found;
        return static_cast<Of<Record>&>(*slots_.emplace_back(std::make_unique<Of<Record>>())).record;
    }

    template <class Record>
    Record* find() const {
        for (const auto& slot : slots_) {
            if (slot->key == &KEY<Record>)
                return &static_cast<Of<Record>&>(*slot).record;
        }
        return nullptr;
    }

    // Ends each record, the latest first, and makes a new one in its place.
    void renew() {
        for (size_t index = slots_.size(); index--;)
            slots_[index]->renew();
    }

private:
    template <class Record>
    static inline char KEY;

    struct Slot {
        const char* key;

        explicit Slot(const char* type_key) : key(type_key) {}
        virtual ~Slot() = default;
        virtual void renew() = 0;
    };

    template <class Record>
    struct Of final : Slot {
        Record record{};

        Of() : Slot(&KEY<Record>) {}
        void renew() override {
            std::destroy_at(&record);
            std::construct_at(&record);
        }
    };

    std::vector<std::unique_ptr<Slot>> slots_;
};

struct FN_CTLDATA;
using FN_CTLREF = std::shared_ptr<FN_CTLDATA>;
using FN_CTLLIST = std::vector<FN_CTLREF>;

struct FN_CTLDATA : std::enable_shared_from_this<FN_CTLDATA> {
    COB_THIS* context = nullptr;
    uint16_t classId = 0; // the system class
    WeakHolder instance;  // A script can destroy it while the control lives.

    // What the fillers read from the instance.
    std::u16string className;
    uint32_t style = 0; // The window knows what it has for the present. Drawing objects use WS_VISIBLE alone.
    uint32_t exStyle = 0;
    // Its place, in pixels of the parent. A control is made with it, and a refresh leaves it alone while
    // there is a window, which knows the present place. A line has its two ends here.
    int32_t x = 0;
    int32_t y = 0;
    int32_t width = 0;
    int32_t height = 0;
    enums::border borderKind = enums::border::noborder;
    int32_t tabOrder = 0;
    int32_t accelerator = 0;
    int32_t transparency = 0; // per cent
    bool dragAuto = false;
    bool bringToTop = false;
    FN_COLOR backColor = 0;
    FN_COLOR textColor = 0;
    std::u16string text;
    std::u16string pointerName; // It is empty for the class's own pointer.
    std::u16string dragIcon;
    WsLogFont logFont; // Its height is FN_NO_FONT when the control has no font of its own.

    // The live control.
    WsWindow hwnd = 0;                   // Drawing objects never have one.
    WsWindow parentWnd = 0;              // It lies in this one; a drawing object is painted there.
    WsWindowProc savedWndProc = nullptr; // The class's own procedure, while the engine's has its place.
    FN_RESOURCE font;
    FN_RESOURCE bigIcon;
    FN_RESOURCE smallIcon;
    FN_RESOURCE backBrush;
    FN_RESOURCE cursor;
    FN_CTLLIST children; // of a window, user object or tab, in the order of its control array

    // The registry writes these.
    uint64_t registration = 0; // It counts up, and is 0 while the descriptor isn't listed.
    FN_CTLKIND kind = FN_CTLKIND::None;
    WsWindow owner = 0; // When this window object ends, so does the descriptor.
    // What closes a control that a script has opened, and whose instance is destroyed with it. Others have
    // none.
    bool (*closeOpened)(FN_CTLDATA& ctl) = nullptr;
    bool freed = false;

    // The class extension is whatever any code keeps with the live control, under a type of its own whose
    // destructor cleans up.
    FN_RECORDS classExt;

    // The class data (fnclassdata.h) is what the fields say. Whoever has another value for a field stores it
    // there, and refreshes the descriptor.
    template <class Record>
    const Record& data() const {
        return classData_.get<Record>();
    }
    template <class Record>
    Record& state() {
        return classExt.get<Record>();
    }

    bool alive() const { return !freed; }
    FN_FIELDS fields() const { return {context, instance.get()}; }
    WsRect rect() const { return WsRect::at({x, y}, {width, height}); }

    template <class... Classes>
    bool is(Classes... ids) const {
        return ((classId == ids) || ...);
    }

    intptr_t send(uint32_t number, uintptr_t wparam = 0, intptr_t lparam = 0) const {
        return ws_send(hwnd, number, wparam, lparam);
    }
    template <class Record>
    intptr_t send(uint32_t number, uintptr_t wparam, Record* record) const {
        return send(number, wparam, ws_address(record));
    }

    // Asks the window's own procedure. To `send`, a script's event could answer with anything, which must not
    // be taken for the size of something.
    intptr_t ask(uint32_t number, uintptr_t wparam = 0, intptr_t lparam = 0) const {
        const WsWindowProc procedure = savedWndProc ? savedWndProc : ws_window_proc(hwnd);
        return procedure && ws_is_window(hwnd) ? procedure(hwnd, number, wparam, lparam) : 0;
    }

private:
    friend FN_RECORDS& FN_ClassData(FN_CTLDATA& ctl); // It is for the fillers (fnfillers.h).

    mutable FN_RECORDS classData_; // A record that no filler has written is empty.
};

// --- Filling -----------------------------------------------------------------------------------------------
// A filler corrects fields that are out of range, and rounds places and sizes to whole pixels. It does that
// by plain stores, so no update follows and no script runs.

// Each gives a new descriptor, and null for a class that has none.
KX_API FN_CTLREF FN_FieldGetDescriptor(COB_THIS* ctx, OB_OBJECT* instance, uint16_t class_id);
KX_API FN_CTLREF FN_FieldGetCtl(COB_THIS* ctx, OB_OBJECT* instance); // by the instance's system class
KX_API FN_CTLREF FN_FieldGetWN(COB_THIS* ctx, OB_OBJECT* instance);

// Reads the fields again. The window, the resources and the class extension stay as they are.
KX_API bool FN_FieldGetRefresh(FN_CTLDATA& ctl);

// Ends what the class keeps for the live control, and with it the class data.
KX_API void FN_CtlDataFree(FN_CTLDATA& ctl);

// Reads place and size from four fields, of which it takes the first.
void FN_FieldGetPosition(FN_CTLDATA& ctl, uint32_t x);

constexpr int32_t FN_NO_FONT = -1;
constexpr int32_t FN_INVISIBLE = 100; // the greatest transparency

// A text of the application object; it is empty unless the application runs.
KX_API std::u16string FN_FieldGetAppString(COB_THIS* ctx, uint32_t field);

// Gives a window's menu object. One whose name is blank is destroyed instead, which runs scripts.
OB_OBJECT* FN_ResetUnnamedObject(COB_THIS* ctx, OB_OBJECT* window);
