// The library list of an executable, and the road to the library manager.
#include "api/kxunbound.h"
#include "builtins/libraries/fnlibrary.h"
#include "classes/calls/obframe.h"
#include "engine/calls/fncall.h"
#include "groups/building/obcompile.h"
#include "services/application.h"
#include "support/running_session.h"

namespace {

using Libraries = ApplicationTest;

TEST_F(Libraries, AnExecutableAddsOneToItsListAndUsesItsClass) {
    const std::string source = "global type n_extra from nonvisualobject\nend type\n"
                               "public function long three ();\nreturn 3\nend function\n";
    {
        const RunningSession session;
        const std::vector<OB_ENTRY_SOURCE> sources = {{u"n_extra.udo", shr_from_utf8(source)}};
        ob_set_default_appl(session.ctx, u"kxvm126.dll", RunningSession::DEFAULT_APPLICATION);
        ASSERT_TRUE(ob_compile_sources(session.ctx, session.library(), sources));
        std::filesystem::copy_file(session.library(), "extra.kxl");
    }
    build("app", R"(nonvisualobject extra
        string own
        own = GetLibraryList()
        say(AddToLibraryList(" , "))
        say(AddToLibraryList(" extra.kxl ,"))
        say(GetLibraryList() = own + ",extra.kxl")
        extra = create using "n_extra"
        say(extra.dynamic three())
        say(SetLibraryList(""))
        destroy extra
        GarbageCollect()
        say(SetLibraryList(" a.kxl , b.kxl "))
        say(GetLibraryList() = own + ",a.kxl,b.kxl")
        say(Left(LibraryDirectory(own, dirfunction!), 3)))");
    EXPECT_EQ(run("./app"), "-2|1|true|3|-2|1|true|say");
}

TEST_F(Libraries, InTheAnsiFormAreListedByTheManagerBesideTheEngine) {
    const RunningSession session;
    const auto list = [ctx = session.ctx](const char16_t* path) {
        constexpr uint16_t WINDOWS = 10;
        OBDATA cells[] = {ob_node(path, OB_NEW_POINTER | OB_REF_READONLY, OB_STRING),
                          ob_node(WINDOWS, OB_NEW_WORD, OB_INT)};
        ob_set_curr_rtinst_and_return(ctx, nullptr);
        {
            const ArgumentScope scope(ctx, {cells, sizeof(OBDATA), std::size(cells)});
            fnListAnsiLibraryEntries(ctx, std::size(cells));
        }
        ob_unset_curr_rtinst_and_return(ctx);
        const std::string listing = shr_to_utf8(FnValue(ctx, &rtReturnValGet(ctx)->node).as<FnText>());
        rtReturnValFree(ctx);
        return listing;
    };
    setenv("TZ", "UTC", true);
    tzset();
    EXPECT_EQ(list(u"old.kxl"), "w_漢\t2106/02/07 06:28:16\t.+\\.srw$\t\n");
    EXPECT_EQ(list(u"other.kxl"), "");
}

} // namespace
