// The journal, the properties and the error record of a connection.
#include "distrib/state/smijournal.h"
#include "distrib/state/smiproperty.h"
#include "engine/errors/rterror.h"
#include "journal_file.h"
#include "numbers/texts.h"
#include "support/working_folder.h"

#include <gtest/gtest.h>

TEST(JournalOptions, SwitchCategoriesOn) {
    const struct {
        const char16_t* text;
        uint32_t categories;
        int32_t result = KX_OK;
    } cases[] = {{u"Level=1", 0x1001E},
                 {u"Level=0", 0},
                 {u" smicalls = 1, SmiProperties=1 ", 0xC0},
                 {u"Unknown=5,Memory=1", 0x2},
                 {u"RefCount", 0, KX_FAIL},
                 {u"RefCount=1,Memory", 0x20, KX_FAIL},
                 {u"Memory=1;DumpArgs=1", 0x2, KX_FAIL},
                 {u"Memory=1,Memory=0,DumpArgs=65536,SendCount=,WebKx=-1", 0x80002},
                 {u"Log='open", 0, KX_FAIL},
                 {u"Memory=1,Level=yes,RefCount=1", 0x2, KX_FAIL},
                 {u"All=1", 0xFFF8FFFF},
                 {u"", 0}};
    const Counted journal = new SMI_JOURNAL;
    for (const auto& row : cases) {
        SCOPED_TRACE(shr_to_utf8(row.text));
        EXPECT_EQ(journal->open(row.text), row.result);
        uint32_t on = 0;
        for (uint32_t bit = 1; bit; bit <<= 1)
            on |= journal->isOn(bit) ? bit : 0;
        EXPECT_EQ(on, row.categories);
        EXPECT_TRUE(journal->getOptions() == row.text);
    }
}

TEST(Journal, HasIndentedLinesAndDumps) {
    const WorkingFolder folder;
    const Counted journal = new SMI_JOURNAL;
    std::ofstream("my.log") << "what was there before";
    ASSERT_EQ(journal->open(u"SmiCalls=1, Log=T:\\my.log, ActivityLog='other one'"), KX_OK);

    journal->print(SMI_JOURNAL_MEMORY, u"off");
    journal->indent(SMI_JOURNAL_MEMORY);
    journal->indent(SMI_JOURNAL_CALLS);
    journal->indent(SMI_JOURNAL_CALLS);
    journal->printMessage(SMI_JOURNAL_CALLS, texts::journal_waiting_for_reply, 0x2A, 7);
    journal->outdent(SMI_JOURNAL_CALLS);
    journal->outdent(SMI_JOURNAL_CALLS);
    journal->printMessage(SMI_JOURNAL_ANY, 123);
    journal->print(SMI_JOURNAL_CALLS, u"%s", std::u16string(600, u'x').c_str());
    const uint8_t bytes[] = {0x41, 0x62, 0x31, 0x00, 0xFF};
    journal->hexDump(SMI_JOURNAL_CALLS, bytes);

    EXPECT_EQ(
        journal_file("my.log"),
        "    SMI04 Connection(0000002A): Waiting for reply: sequenceNumber(7)...\r\n"
        "************* Could not find trace message (123) *****************\n" +
            std::string(511, 'x') +
            shr_to_utf8(shr_format(u"\r\nHexdump 0x%lx for 5 bytes\r\n", static_cast<const void*>(bytes))) +
            "Ab1..            41 62 31 00 ff\r\n");
    EXPECT_EQ(std::filesystem::file_size("other one"), 0u);
}

TEST(Properties, AListBringsAndTakesItsSettings) {
    SMI_PROPERTY properties;
    properties.setProperty(SMI_OPTIONS, u"a=12abc, b = 'x, y', broken, c=3");
    EXPECT_EQ(properties.getPropertyLong(u"A"), 12);
    EXPECT_EQ(properties.getPropertyLong(u"b", 9), 0);
    EXPECT_TRUE(properties.getProperty(u"b") == u"x, y");
    EXPECT_EQ(properties.getPropertyLong(u"c", 9), 9);

    properties.setProperty(u"__options", u"ORBPort=1,Name=2,orbTrace=3");
    EXPECT_FALSE(properties.getProperty(u"a"));
    EXPECT_TRUE((properties.getPropertyArray() ==
                 std::vector<std::u16string>{u"-ORBPort", u"1", u"-ORBTrace", u"3"}));

    properties.setProperty(SMI_OPTIONS, nullptr);
    EXPECT_FALSE(properties.getProperty(SMI_OPTIONS) || properties.getProperty(u"Name"));
}

TEST(Properties, SecretsStayOutOfTheJournal) {
    const WorkingFolder folder;
    const Counted journal = new SMI_JOURNAL;
    journal->open(u"SmiProperties=1,Log=log");
    SMI_PROPERTY properties;
    properties.putProperty(SMI_LOCATION, u"old");
    properties.putProperty(u"__location", u"here");
    properties.putProperty(SMI_CONNECT_STRING, u"secret");
    properties.setProperty(SMI_OPTIONS, u"BufSize=9, __PASSWORD=secret");
    properties.printProperties(*journal);
    EXPECT_EQ(journal_file("log"),
              "SMI      プロパティ: __Location='here'\r\nSMI      プロパティ: BufSize='9'\r\n");
}

TEST(ErrorRecord, MakesNumberAndTextOfACode) {
    SMI_ERROR error;
    const auto shown = [&] {
        return std::to_string(error.getErrorNumber()) + shr_to_utf8(error.getErrorText());
    };
    error.setErrorV(SMI_NO_CLASS, u"Foo", SMI_NO_CLASS);
    EXPECT_EQ(shown(), "50分散サービス エラー: E10 クラス 'Foo' が見つかりません。(80042064)");
    error.setErrorV(static_cast<int32_t>(0x80040005), u"unused");
    EXPECT_EQ(shown(), "50分散サービス エラー: E06 一般エラー。ReasonCode(80040005)です。");
    error.setErrorV(SMI_COMMUNICATION, u"100%s");
    EXPECT_EQ(shown(), "52分散処理の通信エラー: 100%s");

    RT_ERROR_STRUCT record;
    record.number = -7;
    record.routine_name = u"f";
    error.setRuntimeError(record);
    EXPECT_EQ(error.getErrorCode(), KX_FAIL);
    EXPECT_EQ(shown(), "-7");
    EXPECT_TRUE(error.getRuntimeError().routine_name == u"f");

    error.setError(SMI_DRIVER_REPLACED);
    EXPECT_EQ(shown(), "0");
    EXPECT_TRUE(error.getRuntimeError().routine_name.empty());
}
