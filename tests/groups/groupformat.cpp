#include "support/group_library.h"

namespace {

constexpr char16_t ENTRY[] = u"w_main.win";

TEST(GroupFormat, RoundTrip) {
    LibraryFile library;
    {
        GroupSession session(library.path());
        OB_GROUP* group = make_window(session.ctx, library.path());
        ASSERT_EQ(ob_group_save(session.ctx, group->id, library.path(), nullptr), 1u);
        EXPECT_FALSE(group->modified);
    }
    const Bytes first = library.read(ENTRY);
    {
        GroupSession session(library.path());
        OB_GROUP* group = ob_group_load_by_name(session.ctx, library.path(), ENTRY, OB_LOCK_NONE, false);
        ASSERT_NE(group, nullptr) << session.ctx->last_error;
        ASSERT_EQ(ob_group_save(session.ctx, group->id, library.path(), nullptr), 1u);
    }
    EXPECT_EQ(library.read(ENTRY), first);
}

} // namespace
