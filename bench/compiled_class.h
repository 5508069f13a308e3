// A running session with one class n_bench, compiled from the text of its members.
#pragma once

#include "classes/instances/obcreate.h"
#include "classes/types/obancest.h"
#include "core/context/obcontext.h"
#include "core/context/objapi.h"
#include "engine/loop/rtenvir.h"
#include "groups/building/obcompile.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obgroupops.h"
#include "host/run/fnsession.h"
#include "shr/text/shr_text.h"

#include <filesystem>
#include <stdexcept>
#include <unistd.h>

class CompiledClass {
public:
    ShrHeap* const heap = shr_heap_create(0x10000);
    COB_THIS* const ctx = ob_mgr_init(nullptr, heap);
    OB_CLASS_KEY key;

    // The head is the ancestor's name, and after it any lines of the type's own block.
    explicit CompiledClass(const std::string& members, const std::string& head = "nonvisualobject") {
        const std::u16string path = file_.u16string();
        const char16_t* library = path.c_str();
        ob_set_mode(ctx, OB_MODE_DEPLOYED);
        rt_init(ctx);
        FN_Init(ctx, nullptr, 1);
        ob_set_liblist(ctx, &library, 1, false);
        rt_start_run(ctx);
        ctx->gc_interval = UINT32_MAX;
        ob_open_typedef_group(ctx, u"kxvm126.dll", u"_typedef.grp", 0);
        const OB_ENTRY_SOURCE source = {
            u"n_bench.udo", shr_from_utf8("global type n_bench from " + head + "\nend type\n" + members)};
        if (!ob_compile_sources(ctx, library, {&source, 1}))
            throw std::invalid_argument(shr_to_utf8(ob_cm_error_report(ctx)));
        uint16_t group;
        key = ob_global_reference(ctx, u"n_bench", &group);
    }
    ~CompiledClass() {
        rt_stop_run(ctx);
        ob_mgr_terminate(ctx);
        shr_heap_destroy(heap);
        std::filesystem::remove(file_);
    }
    CompiledClass(const CompiledClass&) = delete;
    CompiledClass& operator=(const CompiledClass&) = delete;

private:
    const std::filesystem::path file_ =
        std::filesystem::temp_directory_path() / ("kxclass" + std::to_string(getpid()) + ".kxl");
};
