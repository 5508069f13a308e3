// A session that runs: with an evaluation stack and a request queue, and with functions of the test in the
// place of compiled scripts: their p-code calls a built-in function, which runs them.
#pragma once

#include "classes/calls/obframe.h"
#include "classes/calls/obrtstack.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "engine/external/rtexternal.h"
#include "engine/instructions/rtopcodes.h"
#include "numbers/classes.h"
#include "support/script_class.h"
#include "support/session.h"

#include <functional>
#include <map>

class ScriptSession : public TypeLibrary {
public:
    using Script = std::function<void()>;

    ScriptSession() {
        ot_init_eval_stack(ctx);
        ob_provide_request_queue(ctx);
        ctx->runtime_on = 1;
        ctx->gc_interval = UINT32_MAX; // collections are the test's own
        ob_group_slot(ctx, ctx->sys_group_id)->lock_state = OB_LOCK_SYSTEM;
        running_ = this;
    }

    // Locked: no library has it, so it must stay.
    OB_GROUP* make_group(const char16_t* name, const char16_t* extension = u".win") {
        OB_GROUP* group = TypeLibrary::make_group(name, extension);
        ob_group_slot(ctx, group->id)->lock_state = OB_LOCK_READ;
        return group;
    }

    // As at the end of a run: what is still there ends now.
    ~ScriptSession() {
        ob_end_request_queue(ctx);
        for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
            OB_INSTANCE_LIST* list = &ob_group_slot(ctx, id)->instances;
            uint32_t index = 0;
            while (OB_OBJECT_SYSTEM* instance = ob_next_instance(ctx, list, &index))
                instance->destroy(true, true);
        }
        ob_free_rtinst_stack(ctx);
        shr_list_destroy(ctx->routines_in_use);
        ot_free_eval_stack(ctx);
    }

    // What the routine does; `id` is the one that ScriptClass::declare gave.
    void set_script(const ScriptClass& owner, uint32_t id, Script script) {
        const OB_PROTOTYPE* prototype = ob_routine_prototype(owner.type, id);
        OB_PCODE_BLOCK* block = ob_fetch_routine(owner.type, prototype->routine, nullptr)->pcode;
        scripts_[block] = std::move(script);
        ot_bind_for_good(ob_declared_descriptor(ctx->sys_group, classes::systemfunctions)->proto_entries,
                         reinterpret_cast<void*>(run));
        // clang-format off
        constexpr uint16_t CODE[] = {
            SM_PUSH_NULL, OB_DOUBLE,
            SM_PUSH_FUNC_CLASS, classes::systemfunctions, classes::systemfunctions,
            SM_CLASS_CALL, 0, 1, 0,
            SM_POP_N_TIMES, 1,
            SM_JUMPTRUE, 38,
            SM_EVENTCALL, 0, 0, OB_NO_CLASS, 0, 0, // fails without an error
            SM_RETURN};
        // clang-format on
        ob_clear_pcode_blk(ctx, block);
        block->code = shr_alloc_array<uint16_t>(ctx->heap, std::size(CODE), owner.group->subpool);
        std::ranges::copy(CODE, block->code);
        block->code_size = sizeof CODE;
        block->max_stack = 2;
    }
    void fail_block() { fails_ = true; } // of the script that is running, when it returns

    OB_OBJECT* create(const ScriptClass& type) {
        return ob_create_obinst(ctx, ob_class_key(type.group->id, type.handle));
    }
    uint32_t slot(const ScriptClass& type, uint32_t id) {
        return ob_routine_prototype(type.type, id)->vtable_id;
    }

private:
    static uint32_t run(COB_THIS* ctx, uint32_t) {
        ctx->curr_instance = ctx->rtinst_stack->top->instance; // the script's
        running_->scripts_.at(ctx->pcode_block)();
        OBDATA goes_on = ob_node(!std::exchange(running_->fails_, false), OB_NEW_WORD, OB_BOOL);
        ot_set_return_val(ctx, &goes_on);
        return 1;
    }

    static inline ScriptSession* running_ = nullptr;
    std::map<const OB_PCODE_BLOCK*, Script> scripts_;
    bool fails_ = false;
};

// Declares an instance variable; the class's image is built when it has all of them.
inline void declare_field(COB_THIS* ctx, const ScriptClass& type, const char16_t* name, uint16_t field_type,
                          const OB_ARRAYDEF* array = nullptr, uint16_t flags = 0) {
    OB_FIELD_DECLARATION field = {name, 0, 0, field_type};
    field.flags = OB_DEFINED | flags | ot_type_node_flags(ctx, ob_class_key(type.group->id, field_type));
    if (array) {
        field.flags |= OB_IS_ARRAY;
        field.array = array;
    }
    uint32_t has_value;
    uint32_t status;
    EXPECT_NE(ob_type_field_decl(ctx, type.group, type.handle, &field, &has_value, &status), OB_NO_ID);
}
