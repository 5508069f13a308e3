// The engine's own entries in the registry.
#pragma once

#include "kx_export.h"

#include <cstdint>

struct OsModule;

// In the data "%1" and "%2" stand for the two folders, and "%" before any other character for that.
struct KXROI_RegistryEntry {
    const char16_t* root;
    const char16_t* key;
    const char16_t* value_name;
    const char16_t* data;
};
// Both give 0, or -1 for a failure.
int32_t KXROI_WriteRegistryEntry(const char16_t* program_folder, const char16_t* engine_folder,
                                 const KXROI_RegistryEntry& entry);

// Writes the entries of the automation server, or with `reports` those of report files; one that fails is
// skipped. A folder that is null is that of its module, and with neither nothing is written.
KX_API int32_t KXROI_OLEUpdateRegistry(const char16_t* program_folder, const char16_t* engine_folder,
                                       OsModule* program, OsModule* engine, uint32_t reports);
