// A whole session as hosts make it: the real system types, a library of the test's own on its list, the run
// started. An uncaught exception stays pending for the test. When it ends, nothing must be left in its heap.
#pragma once

#include "classes/instances/obcreate.h"
#include "classes/types/obtype.h"
#include "core/context/obcurent.h"
#include "core/values/otassign.h"
#include "engine/loop/rtenvir.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/oblink.h"
#include "groups/storage/obgroupops.h"
#include "host/run/fnrun.h"
#include "host/run/fnsession.h"
#include "numbers/classes.h"
#include "support/library_file.h"
#include "support/session.h"

class RunningSession : protected LibraryFile, public Session {
public:
    static constexpr char16_t DEFAULT_APPLICATION[] = u"__kx_default_application";

    // Other libraries stand before its own on the list.
    explicit RunningSession(std::vector<const char16_t*> libraries = {}, uint32_t code_kind = 0) {
        ob_set_mode(ctx, OB_MODE_DEPLOYED);
        rt_init(ctx);
        ctx->code_kind = code_kind;
        FN_Init(ctx, nullptr, 1);
        libraries.push_back(library());
        EXPECT_EQ(ob_set_liblist(ctx, libraries.data(), static_cast<uint32_t>(libraries.size()), false), 1u);
        rt_start_run(ctx);
        ctx->error_policy = RT_ERRORS_TO_CALLER;
        EXPECT_EQ(ob_open_typedef_group(ctx, u"kxvm126.dll", u"_typedef.grp", 0), 1u);
    }
    ~RunningSession() {
        if (!ctx)
            return;
        rt_stop_run(ctx);
        end();
    }

    const char16_t* library() const { return path(); }

    // Creates the application object, without running its open event.
    void start_application(const char16_t* name = DEFAULT_APPLICATION) {
        const char16_t* home = ob_first_library_with(ctx, (std::u16string(name) + u".apl").c_str());
        ASSERT_NE(home, nullptr);
        ob_set_default_appl(ctx, home, name);
        const uint32_t group = ob_group_reference(ctx, home, name, classes::application);
        ASSERT_NE(group, OB_NO_GROUP);
        const OB_CLASS_KEY key = ob_class_reference(ctx, group, name);
        ASSERT_TRUE(ob_link_project(ctx, group));
        ASSERT_TRUE(FN_AppCreate(ctx, key));
    }

    // The handle of a system class or enumeration, and its key.
    uint16_t system_type(const char16_t* name) const { return ob_type_reference(ctx, ctx->sys_group, name); }
    OB_CLASS_KEY system_class(const char16_t* name) const {
        return ob_class_key(ctx->sys_group_id, system_type(name));
    }
};
