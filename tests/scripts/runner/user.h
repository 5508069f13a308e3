// The user of a case's windows. Scripts reach him through the class n_user, which n_user.udo declares.
#pragma once

#include "kx_context.h"
#include "table.h"

#include <memory>

// Whether the table names that class.
bool needs_user(const Table& table);
std::vector<Source> user_sources();

// While the result lives, the session's windows are on the screen in memory, and the clock stands still.
std::shared_ptr<void> provide_user(COB_THIS* ctx);
