// How the engine object of a Rowboard or a DataStore comes, is replaced and goes.
#include "classes/instances/obcreate.h"
#include "groups/loading/obliblist.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/run/fnsession.h"
#include "host/updates/fnrecreate.h"
#include "native/results/kxresultset.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "rowboard/fnrbcall.h"
#include "rowboard/fnsettings.h"
#include "shr/text/shr_text.h"
#include "ws/ws_menu.h"
#include "ws/ws_numbers.h"

namespace {

// An engine object together with the window that shows it. A window of 0 means that the object has
// none, and that its holder must destroy it.
struct Made {
    RbHandle object = 0;
    WsWindow window = 0;
};

// It lies in the class extension. An object that has a window ends with that, and any other with this.
struct Engine {
    COB_THIS* ctx = nullptr;
    WeakHolder instance;
    Made present;
    std::optional<Made> next; // The control is being made anew for this.

    ~Engine() { let_go(); }

    // Takes the handle off the instance before the object goes, so that the instance doesn't keep
    // the handle of a destroyed object.
    void let_go() {
        if (instance)
            FN_RowboardSetEngineObject(ctx, instance.get(), 0);
        // The exchange empties `present` first. A second call, such as the destructor's after a
        // replacement, therefore can't destroy the same object again.
        if (const Made old = std::exchange(present, {}); !old.window)
            fn_rb(rbpos::destroy, old.object);
    }
};

uint32_t object_field(const FN_CTLDATA& ctl) {
    return ctl.is(classes::datastore) ? fields::datastore::object : fields::rowboard::object;
}

// A Rowboard needs a window in every case, a DataStore only while the setting asks for one. Where
// this is false, a window of 0 is no failure.
bool needs_window(const FN_CTLDATA& ctl) {
    return !ctl.is(classes::datastore) || FN_GetDataStoreHWNDUsage();
}

// The session's libraries, as the engine takes them.
struct Libraries {
    explicit Libraries(COB_THIS* ctx) : names(ob_own(ctx, ob_get_liblist(ctx, &count))) {}

    // This must stand before `names`. Members are initialised in the order of their declaration,
    // so the 0 is set first and ob_get_liblist then writes the count over it. The other way round,
    // the 0 would wipe out the count.
    uint32_t count = 0;
    PoolPtr<char16_t*> names;
};

// Boxes in the title bar need a system menu to appear, but one that wasn't asked for mustn't close the
// control.
WsWindow make_window(WsCreation creation, RbHandle object) {
    const uint32_t style = creation.style;
    // WS_CAPTION consists of two bits, WS_BORDER and WS_DLGFRAME. A window with only a border has
    // one of them, so the test compares with the whole value instead of asking for any bit.
    const bool lends_menu = style & (WS_MINIMIZEBOX | WS_MAXIMIZEBOX) && !(style & WS_SYSMENU) &&
                            (style & WS_CAPTION) == WS_CAPTION;
    creation.style |= lends_menu ? WS_SYSMENU : 0;
    const WsWindow window = fn_rb(rbpos::make_window, &creation, object);
    if (window && lends_menu)
        ws_enable_menu_item(ws_system_menu(window), ws_by_command(SC_CLOSE), false);
    return window;
}

// Takes the first source that applies: the control's own syntax, then a name without a point,
// which is looked up in the session's libraries, then a report file. "orders" is looked up,
// "orders.hvr" is opened as a report, and "orders.txt" gives 0, as does an empty name. The last
// point counts, so "a.b.hvr" is a report as well.
RbHandle object_named_by(FN_CTLDATA& ctl) {
    const auto& data = ctl.data<FN_ROWBOARD_DATA>();
    const std::u16string& name = data.data_object;
    if (data.syntax)
        return fn_rb(rbpos::create, data.syntax->c_str(), nullptr, ctl.context);
    const size_t point = name.rfind(u'.');
    if (point == name.npos) {
        const Libraries libraries(ctl.context);
        return name.empty()
                   ? 0
                   : fn_rb(rbpos::by_name, libraries.names.get(), libraries.count, name.c_str(), ctl.context);
    }
    if (!shr_names_equal(name.substr(point), u".hvr"))
        return 0;
    const RbHandle object = fn_rb(rbpos::from_report, name.c_str(), ctl.context);
    // A report takes two calls with the same file name: one makes the object, and this one deals
    // with its rows.
    fn_rb(rbpos::report_rows, object, name.c_str());
    return object;
}

void attach(FN_CTLDATA& ctl, RbHandle object) {
    COB_THIS* ctx = ctl.context;
    FN_RowboardSetEventMask(ctl, object);
    // The number that comes back is what the script's child object gets below, so the engine has
    // to be attached before that field is set.
    const uintptr_t storage = fn_rb(rbpos::attach, object, ctl.instance.get(), ctx);
    if (ctl.is(classes::datastore))
        fn_rb(rbpos::set_notify, object, fndsNotify);
    OB_OBJECT* member = nullptr;
    if (ob_instantiate_child_object(ctx, ctl.instance.get(), classes::rbobject, object_field(ctl), &member))
        ob_set_longptr_field(ctx, member, fields::rbobject::engineobject, storage);
}

} // namespace

