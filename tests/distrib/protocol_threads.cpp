// A server as its peers see it, also those who lie, die or come in crowds. They write their messages by hand;
// what honest scripts see is in tests/scripts/remote.cases.
#include "classes/instances/obobjloc.h"
#include "distrib/connections/dkxclient.h"
#include "distrib/connections/dkxlistener.h"
#include "distrib/manager/smimanager.h"
#include "distrib/oborequest.h"
#include "distrib/obproxy.h"
#include "distrib/protocol/dkxservice.h"
#include "distrib/protocol/dkxvalues.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "groups/building/obcompile.h"
#include "host/requests/obdispatch.h"
#include "host/run/obprocess.h"
#include "journal_file.h"
#include "os/os_thread.h"
#include "support/running_session.h"
#include "support/working_folder.h"
#include "watching.h"

#include <future>
#include <sstream>

namespace {

// Scripts tell of themselves in files, and wait for the file "go" where a test wants to catch them at work.
const std::pair<const char16_t*, const char*> SOURCES[] = {
    {u"base.udo", R"(global type base from application
        end type
        event connectionbegin; long zero
        if userid = "slow" then f_linger()
        if userid = "" and FileExists("closed") then return noconnectprivilege!
        if userid = "boss" then return connectwithadminprivilege!
        return connectprivilege!
        end event
        event connectionend; f_note("end")
        end event)"},
    {u"shop.apl", "global type shop from base\nend type"},
    {u"f_note.fun", R"(global type f_note from function_object
        end type
        global subroutine f_note (string text); long file
        file = FileOpen("notes", streammode!, write!, shared!, append!)
        FileWriteEx(file, Blob(text + " ", encodingutf8!))
        FileClose(file)
        end subroutine)"},
    {u"f_linger.fun", R"(global type f_linger from function_object
        end type
        global subroutine f_linger (); f_note("lingering")
        do until FileExists("go"); Yield(); Sleep(0); loop
        end subroutine)"},
    {u"s_point.str", "global type s_point from structure\nlong x\nstring label\nend type"},
    {u"n_work.udo", R"(global type n_work from nonvisualobject
        end type
        type variables
        long total
        privatewrite long guarded
        private long hidden
        private transaction shop
        end variables
        public function any echo (any value); return value
        end function
        public function long length (string text); return Len(text)
        end function
        public function long many (ref s_point p[], ref any a, ref dec d, n_work other, alignment side, datetime t)
        if UpperBound(p) > 0 then a = String(p[1].x + d) + p[1].label + String(t) + ClassName(a)
        return UpperBound(p)
        end function
        public subroutine linger (); f_linger()
        end subroutine
        public subroutine stop (); f_note("lingering")
        do until FileExists("go"); Sleep(0); loop
        halt
        end subroutine
        public function long back (n_work other); return other.length("abc")
        end function
        public subroutine insist (n_work other); f_note("lingering")
        try; other.length("abc"); catch (runtimeerror e); f_note("refused"); end try
        other.length("abc")
        end subroutine
        private function string secret (); return "secret"
        end function
        public function string page (int n, string names[], dec amounts[2], date day)
        return String(n) + names[UpperBound(names)] + String(amounts[1] + amounts[2]) + String(Year(day))
        end function
        public function string pair (string x, string y); return x + y
        end function
        public function string sell (long price); string sold
        shop = create transaction
        shop.servername = GetCurrentDirectory()
        shop.database = "shop.db"
        shop.dbparm = "create=1"
        connect using shop;
        execute immediate 'create table if not exists sale (price integer)' using shop;
        commit using shop;
        insert into sale values (:price) using shop;
        price = 1 / price
        select count(*) into :sold from sale using shop;
        return sold
        end function
        public function blob chunks (long count); total++
        if total > count then return Blob("")
        return Blob(Fill("x", total), encodingutf8!)
        end function)"},
};

// Pairs of hexadecimal digits, and strings in single quotes.
void append(SMI_MESSAGE& message, std::string_view items) {
    // Takes one item per round. For 'abc', end is the place behind the closing quote, and the
    // substring drops both quotes; '' gives an empty string, not null. Without a quote, two digits
    // make one byte, so 0001 06 becomes 00, 01 and 06. Blanks are skipped only between items and
    // kept within quotes. Strings need their closing quote, and digits must come in pairs.
    for (size_t at = 0; (at = items.find_first_not_of(' ', at)) != items.npos;) {
        const size_t end = items[at] == '\'' ? items.find('\'', at + 1) + 1 : at + 2;
        if (items[at] == '\'')
            message.writeString(shr_from_utf8(items.substr(at + 1, end - at - 2)).c_str());
        else
            message.writeByte(static_cast<uint8_t>(std::stoi(std::string(items.substr(at, 2)), nullptr, 16)));
        at = end;
    }
}

using Bytes = std::vector<uint8_t>;

// Builds a real message and cuts off its header, so expected bodies are written by the same rules
// as those sent.
Bytes bytes_of(std::string_view items) {
    const Counted message(new SMI_MESSAGE);
    message->initRequest(0);
    append(*message, items);
    return {message->getBuffer().begin() + SMI_HEADER_LENGTH, message->getBuffer().end()};
}

// An untouched Answer, with KX_FAIL and no body, stands for a message that couldn't be sent or got
// no reply. Tests tell it from DKX_PEER_FAILED, which is an orderly refusal by the server.
struct Answer {
    int32_t code = KX_FAIL; // of the reply, or the failure
    int32_t number = 0;     // of an error reply
    std::string text;
    Bytes body;
};

// A client at the level of messages: it uses the real link, but none of the classes that keep an
// honest client's requests correct. Usually enter() comes first, which logs in and creates an
// n_work, and ask() then sends a request and waits for its reply. Calls on objects go to the one
// created last, unless a test sets object itself.
class Peer {
public:
    // Copies the address from the listener, so both ends agree on the driver, the application and
    // the folder.
    explicit Peer(DKX_LISTENER& server) : link(smi_service_manager().createConnection()) {
        for (const char16_t* name : {SMI_DRIVER_NAME, SMI_APPLICATION_NAME, u"PipeFolder"})
            link->putProperty(name, server.getProperty(name)->c_str());
        link->setService(DKX_SERVICE, nullptr); // it answers nothing
        EXPECT_EQ(link->connect(), KX_OK) << shr_to_utf8(link->getErrorText());
    }
    ~Peer() { link->close(); }

