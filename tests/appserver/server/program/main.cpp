// The test server as a process of its own:
//
//     zepd CONFIGURATION      prints its two locations, and serves until its standard input ends
//     zepd SALT PASSWORD      prints the hash for a line of the configuration
#include "appserver/server/server.h"

#include <fstream>
#include <iostream>
#include <iterator>

int main(int count, char** arguments) try {
    if (count == 3) {
        std::cout << zepd::hash_password(arguments[1], arguments[2]) << '\n';
        return 0;
    }
    std::ifstream file(count == 2 ? arguments[1] : "");
    if (!file)
        throw std::runtime_error("name a configuration that can be read");
    const zepd::Server server(std::string(std::istreambuf_iterator<char>(file), {}));
    std::cout << server.location() << '\n' << server.secure_location() << std::endl;
    std::cin.ignore(std::numeric_limits<std::streamsize>::max());
    return 0;
} catch (const std::exception& failure) {
    std::cerr << "zepd: " << failure.what() << '\n';
    return 1;
} catch (const CORBA_Exception& failure) {
    std::cerr << "zepd: " << failure.type_name() << '\n';
    return 1;
}
