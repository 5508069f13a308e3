// Which context the calling thread works for. There is no other registry: a thread's binding is the whole
// answer.
//
// Beside the context a thread has four pointers: the interpreter keeps its own in the first while it runs,
// the others are the host's. Inbound calls bracket their work with a ContextScope, which nests.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

constexpr uint32_t RT_TASK_SLOTS = 4;

struct RT_THREAD_BINDING {
    COB_THIS* context;
    void* task_info[RT_TASK_SLOTS];
};

KX_API COB_THIS* rt_get_current_this(); // null on a thread that works for none
KX_API uint32_t rt_add_task(COB_THIS* ctx);
KX_API uint32_t rt_move_thread(COB_THIS* ctx); // as rt_add_task, with all task information cleared
KX_API void rt_clear_thread();
KX_API uint32_t rt_free_task();
KX_API void* rt_get_current_task_info(uint32_t slot);
KX_API uint32_t rt_set_current_task_info(uint32_t slot, void* info); // 0 for a slot that doesn't exist

// Binds the thread to a context and afterwards restores what it was bound to. Does nothing when the context
// is the current one already.
class ContextScope {
public:
    explicit ContextScope(COB_THIS* ctx);
    ~ContextScope();
    ContextScope(const ContextScope&) = delete;
    ContextScope& operator=(const ContextScope&) = delete;

private:
    RT_THREAD_BINDING saved_;
    bool bound_;
};
