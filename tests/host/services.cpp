// Context services with something behind them: a web server of the test's own, or a host.
#include "api/kxmodules.h"
#include "core/context/kxthread.h"
#include "distrib/obsession.h"
#include "engine/calls/rthost.h"
#include "host/run/obicontext.h"
#include "host/services/observices.h"
#include "numbers/fields.h"
#include "os/os_socket.h"
#include "support/script_caller.h"

#include <sys/stat.h>

#include <fstream>
#include <mutex>

using namespace std::literals;

namespace {

// packing goes unchecked into the Content-Encoding header, so a row can add a second header after
// "\r\n". The default outcome is a result of 1 and the three bytes of "aaa".
struct PackedText {
    std::string packing, body;
    const char* outcome = "1: 97 97 97";
};
// The s suffix matters: the text contains zero bytes, and a plain literal would end at the first.
const std::string ZIPPED = "\x1F\x8B\b\0\0\0\0\0\x02\xFF\x4B\x4C\x4C\x04\0\x2D\x73\x07\xF0\x03\0\0\0"s;
// A row's index is the number in its path, "/packed0" for the first, which other calls use by that
// number and so has to stay a plain gzip text. Unknown packings and text that isn't really packed
// arrive as they are, and so does a body whose own type is an archive. Zeros after the end are
// accepted, but a cut or empty body or a broken second part gives -1.
const PackedText PACKED_TEXTS[] = {{"gzip", ZIPPED},
                                   {"aws-chunked, X-GZIP", ZIPPED},
                                   {"deflate", "\x78\x9C\x4B\x4C\x4C\x04\0\x02\x49\x01\x24"s},
                                   {"deflate", "\x4B\x4C\x4C\x04\0"s},
                                   {"br", "\x0F\x01\x80\x61\x61\x61\x03"},
                                   {"UTF-8", "aaa"},
                                   {"gzip\r\nContent-Type: application/gzip", "\x1F\x8B\b", "1: 31 139 8"},
                                   {"gzip\r\nContent-Type: application/x-tar", "\x1F\x8B\b", "1: 31 139 8"},
                                   {"gzip", "aaa"},
                                   {"gzip", ZIPPED + ZIPPED.substr(0, 2), "-1"},
                                   {"gzip", ZIPPED + "\0\0"s},
                                   {"gzip", ZIPPED.substr(0, ZIPPED.size() - 9), "-1"},
                                   {"br", "\x0F\x01\x80\x61", "-1"},
                                   {"gzip", "", "-1"}};

// It answers one request on each connection, by its path.
class WebServer {
public:
    WebServer() {
        // Requests to this server must not go to a proxy that the environment names.
        setenv("no_proxy", "*", true);
        // Port 0 lets the system choose a free one, which port() reports afterwards. Listening
        // begins before the thread starts, so a client can connect as soon as the constructor is
        // done.
        EXPECT_TRUE(listener_.listen_tcp("127.0.0.1", "0"));
        thread_ = std::jthread([this] {
            // The client is replaced by an empty socket after each answer. Most answers carry no
            // length, so the end of the connection is what tells the other side that the body is
            // complete.
            for (OsSocket client; listener_.accept(&client); client = {})
                serve(client);
        });
    }
    // Shutting down makes the waiting accept fail, which ends the loop; without it the join in the
    // thread's destructor would wait for ever.
    ~WebServer() { listener_.shut_down(); }

    std::string port() const { return std::to_string(listener_.local_port()); }
    // The single quotes belong to the script language, so the result can be put straight into a
    // call's text.
    std::string url(const char* path) const { return "'http://127.0.0.1:" + port() + path + "'"; }

    // The server's thread writes this text, so it is copied under the lock.
    std::string last_request() {
        const std::scoped_lock guard(lock_);
        return last_request_;
    }

private:
    // A request is whole when its blank line has come and, if it states a length, that many bytes
    // after it. With "Content-Length: 3" the three bytes of "odd" must follow the four of the
    // blank line.
    static bool is_whole(const std::string& request) {
        constexpr auto LENGTH = "Content-Length: "sv;
        const size_t body = request.find("\r\n\r\n");
        const size_t length = request.find(LENGTH);
        // The subtraction is reached only when the blank line was found, so it can't go below
        // zero.
        return body != request.npos &&
               (length == request.npos ||
                request.size() - body - 4 >= std::stoul(request.substr(length + LENGTH.size())));
    }

