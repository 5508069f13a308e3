// The fixture for tests that need an application server. Each test has a server of its own on a thread, with
// the user "ada" whose password is "secret", and the components "tests/witness" and "tests/fault". The test
// fails if a block of the client library's memory is left at its end.
#pragma once

#include "appserver/server/server.h"
#include "appserver/stubs/zepsessions.h"
#include "support/eventually.h"
#include "support/working_folder.h"

#include <gtest/gtest.h>

#include <fstream>

using Texts = std::vector<std::string>;

// Gives the type name of the exception that the work throws, or "none".
inline std::string raised_by(const std::function<void()>& work) try {
    work();
    return "none";
} catch (const CORBA_Exception& exception) {
    return exception.type_name();
}
#define EXPECT_RAISES(work, name) EXPECT_EQ(raised_by([&] { work; }), name)

// It is a proxy through which a test can call any operation.
struct AnyObject : ZepProxy<AnyObject, "Any"> {
    using ZepProxy::call;
    using ZepProxy::out;
};

inline std::string hex(std::span<const uint8_t> bytes) {
    std::string text;
    for (const uint8_t byte : bytes)
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 0xF]};
    return text;
}

inline std::string port_of(const std::string& location) {
    return location.substr(location.rfind(':') + 1);
}

// It is the base of the fixture, for tests that need no server of ours. The library's log goes to a file.
class BrokerTest : public testing::Test {
protected:
    BrokerTest() { orb_with({"-ORBLogFile", log_file_.c_str()}); }
    ~BrokerTest() override { EXPECT_EQ(zep_library().ZepMemory_dump(), blocks_before_); }

    static CORBA_ORB orb_with(std::vector<const char*> options) { return CORBA_ORB_init(options); }

    Texts take_log() const {
        Texts lines;
        std::ifstream file(log_file_);
        for (std::string line; std::getline(file, line);)
            lines.push_back(line);
        std::filesystem::remove(log_file_);
        return lines;
    }

private:
    const WorkingFolder folder_;
    const std::string log_file_ = std::filesystem::absolute("broker.log");
    const size_t blocks_before_ = zep_library().ZepMemory_dump();
};

class ServerTest : public BrokerTest {
protected:
    // The lines are added to the configuration.
    explicit ServerTest(const std::string& more = "", std::map<std::string, zepd::Kind> kinds = {})
        : server(configuration() + more, std::move(kinds)) {}

    static std::string configuration() {
        return "user ada salt " + zepd::hash_password("salt", "secret") + " clerk\n" +
               "component tests/witness witness struct.s_point=LS property.size=L\n"
               "component tests/fault fault\n";
    }

    static SessionManager::Session log_in(const std::string& location, CORBA_ORB orb = CORBA_ORB_init()) {
        return SessionManager::Manager::_narrow(orb.resolve_initial_references(location.c_str()))
            .createSession("ada", "secret");
    }
    SessionManager::Session log_in(CORBA_ORB orb = CORBA_ORB_init()) const {
        return log_in(server.location(), orb);
    }

    template <class Proxy = AnyObject>
    Proxy create(const char* name, CORBA_ORB orb = CORBA_ORB_init()) const {
        return Proxy::_assume(log_in(orb).create(name));
    }

    // Gives a proxy for an object whose calls the test serves itself.
    template <class Proxy = AnyObject>
    Proxy served_by(zepd::Servant servant) {
        const std::string key = "test" + std::to_string(++published_);
        server.publish(key, {Proxy::repository_id()}, std::move(servant));
        return Proxy::_assume(zepd::reference_to(server.location(), key, Proxy::repository_id()));
    }

    // Gives what the server's name service knows under that name.
    template <class Proxy>
    Proxy service(const char* name) const {
        const std::string option = "-ORBNameServiceURL " + server.location();
        return Proxy::_narrow(orb_with({option.c_str()}).resolve_initial_references(name));
    }

    zepd::Server server;

private:
    int published_ = 0;
};