// --- Controls ----------------------------------------------------------------------------------------------

bool FN_RowboardCreateControl(FN_CTLDATA& ctl, const WsCreation& creation) {
    // Without the engine a DataStore still counts as created, only with no object, while a
    // Rowboard fails.
    if (!FN_RowboardEngineLoad())
        return ctl.is(classes::datastore);
    Engine& engine = ctl.state<Engine>();
    Made made = engine.next.value_or(Made{});
    // What FN_RowboardChange left in `next` is taken over with its finished window; without it,
    // object and window are made here. The exchange empties `next`, so that a later recreation for
    // another reason doesn't take the same object a second time.
    if (!std::exchange(engine.next, std::nullopt)) {
        made.object = object_named_by(ctl);
        made.window = needs_window(ctl) ? make_window(creation, made.object) : 0;
        // No window will end this object, so it is destroyed here. Its handle becomes 0 in the
        // same step, which keeps the code below from attaching it.
        if (needs_window(ctl) && !made.window)
            fn_rb(rbpos::destroy, std::exchange(made.object, 0));
    }
    // The old object goes only when its successor is there. This must come before the assignments,
    // because let_go works with the old context, instance and object, and before the new handle is
    // set on the instance, because let_go sets that to 0.
    engine.let_go();
    engine.ctx = ctl.context;
    engine.instance = ctl.instance;
    engine.present = made;
    ctl.hwnd = made.window;
    if (ctl.instance)
        FN_RowboardSetEngineObject(ctl.context, ctl.instance.get(), made.object);
    if (made.object && ctl.instance && FN_RtActive(ctl.context))
        attach(ctl, made.object);
    // Both setters find the object through `present`, so they have to follow its assignment. They
    // run for each new object, so the control's settings are carried over to a replacement.
    if (ctl.is(classes::rowboard)) {
        FN_RowboardSetToolBarActivation(ctl, ctl.data<FN_ROWBOARD_DATA>().toolbar_activation);
        FN_RowboardSetTransparency(ctl, ctl.transparency);
    }
    return true;
}

// Takes over `object` whatever the outcome: it is destroyed here on a failure, and otherwise
// passed on to FN_RowboardChange. A caller must not use or destroy the handle afterwards.
bool FN_RowboardReplaceObject(COB_THIS* ctx, OB_OBJECT* instance, RbHandle object) {
    if (const Libraries libraries(ctx); libraries.names)
        fn_rb(rbpos::set_libraries, object, libraries.names.get(), libraries.count);
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    WsWindow window = 0;
    if (ctl && needs_window(*ctl)) {
        // The fields and the place are fetched before FN_CtlCreation, which describes the new
        // window from the control.
        FN_FieldGetRefresh(*ctl);
        if (!ctl->is(classes::datastore)) // which has a window but no place
            FN_FieldGetPosition(*ctl, fields::dragobject::x);
        WsCreation creation = FN_CtlCreation(*ctl, ctl->parentWnd);
        // The old window still exists at this point. The new one stays hidden, or both would show
        // until the control is made anew.
        creation.style &= ~WS_VISIBLE;
        window = make_window(creation, object);
    }
    // A DataStore that needs no window passes with a window of 0. For the others 0 means that the
    // engine couldn't make one.
    if (!ctl || (needs_window(*ctl) && !window)) {
        fn_rb(rbpos::destroy, object);
        return false;
    }
    FN_RowboardChange(ctx, ctl->instance.get(), window, object);
    return true;
}