    static std::string answer_to(const std::string& request) {
        // The path has to begin at the request's first blank. In "GET /moved HTTP/1.0" both
        // searches give 3; a path that occurs later in the text doesn't count.
        const auto asks = [&](const std::string& path) {
            return request.find(' ' + path) == request.find(' ');
        };
        if (asks("/moved"))
            return "HTTP/1.0 302 Found\r\nLocation: /a%20b\r\n\r\n";
        if (asks("/local"))
            return "HTTP/1.0 302 Found\r\nLocation: file:///etc/passwd\r\n\r\n";
        if (asks("/login"))
            return "HTTP/1.0 200 OK\r\nSet-Cookie: session=7; Path=/\r\n\r\na";
        // It promises 9 bytes and sends 4, so the client sees the connection end too early.
        if (asks("/cut"))
            return "HTTP/1.0 200 OK\r\nContent-Length: 9\r\n\r\nhalf";
        if (const size_t place = request.find("/packed"); place != request.npos) {
            // stoul stops at the first character that isn't a digit, so "/packed0/RATES.TGZ" also
            // means row 0.
            const PackedText& text = PACKED_TEXTS[std::stoul(request.substr(place + strlen("/packed")))];
            return "HTTP/1.0 200 OK\r\nContent-Encoding: " + text.packing + "\r\n\r\n" + text.body;
        }
        // The zeros in the body show that the data passes as bytes and not as text that ends at a
        // zero. Other paths, such as "/empty", get no body.
        return "HTTP/1.0 200 OK\r\n\r\n" + (asks("/a%20b") ? "a\0\0b\0"s : "");
    }

    void serve(OsSocket& client) {
        std::string request;
        // A request may come in several pieces, so it is tested again after each one.
        for (uint8_t room[256]; !is_whole(request);) {
            const OsSocketResult received = client.receive(room);
            if (!received)
                return;
            request.append(room, room + received.count);
        }
        // The request is stored before the answer goes out. A test that has its result can
        // therefore rely on last_request() being the one that belongs to it.
        const std::scoped_lock guard(lock_);
        last_request_ = request;
        const std::string answer = answer_to(request);
        EXPECT_TRUE(client.send({reinterpret_cast<const uint8_t*>(answer.data()), answer.size()}));
    }

    // The thread is declared last and so is destroyed, and joined, first, while the socket, the
    // lock and the text that it uses still exist.
    OsSocket listener_;
    std::mutex lock_;
    std::string last_request_;
    std::jthread thread_;
};

// It gives internet services of its own, and leaves all others to the engine.
class Host final : public OB_ICONTEXT, public OB_IINTERNET {
public:
    int32_t QueryInterface(const KX_GUID&, void**) override { return KX_NO_INTERFACE; }
    uint32_t AddRef() override { return ++references; }
    // The host lives on the test's stack, so reaching 0 deletes nothing; the count is there to be
    // checked.
    uint32_t Release() override { return --references; }

    // On success the new inet object holds a reference to the host, which is counted before the
    // pointer goes into its field.
    int32_t GetService(COB_THIS* ctx, const char16_t* name, OB_OBJECT*, OB_OBJECT** out) override {
        if (name != u"Internet"sv || !rt_create_obinst(ctx, u"inet", out))
            return KX_FAIL;
        AddRef();
        // The host has two bases, so the pointer is converted to OB_IINTERNET before it becomes a
        // number. The address of the other base would lead to the wrong functions.
        const auto interface = reinterpret_cast<uintptr_t>(static_cast<OB_IINTERNET*>(this));
        ob_set_longptr_field(ctx, *out, fields::inet::interface, interface);
        return KX_OK;
    }

