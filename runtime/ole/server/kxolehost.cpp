/*
 * Lets an embedding host run script routines, look up names and prepare runtime objects through
 * plain functions that take the runtime's context. Those that execute a routine do it inside
 * KXOLE_CLIENT_CALL::run: they build one OBDATA cell per argument, find the routine by its name
 * and turn the outcome into the host's status. The others work directly on the context or on the
 * fields of an instance, and the context is the only state that the functions share.
 */
#include "ole/server/kxolehost.h"

#include "classes/instances/obcreate.h"
#include "classes/types/obancest.h"
#include "host/services/observices.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/client/kxroidsp.h"
#include "ole/floor/kxoledata.h"
#include "ole/server/kxolesession.h"

int32_t KXOLE_InvokeKXFunction(COB_THIS* ctx, OB_OBJECT* instance, void*, uint32_t is_event, ComText name,
                               uint32_t count, ComVariant arguments, ComVariant* result) {
    const ComVariant given = count ? com_variant_value(arguments) : ComVariant();
    // With a count of 0 the arguments aren't looked at. Otherwise the array may be longer than the
    // count, but not shorter, since the loops below index it up to the count.
    if (count &&
        (given.type != (VT_ARRAY | VT_VARIANT) || !given.array || com_array_count(given.array) < count))
        return DISP_E_EXCEPTION;
    return KXOLE_CLIENT_CALL::run(ctx, [&] {
        std::vector<OBDATA> cells(count);
        // Counts the cells that were converted. The loop stops at the first failure, so that the
        // clean-up below touches only cells that hold something.
        uint32_t taken = 0;
        while (taken < count && !KXOLE_VariantToObDataArg(ctx, *com_array_element(given.array, taken).variant,
                                                          &cells[taken], false, true, false))
            ++taken;
        const RT_CALL call = {0, instance, true};
        const uint32_t outcome = taken < count
                                     ? +RT_FAILED
                                     : rtRoutineExecByName(ctx, name ? name : u"", &call, cells.data(), count,
                                                           is_event != 0, true);
        // A routine that can't be opened is a success for an event but a failure for a function.
        bool has_succeeded = outcome == RT_RAN || (outcome == RT_NOT_OPENED && is_event);
        if (const OB_VALUE_SLOT* value = outcome == RT_RAN ? rtReturnValGet(ctx) : nullptr) {
            // A host that passes no result still has the return value freed.
            has_succeeded = !result || !KXOLE_ObDataToVariant(ctx, &value->node, result);
            rtReturnValFree(ctx);
        }
        // This runs after a failed call too, because the cells were filled before it. Each cell is
        // paired with the element it came from.
        for (uint32_t position = 0; position < taken; ++position) {
            const ComVariant element = com_array_element(given.array, position);
            KXOLE_CleanUpOLEToKXCallArgument(ctx, &element, &cells[position], nullptr);
        }
        return has_succeeded ? S_OK : DISP_E_EXCEPTION;
    });
}

int32_t KXOLE_InvokeKXTimer(COB_THIS* ctx, OB_OBJECT* window, void*, int32_t interval) {
    return KXOLE_CLIENT_CALL::run(ctx, [&] {
        OBDATA arguments[] = {ob_node(static_cast<uint32_t>(interval), OB_NEW_LONG, OB_LONG),
                              ob_node(window, OB_NEW_POINTER, classes::window)};
        const RT_CALL call = {ob_class_key(ctx->sys_group_id, classes::systemfunctions), nullptr, true};
        const uint32_t outcome = rtRoutineExecByName(ctx, u"Timer", &call, arguments, 2, false, true);
        return outcome == RT_RAN ? 1 : -1;
    });
}

int32_t KXOLE_ObGlobalRefInLib(COB_THIS* ctx, const char16_t* library, const char16_t* const* names,
                               int32_t count) {
    // A negative count becomes an empty range, which gives 0.
    return std::any_of(names, names + std::max(count, 0), [&](const char16_t* name) {
        uint16_t group;
        return ob_key_type(ob_global_reference_in_lib(ctx, name, library, &group, classes::application)) !=
               OB_NO_CLASS;
    });
}

int32_t KXOLE_InitContextInfo(COB_THIS* ctx, void*, OB_OBJECT** instance, int16_t is_secure,
                              OB_ICONTEXTINFO* information) {
    constexpr uint32_t INTERFACE = fields::contextinformation::interface;
    constexpr uint32_t IS_SECURE_MODE = INTERFACE + 1; // The hosts' descendants declare it first.
    // Takes over the reference that the field held, and drops it when the function returns. By
    // then the new reference is stored, so passing the same object again doesn't release it too
    // early.
    const auto before = Counted<OB_ICONTEXTINFO>::adopt(
        reinterpret_cast<OB_ICONTEXTINFO*>(ob_get_longptr_field(ctx, *instance, INTERFACE)));
    ob_set_longptr_field(ctx, *instance, INTERFACE,
                         reinterpret_cast<uintptr_t>(Counted(information).detach()));
    // Field numbers count up from 0, so the field exists only if there are more fields than its
    // number. An instance without it is left alone.
    if (ob_get_no_fields(ctx, *instance) > IS_SECURE_MODE)
        ob_set_int_field(ctx, *instance, IS_SECURE_MODE, is_secure != 0);
    return 0;
}

int32_t KXOLE_InitContextKeyword(COB_THIS*, void*, OB_OBJECT**, void*) {
    return E_FAIL;
}

int32_t KXOLE_InitContextInet(COB_THIS*, void*, OB_OBJECT**, void*) {
    return E_FAIL;
}

KXOLE_ERROR_CALLBACK KXOLE_AccessErrCallBack(COB_THIS* ctx, KXOLE_ERROR_CALLBACK callback, uint32_t set) {
    if (ctx && set)
        ctx->error_callback = callback;
    return ctx && !set ? ctx->error_callback : nullptr;
}

int32_t KXOLE_SetSecureMode(COB_THIS* ctx, uint32_t is_secure) {
    // All bits but 0x20 and 0x40. As a signed result that is 0xFFFFFF9F, or -97.
    constexpr uint32_t SECURE_MODE = ~0x60u;
    if (!ctx)
        return 0;
    ctx->service_flags = is_secure ? SECURE_MODE : 0;
    return static_cast<int32_t>(ctx->service_flags);
}

int32_t KXOLE_CreateHostObject(COB_THIS* ctx, OB_OBJECT** out, IDispatch* host) {
    *out = ob_create_by_name(ctx, u"oleObject");
    KXROIDISPATCHER* dispatcher = KXROI_DispatcherOfInstance(ctx, *out);
    if (!dispatcher)
        return E_FAIL;
    KXROI_DispatcherAssign(dispatcher, host);
    KXOLE_AddActiveObject();
    return S_OK;
}
