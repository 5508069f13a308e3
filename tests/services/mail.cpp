// Mail goes to a real server on the loopback address, which puts it into the Maildir.
#include "api/kxhosts.h"
#include "mail/mail_addresses.h"
#include "services/application.h"
#include "shr/files/shr_settings.h"
#include "support/script_caller.h"
#include "support/window_test.h"
#include "ws/dialogs/ws_dialog_door.h"

namespace {

// Port 0 lets the system choose a free one, which is printed and flushed at once because the test
// waits for it. The handler stores mail in the same folder "box" that the application reads, and
// adds an X-RcptTo line with the receivers of the envelope, for which several tests search. Only
// the password is checked, not the user name.
const char* const SERVER = R"(
import asyncio
from aiosmtpd.handlers import Mailbox
from aiosmtpd.smtp import SMTP, AuthResult

class Handler(Mailbox):
    async def handle_RCPT(self, server, session, envelope, address, options):
        if address.startswith('nobody'):
            return '550 unknown'
        if address.startswith('busy'):
            return '451 try again later'
        envelope.rcpt_tos.append(address)
        return '250 OK'

def check(server, session, envelope, mechanism, login):
    return AuthResult(success=login.password == b'secret', handled=False)

async def main():
    handler = Handler('box')
    session = lambda: SMTP(handler, hostname='test', authenticator=check, auth_required=True, auth_require_tls=False)
    server = await asyncio.get_running_loop().create_server(session, '127.0.0.1', 0)
    print(server.sockets[0].getsockname()[1], flush=True)
    await server.serve_forever()

asyncio.run(main())
)";

class Mail : public ApplicationTest {
protected:
    Mail() {
        write("server.py", SERVER);
        server_.emplace("exec /usr/bin/python3 server.py 2>/dev/null");
        // The line comes when the server is listening, so no test can be too early.
        port = server_->line();
        set(u"Maildir", "box");
        set(u"Name", "山田");
        set(u"Address", "me@example.org");
        set(u"Server", "smtp://127.0.0.1:" + port);
        set(u"User", "me");
        EXPECT_TRUE(shr_settings_set(u"Mail\\Default\\Addresses", u"Ann Lee",
                                     {ShrSettingType::Text, "ann@example.org"}));
        // The applications get this as TMPDIR, apart from everything else, so that leftovers can
        // be noticed.
        std::filesystem::create_directory("temporary");
    }

    static void set(std::u16string_view name, const std::string& value) {
        EXPECT_TRUE(shr_settings_set(u"Mail\\Default", name, {ShrSettingType::Text, value}));
    }

    // `before` is shell text that precedes the command, such as a limit for the process. The
    // application logs on with the right password before `script` runs; a second call in the same
    // test builds it anew.
    static std::string outcome_of(const std::string& script, const std::string& before = "") {
        build("app", "mailsession office\nmailmessage sent, got\noffice = create mailsession\n"
                     "office.MailLogon('', 'secret')\n" +
                         script);
        const std::string outcome = run(before + "TMPDIR=temporary ./app");
        // Attachments that were unpacked for a script must be gone when the application ends.
        EXPECT_TRUE(std::filesystem::is_empty("temporary"));
        return outcome;
    }

    std::string port;

private:
    std::optional<Command> server_;
};

