/*
 * Calls a C function through libffi from a list of cells. Each cell's kind picks a libffi type,
 * and the value is read from the cell itself, as the result is written into one.
 */
#include "os/os_call.h"

#include <ffi.h>
#include <memory_resource>
#include <vector>

static ffi_type* type_of(const OsCell& cell) {
    switch (cell.kind) {
    case OsCell::SINGLE: return &ffi_type_float;
    case OsCell::DOUBLE: return &ffi_type_double;
    default: return &ffi_type_sint64;
    }
}

std::optional<OsFault> os_call(void* function, std::span<OsCell> arguments, size_t fixed, OsCell* result) {
    // An argument takes two pointers, 16 bytes, so the lists for some 30 fit in here; longer ones
    // go to the heap.
    std::byte room[512];
    std::pmr::monotonic_buffer_resource memory(room, sizeof room);
    const auto count = static_cast<unsigned>(arguments.size());
    std::pmr::vector<ffi_type*> types(count, &memory);
    std::pmr::vector<void*> values(count, &memory);
    for (unsigned i = 0; i < count; ++i) {
        types[i] = type_of(arguments[i]);
        values[i] = &arguments[i].integer;
    }
    ffi_cif signature;
    const ffi_status status =
        fixed < count ? ffi_prep_cif_var(&signature, FFI_DEFAULT_ABI, static_cast<unsigned>(fixed), count,
                                         type_of(*result), types.data())
                      : ffi_prep_cif(&signature, FFI_DEFAULT_ABI, count, type_of(*result), types.data());
    // libffi has refused the signature, so nothing has been called.
    if (status != FFI_OK)
        return OsFault{0, function};
    return os_run_guarded([&] { ffi_call(&signature, FFI_FN(function), &result->integer, values.data()); });
}
