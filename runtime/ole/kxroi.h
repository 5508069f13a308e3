// The process-wide registry of OLE applications, as the module's loading and unloading call it.
#pragma once

#include <cstdint>

struct OsModule;

uint32_t KXROI_ProcessAttach(OsModule* module);
void KXROI_ProcessDetach(OsModule* module);

// The calling thread may use OLE while one of these lives; they nest.
class OleThreadScope {
public:
    OleThreadScope() { ++depth_; }
    ~OleThreadScope() { --depth_; }
    OleThreadScope(const OleThreadScope&) = delete;
    OleThreadScope& operator=(const OleThreadScope&) = delete;

    static bool entered() { return depth_; }

private:
    static inline thread_local uint32_t depth_ = 0;
};