// Doesn't exchange anything itself: it leaves the pair in `next` and has the control recreated,
// and FN_RowboardCreateControl picks the pair up there. A window of 0 is accepted for a DataStore
// only.
void FN_RowboardChange(COB_THIS* ctx, OB_OBJECT* instance, WsWindow window, RbHandle object) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    if (ctl && (window || ctl->is(classes::datastore))) {
        ctl->state<Engine>().next = {object, window};
        FN_CtlRecreateControl(*ctl);
    } else {
        ws_destroy_window(window);
        fn_rb(rbpos::destroy, object);
    }
}

void FN_RowboardStyleChanged(FN_CTLDATA& ctl) {
    fn_rb(rbpos::set_style, ctl.hwnd, ctl.style);
}

void FN_RowboardSetTransparency(FN_CTLDATA& ctl, int32_t percent) {
    fn_rb(rbpos::set_transparency, ctl.state<Engine>().present.object, percent);
}

void FN_RowboardSetToolBarActivation(FN_CTLDATA& ctl, int32_t activation) {
    fn_rb(rbpos::set_toolbar_activation, ctl.state<Engine>().present.object, activation);
}

// --- Script functions --------------------------------------------------------------------------------------

uint32_t fnrbCreate(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, const char16_t* text, std::optional<FnRef> told) -> int16_t {
        if (!FN_ActObjFromInstance(ctx, self.instance))
            return -1;
        RbErrors errors = {};
        // The engine gets the error buffer only when the script gave a variable to receive the
        // text.
        const RbHandle object = fn_rb(rbpos::create, text, told ? &errors : nullptr, ctx);
        // A build may bring the functions later, but a script can't wait for them. A change that sets nothing
        // tells which are missing.
        const std::u16string missing = object ? fn_rb(rbpos::modify, object, u"") : u"";
        if (object && missing.empty())
            return FN_RowboardReplaceObject(ctx, self.instance, object) ? 1 : -1;
        // `missing` is a string of its own, so its text is still there once the object is gone.
        fn_rb(rbpos::destroy, object);
        // An object that came about but lacks functions is reported by their names, a text that
        // made no object by its mistakes. The variable isn't touched after success, nor when only
        // the replacement failed.
        if (told)
            told->set(FnText(object ? missing.c_str() : errors.data()));
        return -1;
    });
}

uint32_t fnCreateRBFromRS(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, OB_OBJECT* source) -> int16_t {
        const Counted<IKX_ResultSet> table = source ? kx_get_result_set(ctx, source) : nullptr;
        RbHandle made = 0;
        // A null source and one without a result set both end as RB_FAILED. Negative statuses go
        // to the script as they are, and `made` is used only after the others.
        const RbStatus status = table ? fn_rb(rbpos::from_result_set, ctx, table.get(), &made) : RB_FAILED;
        if (status < 0)
            return static_cast<int16_t>(status);
        return FN_RowboardReplaceObject(ctx, self.instance, made) ? 1 : -1;
    });
}

// A session without a task, as that of a build, has no registry. Its DataStores have no engine object.
uint32_t fnDataStoreCreate(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self) -> int16_t {
        // A DataStore that is already registered answers 1 again and isn't made twice.
        if (!ctx->taskinfo || FN_ActObjFromInstance(ctx, self.instance))
            return 1;
        const FN_CTLREF ctl = FN_FieldGetDescriptor(ctx, self.instance, classes::datastore);
        if (!ctl || !FN_CtlCreate(*ctl, 0))
            return -1;
        FN_CtlSubclass(*ctl);
        // Registered last, so that a failed creation leaves no entry for FN_ActObjFromInstance to
        // find.
        FN_ActObjRegister(ctl, 0);
        return 1;
    });
}

uint32_t fnDataStoreDestroy(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self) -> int16_t {
        const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, self.instance);
        if (!ctl)
            return -1;
        // The window goes first and takes its engine object along. Where there is none, the object
        // ends with the Engine in the control's extension. The control is released last, because
        // its fields are still needed for the child object.
        ws_destroy_window(ctl->hwnd);
        if (OB_OBJECT* member = ctl->fields().object(fields::datastore::object))
            ob_destroy_obinst(ctx, member);
        FN_CtlRelease(ctl);
        return 1;
    });
}
