// Empty databases for tests: a file of SQLite's, or one on a PostgreSQL or MariaDB server of the program's
// own.
#pragma once

#include "db/dbi.h"
#include "shr/text/shr_text.h"

#include <pwd.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

// The connection's status tells whether it is good.
inline DbiConnectionPtr connect_to(const DBI_LOGIN& login) {
    DbiConnectionPtr connection =
        shr_dbi_connect(login.dbms, login.servername, login.logid, login.logpass, login.dbparm, login.flags);
    if (connection->status.succeeded())
        shr_dbi_log_in(connection.get(), login.database, login.userid, login.dbpass, login.lock);
    return connection;
}

// A database server of the program's own. It ends with the program, also when that is killed, and listens
// only on a socket in a folder of its own, so any number of them can run side by side. Whatever goes wrong
// with it throws.
class ServerProcess {
public:
    ServerProcess(const ServerProcess&) = delete;
    ServerProcess& operator=(const ServerProcess&) = delete;

protected:
    ServerProcess() {
        char name[] = "/tmp/kxserverXXXXXX";
        folder_ = mkdtemp(name);
        std::ofstream(folder_ / "odbcinst.ini") << "[PostgreSQL Unicode]\nDriver=psqlodbcw.so\n"
                                                   "[MariaDB Unicode]\nDriver=libmaodbc.so\n";
        setenv("ODBCSYSINI", name, true);
    }

    ~ServerProcess() {
        admin_.reset();
        if (process_) {
            kill(process_, SIGQUIT);
            waitpid(process_, nullptr, 0);
        }
        std::filesystem::remove_all(folder_);
    }

    // The script runs in the folder, and ends as the server. Each "AS_SERVER" in it begins a command of the
    // server's, whose programs refuse to run as root.
    void start(std::string script) {
        std::string as_server = "setpriv --pdeathsig QUIT ";
        if (geteuid() == 0) {
            as_server += "--reuid=nobody --regid=nogroup --clear-groups ";
            const passwd* nobody = getpwnam("nobody");
            std::vector<std::filesystem::path> given = {folder_};
            for (const auto& entry : std::filesystem::directory_iterator(folder_))
                given.push_back(entry);
            for (const std::filesystem::path& path : given) {
                if (!nobody || chown(path.c_str(), nobody->pw_uid, nobody->pw_gid) != 0)
                    throw std::runtime_error("the server's folder can't be given to nobody");
            }
        }
        constexpr std::string_view WORD = "AS_SERVER ";
        for (size_t found; (found = script.find(WORD)) != std::string::npos;)
            script.replace(found, WORD.size(), as_server);
        script = "cd " + folder_.string() + " && exec </dev/null >log 2>&1 && " + script;
        const char* const arguments[] = {"sh", "-c", script.c_str(), nullptr};
        if (posix_spawnp(&process_, "sh", nullptr, nullptr, const_cast<char**>(arguments), environ) != 0)
            throw std::runtime_error("the server can't be started");
    }

