// The process's binding to the row engine, and the way from a script's instance to its engine object.
#include "classes/queries/obclassinfo.h"
#include "host/descriptors/fnactobj.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/kxroi.h"
#include "os/os_module.h"
#include "rowboard/fnrbcall.h"
#include "shr/files/shr_profile.h"
#include "shr/text/shr_text.h"

#include <mutex>

namespace {

// The lock keeps loading and unloading apart. Readers of the function tables don't take it, which
// is why those pointers are atomic.
struct RowboardEngineBinding {
    std::mutex lock;
    // Null as long as no load has succeeded, and again after an unload.
    OsModule* module = nullptr;
    std::atomic<RbFunctions*> functions[std::size(RB_CREATE_FUNCTIONS)] =
        {}; // They are read without the lock.
    std::atomic<bool> data_store_windows = false;
} binding;

// The default depends on the host: NO on a server, YES elsewhere. A text in the setting that
// doesn't equal YES counts as no.
void FN_ReadDataStoreUseHwnd() {
    const std::u16string setting =
        shr_profile_get_string(settings::data_store_windows, KXROI_IsServerHosted() ? u"NO" : u"YES");
    binding.data_store_windows = shr_names_equal(setting, u"YES");
}

// The underlying object of an instance is its engine object. This bit beside it spares the commonest calls
// the look at their class.
constexpr uintptr_t IS_CHILD = uintptr_t{1} << 32;

} // namespace

// --- The engine --------------------------------------------------------------------------------------------

OsModule* FN_RowboardEngineLoad() {
    // Held from the check to the end, so two threads can't both load the engine. The later one
    // finds the module and returns it.
    const std::lock_guard locked(binding.lock);
    if (binding.module)
        return binding.module;
    FN_ReadDataStoreUseHwnd();
    OsModule* module = os_module_load(RB_MODULE);
    void* external = module ? os_module_symbol(module, RB_CREATE_FUNCTIONS[0]) : nullptr;
    void* semantic = module ? os_module_symbol(module, RB_CREATE_FUNCTIONS[1]) : nullptr;
    // Both create functions must be found before either is called. After a failure binding.module
    // is still null, so a later call tries again from the start.
    if (!external || !semantic) {
        os_module_release(module);
        return nullptr;
    }
    os_module_pin(external); // Windows and bound routines keep addresses in it.
    // The tables have to be stored before the fn_rb call below, which goes through them.
    binding.functions[0] = reinterpret_cast<RbCreateFunctions>(external)();
    binding.functions[1] = reinterpret_cast<RbCreateFunctions>(semantic)();
    fn_rb(rbpos::datastore_windows, binding.data_store_windows.load());
    // Set last, so a module recorded here has both tables in place.
    return binding.module = module;
}

void FN_RowboardEngineUnload() {
    const std::lock_guard locked(binding.lock);
    // The order matters: the engine's own release calls need the tables, and the tables lie in the
    // module, so the module goes last.
    fn_rb(rbpos::release_external);
    fn_rb(rbpos::release_semantic);
    for (std::atomic<RbFunctions*>& functions : binding.functions)
        functions = nullptr;
    os_module_release(std::exchange(binding.module, nullptr));
}

// Null before a load and after an unload. The acquire pairs with the store of the pointer, so a
// reader who sees the table also sees what its creation wrote.
RbFunctions* FN_RowboardFunctions(RbInterface interface) {
    return binding.functions[static_cast<size_t>(interface)].load(std::memory_order_acquire);
}

uint32_t FN_GetDataStoreHWNDUsage() {
    return binding.data_store_windows;
}

// --- Objects -----------------------------------------------------------------------------------------------

void FN_RowboardSetEngineObject(COB_THIS* ctx, OB_OBJECT* instance, RbHandle object) {
    // The class is looked up once here and kept as bit 32, above the handle. A child with handle
    // 0x25 is stored as 0x100000025, any other instance as 0x25.
    const bool is_child = ob_get_obinst_system_class(ctx, instance) == classes::rowboardchild;
    ob_set_underlying_object(ctx, instance, reinterpret_cast<void*>(object | (is_child ? IS_CHILD : 0)));
}

// The cast drops the upper half of the word. If nothing was lost, the handle is returned without
// asking the engine; a null instance gives 0 in this way.
RbHandle FN_RowboardEngineObject(COB_THIS* ctx, OB_OBJECT* instance) {
    const auto word =
        reinterpret_cast<uintptr_t>(instance ? ob_get_underlying_object(ctx, instance) : nullptr);
    const auto object = static_cast<RbHandle>(word);
    if (word == object)
        return object;
    // Upper bits other than the child bit give 0. A child's handle counts only while the engine
    // confirms it for the child's window.
    const bool is_child = word == (object | IS_CHILD);
    return is_child && fn_rb(rbpos::is_child, object, FN_RBGetHandle(ctx, instance)) ? object : 0;
}

WsWindow FN_RBGetHandle(COB_THIS* ctx, OB_OBJECT* instance) {
    // A child keeps its window in a field of the instance, so it needs no control descriptor.
    if (instance && ob_get_obinst_system_class(ctx, instance) == classes::rowboardchild)
        return static_cast<WsWindow>(ob_get_longptr_field(ctx, instance, fields::rowboardchild::hwnd));
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl && ctl->is(classes::rowboard, classes::datastore) ? ctl->hwnd : 0;
}

// A null argument gives no column and raises nothing. A number is taken as it is, without asking
// the engine whether the column exists. Only a name is looked up, and an answer below 1 raises the
// error.
std::optional<RbColumn> FN_RowboardColumnArg(COB_THIS* ctx, RbHandle object, FnValue argument) {
    if (!object || argument.is_null())
        return std::nullopt;
    if (argument.type() != OB_STRING)
        return argument.as<RbColumn>();
    const int32_t number = fn_rb(rbpos::column_named, object, argument.as<const char16_t*>());
    if (number >= 1)
        return static_cast<RbColumn>(number);
    rt_error(ctx, errors::bad_row_or_column);
    return std::nullopt;
}
