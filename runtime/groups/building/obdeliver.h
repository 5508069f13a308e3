// Builders of libraries to be delivered: compiled entries without their sources and properties.
#pragma once

#include "groups/building/obbuild.h"

#include <vector>

// A dynamic library from the record's source library. An output that exists keeps its entries and gets those
// that it lacks; after a failure it stays as far as it was written. 1 or 0.
KX_API uint32_t ob_create_library(COB_THIS* ctx, OB_BUILD_RECORD* build);

// What a consolidated library takes from a source library.
enum OB_DELIVERY : uint32_t {
    OB_DELIVER_APART = 0,              // nothing: it becomes a dynamic library of its own, name.kxd
    OB_DELIVER_USED = 1,               // the objects that the application's link reaches
    OB_DELIVER_USED_AND_ROWBOARDS = 2, // and all Rowboard objects
    OB_DELIVER_DATA = 3,               // Rowboard objects, pipelines and queries
    OB_DELIVER_ALL = 4,
};

struct OB_DELIVERED_LIBRARY {
    const char16_t* path;
    OB_DELIVERY delivery;
};

struct OB_CONSOLIDATION {
    const char16_t* output_file; // must not exist; needn't be named when nothing goes into it
    std::span<const OB_DELIVERED_LIBRARY> libraries;
    std::span<const char16_t* const> objects = {}; // user objects that the application creates by name
    const char16_t* resource_file = nullptr;       // names further resources, one in a line
};

// False after a failure, which leaves none of the files that the build has made. The caller may ask for the
// names of the dynamic libraries, and for a text that lists the entries left out since an earlier library had
// them too.
KX_API bool ob_create_consolidated_library(COB_THIS* ctx, const OB_CONSOLIDATION* wanted,
                                           std::vector<std::u16string>* dynamic_libraries,
                                           std::u16string* duplicates);
