// Whole groups in their stored form, and their dumps.
#include "api/kxtools.h"
#include "core/context/objapi.h"
#include "support/group_library.h"

#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr char16_t ENTRY[] = u"w_main.win";

std::u16string joined(const std::vector<std::u16string>& lines) {
    std::u16string text;
    for (const std::u16string& line : lines)
        text += line + u'\n';
    return text;
}

// The session ends here, so whoever reads the entry later starts from the stored bytes alone.
Bytes saved_window(LibraryFile& library) {
    GroupSession session(library.path());
    OB_GROUP* group = make_window(session.ctx, library.path());
    EXPECT_EQ(ob_group_save(session.ctx, group->id, library.path(), nullptr), 1u);
    return library.read(ENTRY);
}

TEST(GroupFormat, RoundTrip) {
    LibraryFile library;
    const Bytes first = saved_window(library);
    // Numbers are stored with the low byte first, such as the class 0x408A in bytes 4 and 5.
    // HeaderDecidesWhoMayRead changes bytes 0 and 6 of these.
    EXPECT_EQ(Bytes(first.begin(), first.begin() + 12), from_hex("4e0103008a40010010000000"));
    GroupSession session(library.path());
    OB_GROUP* group = session.load(library, ENTRY);
    ASSERT_NE(group, nullptr) << session.ctx->last_error;
    ASSERT_EQ(ob_group_save(session.ctx, group->id, library.path(), nullptr), 1u);
    // Saving what was loaded gives the same bytes, so nothing that depends on the session may get
    // into the entry.
    EXPECT_EQ(library.read(ENTRY), first);
}

// No address that the writer knew means anything here.
TEST(GroupFormat, AnotherProcessReadsWhatWasWritten) {
    LibraryFile library;
    // Called before the fork, so that what it sets up is there in both processes.
    system_library();
    const pid_t writer = fork();
    if (writer == 0) {
        GroupSession session(library.path());
        OB_GROUP* group = make_window(session.ctx, library.path());
        ob_group_save(session.ctx, group->id, library.path(), nullptr);
        // The writer's dump travels to the parent as another entry of the library, to be compared
        // with the dump of the group loaded there.
        const std::string dump = shr_to_utf8(joined(session.dump(group)));
        library.write(session.ctx, u"dump",
                      [&] { ob_write(session.ctx, dump.data(), static_cast<uint32_t>(dump.size())); });
        // The child leaves without running destructors, so it doesn't tear down its copy of the
        // library object, and it doesn't go on with the remaining tests. Its failures are recorded
        // only in its own memory; the exit status carries them over, and a crash gives a status
        // other than 0 too.
        _exit(HasFailure());
    }
    int status;
    ASSERT_EQ(waitpid(writer, &status, 0), writer);
    ASSERT_EQ(status, 0);

    GroupSession session(library.path());
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* group = session.load(library, ENTRY);
    ASSERT_NE(group, nullptr);
    const Bytes written = library.read(u"dump");
    EXPECT_EQ(shr_to_utf8(joined(session.dump(group))), std::string(written.begin(), written.end()));

    OB_OBJECT* window = session.create(group);
    uint32_t count;
    // The last field of the window is the array. Its texts, like the shared variable's below, are
    // pointers in memory, so finding them here shows that they were stored by content.
    OB_NARRAY* seasons = ob_get_array_field(ctx, window, ob_get_no_fields(ctx, window) - 1, &count);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(std::u16string(ob_narray_cell(seasons, 1)->text), u"autumn");
    EXPECT_EQ(std::u16string(ob_group_variables(ctx, group)->lookup->entries[0].node.text), u"Hello");
}