TEST_F(Mail, IsSentListedReadAndDeleted) {
    // A line with a single dot ends a message in SMTP, and the other bytes are no text. Both have
    // to arrive unchanged.
    write("figures.bin", "\x01\n.\r\n\xFF");
    // The type is matched by its beginning, so "IPM" finds "IPM.Bill" and "IPM.Note" does not.
    // Reading marks the message as read, yet `got.unread` tells how it was before; the next search
    // for unread ones finds nothing. The message is copied to "delivered" because it is deleted
    // before the test can look at it. The sender is the first recipient and the hidden one is
    // missing, which makes two.
    EXPECT_EQ(outcome_of(R"(sent.subject = "請求書"
        sent.notetext = "一行目~r~n.~r~nlast"
        sent.messagetype = "IPM.Bill"
        sent.conversationid = "first@example.org"
        sent.receiptrequested = true
        sent.recipient[1].name = "ann"
        sent.recipient[2].address = "SMTP:hidden@example.org"
        sent.recipient[2].recipienttype = mailbcc!
        sent.attachmentfile[1].pathname = "figures.bin"
        sent.attachmentfile[1].filename = "数字.bin"
        say(office.MailSend(sent) = mailreturnsuccess!)
        say(office.MailGetMessages("IPM.Note") = mailreturnnomessages!)
        say(office.MailGetMessages("IPM", true) = mailreturnsuccess!)
        string id
        id = office.messageid[1]
        FileCopy("box/new/" + id, "delivered")
        office.MailReadMessage(id, got, mailentiremessage!, true)
        say(got.subject + " " + got.messagetype + " " + got.conversationid)
        say(got.notetext = sent.notetext and got.receiptrequested and got.unread and got.messagesent)
        say(Match(got.datereceived, "^2.../../.. ..:..$"))
        say(got.recipient[1].name + " " + got.recipient[2].name + " " + got.recipient[2].address)
        say(UpperBound(got.recipient) = 2 and got.recipient[1].recipienttype = mailoriginator!)
        say(got.attachmentfile[1].filename)
        FileCopy(got.attachmentfile[1].pathname, "attached")
        say(office.MailGetMessages(true) = mailreturnnomessages!)
        say(office.MailDeleteMessage(id) = mailreturnsuccess!)
        say(office.MailGetMessages() = mailreturnnomessages! and UpperBound(office.messageid) = 0))"),
              "true|true|true|請求書 IPM.Bill first@example.org|true|true|山田 Ann Lee "
              "ann@example.org|true|数字.bin|true|true|true");
    EXPECT_EQ(read("attached"), read("figures.bin"));
    // The address is found only in the line that the server made from the envelope, not in the
    // header that was sent.
    EXPECT_EQ(Command("grep -i hidden delivered").rest(), "X-RcptTo: ann@example.org, hidden@example.org");
}

TEST_F(Mail, ThatCannotBeSentTellsWhy) {
    // "Bob" is in no address book, and the server answers 550 for "nobody": both are unknown,
    // while 451 is a plain failure. A line break in an address or subject is refused, as it would
    // begin a new command or header line. The missing attachment is reported although the password
    // is still wrong, so files are looked at before the login. The last line shows that "ann",
    // whom the server had accepted, got nothing from any attempt.
    EXPECT_EQ(outcome_of(R"(sent.recipient[1].name = "ann"
        sent.recipient[2].name = "nobody@example.org"
        say(office.MailSend(sent) = mailreturnunknownrecipient!)
        sent.recipient[2].name = "Bob"
        say(office.MailSend(sent) = mailreturnunknownrecipient!)
        sent.recipient[2].name = "busy@example.org"
        say(office.MailSend(sent) = mailreturnfailure!)
        sent.recipient[2].address = "bob@example.org>~r~nRCPT TO:<eve@example.org"
        say(office.MailSend(sent) = mailreturnfailure!)
        sent.recipient[2].address = "bob@example.org"
        sent.subject = "hello~r~nBcc: eve@example.org"
        say(office.MailSend(sent) = mailreturnfailure!)
        sent.subject = ""
        office.MailLogon("Default", "wrong")
        say(office.MailSend(sent) = mailreturnloginfailure!)
        sent.attachmentfile[1].pathname = "missing"
        say(office.MailSend(sent) = mailreturnattachmentnotfound!)
        say(office.MailGetMessages() = mailreturnnomessages!))"),
              "true|true|true|true|true|true|true|true");
}

// A message that was read has its writer as a recipient who gets nothing.
TEST_F(Mail, IsAnsweredOnlyWhenItsWriterBecomesAReceiver) {
    write("box/new/1", "From: Ann <ann@example.org>\nTo: me@example.org\nSubject: question\n\ntext\n");
    // Saving under the id "1" replaces that message, so the new subject is there when it is read
    // again. The writer stays in front as the originator, and sending works once that entry is
    // made a receiver.
    EXPECT_EQ(outcome_of(R"(office.MailReadMessage("1", got, mailentiremessage!, false)
        got.subject = "answer"
        say(office.MailSend(got) = mailreturnfailure!)
        say(office.MailSaveMessage("1", got) = mailreturnsuccess!)
        office.MailReadMessage("1", got, mailentiremessage!, false)
        say(got.subject + " " + got.recipient[1].address + " " + got.recipient[2].address)
        got.recipient[1].recipienttype = mailto!
        say(office.MailSend(got) = mailreturnsuccess!))"),
              "true|true|answer ann@example.org me@example.org|true");
    // Only the sent message has this line, since the first was written by hand and never passed
    // the server.
    EXPECT_EQ(Command("grep -h X-RcptTo box/new/*").rest(), "X-RcptTo: ann@example.org, me@example.org");
}

