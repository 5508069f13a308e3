// A context made by hand, for tests of what lies below sessions and libraries: memory, tables, values,
// arrays.
//
// It has a heap, a log whose lines are kept, and groups with pools and tables but no library behind them.
// When it ends, every block that the test made must be gone.
#pragma once

#include "classes/instances/obspares.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "kx_group.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

class BareSession {
public:
    COB_THIS context;
    COB_THIS* const ctx = &context;
    std::vector<std::u16string> log_lines;

    BareSession() {
        context.log = shr_log_create();
        context.heap = shr_heap_create(0x10000);
        context.lvalue_subpool = shr_subpool_create(context.heap);
        context.session_cs = std::make_shared<std::recursive_mutex>();
        context.error_policy = RT_ERRORS_TO_CALLER;
        table_.growth = 10;
        context.group_slots = &table_;
        blocks_at_start_ = live_blocks();
    }

    ~BareSession() {
        ob_free_spares(ctx);
        for (Group& group : groups_) {
            ShrArray* instances = &slots_[group.data->id].instances.entries;
            if (instances->data)
                shr_array_clear(instances);
            shr_subpool_destroy(context.heap, group.data->subpool);
        }
        if (!::testing::Test::HasFailure()) {
            EXPECT_EQ(live_blocks(), blocks_at_start_) << "blocks that nobody freed";
        }
        shr_heap_destroy(context.heap);
        shr_log_destroy(context.log);
    }

    BareSession(const BareSession&) = delete;
    BareSession& operator=(const BareSession&) = delete;

    // What is kept for the next instances doesn't count.
    uint32_t live_blocks() const {
        ob_free_spares(ctx);
        return shr_get_memory_stats(context.heap).blocks;
    }

    // Keeps the lines of a category from now on.
    void keep_log(uint32_t category) {
        const auto keep = [](uint32_t, const char16_t* line, void* data) {
            static_cast<BareSession*>(data)->log_lines.emplace_back(line);
        };
        shr_log_open_writer(context.log, keep, this);
        shr_log_set_category(context.log, category, true);
    }

    // A group with an id, pool, globals and shared variables. It becomes the current group when there is
    // none.
    OB_GROUP* make_group(const char16_t* name) {
        const ShrSubpool subpool = shr_subpool_create(context.heap);
        auto* group = shr_new_record<OB_GROUP>(context.heap, subpool);
        group->subpool = subpool;
        group->version = OB_GROUP_VERSION;
        group->id = static_cast<uint16_t>(groups_.size());
        group->pool = ob_init_conpool(ctx, 200, subpool);
        group->name = ob_add_const_text(ctx, group->pool, name);
        group->globals = ob_init_glbsym(ctx, 10, subpool);
        ob_init_looksym(ctx, &group->shared, 8, 16, 50, subpool);

        groups_.push_back({group, std::make_unique<OB_GroupReference>()});
        OB_GroupReference* reference = groups_.back().reference.get();
        reference->id = group->id;
        reference->group = group;
        reference->load_state = OB_LOAD_FULL;
        if (!table_.blocks[0])
            table_.blocks[0] = slots_;
        slots_[group->id].reference = reference;
        slots_[group->id].shared = &group->shared;
        slots_[group->id].lock_state = OB_LOCK_NONE;
        table_.count = group->id + 1u;
        if (!context.curr_group)
            context.curr_group = group;
        return group;
    }

private:
    struct Group {
        OB_GROUP* data;
        std::unique_ptr<OB_GroupReference> reference;
    };
    std::vector<Group> groups_;
    OB_GROUP_TABLE table_{};
    OB_GROUP_SLOT slots_[OB_SLOTS_PER_BLOCK]{};
    uint32_t blocks_at_start_ = 0;
};
