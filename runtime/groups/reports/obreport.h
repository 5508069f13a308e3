// What an application or one object depends on, as a tree for the development environment to show.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// A record owns its texts and its children. Names that begin with "_" get none, and no name comes twice under
// one parent.
struct OB_REPORT {
    char16_t* library;     // null for a name that nobody declares
    char16_t* name;        // without extension
    ShrList* children;     // of OB_REPORT
    uint32_t system_class; // as the entry's extension tells; OB_NO_CLASS for a name that nobody declares
    uint32_t automatic;    // the reference that led here is to an autoinstantiated class
};

// Null when the group can't be loaded. In an application's report a group has its children where it comes
// first; an object's report has only what the object itself refers to.
KX_API OB_REPORT* ob_create_appl_report(COB_THIS* ctx);
KX_API OB_REPORT* ob_create_object_report(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                          uint32_t system_class);
KX_API void ob_free_appl_report(COB_THIS* ctx, OB_REPORT* report); // null is allowed

// The new child; null when it gets no record, and without a parent.
OB_REPORT* ob_add_to_report(COB_THIS* ctx, OB_REPORT* parent, const char16_t* library,
                            std::u16string_view entry);