    Counted<SMI_MESSAGE> request(DKX_REQUEST_CODE code, std::string_view items = "") {
        const Counted<SMI_MESSAGE> message = dkx_new_request(*link, code);
        append(*message, "'{" + id + "-0000-0000-0000-000000000000}'");
        // Only requests about an existing object carry its number. The test relies on the order of
        // the request codes, so a code added between these two gets the number as well.
        if (code >= DKX_DELETE_INSTANCE && code <= DKX_SET_PROPERTY)
            message->writeULong(object);
        append(*message, items);
        return message;
    }
    Counted<SMI_MESSAGE> login(const std::string& user) {
        // The word hush stands in both password places, and the journal test searches the log for
        // it.
        return request(DKX_CREATE_SESSION, "'here' 'me' '" + user + "' 'hush' 'hush hush' 00000001");
    }

    bool send(SMI_MESSAGE& message) { return link->sendMessage(message, SMI_SEND::Synchronous) >= 0; }
    Answer await(SMI_MESSAGE& message) {
        Counted<SMI_MESSAGE> reply;
        if (link->waitReply(message.getSequenceNumber(), &reply) < 0)
            return {};
        SMI_MESSAGE_ITER body = reply->createIterator();
        SMI_ERROR error;
        const int32_t code = dkx_open_reply(*reply, body, &error);
        // What remains is counted after dkx_open_reply has read the reply's header and any error,
        // so body holds just the result.
        const auto rest = reply->getBuffer().last(body.remaining());
        return {code, error.getErrorNumber(), shr_to_utf8(error.getErrorText()), {rest.begin(), rest.end()}};
    }
    Answer ask(const Counted<SMI_MESSAGE>& message) { return send(*message) ? await(*message) : Answer{}; }
    Answer ask(DKX_REQUEST_CODE code, std::string_view items = "") { return ask(request(code, items)); }

    uint32_t create(const std::string& class_name = "n_work") {
        const Answer made = ask(DKX_CREATE_INSTANCE, "'" + class_name + "'");
        EXPECT_EQ(made.code, DKX_OBJECT) << made.text;
        object = 0;
        // The number arrives with its highest byte first: 00 00 01 02 becomes 0x102. It stays in
        // object for the requests that follow.
        for (const uint8_t byte : made.body)
            object = object << 8 | byte;
        return object;
    }
    void enter(const std::string& user = "ann") {
        EXPECT_EQ(ask(login(user)).code, DKX_SESSION);
        create();
    }
    // Calls length("abc") and expects the long 3, then 00000000 for no arguments given back by
    // reference. A refusal or a dead link gives another body and so false. The current object must
    // be an n_work.
    bool is_served() {
        return ask(DKX_INVOKE, "'length' 'LS' 0001 06 'abc'").body == bytes_of("02 00000003 00000000");
    }

    // What a gateway gets: each reply's text or bytes after a mark for its kind.
    std::string web(std::string_view items, size_t most = SIZE_MAX) {
        // No session id is written, unlike in request(), and no login goes before it.
        const Counted<SMI_MESSAGE> message = dkx_new_request(*link, DKX_EXEC_WEB_KX);
        append(*message, items);
        send(*message);
        std::string told;
        // Goes on until waiting fails, which is how the end of the replies shows, or until `most`
        // replies are read. A small `most` makes a peer that leaves in the middle.
        for (Counted<SMI_MESSAGE> reply;
             most-- && link->waitReply(message->getSequenceNumber(), &reply) >= 0;) {
            SMI_MESSAGE_ITER body = reply->createIterator();
            const uint8_t kind = body.readByte();
            if (kind == 0xF1) {
                const auto bytes = body.readBlob();
                told += "<" + std::string(bytes.begin(), bytes.end()) + ">";
            } else {
                // Texts get = when the kind is 0xF0 and ! for other kinds, and a null string is
                // told as null.
                told += (kind == 0xF0 ? "=" : "!") + shr_to_utf8(body.readString().value_or(u"null"));
            }
        }
        return told;
    }

    const Counted<SMI_ICONNECTION> link;
    std::string id = "00000001"; // calls that come with the same one are nested
    uint32_t object = 0;
};

// Compiles the scripts into a library in a fresh working folder. The folder is declared first, so
// it exists before the library and goes after it. The notes and the signal files of the scripts
// land there too, so one test doesn't see those of another.
struct Application {
    Application() {
        std::vector<OB_ENTRY_SOURCE> entries;
        for (const auto& [entry, text] : SOURCES)
            entries.push_back({entry, shr_from_utf8(text)});
        // This session is used for compiling only and ends with the constructor.
        const RunningSession compiler({code.path()});
        ob_set_default_appl(compiler.ctx, code.path(), u"shop");
        EXPECT_TRUE(ob_compile_sources(compiler.ctx, code.path(), entries))
            << shr_to_utf8(ob_cm_error_report(compiler.ctx));
    }

    const WorkingFolder folder;
    const LibraryFile code;
};

// Application comes before RunningSession among the bases, so the library is compiled by the time
// the session opens it.
class Protocol : public testing::Test, protected Application, public RunningSession {
protected:
    Protocol() : RunningSession({code.path()}) {
        start_application(u"shop");
        FN_ProcessRegisterMain(ctx);
        server->putProperty(SMI_DRIVER_NAME, u"NamedPipes");
        server->putProperty(SMI_APPLICATION_NAME, u"shop");
        server->putProperty(u"PipeFolder", u"pipes");
        EXPECT_EQ(server->startListening(), KX_OK);
        // Counted once the server listens, so its own threads belong to the number that
        // is_left_alone() expects to come back to.
        threads_ = running_threads();
    }
    // The service manager outlives the test, so no factory for this service may stay registered in
    // it, such as the one that hands out liars.
    ~Protocol() override {
        ob_destroy_process_mgr();
        FN_ProcessMgrDelete();
        smi_service_manager().registerServiceFactory(DKX_SERVICE, nullptr);
    }

