#include "core/context/kxthread.h"

namespace {

// Nearly every entry into the engine reads this. In the room that the loader keeps for such variables it is
// found with one load, also when a program loads the engine late.
[[gnu::tls_model("initial-exec")]] constinit thread_local RT_THREAD_BINDING binding = {};

} // namespace

COB_THIS* rt_get_current_this() {
    return binding.context;
}

uint32_t rt_add_task(COB_THIS* ctx) {
    binding.context = ctx;
    return 1;
}

uint32_t rt_move_thread(COB_THIS* ctx) {
    binding = {ctx, {}};
    return 1;
}

void rt_clear_thread() {
    binding = {};
}

uint32_t rt_free_task() {
    binding = {};
    return 1;
}

void* rt_get_current_task_info(uint32_t slot) {
    return slot < RT_TASK_SLOTS ? binding.task_info[slot] : nullptr;
}

uint32_t rt_set_current_task_info(uint32_t slot, void* info) {
    if (slot >= RT_TASK_SLOTS)
        return 0;
    binding.task_info[slot] = info;
    return 1;
}

ContextScope::ContextScope(COB_THIS* ctx) : saved_(binding), bound_(binding.context != ctx) {
    if (bound_)
        rt_move_thread(ctx);
}

ContextScope::~ContextScope() {
    if (bound_)
        binding = saved_;
}