    void wait_until(const auto& is_ready) {
        while (!is_ready()) {
            if (waitpid(process_, nullptr, WNOHANG) != 0) {
                process_ = 0;
                throw std::runtime_error("the server has ended: " + contents("log"));
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    }

    std::string contents(const char* file) const {
        std::string text;
        std::getline(std::ifstream(folder_ / file), text, '\0');
        return text;
    }

    void log_in(const DBI_LOGIN& admin) {
        admin_ = connect_to(admin);
        check();
    }

    void execute(std::u16string_view text) {
        shr_dbi_execute(admin_.get(), false, text);
        check();
    }

    std::filesystem::path folder_;

private:
    void check() const {
        if (!admin_->status.succeeded())
            throw std::runtime_error("the server says: " + shr_to_utf8(admin_->status.text));
    }

    pid_t process_ = 0;
    DbiConnectionPtr admin_;
};

// It starts when the main thread first asks for it.
class TestServer : ServerProcess {
public:
    static TestServer& instance() {
        static TestServer server;
        return server;
    }

    // This user owns the schema, and has a password that is hard to pass on.
    DBI_LOGIN login() const {
        DBI_LOGIN login;
        login.dbms = u"odbc";
        login.servername = shr_from_utf8(folder_.string());
        login.dbparm = DbSecret(u"driver='PostgreSQL Unicode'");
        login.database = u"postgres";
        login.userid = u"tester";
        login.dbpass = DbSecret(u"Pa;ss}{%41'語");
        return login;
    }

    void empty() { execute(u"drop schema public cascade; create schema public authorization tester"); }

private:
    TestServer() {
        std::ofstream(folder_ / "odbc.ini")
            << "[books]\nDriver=PostgreSQL Unicode\nServername=" << folder_.string() << "\nProtocol=7.4-1\n";
        std::ofstream(folder_ / "rules") << "local all admin trust\nlocal all all scram-sha-256\n";
        start("bin=$(pg_config --bindir) && "
              "AS_SERVER $bin/initdb -D data -U admin -A trust -E UTF8 --locale=C --no-sync && "
              "exec AS_SERVER $bin/postgres -D data -k \"$PWD\" -p 5432 -c listen_addresses= -c fsync=off "
              "-c hba_file=\"$PWD/rules\" -c shared_buffers=16MB -c jit=off");
        // The last line of the server's pid file tells its state.
        wait_until([&] { return contents("data/postmaster.pid").find("\nready") != std::string::npos; });
        DBI_LOGIN admin = login();
        admin.userid = u"admin";
        log_in(admin);
        std::u16string password = login().dbpass;
        password.insert(password.find(u'\''), u"'");
        execute(u"create role tester login password '" + password + u"'");
    }
};

// The same for MariaDB. Without system tables it is there within a second or two, and lets everybody in, but
// it has no procedures.
class TestMariaDb : ServerProcess {
public:
    static TestMariaDb& instance() {
        static TestMariaDb server;
        return server;
    }

    DBI_LOGIN login() const {
        DBI_LOGIN login;
        login.dbms = u"odbc";
        login.servername = u"localhost";
        login.dbparm = DbSecret(u"driver='MariaDB Unicode',option=2,"
                                u"initstmt='set sql_mode=''ansi_quotes,traditional''',socket='" +
                                shr_from_utf8((folder_ / "socket").string()) + u"'");
        login.database = u"books";
        login.userid = u"tester";
        return login;
    }

    void empty() {
        execute(u"drop database books");
        execute(u"create database books");
    }

private:
    TestMariaDb() {
        start("PATH=$PATH:/usr/sbin && AS_SERVER mkdir data data/books && "
              "exec AS_SERVER mariadbd --no-defaults --datadir=\"$PWD/data\" --socket=\"$PWD/socket\" "
              "--skip-networking --skip-grant-tables --character-set-server=utf8mb4 "
              "--innodb-flush-log-at-trx-commit=0 --innodb-buffer-pool-size=16M");
        wait_until([&] { return std::filesystem::exists(folder_ / "socket"); });
        log_in(login());
    }
};

// Empties the database of "sqlite", which lies in the working folder, or that of "server" or "mariadb", and
// gives its login. Nobody may be connected to it. Words for the DBParm may follow the name, behind a blank.
inline DBI_LOGIN empty_database(std::string_view description) {
    const std::string_view driver = description.substr(0, description.find(' '));
    DBI_LOGIN login;
    if (driver == "server") {
        TestServer::instance().empty();
        login = TestServer::instance().login();
    } else if (driver == "mariadb") {
        TestMariaDb::instance().empty();
        login = TestMariaDb::instance().login();
    } else if (driver == "sqlite") {
        std::filesystem::remove("test.db");
        login.servername = shr_from_utf8(std::filesystem::current_path().string());
        login.database = u"test.db";
        login.dbparm = DbSecret(u"create=1");
    } else {
        throw std::runtime_error("there is no such database for tests: " + std::string(driver));
    }
    if (driver != description)
        login.dbparm += u"," + shr_from_utf8(description.substr(driver.size()));
    return login;
}
