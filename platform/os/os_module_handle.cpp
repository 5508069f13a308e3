#include "os/os_module_handle.h"

void* os_module_handle_object(OsHandle handle, OsHandleKind kind) {
    return os_handle_object(handle, kind);
}
