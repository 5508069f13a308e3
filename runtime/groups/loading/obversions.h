// Classes in other versions than those with which code was compiled.
//
// Compiled code knows fields and routines by their numbers, which hold within one file, since it is built at
// once. An application of several files, as with a dynamic library or after AddToLibraryList, can have a
// class in two versions, or a class and its heir that were built at different times. So there numbers are
// only a guess:
// - A group whose classes have ancestors in another file gets its tables anew as it is loaded. It is refused
//   when it has a member that doesn't go with one of an ancestor (OB_ERROR_VERSION).
// - Code looks for a field or routine by its name the first time that it meets an object of a class, and sees
//   whether its types are the same (classes/types/obdigest.h). One that isn't there, or has changed, is an
//   error. What was found holds for that class alone, and for the session (engine/loop/rtsites.h).
// - What is of one version may stand where another is wanted, as when a patch comes while the application
//   works (ob_is_same_class in classes/types/obancest.h).
// - Another session of the process is told what a member and a structure's fields are, beside their numbers.
// In development the times at which groups were compiled tell where numbers have changed.
#pragma once

#include "kx_context.h"
#include "kx_group.h"

// The context's clear_new_data.
enum OB_VERSIONS : uint32_t {
    OB_ONE_FILE = 0,
    OB_IN_DEVELOPMENT = 1,
    OB_SEVERAL_FILES = 2,
};

inline bool ob_in_development(const COB_THIS* ctx) {
    return ctx->clear_new_data == OB_IN_DEVELOPMENT;
}

// Whether a class of the group has an ancestor, not of the engine, that may have been built at another time:
// in another file, or in one that has been replaced since.
bool ob_has_foreign_ancestor(COB_THIS* ctx, OB_GROUP* group);
// Makes the group's classes fit their ancestors as these are now; false when they can't.
bool ob_refit_group(COB_THIS* ctx, OB_GROUP* group);