    // Each session and each link has a thread.
    bool is_left_alone() {
        // Connections and their threads end on their own time, so this asks repeatedly instead of
        // once.
        return eventually([&] { return running_threads() <= threads_ && connections().empty(); });
    }
    // The context of a real client in this process, with the listener's address copied into it.
    Counted<OB_Connection> client_context() {
        const Counted context(new OB_Connection(*ob_get_local_session(ctx), nullptr));
        for (const char16_t* name : {SMI_DRIVER_NAME, SMI_APPLICATION_NAME, u"PipeFolder"})
            context->putProperty(name, server->getProperty(name)->c_str());
        return context;
    }
    SMI_CONNECTION_ITER connections() { return server->link->createConnectionIterator(); }

    // Gives an empty string as long as no script has written. f_note puts a blank behind each
    // word, so a session that lingered and ended leaves "lingering end ".
    static std::string notes() { return (std::stringstream() << std::ifstream("notes").rdbuf()).str(); }
    static bool is_lingering() {
        // The script writes its note before it begins to wait, so once this is true the call is
        // known to be under way. It looks at the beginning of the notes: a test can't use it after
        // another session has already noted its end.
        return eventually([] { return notes().starts_with("lingering"); });
    }
    // Once "go" exists it stays, and later waits in the same test end at once.
    static void touch(const char* file) { std::ofstream{file}; }