    // A result other than 0 reaches the script as -1, and a 0 as 1.
    int32_t GetURL(COB_THIS*, const char16_t*, OB_OBJECT*) override { return 1; }
    int32_t HyperlinkToURL(COB_THIS*, const char16_t*) override { return 0; }
    int32_t PostURL(COB_THIS*, const char16_t*, const void*, uint32_t length, const char16_t*,
                    OB_OBJECT*) override {
        posted_length = length;
        return 0;
    }

    uint32_t references = 0;
    uint32_t posted_length = 0;
};

// Scripts are addressed by their position in the list that was compiled, so the expected results
// in each test follow the order of its calls.
class Services : public ScriptCaller {
protected:
    // Each call is made on an internet service, and gives its result with what has arrived.
    void compile_calls(std::vector<std::string> calls) {
        for (std::string& call : calls) {
            // The call is wrapped into a script that returns its number and the bytes that came.
            // Each delivery adds a ":" first, so "-1" alone means that nothing was delivered, and
            // data in two deliveries would show two colons.
            call = "inet web; n_result got; integer outcome; got = create n_result\n"
                   "if GetApplication().GetContextService('Internet', web) <> 1 then return 'refused'\n"
                   "outcome = web." +
                   call + "\nreturn String(outcome) + got.arrived";
        }
        compile_scripts(calls, {{u"n_result.udo", R"(global type n_result from internetresult
end type
type variables
string arrived
end variables
public function integer internetdata (blob data); byte bytes[]
long i
bytes = GetByteArray(data)
arrived += ":"
for i = 1 to UpperBound(bytes); arrived += " " + String(bytes[i]); next
return 1
end function
)"}});
    }

    // call() gives a string with its quotes, which are removed here: "1: 97" remains. It therefore
    // suits only scripts that return strings.
    std::string outcome(size_t index) {
        const std::string quoted = call(index);
        return quoted.substr(1, quoted.size() - 2);
    }
};

} // namespace

TEST_F(Services, GetWhatAServerHas) {
    WebServer server;
    // They cover a blank that has to be encoded, a redirect, a host name with an umlaut, and
    // failures. A redirect to a local file is refused just like a direct request for one, and an
    // address that can't be parsed gives -2 instead of -1.
    const std::pair<std::string, const char*> CASES[] = {
        {server.url("/a b"), "1: 97 0 0 98 0"},
        {server.url("/moved"), "1: 97 0 0 98 0"},
        {"'http://bücher.localhost:" + server.port() + "/a b'", "1: 97 0 0 98 0"},
        {server.url("/empty"), "-1"},
        {server.url("/cut"), "-1"},
        {server.url("/local"), "-1"},
        {"'file:///etc/passwd'", "-1"},
        {"'http://[broken'", "-2"}};
    std::vector<std::string> calls;
    for (const auto& [url, expected] : CASES)
        calls.push_back("GetURL(" + url + ", got)");
    compile_calls(calls);
    for (size_t index = 0; index < calls.size(); ++index)
        EXPECT_EQ(outcome(index), CASES[index].second) << calls[index];
    // The last two addresses don't reach the server, so this is the request for "/local".
    EXPECT_NE(server.last_request().find("User-Agent: Korvex\r\n"), std::string::npos);
}

TEST_F(Services, PostToThePortOfTheArgumentOrOfTheUrl) {
    // It is held by a pointer so that the test can end the server before its last call.
    auto server = std::make_unique<WebServer>();
    // The port given here has to win over port 1 in the first URL. The headers are separated by a
    // single line feed and end with two line breaks too many, both of which have to be put right.
    const std::string rest =
        ", Blob('odd', encodingansi!), 'X-One: 1~nX-Two: 2~r~n~r~n', " + server->port() + ", got)";
    compile_calls({"PostURL('HTTP://127.0.0.1:1/a b?q=1'" + rest, "PostURL('https://127.0.0.1/'" + rest,
                   "PostURL(" + server->url("/a b") + ", Blob('odd'), '', got)"});
    EXPECT_EQ(outcome(0), "1: 97 0 0 98 0");
    // The next calls overwrite it, so it is read at once.
    const std::string request = server->last_request();
    EXPECT_TRUE(request.starts_with("POST /a%20b?q=1 HTTP/1.0\r\n")) << request;
    EXPECT_NE(request.find("\r\nX-One: 1\r\nX-Two: 2\r\n"), request.npos) << request;
    // Exactly one blank line stands before the body, and the ansi text stays three bytes long.
    EXPECT_TRUE(request.ends_with("\r\n\r\nodd")) << request;
    // The server speaks no TLS, so the https call fails with a code of its own.
    EXPECT_EQ(outcome(1), "-5");
    EXPECT_EQ(outcome(2), "1: 97 0 0 98 0");
    server.reset();
    // It is the same script as before, but now nobody listens on the port.
    EXPECT_EQ(outcome(0), "-6");
}

TEST_F(Services, UnpackWhatAServerHasPacked) {
    WebServer server;
    std::vector<std::string> calls;
    for (size_t index = 0; index < std::size(PACKED_TEXTS); ++index)
        calls.push_back("GetURL(" + server.url(("/packed" + std::to_string(index)).c_str()) + ", got)");
    // Posting has to unpack as well. These first two extra calls expect unpacked text, the two
    // files below their packed bytes.
    calls.push_back("PostURL(" + server.url("/packed0") + ", Blob('rates'), '', got)");
    calls.push_back("GetURL(" + server.url("/packed0/x7gz") + ", got)"); // It only looks like such a file.
    // A name that ends in .gz or .tgz, in either case and even before a query, means that the
    // caller wants the archive itself.
    for (const char* file : {"/packed0/rates.csv.gz?day=1", "/packed0/RATES.TGZ"})
        calls.push_back("GetURL(" + server.url(file) + ", got)");
    compile_calls(calls);
    for (size_t index = 0; index < std::size(PACKED_TEXTS); ++index)
        EXPECT_EQ(outcome(index), PACKED_TEXTS[index].outcome) << index;
    size_t index = std::size(PACKED_TEXTS);
    // The 2 has to match the number of extra calls that expect unpacked text; those after it
    // belong to the next loop.
    for (const size_t end = index + 2; index < end; ++index)
        EXPECT_EQ(outcome(index), PACKED_TEXTS[0].outcome) << index;
    for (; index < calls.size(); ++index)
        EXPECT_TRUE(outcome(index).starts_with("1: 31 139 8")) << index;
}

TEST_F(Services, StayLoggedInAtAServer) {
    WebServer server;
    compile_calls({"PostURL(" + server.url("/login") + ", Blob('me'), '', got)",
                   "GetURL(" + server.url("/a b") + ", got)"});
    EXPECT_EQ(outcome(0), "1: 97");
    EXPECT_EQ(outcome(1), "1: 97 0 0 98 0");
    EXPECT_NE(server.last_request().find("\r\nCookie: session=7\r\n"), std::string::npos);

    // A client's session isn't taken for the application, nor for another client's.
    for (int i = 0; i < 2; ++i) {
        Counted<OB_LOCAL_SESSION> client;
        ASSERT_EQ(
            ob_create_local_session(nullptr, {{}, {library()}, 0, FN_WORKS_FOR::Client}, nullptr, &client),
            KX_OK);
        // The script calls work on ctx, so the client's context takes its place for a while and
        // own keeps the fixture's.
        COB_THIS* const own = std::exchange(ctx, client->getContext());
        rt_add_task(ctx);
        // In the first round the client asks before it has logged in and sends no cookie; the
        // login at its end makes the second round send one.
        for (const bool has_logged_in : {false, true}) {
            EXPECT_EQ(call_once(1), "\"1: 97 0 0 98 0\"");
            EXPECT_EQ(server.last_request().find("Cookie:") != std::string::npos, has_logged_in);
            EXPECT_EQ(call_once(0), "\"1: 97\"");
        }
        // The fixture gets its own context back before the client closes, so ctx doesn't point to
        // a closed session.
        ctx = own;
        rt_add_task(ctx);
        client->close();
    }
}

TEST_F(Services, AHostAnswersFirstAndIsLetGo) {
    Host host;
    compile_calls({"PostURL('any', Blob('12345', encodingansi!), '', got)", "GetURL('any', got)",
                   "HyperlinkToURL('any')"});
    // The flag bars the engine's own internet service, yet the calls below succeed because the
    // host is asked first.
    ctx->service_flags = OB_SERVICE_NO_INTERNET;
    ob_set_session_icontext(ctx, &host);
    EXPECT_EQ(outcome(0), "1");
    // The five bytes are passed on as 2, since 5 / 2 is rounded down: the length counts whole
    // 16-bit units.
    EXPECT_EQ(host.posted_length, 2u);
    EXPECT_EQ(outcome(1), "-1");
    EXPECT_EQ(outcome(2), "1");
    ob_set_session_icontext(ctx, nullptr);
    // The references of the session and of every inet object that the scripts got must have been
    // given back by now.
    EXPECT_EQ(host.references, 0u);
}

TEST_F(Services, AProtectedSessionReachesNothingOutside) {
    const auto service = [](const std::string& name) {
        return "korvobject made; return GetApplication().GetContextService('" + name + "', made)";
    };
    // The order matters to the loops below: the first service is allowed, the next three are
    // refused with 0, and the rest raise an error. n_web shows that a type derived from inet is
    // refused like inet itself.
    const std::vector<std::string> scripts = {service("Keyword"),
                                              service("InternetX"),
                                              service("Inet"),
                                              service("n_web"),
                                              "Run('true')",
                                              "Send(0, 0, 0, 0)",
                                              "Post(0, 0, 0, 0)",
                                              "ShowHelp('a', index!)",
                                              "string a; GetFolder('', a)",
                                              "string a, b; GetFileOpenName('', a, b)",
                                              "listbox list; list = create listbox; list.DirList('*', 0)"};
    compile_scripts(scripts, {{u"n_web.udo", "global type n_web from inet\nend type\n"}});
    ctx->service_flags = OB_SERVICE_NO_INTERNET;
    EXPECT_EQ(call(0), "1");
    for (size_t index = 1; index < 4; ++index)
        EXPECT_EQ(call(index), "0") << scripts[index];
    // The text looked for is the part of the message that says "protected".
    for (size_t index = 4; index < scripts.size(); ++index)
        EXPECT_NE(call(index).find("保護された"), std::string::npos) << scripts[index];
}

TEST_F(Services, LinksAndHelpFilesGoToTheDesktopsOpener) {
    const std::filesystem::path folder = std::filesystem::path(shr_to_utf8(library())).parent_path();
    const std::string pipe = folder / "opened", manual = folder / "manual.chm";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    std::ofstream(manual) << "help";
    std::ofstream(folder / "xdg-open") << "#!/bin/sh\necho \"$#:$1\" > " << pipe << '\n';
    std::filesystem::permissions(folder / "xdg-open", std::filesystem::perms::owner_all);
    // The value is copied because the pointer from getenv may no longer be valid after setenv.
    const std::string path = getenv("PATH");
    // With this folder as the whole path, the script above is the only xdg-open to be found.
    setenv("PATH", folder.c_str(), true);
    std::fstream opened(pipe); // Open for writing too, it waits for the opener's lines and never ends.

    compile_scripts({"inet web; web = create inet; return web.HyperlinkToURL('mailto:a b;c')",
                     "inet web; web = create inet; return web.HyperlinkToURL(' www.example.com/a  ')",
                     "return ShowHelp('" + manual + ">second', topic!, 3)",
                     "return ShowHelp('" + manual + "', topic!)"});
    // The expected lines show that blanks round an address are cut, a missing scheme becomes http,
    // and the part of a help file's name from ">" on is dropped.
    for (size_t script = 0;
         const std::string& expected : {"1:mailto:a b;c"s, "1:http://www.example.com/a"s, "1:" + manual}) {
        ASSERT_EQ(call(script++), "1");
        std::string first, second; // A call runs its script twice.
        std::getline(std::getline(opened, first), second);
        EXPECT_EQ(first, expected);
    }
    // A topic without its number is refused, so no line is read from the pipe for it; reading one
    // would wait for ever.
    EXPECT_EQ(call(3), "-1");
    setenv("PATH", path.c_str(), true);
}
