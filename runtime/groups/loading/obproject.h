// What a link of a whole project (ob_link_project in groups/loading/oblink.h) leaves behind and needs to
// know.
//
// It resolves the references of one group; in a build also those of every group that these lead to. Names
// that nobody declares don't make it fail, since the run looks for them again: a build lists them in the
// context's link_errors as warnings, without setting link_error_flag. So a builder tests the link's result.
#pragma once

#include "kx_group.h"

// What a build tells of each of its libraries; the context's build_libraries lists them meanwhile.
struct OB_BUILD_LIBRARY {
    uint32_t ships_whole; // delivered as a file of its own: references into it stay for the run
    const char16_t* path;
};

bool ob_ships_whole(const COB_THIS* ctx, const OB_LIBRARY* library);

void ob_clear_link_marks(COB_THIS* ctx); // forgets what earlier links found
// Adds a group, and all that it leads to, to what the build's link has reached; false when that fails.
bool ob_link_further(COB_THIS* ctx, uint32_t group);
// A group that was loaded anew since the build's link gets the references as that has left them.
void ob_restore_resolutions(COB_THIS* ctx, OB_GROUP* group);
void ob_forget_resolutions(COB_THIS* ctx, OB_GROUP* group); // of all the group's references
