// The Idle event of an application: fired after each stretch without user input, once a script has asked for
// it. The message pump notes the input.
#pragma once

struct FN_TASKINFO;

bool FN_StopIdleTimer(FN_TASKINFO& task); // false when there was none
