// The types by which native code holds instances.
#include "core/context/obowned.h"
#include "groups/loading/obcollect.h"
#include "support/running_session.h"

#include <gtest/gtest.h>

TEST(Holders, ARootKeepsAndAWeakOneSees) {
    const RunningSession session;
    COB_THIS* ctx = session.ctx;
    std::vector<RootHolder> roots = {ob_create_obinst(ctx, session.system_class(u"nonvisualobject"))};
    const WeakHolder weak = roots.front().get();
    roots.resize(100); // The holder moves.
    ob_run_garbage_collection(ctx, 1);
    ASSERT_TRUE(weak);

    RootHolder copy = roots.front();
    roots.clear();
    ASSERT_TRUE(weak);
    copy.release(ctx);
    EXPECT_FALSE(weak);

    // The end of a holder runs no script, so the instance waits for the collector.
    const WeakHolder waiting =
        RootHolder(ob_create_obinst(ctx, session.system_class(u"nonvisualobject"))).get();
    EXPECT_TRUE(waiting);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_FALSE(waiting);
}