    const Counted<DKX_LISTENER> server = Counted<DKX_LISTENER>::adopt(dkx_create_listener(ctx));

private:
    size_t threads_ = 0;
};

// --- Values ------------------------------------------------------------------------------------------------

TEST_F(Protocol, GivesEachKindOfValueBackAsItCame) {
    Peer peer(*server);
    peer.enter();
    for (const std::string value : {
             "01 FFFE",
             "02 80000001",
             "03 3F000000",
             "04 3FE0000000000000",
             "06 '漢字'",
             "07 01",
             "09 FFFE",
             "0A FFFFFFFE",
             "12 6F22",
             "13 FFFFFFFB",
             "0B 00000002 6162",
             "0B 00000000",
             "81",
             "86",
             "05 007D 0000 0000 0000 0000 0000 0000 0201",
             "0E 0003D090 0068 01 01 0D 05 00",
             "7A 'alignment' 0001",
             "7D",
             "FD",
             "7C 's_point' 00000002 02 00000007 86",
             "79 02 1C00 00000002 02 00000001 82",
             "79 81 0400 0002 00000001 00000001 FFFFFFFF 00000000 00000002 01 0001 01 0002",
             "79 7C 's_point' '' 0C04 00000001 00000002 02 00000007 06 'p'",
         }) {
        // The expected body is the argument itself, byte for byte, and 00000000, as echo takes
        // nothing by reference.
        const Answer answer = peer.ask(DKX_INVOKE, "'echo' 'AA' 0001 " + value);
        EXPECT_EQ(answer.body, bytes_of(value + " 00000000")) << value << ' ' << answer.text;
    }
}

// A sound call of many() with its six arguments, three of them by reference, which start with 78.
// The damage test finds the arguments by the first 0006 in this text and the blank after it, so
// those digits must not turn up earlier, in the name or the signature.
constexpr char MANY[] =
    "'many' 'LRCs_point.[]RARMCn_work.Calignment.W' 0006 "
    "78 's_point' 2D00 79 7C 's_point' '' 0C04 00000001 "
    "00000002 02 00000007 06 'p' "
    "78 '' 0000 79 88 0000 0001 00000001 00000003 00000003 0B 00000001 61 7C 's_point' 00000002 82 86 "
    "79 7E 'n_work' '' 0C00 00000001 7D "
    "78 '' 0D04 05 007D 0000 0000 0000 0000 0000 0000 0200 "
    "7E 00 00000001 00000009 'n_unknown' 'n_work' 7A 'alignment' 0001 "
    "0E 00000000 0068 01 01 0D 05 00";

TEST_F(Protocol, AnswersTenThousandDamagedMessages) {
    Peer peer(*server);
    peer.enter();
    // The undamaged call has to succeed first. Otherwise the refusals below could have one common
    // cause and would prove nothing about the damage.
    ASSERT_EQ(peer.ask(DKX_INVOKE, MANY).text, "");
    size_t sent = 0, served = 0;
    const auto ask = [&](const Bytes& body) {
        const Counted<SMI_MESSAGE> message = peer.request(DKX_INVOKE);
        for (const uint8_t byte : body)
            message->writeByte(byte);
        const int32_t code = peer.ask(message).code;
        ++sent;
        served += code == DKX_RESULT;
        // A refusal is as good as a result here. What fails the test is KX_FAIL, which means that
        // the server gave no answer.
        return code == DKX_RESULT || code == DKX_PEER_FAILED;
    };
    // By its signature, by its name, and with nothing that its values must fit.
    const std::string arguments = std::string(MANY).substr(std::string_view(MANY).find("0006") + 5);
    const std::string unsigned_call = "'many' '' 0006 ";
    for (const std::string& call : {std::string(MANY), unsigned_call + arguments}) {
        const Bytes whole = bytes_of(call);
        // Starts at the first byte behind the count of arguments, so the name, the signature and
        // the count stay sound. Each place gives 19 messages, one cut off there and 18 with
        // another byte. Over both forms of the call that is 38 for each byte of the arguments, so
        // 264 bytes are enough for ten thousand.
        for (size_t at = whole.size() - bytes_of(arguments).size(); at < whole.size(); ++at) {
            ASSERT_TRUE(ask({whole.begin(), whole.begin() + at})) << at;
            for (const uint8_t byte : {0x00, 0x01, 0x02, 0x06, 0x08, 0x0B, 0x13, 0x78, 0x79, 0x7A, 0x7C, 0x7D,
                                       0x7E, 0x80, 0x86, 0xFA, 0xFD, 0xFF}) {
                Bytes damaged = whole;
                damaged[at] = byte;
                ASSERT_TRUE(ask(damaged)) << at << ' ' << int{byte};
            }
        }
    }
    EXPECT_GE(sent, 10'000u);
    EXPECT_GT(served, 100u) << "the damage must reach the routine too";
    EXPECT_TRUE(peer.is_served());
}

// --- Peers that lie ----------------------------------------------------------------------------------------

TEST_F(Protocol, RefusesWhatAnHonestPeerNeverSends) {
    Peer peer(*server);
    peer.enter();
    std::string nested;
    // A thousand arrays, each the only element of the one around it. It must be refused for its
    // depth and not use up the stack of the reader.
    for (int i = 0; i < 1000; ++i)
        nested += "79 08 0000 00000001 ";
    const std::string echo = "'echo' 'AA' 0001 ";
    // The third entry must occur in the text of the refusal. An empty one is found in any text, so
    // those rows check only that the request is refused.
    const std::tuple<DKX_REQUEST_CODE, std::string, const char*> lies[] = {
        {DKX_INVOKE, "'secret' 'S' 0000", "E07"},
        {DKX_INVOKE, "'secret' '' 0000", ""},
        {DKX_INVOKE, "'length' 'LS' 0001 02 12345678", "E07"},
        {DKX_INVOKE, "'length' 'LS' 0000", "length"},
        {DKX_INVOKE, "'back' 'LCn_work.' 0001 7E 00 00000001 00000001 'connection' ''", "E07"},
        {DKX_INVOKE, "'back' 'LCn_work.' 0001 7A 'n_work' 1234", "E11"},
        {DKX_INVOKE, echo + "7C 'connection' 00000002 86 13 12345678", "E10"},
        {DKX_INVOKE, echo + "7C 's_point' 00000001 82", "E12"},
        {DKX_INVOKE, echo + "7C 's_point' 00000002 82 02 12345678", "E07"},
        {DKX_INVOKE, echo + "7E 00 00000001 00000001 's_point' ''", "E10"},
        {DKX_INVOKE, echo + "79 06 0C00 00000001 02 12345678", "E07"},
        {DKX_INVOKE, echo + "79 82 1C00 0001 00000001 00000009 00000001 82", "E07"},
        {DKX_INVOKE, echo + "79 02 1C00 7FFFFFFF", ""},
        {DKX_INVOKE, echo + nested + "82", "E07"},
        {DKX_INVOKE, echo + "94", "E01"},
        {DKX_INVOKE, echo + "0C 00000000 0068 0C 01 00 00 00", "E07"},
        {DKX_GET_PROPERTY, "'hidden' 'long'", "E07"},
        {DKX_GET_PROPERTY, "'total' 'string'", "E07"},
        {DKX_SET_PROPERTY, "'guarded' 'long' 02 00000001", "E07"},
        {DKX_SET_PROPERTY, "'total' 'long' 06 'x'", "E07"},
        {DKX_STOP_SERVER, "00", "E17"},
        {DKX_STOP_CONNECT, "'Connection:1' 00", "E17"},
        {DKX_CREATE_SESSION, "'' '' 'boss' '' '' 00000001", "E23"},
        {DKX_CONNECT_SESSION, "", "E16"},
        {DKX_GET_SESSION_INFO, "", "E01"},
        {DKX_LOOKUP_FUNCTION, "", "E01"},
        {DKX_WAS_FORCED_DISCONNECT, "", "E01"},
        {DKX_EXEC_WEB_KX, "", "E16"},
    };
    for (const auto& [code, items, mark] : lies) {
        const Answer answer = peer.ask(code, items);
        EXPECT_EQ(answer.code, DKX_PEER_FAILED) << items.substr(0, 80);
        EXPECT_NE(answer.text.find(mark), answer.text.npos) << items.substr(0, 80) << ": " << answer.text;
        // Asked after every lie, so a request that harms the session is named by its own row and
        // not by a later one.
        ASSERT_TRUE(peer.is_served()) << items.substr(0, 80);
    }
    // The flags of a variable say that its number is a pointer.
    EXPECT_EQ(peer.ask(DKX_INVOKE, echo + "78 '' 0D00 02 12345678").body,
              bytes_of("02 12345678 00000001 02 12345678"));

    // Each header has one part that the other two don't share: the length 000B, the last byte 44
    // of the mark, and 01 for 00. The sound length 000C counts the whole header: 2 + 8 + 1 + 1
    // bytes.
    for (const auto& [header, mark] : {std::pair("000B 5345534E53525643 00 06", "80042065"),
                                       std::pair("000C 5345534E53525644 00 06", "80042066"),
                                       std::pair("000C 5345534E53525643 01 06", "E09")}) {
        // Put together without dkx_new_request, which would write a correct header of its own.
        const Counted<SMI_MESSAGE> message = peer.link->createMessage();
        message->initRequest(DKX_SERVICE);
        append(*message, header);
        EXPECT_NE(peer.ask(message).text.find(mark), std::string::npos) << header;
    }

    // Kept because create() is about to replace the peer's object by the connection.
    const uint32_t own = peer.object;
    peer.create("connection");
    EXPECT_EQ(peer.ask(DKX_SET_PROPERTY, "'\1__connection' 'longptr' 13 12345678").code, DKX_PEER_FAILED);
    EXPECT_EQ(peer.ask(DKX_SET_PROPERTY, "'\1connection' 'longptr' 13 12345678").code, DKX_PEER_FAILED);
    EXPECT_EQ(peer.ask(DKX_DELETE_INSTANCE).code, DKX_DONE);
    // The second deletion finds nothing under that number and gets error 58. The other session
    // below gets the same 58 for an object that is still alive, so it can't learn whether the
    // number is in use elsewhere.
    EXPECT_EQ(peer.ask(DKX_DELETE_INSTANCE).number, 58);
    Peer thief(*server);
    thief.enter();
    thief.object = own;
    EXPECT_EQ(thief.ask(DKX_GET_PROPERTY, "'total' 'long'").number, 58);
}

// The event is inherited, and serves its queue while it lingers.
TEST_F(Protocol, ServesNobodyBeforeHeIsLetIn) {
    Peer peer(*server);
    EXPECT_EQ(peer.ask(DKX_CREATE_INSTANCE, "'n_work'").code, DKX_PEER_FAILED);
    const Counted<SMI_MESSAGE> login = peer.login("slow");
    // Only sent, not asked, since the reply comes after the file "go" appears, and the requests in
    // between must be answered before that.
    peer.send(*login);
    ASSERT_TRUE(is_lingering());
    for (const DKX_REQUEST_CODE code : {DKX_CREATE_INSTANCE, DKX_GET_CONNECTION_INFO})
        EXPECT_NE(peer.ask(code, "'n_work'").text.find("E15"), std::string::npos);
    touch("go");
    EXPECT_EQ(peer.await(*login).code, DKX_SESSION);
    // enter() isn't used here because the login had to be split, so the object that is_served()
    // needs is created separately.
    peer.create();
    EXPECT_TRUE(peer.is_served());
}

TEST_F(Protocol, TakesLongMessagesOnlyFromThoseWhomItHasLetIn) {
    server->putProperty(u"LoginSize", u"1000");
    const std::string text(1000, 'x');
    // A thousand characters take two bytes each, so this message is well over the 1000 allowed
    // before the login. KX_FAIL means no reply came at all. After the login, which itself fits the
    // limit, the same text is measured as 0x3E8, which is 1000.
    EXPECT_EQ(Peer(*server).ask(DKX_CREATE_INSTANCE, "'" + text + "'").code, KX_FAIL);
    Peer known(*server);
    known.enter();
    EXPECT_EQ(known.ask(DKX_INVOKE, "'length' 'LS' 0001 06 '" + text + "'").body,
              bytes_of("02 000003E8 00000000"));
}

TEST_F(Protocol, AnswersWhatIsStillQueuedWhenAScriptHalts) {
    Peer peer(*server);
    peer.enter();
    const Counted<SMI_MESSAGE> last = peer.request(DKX_INVOKE, "'stop' 'Q' 0000");
    peer.send(*last);
    ASSERT_TRUE(is_lingering());
    // The script of stop() waits with Sleep and never calls Yield, so these two stay in the queue
    // until it halts. Their senders must still get a refusal instead of waiting for good.
    const Counted<SMI_MESSAGE> queued[] = {peer.request(DKX_INVOKE, "'length' 'LS' 0001 06 'abc'"),
                                           peer.request(DKX_CREATE_INSTANCE, "'n_work'")};
    for (const Counted<SMI_MESSAGE>& request : queued)
        peer.send(*request);
    touch("go");
    EXPECT_EQ(peer.await(*last).code, DKX_PEER_FAILED);
    for (const Counted<SMI_MESSAGE>& request : queued)
        EXPECT_EQ(peer.await(*request).code, DKX_PEER_FAILED);
}

TEST_F(Protocol, TakesNoResultThatItsDeclarationForbids) {
    const Counted<OB_IREMOTE_SESSION> home =
        ob_get_local_session(ctx)->getRemoteSession(*ob_get_local_session(ctx)).get();
    // Reads one value as a result and offers it to a declaration. Gives the type that the cell
    // got, or OB_VOID when the value is refused.
    const auto arrives = [&](std::string_view items, OB_DECLARED declared) {
        const Counted message(new SMI_MESSAGE);
        message->initReply(DKX_SERVICE, true, 1);
        append(*message, items);
        SMI_MESSAGE_ITER body = message->createIterator();
        SMI_ERROR fault;
        ArrivedValue value({ctx, &fault});
        const bool is_taken =
            value.receive(DKX_VALUE_READER(body, server->link->getJournal(), *home).readValue(), declared);
        return is_taken ? value.cell.type : uint16_t{OB_VOID};
    };
    const auto of = [](uint16_t type) {
        return ob_class_key(OB_NO_GROUP, type);
    };
    rt_nested(ctx, [&] {
        // An integer is converted to the declared double. The long offered to a string below is
        // refused instead of being converted.
        EXPECT_EQ(arrives("01 0001", {of(OB_DOUBLE)}), OB_DOUBLE);
        EXPECT_EQ(arrives("82", {of(OB_STRING)}), OB_STRING);
        EXPECT_EQ(arrives("02 12345678", {of(OB_STRING)}), OB_VOID);
        EXPECT_EQ(arrives("02 12345678", {of(OB_LONG), true}), OB_VOID);
        EXPECT_EQ(arrives("79 02 1C00 00000000", {of(OB_LONG)}), OB_VOID);
        EXPECT_EQ(arrives("7A 'alignment' 0001", {system_class(u"korvobject")}), OB_VOID);
        EXPECT_EQ(arrives("7D", {system_class(u"alignment")}), OB_VOID);
    });
}

// --- Servers that lie --------------------------------------------------------------------------------------

// Lets everybody in, and answers each call with the same bytes.
class Liar final : public KX_COUNTED<SMI_ISERVICE> {
public:
    Liar(SMI_ICONNECTION& link, const Bytes& result) : link_(&link), result_(result) {}

    // Answers just enough of the protocol for a real client to log in, create an object and call
    // it. Other codes get no reply.
    int32_t processRequest(SMI_MESSAGE& request) override {
        SMI_MESSAGE_ITER body = request.createIterator();
        switch (dkx_read_header(body).code) {
        case DKX_CREATE_SESSION:
            link_->setPeer(SMI_PEER::Admitted);
            return answer(request, DKX_SESSION, bytes_of("00000005 01"));
        case DKX_CREATE_INSTANCE: return answer(request, DKX_OBJECT, bytes_of("00000007"));
        case DKX_INVOKE: return answer(request, DKX_RESULT, result_);
        case DKX_DELETE_INSTANCE: return answer(request, DKX_DONE, {});
        case DKX_GET_CONNECTION_INFO: return answer(request, DKX_CONNECTIONS, bytes_of("07 00000000"));
        // The reply goes out before the link is closed, or the client would wait for it in vain.
        case DKX_DISCONNECT: answer(request, DKX_DONE, {}); link_->close();
        }
        return KX_OK;
    }
    void connectionLost(bool, SMI_LINK_END) override { link_->close(); }
    void shutdown(const char16_t*) override { link_->close(); }
    bool canCloseIdle(uint32_t) override { return true; }

private:
    int32_t answer(SMI_MESSAGE& request, DKX_REPLY_CODE code, const Bytes& body) {
        const Counted<SMI_MESSAGE> reply = dkx_new_reply(*link_, code, request.getSequenceNumber());
        for (const uint8_t byte : body)
            reply->writeByte(byte);
        return link_->sendMessage(*reply, SMI_SEND::Asynchronous);
    }

    const Counted<SMI_ICONNECTION> link_;
    // Refers to the factory's bytes, so a test changes the next answer by assigning to the
    // factory. The factory has to live longer than the liars it makes.
    const Bytes& result_;
};

// The first connection that is made is the client's, and the second one its server's.
struct LiarFactory final : KX_COUNTED<SMI_ISERVICE_FACTORY> {
    Counted<SMI_ISERVICE> createService(SMI_ICONNECTION& link) override {
        // This depends on the order in which the two ends are made. A Peer or a second client in
        // the same test would upset the count.
        if (made++ == 0)
            return new DKX_SESSION_SERVICE(link);
        return new Liar(link, result);
    }
    int made = 0;
    Bytes result;
};

TEST_F(Protocol, ACallerSurvivesDamagedResults) {
    const Counted liars(new LiarFactory);
    // Must come before connect(), since each end gets its service from this factory as its
    // connection is made.
    smi_service_manager().registerServiceFactory(DKX_SERVICE, liars.get());
    const Counted context = client_context();
    const Counted client(new DKX_ConnectionClient(*context));
    ASSERT_EQ(client->connect(), KX_OK);

    RootHolder proxy;
    // Turns the answer of ob_work_for round: true means that the scripts ended without an error.
    const auto work = [&](const std::function<void()>& scripts) {
        return !ob_work_for(ctx, OB_CALLER::Outside, scripts);
    };
    const auto call = [&](Bytes result) {
        // Set before the call, as the liar reads these bytes when the request reaches it.
        liars->result = std::move(result);
        return work([&] {
            proxy->invokeDynamic(nullptr, 0, u"echo", 0, nullptr, nullptr);
            // The result is freed even when the call has failed, before the next one may leave
            // another.
            rtReturnValFree(ctx);
        });
    };
    // The object is made by the liar's fixed answer, number 7, and the proxy for it serves all the
    // calls below.
    ASSERT_TRUE(work([&] {
        OB_OBJECT* made = nullptr;
        client->createInstance(u"n_work", nullptr, &made);
        proxy.reset(made);
    }));
    ASSERT_TRUE(proxy);

    // An array of five elements, one each of a structure, an object, an enumerated value, a moment
    // and an inner array, followed by 00000000 for no arguments given back.
    const Bytes sound = bytes_of("79 08 0000 00000005 7C 's_point' 00000002 02 00000007 06 'p' "
                                 "7E 00 00000001 00000009 'n_work' '' 7A 'alignment' 0001 "
                                 "0E 0003D090 0068 01 01 0D 05 00 79 81 0400 0001 00000001 00000001 00000001 "
                                 "01 0002 00000000");
    size_t taken = 0;
    for (size_t at = 0; at < sound.size(); ++at) {
        // A result that is cut short must always fail. One with a changed byte may still be a
        // sound value, so those calls are only counted.
        EXPECT_FALSE(call({sound.begin(), sound.begin() + at})) << at;
        for (const uint8_t byte : {0x00, 0x02, 0x06, 0x79, 0x7C, 0x7E, 0xFF}) {
            Bytes damaged = sound;
            damaged[at] = byte;
            taken += call(damaged);
        }
    }
    EXPECT_GT(taken, 100u) << "the damage must reach the caller too";
    // Repeats the sound result at the end, to show that the many failures have left the connection
    // and the proxy usable.
    EXPECT_TRUE(call(sound));
    // The proxy goes while the client is still connected, so that the liar can answer the
    // deletion.
    work([&] { proxy.release(ctx); });

    std::vector<DKX_CONNECTION_INFO> records;
    EXPECT_EQ(client->getConnectionInfo(&records), SMI_BAD_VERSION);
    EXPECT_NE(client->getErrorText().find(u"(07)"), std::u16string::npos) << "the version that has come";
    EXPECT_EQ(client->disconnect(), KX_OK);
}

// --- Ends --------------------------------------------------------------------------------------------------

enum End { SERVER_STOPS, PEER_LEAVES, PEER_IS_STOPPED, PEER_DISCONNECTS };
// The parameters are plain numbers that are compared with these names. A new state or end needs a
// wider range in the instantiation, or it is never tested.
enum State { IDLE, IN_A_CALL, IN_A_CALL_BACK, BEING_LET_IN };

class Ending : public Protocol, public testing::WithParamInterface<std::tuple<int, int>> {};
// Range(0, 4) gives 0 to 3, so each of the four ends meets each of the four states: sixteen tests.
INSTANTIATE_TEST_SUITE_P(, Ending, testing::Combine(testing::Range(0, 4), testing::Range(0, 4)));

TEST_P(Ending, LeavesNothingBehind) {
    const auto [end, state] = GetParam();
    {
        Peer peer(*server);
        Counted<SMI_MESSAGE> pending;
        if (state == BEING_LET_IN) {
            pending = peer.login("slow");
        } else {
            peer.enter();
            if (state == IN_A_CALL)
                pending = peer.request(DKX_INVOKE, "'linger' 'Q' 0000");
            // The server's script calls an object that it believes to be the peer's. The peer has
            // no service, so this call back is never answered.
            if (state == IN_A_CALL_BACK)
                pending = peer.request(DKX_INVOKE, "'back' '' 0001 7E 00 00000001 00000001 'n_work' ''");
        }
        if (pending)
            peer.send(*pending);
        // Only the login and linger() leave a note. In the other two states there is nothing to
        // wait for.
        ASSERT_TRUE(state == IDLE || state == IN_A_CALL_BACK || is_lingering());

        if (end == SERVER_STOPS)
            server->stopListening();
        else if (end == PEER_IS_STOPPED)
            connections().at(0)->shutdownServices(nullptr);
        else if (end == PEER_DISCONNECTS)
            peer.link->sendMessage(*peer.request(DKX_DISCONNECT), SMI_SEND::Asynchronous);
        // A session that waits for its peer is sent away only when that wait is over.
        if (end == PEER_LEAVES || state == IN_A_CALL_BACK)
            peer.link->disconnect();
        // Lets the script finish in those states where it lingers, as the session can't end before
        // that.
        touch("go");
        if (pending)
            peer.await(*pending);
        // The note comes from the event connectionend, so it shows that the session ended in its
        // regular way and wasn't just dropped.
        EXPECT_TRUE(eventually([&] { return !peer.is_served() && notes().ends_with("end "); }));
    }
    EXPECT_TRUE(is_left_alone());
    // The end is noted exactly once, also for a session that was still being let in.
    EXPECT_EQ(notes(), state == IDLE || state == IN_A_CALL_BACK ? "end " : "lingering end ");
}

// His session waits for an answer that never comes, and so do all who wait for that session. Its script goes
// on asking him after the first failure.
TEST_F(Protocol, AnAdministratorSendsAwayWhoeverDoesNotAnswer) {
    {
        Peer deaf(*server), boss(*server);
        deaf.enter();
        // Another id than the first peer's, so the administrator's requests don't count as nested
        // in the call that is stuck.
        boss.id = "00000002";
        boss.enter("boss");
        const Counted<SMI_MESSAGE> call =
            deaf.request(DKX_INVOKE, "'insist' 'Q' 0001 7E 00 00000001 00000001 'n_work' ''");
        deaf.send(*call);
        ASSERT_TRUE(is_lingering());
        // The first connection is that of the deaf peer, which was made before the other one.
        const std::string name = "Connection:" + std::to_string(connections().at(0)->getId());
        EXPECT_EQ(boss.ask(DKX_STOP_CONNECT, "'" + name + "' 00").code, DKX_DONE);
        EXPECT_EQ(deaf.await(*call).number, 57);
        // The first unanswered call is caught and noted as refused. The second one, outside the
        // try, must fail as well for the script to get to its end. If it waited again, "end" would
        // never be written.
        EXPECT_TRUE(eventually([&] { return notes() == "lingering refused end "; }));
        EXPECT_TRUE(boss.is_served());
    }
    EXPECT_TRUE(is_left_alone());
}

// The news of the end would wait until its session yields, and keep the connection.
TEST_F(Protocol, AClientThatLeavesIsToldNothing) {
    for (int visit = 0; visit < 50; ++visit) {
        const Counted<OB_Connection> context = client_context();
        const Counted client(new DKX_ConnectionClient(*context));
        ASSERT_EQ(client->connect(), KX_OK);
        EXPECT_EQ(client->disconnect(), KX_OK);
    }
    EXPECT_TRUE(is_left_alone());
    // Nothing in this test calls ob_run_dispatch_loop, so news put into the queue would still be
    // found there.
    EXPECT_FALSE(ctx->request_queue->hasRequests(OB_DISPATCH_ALL));
}

TEST_F(Protocol, SendsIdleClientsAwayButNotBusyOnes) {
    server->stopListening();
    server->setIdleTimeout(60'000);
    ASSERT_EQ(server->startListening(), KX_OK);
    // One that never logs in, one that logs in and does nothing, and one in the middle of a call.
    Peer silent(*server), idle(*server), busy(*server);
    idle.enter();
    busy.enter();
    const Counted<SMI_MESSAGE> call = busy.request(DKX_INVOKE, "'linger' 'Q' 0000");
    busy.send(*call);
    ASSERT_TRUE(is_lingering());
    EXPECT_TRUE(eventually([&] {
        // Moves the clock just past the limit of 60'000, again with each try. The busy one must
        // survive all of these steps, and of the three connections only his remains.
        SMI_SERVICE_MANAGER::instance().advanceClock(61'000);
        return connections().size() == 1;
    }));
    touch("go");
    EXPECT_EQ(busy.await(*call).code, DKX_RESULT);
}

TEST_F(Protocol, ServesTwoHundredClientsAtOnce) {
    // Taken before the first peer connects, as the number to come back to when all have left.
    const size_t descriptors = open_descriptors();
    {
        std::vector<std::unique_ptr<Peer>> peers(200);
        std::vector<std::jthread> callers;
        constexpr size_t CALLERS = 4;
        for (size_t first = 0; first < CALLERS; ++first) {
            callers.emplace_back([&, first] {
                // Each thread takes every fourth place: 0, 4, 8 and so on for the first, fifty in
                // all. No place is shared, and the vector already has its full size and never
                // moves, so no lock is needed.
                for (size_t i = first; i < peers.size(); i += CALLERS)
                    (peers[i] = std::make_unique<Peer>(*server))->enter(i ? "ann" : "boss");
            });
        }
        // Destroying a std::jthread joins it, so all peers have entered before the main thread
        // touches them.
        callers.clear();
        for (const auto& peer : peers)
            EXPECT_TRUE(peer->is_served());
        const Counted<SMI_MESSAGE> all = dkx_new_request(*peers[0]->link, DKX_GET_CONNECTION_INFO);
        all->writeBool(true);
        const Bytes list = peers[0]->ask(all).body;
        // Compares the beginning only: the version 01 and the count, where C8 is 200. The entries
        // after it depend on the run.
        EXPECT_EQ(Bytes(list.begin(), list.begin() + 5), bytes_of("01 000000C8"));
    }
    EXPECT_TRUE(is_left_alone());
    EXPECT_TRUE(eventually([&] { return open_descriptors() <= descriptors; }));
}

// --- The web -----------------------------------------------------------------------------------------------

TEST_F(Protocol, AnswersAGateway) {
    const std::string none = " 00000000 00000000";
    // Two lists follow the names, each with its count first. In the first request X of the second
    // list wins over x of the first, whatever the case, so x + y is cgi2. Without a matching name
    // the place decides: 1 and 2 give 12. For page, a repeated name fills an array: names ends
    // with c, and amounts has room for 1.5 and 2 but not for 100, so 7, c, 3.5 and 2004 make
    // 7c3.52004. chunks is called again until it returns an empty blob.
    const std::pair<std::string, const char*> requests[] = {
        {"'n_work' 'pair' 00000002 'x' 'user' 'Y' '2' 00000001 'X' 'cgi'", "=cgi2"},
        {"'n_work' 'pair' 00000002 'a' '1' FFFFFFFF '2' 00000000", "=12"},
        {"'n_work' 'pair'" + none, "=null"},
        {"'n_work' 'page' 00000000 00000008 'n' '7' 'names' 'a' 'amounts' '1.5' 'names' 'b' 'amounts' '2' "
         "'names' 'c' 'amounts' '100' 'day' '2004-02-29'",
         "=7c3.52004"},
        {"'n_work' 'chunks' 00000001 'count' '2' 00000000", "<x><xx><>"},
        {"'n_work' 'chunks' 00000001 'count' 'two' 00000000",
         "!Runtime error calling method 'chunks' in object 'n_work'"},
        {"'n_work' 'sell' 00000001 'price' '0' 00000000",
         "!Runtime error calling method 'sell' in object 'n_work'"},
        {"'n_work' 'sell' 00000001 'price' '1' 00000000", "=1"}, // The one that failed has sold nothing.
        {"'n_work' 'secret'" + none, "!Remote Korvex method 'secret' not found in object 'n_work'"},
        {"'n_work' 'length'" + none,
         "!Korvex method needs to return a string or blob, method 'length' in object 'n_work'"},
        {"'n_nothing' 'pair'" + none, "!Could not create remote Korvex object 'n_nothing'"},
        {"'n_work' 'pair' FFFFFFF0", "!Error reading message 'メッセージが完全に送られませんでした。'"},
    };
    // Each request gets a peer of its own, which leaves as soon as its answer is read.
    for (const auto& [items, expected] : requests)
        EXPECT_EQ(Peer(*server).web(items), expected);
    // The routine would go on for two billion chunks. This peer leaves after two, and the server
    // must notice that and stop.
    EXPECT_EQ(Peer(*server).web("'n_work' 'chunks' 00000001 'count' '2000000000' 00000000", 2), "<x><xx>");
    EXPECT_TRUE(is_left_alone());
    // Thirteen requests were made and six of them were answered with an error. Seven ends are
    // noted, as many as there were requests without one.
    EXPECT_EQ(notes(), "end end end end end end end ");

    // The event connectionbegin refuses an empty user when this file exists, and a request from
    // the web has no user name.
    touch("closed");
    EXPECT_TRUE(Peer(*server).web("'n_work' 'pair'" + none).starts_with("!Connect disallowed"));
}

TEST_F(Protocol, KeepsSecretsOutOfItsJournal) {
    server->openJournal(u"All=1, Log='server.log'");
    Peer(*server).enter();
    // The secret also comes as a cookie, which the journal may mention only by its length, 4. With
    // a count of 0 the first chunk is already the empty one.
    Peer(*server).web("'n_work' 'chunks' 00000000 00000002 'cookie' 'hush' 'count' '0'");
    // The lines about the end are written while the sessions close, so the log is read only after
    // that.
    ASSERT_TRUE(is_left_alone());
    const std::string log = journal_file("server.log");
    for (const char* line :
         {"ClientConnect   : me(here) userId(ann)", "ClientDisconnect: userId(ann)",
          "Handle Request: CREATE_INSTANCE(3)", "cookie='<4 characters>'", "Memory Session"})
        EXPECT_NE(log.find(line), log.npos) << line;
    EXPECT_EQ(log.find("hush"), log.npos);
}

// --- Within the process ------------------------------------------------------------------------------------

TEST_F(Protocol, SessionsOfOneProcessPartWithoutAJournal) {
    OB_LOCAL_SESSION& own = *ob_get_local_session(ctx);
    Counted<OB_LOCAL_SESSION> other;
    ASSERT_EQ(server->link->createSession(&other), KX_OK);
    rt_nested(ctx, [&] {
        // made will be a proxy for an object in the other session, and local is an object of this
        // one.
        OB_OBJECT *made, *local;
        ASSERT_EQ(own.getRemoteSession(*other)->createInstance(u"n_work", &made), KX_OK);
        RootHolder proxy = made;
        ASSERT_EQ(own.createInstance(u"n_work", &local), KX_OK);
        RootHolder object = local;
        const Counted<OB_REMOTE_REFERENCE> reference = own.referenceObject(local);
        // Asking twice for the same object gives one reference, which can also be found by its id.
        EXPECT_EQ(own.referenceObject(local), reference);
        EXPECT_EQ(own.findReference(reference->id), reference);
        // The other session receives the local object and calls length("abc") on it, so this
        // session must serve a call while it waits for its own. The 3 comes back through both.
        // Repeating it uses the same reference again.
        for (int i = 0; i < 3; ++i) {
            OBDATA argument = ob_node(local, OB_NEW_POINTER, classes::nonvisualobject), result;
            EXPECT_EQ(proxy->invokeDynamic(nullptr, 0, u"back", 1, &argument, &result), KX_OK);
            EXPECT_EQ(result.value, 3u);
        }
        // The proxy still ties the two sessions together. It is released inside the nested level,
        // before the check for the parting.
        EXPECT_FALSE(own.isUnattached());
        proxy.release(ctx);
    });

    // Carries the question to the other session, so that its state is read where it is served and
    // not from this thread.
    struct Question final : OB_LOCAL_REQUEST {
        int32_t serve(COB_THIS* there) override { return ob_get_local_session(there)->isUnattached(); }
    };
    EXPECT_TRUE(eventually([&] {
        // The parting arrives as requests, which this session takes in only while its loop runs.
        // Both sides must report it; the 1 is what serve() returns for true.
        ob_run_dispatch_loop(ctx, 0, 1);
        return own.isUnattached() && Counted(new Question)->exchange(ctx, other->queue()) == 1;
    }));
}

} // namespace
