// Scripts run from a test that has to look into the engine meanwhile. All others are cases in tests/scripts.
#pragma once

#include "classes/instances/obrtclass.h"
#include "classes/instances/obspares.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obcollect.h"
#include "numbers/classes.h"
#include "support/script_values.h"
#include "support/source_library.h"

class ScriptCaller : public SourceLibrary {
protected:
    // Each script becomes the body of a function, to be called by its index.
    void compile_scripts(const std::vector<std::string>& scripts, Sources sources = {},
                         const char16_t* application = DEFAULT_APPLICATION) {
        ob_set_default_appl(ctx, application == DEFAULT_APPLICATION ? u"kxvm126.dll" : library(),
                            application);
        for (size_t i = 0; i < scripts.size(); ++i) {
            const std::string name = "f" + std::to_string(i);
            sources.emplace_back(shr_from_utf8(name + ".fun"),
                                 "global type " + name +
                                     " from function_object\nend type\nglobal function any " + name +
                                     " ();\n" + scripts[i] + "\nreturn 0\nend function\n");
        }
        ASSERT_TRUE(try_compile(sources)) << errors();
        start_application(application);
    }

    // Its result or the text of its error.
    std::string call_once(size_t script) {
        const std::u16string name = shr_from_utf8("f" + std::to_string(script));
        const OB_CLASS_KEY type = ob_class_reference(
            ctx, ob_group_reference(ctx, nullptr, name.c_str(), classes::function_object), name.c_str());
        ob_get_runtime_class(ctx, ob_group_data(ctx, ob_key_group(type)), ob_key_type(type))
            ->invokeDynamic(ctx, nullptr, 0, name.c_str(), 0, nullptr, nullptr);
        std::string outcome = ctx->pending_exception ? shr_to_utf8(rt_pending_error_text(ctx))
                                                     : show(ctx, rtReturnValGet(ctx)->node);
        rt_take_error(ctx);
        rtReturnValFree(ctx);
        rt_hit_level_0(ctx);
        ob_run_garbage_collection(ctx, 1);
        ob_free_spares(ctx);
        return outcome;
    }

    // It is run twice, and the second time must leave no more memory in use.
    std::string call(size_t script) {
        std::string outcome;
        uint32_t blocks[2];
        for (uint32_t& in_use : blocks) {
            outcome = call_once(script);
            in_use = shr_get_memory_stats(heap).blocks;
        }
        EXPECT_LE(blocks[1], blocks[0]) << "script " << script;
        return outcome;
    }
};