// Strict readers show longer encoded words as they are.
TEST_F(Mail, HasShortWordsInItsHeader) {
    // An encoded word may have 75 characters, of which the frame takes 12. The first 100
    // characters are 300 bytes, or 400 in base64, and so need several words, none of which may cut
    // a character in two. The smiley is a surrogate pair in UTF-16. The last subject looks like
    // one overlong encoded word already and may not go out as it stands.
    EXPECT_EQ(outcome_of(R"(sent.subject = Fill("件", 100) + "😀" + Fill("名", 50) + " a"
        sent.recipient[1].name = Fill("長い", 80)
        sent.recipient[1].address = "ann@example.org"
        sent.conversationid = "<first@example.org>"
        say(office.MailSend(sent) = mailreturnsuccess!)
        office.MailGetMessages()
        office.MailReadMessage(office.messageid[1], got, mailentiremessage!, true)
        say(got.subject = sent.subject and got.recipient[2].name = sent.recipient[1].name)
        say(got.conversationid)
        sent.subject = "=?utf-8?B?" + Fill("gICA", 200) + "?="
        say(office.MailSend(sent) = mailreturnsuccess!))"),
              "true|true|first@example.org|true");
    // The first pattern finds lines of more than 76 characters, the second encoded words of more
    // than 75.
    EXPECT_EQ(Command("grep -hE '.{77}|=[?][^ ]{74}' box/cur/* | wc -l").rest(), "0");
}

// The address 0.0.0.0 leads to this computer too, without being known for that.
TEST_F(Mail, KeepsThePasswordFromOtherComputersWithoutTls) {
    set(u"Server", "smtp://0.0.0.0:" + port);
    EXPECT_EQ(outcome_of("sent.recipient[1].name = 'ann'\nsay(office.MailSend(sent) = mailreturnfailure!)"),
              "true");
    // The server would have taken the same login under its usual address, so it is the sender that
    // holds back.
    EXPECT_TRUE(std::filesystem::is_empty("box/new"));
}

TEST_F(Mail, FromOutsideStaysInItsFolders) {
    // This file lies beside the folders for messages, where an id such as "../x" would lead.
    write("box/x", "Subject: private\n\n");
    write("box/new/1",
          "Subject: =?ISO-2022-JP?B?GyRCRnxLXDhsGyhC?=\nContent-Type: multipart/mixed; boundary=b\n\n"
          "--b\nContent-Type: text/plain; charset=ISO-2022-JP\n\n\x1B$BK\\J8\x1B(B\n"
          "--b\nContent-Disposition: attachment; filename=\"../../x\"\n\n" +
              std::string(2000, 'x') + "\n--b--\n");
    // The attachment's name loses its path, and the file lands in a folder below the temporary
    // one. Without a From line the sender's name is empty. With mailbodyasfile! the text becomes
    // the first attachment, 4 bytes for two characters, and "x" moves to second place. The
    // envelope alone brings no text and no attachments. The message stays unread throughout, as
    // the last argument is false.
    EXPECT_EQ(outcome_of(R"(office.MailReadMessage("1", got, mailentiremessage!, false)
        say(got.subject + " " + got.notetext + " [" + got.recipient[1].name + "] " + got.attachmentfile[1].filename)
        say(Match(got.attachmentfile[1].pathname, "/temporary/kx-mail-[^/]*/1/x$"))
        office.MailReadMessage("1", got, mailbodyasfile!, false)
        say(got.notetext + String(FileLength(got.attachmentfile[1].pathname)) + got.attachmentfile[2].filename)
        office.MailReadMessage("1", got, mailenvelopeonly!, false)
        say(got.subject + got.notetext + String(UpperBound(got.attachmentfile)) + String(got.unread))
        say(office.MailReadMessage("../x", got, mailentiremessage!, true) = mailreturnfailure!)
        say(office.MailSaveMessage("../x", sent) = mailreturnfailure!)
        say(office.MailDeleteMessage("../x") = mailreturnfailure!))"),
              "日本語 本文 [] x|true|4x|日本語0true|true|true|true");
    EXPECT_EQ(read("box/x"), "Subject: private\n\n");
    // The attachment of 2000 bytes exceeds the limit of one block. The signal for this is ignored,
    // which the application inherits, so the write fails with an error instead of ending the
    // process.
    EXPECT_EQ(outcome_of("say(office.MailReadMessage('1', got, mailentiremessage!, true) = "
                         "mailreturnattachmentwritefailure!)",
                         "trap '' XFSZ; ulimit -f 1; "),
              "true");
    // The call asked to mark the message as read, but it failed, and the message has not moved.
    EXPECT_TRUE(std::filesystem::exists("box/new/1"));
}

