// The library list of an executable, and the road to the library manager.
#include "api/kxunbound.h"
#include "builtins/libraries/fnlibrary.h"
#include "classes/calls/obframe.h"
#include "classes/instances/obobjloc.h"
#include "engine/calls/fncall.h"
#include "groups/building/obcompile.h"
#include "services/application.h"
#include "support/running_session.h"

namespace {

using Libraries = ApplicationTest;

// The class is compiled into a library that the application knows nothing of when it is built. Its
// session ends first, and only the copy in the working folder is used.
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
    // Blanks and empty names are dropped: " , " names nothing and gives -2, while " extra.kxl ,"
    // adds one library. The instance is destroyed and collected before its library leaves the
    // list. SetLibraryList replaces what was added but keeps the application's own library in
    // front, and takes a.kxl and b.kxl though the test creates neither. The directory starts with
    // "say", the function that every built application gets.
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
        // The function is called without a script around it, so an empty current instance stands
        // in for the caller and is taken away again afterwards.
        ob_set_curr_rtinst_and_return(ctx, nullptr);
        {
            const ArgumentScope scope(ctx, {cells, sizeof(OBDATA), std::size(cells)});
            fnListAnsiLibraryEntries(ctx, std::size(cells));
        }
        ob_unset_curr_rtinst_and_return(ctx);
        // The listing is copied before the return value that owns it is freed.
        const std::string listing = shr_to_utf8(FnValue(ctx, &rtReturnValGet(ctx)->node).as<FnText>());
        rtReturnValFree(ctx);
        return listing;
    };
    // The listing shows local time. In UTC the expected one is 4294967296 seconds after the start
    // of 1970, one more than 32 bits can hold.
    setenv("TZ", "UTC", true);
    tzset();
    EXPECT_EQ(list(u"old.kxl"), "w_漢\t2106/02/07 06:28:16\t.+\\.srw$\t\n");
    EXPECT_EQ(list(u"other.kxl"), "");
}

// Two sessions have an instance of a class whose ancestor is in another library, and change their lists.
TEST(LibraryList, AnAncestorStaysWithTheInstancesOfItsHeirs) {
    const LibraryFile bases, heirs;
    const auto list = [](const RunningSession& session, std::initializer_list<const char16_t*> libraries) {
        const auto count = static_cast<uint32_t>(libraries.size());
        EXPECT_EQ(ob_set_liblist(session.ctx, std::data(libraries), count, false), 1u);
    };
    const auto class_key = [](const RunningSession& session, const char16_t* name) {
        return ob_class_reference(session.ctx,
                                  ob_group_reference(session.ctx, nullptr, name, classes::userobject), name);
    };
    {
        const RunningSession author;
        list(author, {bases.path(), heirs.path()});
        ob_set_default_appl(author.ctx, u"kxvm126.dll", RunningSession::DEFAULT_APPLICATION);
        // The base comes first, because the heir can be compiled only when its ancestor is known.
        for (const auto& [library, entry, text] :
             {std::tuple(bases.path(), u"n_base.udo", "global type n_base from nonvisualobject\nend type\n"),
              std::tuple(heirs.path(), u"n_heir.udo", "global type n_heir from n_base\nend type\n")}) {
            const std::vector<OB_ENTRY_SOURCE> source = {{entry, shr_from_utf8(text)}};
            ASSERT_TRUE(ob_compile_sources(author.ctx, library, source))
                << shr_to_utf8(ob_cm_error_report(author.ctx));
        }
    }
    const RunningSession session;
    const OB_RUNTIME_CLASS* type;
    {
        const RunningSession other;
        // `session` is last, so `type` ends up as the class of its instance and not of the one in
        // `other`, which ends sooner.
        for (const RunningSession* one : {&other, &session}) {
            list(*one, {bases.path(), heirs.path()});
            OB_OBJECT* const instance = ob_create_obinst(one->ctx, class_key(*one, u"n_heir"));
            ASSERT_NE(instance, nullptr);
            type = ob_get_obinst_class_ref(one->ctx, instance);
        }
        // Only the order changes, while both sessions still have their instances. A lookup of the
        // base must give the very same runtime class that the heir points to, not a second one.
        list(session, {heirs.path(), bases.path()});
        const OB_CLASS_KEY base = class_key(session, u"n_base");
        EXPECT_EQ(type->ancestor,
                  ob_get_runtime_class(session.ctx, ob_group_data(session.ctx, ob_key_group(base)),
                                       ob_key_type(base)));
    }
    // Now the ancestor's library is gone from the list, and the other session has ended. The
    // instance in this session still needs the class, so its name must remain readable.
    list(session, {heirs.path()});
    EXPECT_EQ(std::u16string(type->ancestor->name), u"n_base");
}

} // namespace
