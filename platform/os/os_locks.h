// Opening and closing regular files beside a library that locks them in the old way, as SQLite does.
//
// The system takes all such locks on a file from a process when that closes any descriptor of the file,
// whoever has opened it: a mere look at an open database would let other processes write into the middle of a
// transaction. So the library's own descriptors are counted here, and while there are some, those of others
// aren't closed but kept for the next one who opens the file.
#pragma once

#include <sys/types.h>

// Like open() and close(). Locks that belong to the descriptor itself (OFD locks, flock) end in any case.
int os_open_beside_locks(const char* path, int flags, mode_t mode = 0);
int os_close_beside_locks(int descriptor);

// For the library that locks, in the place of open() and close().
int os_open_for_locks(const char* path, int flags, int mode);
int os_close_for_locks(int descriptor);
