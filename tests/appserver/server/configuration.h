// What the test server is told at its start. Each line is one of these, or a comment behind "#":
//
//     version TEXT                            what getServerVersion answers
//     user NAME SALT HASH ROLE...             the hash is that of ZepServer_hashPassword
//     component PACKAGE/NAME KIND NAME=VALUE...   the repository gives the properties
//     certificate FILE [CLIENT_ISSUERS]       opens the TLS port
//     log FILE                                takes the log of the process, in place of standard error
//
// A script class has the KIND `script`, and its properties without the part before `kx.`:
//
//     component shop/n_cart script kx.appname=shop kx.librarylist=/opt/shop/shop kx.class=n_cart
//
// The server reads two properties itself: `interface` is a further repository id of the component's
// instances, and `home` one of its factory.
#pragma once

#include "orb/zpserver.h"

#include <map>
#include <set>

namespace zepd {

struct User {
    std::string name, salt, hash;
    std::set<std::string> roles;
};

struct Component {
    std::string name, kind;
    std::map<std::string, std::string> properties;

    std::string property(const std::string& key) const {
        return properties.contains(key) ? properties.at(key) : "";
    }
};

struct Configuration {
    explicit Configuration(const std::string& text); // It throws for a line that it doesn't understand.

    std::string version = "6.0", log_file;
    std::map<std::string, User> users;
    std::map<std::string, Component> components;
    ZepServerSecurity security;
};

std::string hash_password(const std::string& salt, const std::string& password);

} // namespace zepd
