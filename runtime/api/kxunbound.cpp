#include "api/kxunbound.h"

#include "builtins/libraries/fnlibrary.h"
#include "h/obhost.h"
#include "host/descriptors/fnctlcall.h"
#include "numbers/fields.h"
#include "shr/files/shr_library.h"

uint32_t fnSizeOf(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnValue) { return int32_t{0}; });
}

uint32_t fnEDITSetDropDown(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& edit, bool on) -> int16_t {
        edit.fields().set_flag(fields::editmask::dropdowncalendar, on);
        FN_FieldUpdate(edit.context, edit.instance.get(), fields::editmask::dropdowncalendar, 0);
        return 1;
    });
}

uint32_t fnListAnsiLibraryEntries(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"LibraryDirectory", [](const char16_t* path, enums::libdirtype type) {
        return FN_LibraryListing(path, static_cast<uint16_t>(type), {.ansi = true});
    });
}

uint32_t fnGetKXLBinaryType(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](const char16_t* path) { return static_cast<int16_t>(shr_lib_form(path)); });
}

uint32_t fnLVDataSource(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA&, OB_OBJECT*) { return FN_FAILED; });
}

uint32_t fnTVDataSource1(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA&, OB_OBJECT*, int16_t, FnText, int16_t) { return FN_FAILED; });
}

uint32_t fnTVDataSource2(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA&, OB_OBJECT*) { return FN_FAILED; });
}

uint32_t fnTVReexpandItem(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA&, int32_t) { return FN_FAILED; });
}

uint32_t fn_txnservice_get_local_connection(COB_THIS*, uint32_t) {
    return 0;
}