// Long texts come in several words, each with its own padding, and senders use more than the standards have.
TEST_F(Mail, InJapaneseIsReadWhole) {
    // The line break and blank between two encoded words don't belong to the subject, while the
    // blank before the plain "a" does. The sender's name is in raw bytes without a charset. The
    // file name has encoded words within quotes, where the standard has none, and the underscore
    // in the second stands for a blank: "件a" and " b".
    write("box/new/1", "Subject: =?ISO-2022-JP?B?GyRCLSEbKEI=?=\n =?ISO-2022-JP?B?GyRCRnxLXDhsGyhC?= a\n"
                       "From: \x8E\x52 <y@example.jp>\nContent-Type: multipart/mixed; boundary=b\n\n"
                       "--b\nContent-Type: text/plain; charset=Shift_JIS\n\n\x87\x40\n"
                       "--b\nContent-Disposition: attachment;\n"
                       " filename=\"=?utf-8?B?5Lu2YQ==?= =?utf-8?Q?_b?=\"\n\nx\n--b--\n");
    // The subject opens an escape sequence with nothing after it, and the text has neither a
    // charset nor a line end.
    write("box/new/2", "Subject: \x1B$B\n\n\x96\x7B\x95\xB6");
    EXPECT_EQ(outcome_of(R"(office.MailReadMessage("1", got, mailentiremessage!, false)
        say(got.subject + "|" + got.notetext + "|" + got.recipient[1].name + "|" + got.attachmentfile[1].filename)
        office.MailReadMessage("2", got, mailentiremessage!, false)
        say(got.notetext))"),
              "①日本語 a|①|山|件a b|本文");
}

TEST_F(Mail, IsComposedInADialogForAModule) {
    const RunningSession session;
    write("page.txt", "text");
    WsDialogDoor door;
    // The answers are used in this order: the first goes to the logon, the second to the message
    // with its receivers and subject.
    door.answer_next({IDOK, {u"Default", u"secret"}});
    door.answer_next({IDOK, {u"ann; Bob <bob@example.org>", u"", u"", u"Look"}});
    EXPECT_EQ(FN_MailWithAttachment(session.ctx, 0, u".\\page.txt"), 0u);
    // The dialog opened with five empty fields and the file name without its folder.
    EXPECT_EQ(door.requests().back().text, u"|||||page.txt");
    EXPECT_EQ(Command("grep -hE '^(To|Subject|Content-Disp)' box/new/*").rest(),
              "To: Ann Lee <ann@example.org>, Bob <bob@example.org>|Subject: Look|Content-Disposition: "
              "attachment; filename=page.txt");
}

// The file is gone when the user gives up.
TEST_F(Mail, ThatIsComposedAndRefusedCanBeSentLater) {
    // The logon fails after the letter has been written, so the dialog comes back with everything
    // in it, and this time it is cancelled. The result is still the reason for the failure, not
    // the cancelling.
    const RunningSession session;
    write("page.txt", "text");
    WsDialogDoor door;
    const std::vector<std::u16string> letter = {u"ann", u"", u"bob@example.org", u"Look", u"17 chairs"};
    door.answer_next({IDOK, {u"Default", u"wrong"}});
    door.answer_next({IDOK, letter});
    door.answer_next({IDCANCEL});
    EXPECT_EQ(FN_MailWithAttachment(session.ctx, 0, u".\\page.txt"), uint32_t(MailResult::LoginFailure));
    EXPECT_EQ(door.requests().back().text, u"ann||bob@example.org|Look|17 chairs|page.txt");
    // The application can send the attachment only if its contents were kept together with the
    // letter.
    std::filesystem::remove("page.txt");
    EXPECT_EQ(outcome_of(R"(office.MailGetMessages()
        office.MailReadMessage(office.messageid[1], got, mailentiremessage!, false)
        say(office.MailSend(got) = mailreturnsuccess!))"),
              "true");
    // Both receivers were kept too, also the one from the third field.
    EXPECT_EQ(Command("grep -hE '^(X-Rcpt|Subject|Content-Disp)' box/new/*").rest(),
              "Subject: Look|X-RcptTo: ann@example.org, bob@example.org|Content-Disposition: attachment; "
              "filename=page.txt");
}

class MailDialogs : public WindowTest {
protected:
    // Pictures are written only when KX_PICTURES names a folder for them.
    void save_dialog(const std::string& name) const {
        if (const char* folder = std::getenv("KX_PICTURES"))
            ws_write_png(door.picture(ws_active_window()), folder + ('/' + name) + ".png");
    }
};

