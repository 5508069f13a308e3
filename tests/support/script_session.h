// A session that runs: with an evaluation stack and a request queue, and with functions of the test in the
// place of compiled scripts.
#pragma once

#include "classes/obcreate.h"
#include "classes/obframe.h"
#include "classes/obobjloc.h"
#include "classes/obrtclass.h"
#include "core/objapi.h"
#include "core/obmemory.h"
#include "engine/rtroutine.h"
#include "host/obrequest.h"
#include "support/script_class.h"

#include <functional>
#include <map>

class ScriptSession : public TypeLibrary {
public:
    using Script = std::function<void()>;

    ScriptSession() {
        ot_init_eval_stack(ctx);
        ctx->request_queue = new OB_REQUEST_QUEUE(ctx);
        ctx->runtime_on = 1;
        ctx->gc_interval = UINT32_MAX; // collections are the test's own
        ob_group_slot(ctx, ctx->sys_group_id)->lock_state = OB_LOCK_SYSTEM;
        running_ = this;
        rt_run_block = run;
    }

    // Locked: no library has it, so it must stay.
    OB_GROUP* make_group(const char16_t* name, const char16_t* extension = u".win") {
        OB_GROUP* group = TypeLibrary::make_group(name, extension);
        ob_group_slot(ctx, group->id)->lock_state = OB_LOCK_READ;
        return group;
    }

    // As at the end of a run: what is still there ends now.
    ~ScriptSession() {
        delete std::exchange(ctx->request_queue, nullptr);
        for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
            OB_INSTANCE_LIST* list = &ob_group_slot(ctx, id)->instances;
            uint32_t index = 0;
            while (OB_OBJECT_SYSTEM* instance = ob_next_instance(ctx, list, &index))
                instance->destroy(true, true);
            if (list->entries.data)
                shr_array_clear(&list->entries);
        }
        rt_run_block = rt_run_pcode;
        ob_free_rtinst_stack(ctx);
        shr_list_destroy(ctx->routines_in_use);
        shr_list_destroy(ctx->group_stack);
        ot_free_eval_stack(ctx);
    }

    // What the routine does; `id` is the one that ScriptClass::declare gave.
    void set_script(const ScriptClass& owner, uint32_t id, Script script) {
        const OB_PROTOTYPE* prototype = ob_routine_prototype(owner.type, id);
        scripts_[ob_fetch_routine(owner.type, prototype->routine, nullptr)->pcode] = std::move(script);
    }
    // A script ends as if it had run into an error that nobody catches: with a pending exception, or with the
    // result of a block that failed.
    void fail_with(int32_t result) { result_ = result; }

    OB_OBJECT* create(const ScriptClass& type) {
        return ob_create_obinst(ctx, ob_class_key(type.group->id, type.handle));
    }
    uint32_t slot(const ScriptClass& type, uint32_t id) {
        return ob_routine_prototype(type.type, id)->vtable_id;
    }

    // The script's parameters and variables, and what it returns.
    OBDATA& variable(uint32_t id) { return ctx->curr_routine->variables.lookup->entries[id].node; }
    void answer(const OBDATA& value) {
        ctx->return_value->node = value;
        ctx->return_set = 1;
    }

private:
    static int32_t run(COB_THIS*, OB_TYPE_DESCRIPT*, OB_PCODE_BLOCK* block) {
        running_->result_ = KX_OK;
        const auto script = running_->scripts_.find(block);
        if (script != running_->scripts_.end())
            script->second();
        return std::exchange(running_->result_, KX_OK);
    }

    static inline ScriptSession* running_ = nullptr;
    std::map<const OB_PCODE_BLOCK*, Script> scripts_;
    int32_t result_ = KX_OK;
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