TEST(GroupFormat, HeaderDecidesWhoMayRead) {
    const struct {
        size_t at;
        uint8_t byte;
        OB_MODE mode;
        uint32_t error;
    } CASES[] = {
        {0, 0x4D, OB_MODE_RUN, OB_ERROR_VERSION},     {6, 0, OB_MODE_RUN, OB_ERROR_FORMAT},
        {28, 4, OB_MODE_RUN, OB_ERROR_PARTIAL},       {28, 4, OB_MODE_MINIMUM, OB_ERROR_NONE},
        {28, 4, OB_MODE_COMPILE_LIST, OB_ERROR_NONE},
    };
    LibraryFile library;
    const Bytes sound = saved_window(library);
    GroupSession session(library.path());
    for (const auto& test : CASES) {
        Bytes bytes = sound;
        bytes[test.at] = test.byte;
        // The mode has to be set before the read, which decides by it: with byte 28 set to 4 the
        // same bytes are refused for running but accepted in the two other modes.
        session.ctx->mode = test.mode;
        const OpenEntry entry(session.ctx, bytes);
        uint32_t error;
        if (OB_GROUP* group = ob_group_read(session.ctx, ENTRY, library.path(), 1, &error))
            ob_del_group_structure(session.ctx, group);
        EXPECT_EQ(error, test.error) << "byte " << test.at << " in mode " << test.mode;
    }
    EXPECT_EQ(ob_entryInheritsFromClass(session.ctx, library.path(), u"graphicobject", ENTRY), 1u);
    EXPECT_EQ(ob_entryInheritsFromClass(session.ctx, library.path(), u"menu", ENTRY), 0u);
}

// Each has the name "w", was changed at the time 7, and refers to the class "b".
TEST(GroupFormat, OldFormatsGiveTheirNames) {
    const char* const ENTRIES[] = {
        // Offsets of 16 bits, byte text, constants without mapping.
        "00000200"
        "8a400000"
        "0100"
        "0700000000000000"
        "0800000000000000"
        "0800"
        "0100"
        "0300ffff000000000100"
        "05000000"
        "0077006200",
        // Times of 32 bits, wide text.
        "c3000300"
        "8a400100"
        "00000000"
        "07000000"
        "08000000"
        "08000000"
        "0100"
        "04000000ffff000000000100"
        "0800000000000000"
        "7700000062000000",
    };
    LibraryFile library;
    GroupSession session(library.path());
    // Each entry ends behind its names, so ob_group_glbsym_read must get by without the rest of a
    // group. The symbol finds its name by offset: 3 in the byte text 00 77 00 62 00, and 4 in the
    // wide text, where w and its end take 4 bytes.
    for (const char* digits : ENTRIES) {
        const OpenEntry entry(session.ctx, from_hex(digits));
        uint32_t error;
        OB_GROUP* group = ob_group_glbsym_read(session.ctx, &error);
        ASSERT_NE(group, nullptr) << digits;
        EXPECT_EQ(std::u16string(group->name_text()), u"w");
        EXPECT_EQ(group->modified_time, 7);
        EXPECT_EQ(std::u16string(ob_glbsym_name(group, group->globals->entries)), u"b");
        ob_del_group_structure(session.ctx, group);
    }
}

TEST(GroupDump, TellsOfClassesConstantsAndCode) {
    LibraryFile library;
    GroupSession session(library.path());
    OB_GROUP* group = make_window(session.ctx, library.path());
    const OB_TYPE_DESCRIPT* type =
        ob_declared_descriptor(group, ob_type_reference(session.ctx, group, u"w_main"));
    // The code is made of 16-bit units, so index 3 is the byte offset 6 in the message expected
    // below. The dump has to name the unknown opcode instead of failing on it.
    type->routines->entries[1].pcode->code[3] = 615;
    const std::string dump = shr_to_utf8(joined(session.dump(group)));
    for (const char* line : {
             "Global Reference to function f_missing",
             "Class w_main Super(408a) Nested(c000) ",
             "-- double, 1 items --",
             "20 00 20 00 20 00 20 00\t  .   .   .   .",
             "of_add routId(0) protoId(0) modId(0)",
             "Line 1 @000",
             "@004 (SM_PUSH_LOCAL_VAR 1), opcode: 30",
             "(dumpRoutine) bad opcode: 615 at offset: 6.",
         })
        EXPECT_NE(dump.find(line), dump.npos) << line << " in\n" << dump;
    EXPECT_EQ(session.logged({OB_LOG_DUMP_GROUP}, [&] { ob_dump_group(session.ctx, group); }).size(), 1u);
}

} // namespace