TEST_F(MailDialogs, AreWorkedWithTheKeys) {
    MailMessage message = {.recipients = {{MailRecipient::To, u"Ann", u"ann@example.org"}}};
    // The keys are handed over beforehand, because mail_ask_message returns only when the dialog
    // has been closed.
    meanwhile([&] {
        press(VK_TAB);
        door.text(u"bob@example.org");
        // From the field with Bob's address these lead past two others to the text.
        for (const uint32_t key : {VK_TAB, VK_TAB, VK_TAB})
            press(key);
        door.text(u"one");
        // In the text this key starts a new line, as the check for "one\r\ntwo" shows. To confirm
        // the dialog with it, the focus has to leave the text first.
        press(VK_RETURN);
        door.text(u"two");
        settle();
        save_dialog("new_message");
        press(VK_TAB, SHIFT);
        press(VK_RETURN);
    });
    EXPECT_EQ(mail_ask_message(form(), message), MailResult::Success);
    EXPECT_EQ(shr_to_utf8(message.text), "one\r\ntwo");

    meanwhile([&] {
        press(VK_TAB);
        press(VK_HOME);
        press(VK_SPACE);
        save_dialog("address_book");
        press(VK_RETURN);
    });
    // Ann is chosen for a copy although the message goes to her already. An address may appear
    // once in each role, and the new entry stands before Bob, who was a cc from the first dialog.
    EXPECT_EQ(MailAddressBook().choose(form(), 2, message.recipients), MailResult::Success);
    std::u16string chosen;
    for (const MailRecipient& each : message.recipients)
        chosen += (each.role == MailRecipient::To ? u" to " : u" cc ") + each.address;
    EXPECT_EQ(shr_to_utf8(chosen), " to ann@example.org cc ann@example.org cc bob@example.org");
}

// --- Another mail system -----------------------------------------------------------------------------------

// It lists two messages one by one, and its user gives up everything else.
struct StandIn : MailSession {
    static constexpr MailResult GIVEN_UP = MailResult::UserAbort;

    MailResult Logon(WsWindow, Text, Text, uint32_t flags) override {
        // The script's mailnewsessionwithdownload! has to arrive as exactly these flags.
        return flags == 0x1003 ? MailResult::Success : GIVEN_UP;
    }
    MailResult Logoff() override { return MailResult::Success; }
    // This makes the caller go from message to message with FindNext; List would only give up.
    bool ListsInBulk() const override { return false; }
    MailResult FindNext(Text, Text seed, uint32_t, std::u16string& id) override {
        // Each id is 300 characters longer than the one before: an empty seed gives 300, that one
        // 600, and with 600 the end is reached. An id is set even then and must not be counted.
        // The text is complete before it is assigned, so `seed` may be a view of `id`.
        id = std::u16string(seed) + std::u16string(300, u'x');
        return seed.size() < 600 ? MailResult::Success : MailResult::NoMessages;
    }
    MailResult SendMail(WsWindow, const MailMessage&, uint32_t) override { return GIVEN_UP; }
    MailResult SendDocuments(WsWindow, Text, Text, Text) override { return GIVEN_UP; }
    MailResult List(Text, uint32_t, std::vector<std::u16string>&) override { return GIVEN_UP; }
    MailResult ReadMail(Text, uint32_t, MailMessage&) override { return GIVEN_UP; }
    MailResult SaveMail(const MailMessage&, std::u16string&) override { return GIVEN_UP; }
    MailResult DeleteMail(Text) override { return GIVEN_UP; }
    MailResult Address(WsWindow, uint32_t, MailRecipients&) override { return GIVEN_UP; }
    MailResult Details(WsWindow, const MailRecipient&, uint32_t) override { return GIVEN_UP; }
    MailResult ResolveName(WsWindow, Text, uint32_t, MailRecipient&) override { return GIVEN_UP; }
};

using MailSystem = ScriptCaller;

TEST_F(MailSystem, MayListOneByOne) {
    shr_replace_mail_system([]() -> std::shared_ptr<MailSession> { return std::make_shared<StandIn>(); });
    // The negative numbers tell which step went wrong. The user's giving up reaches the script as
    // it is when deleting, but as a plain failure when reading. Two ids, the second with 600
    // characters, make 2 * 1000 + 600.
    compile_scripts({R"(mailsession office
        mailmessage got
        office = create mailsession
        office.MailLogon(mailnewsessionwithdownload!)
        if office.MailGetMessages() <> mailreturnsuccess! then return -1
        if office.MailDeleteMessage("") <> mailreturnuserabort! then return -2
        if office.MailReadMessage("", got, mailentiremessage!, true) <> mailreturnfailure! then return -3
        return UpperBound(office.messageid) * 1000 + Len(office.messageid[2]))"});
    EXPECT_EQ(call(0), "2600");
    // The replacement is not tied to this fixture, so it is taken back for the tests that follow.
    shr_replace_mail_system(nullptr);
}

} // namespace
