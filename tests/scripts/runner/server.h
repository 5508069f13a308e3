// The application server of a table that has the source "zepd.conf". It is a process of its own, as a real
// one is.
#pragma once

#include "table.h"

#include <memory>

class ChildProcess;

class TableServer {
public:
    // The word LIBRARY in the configuration stands for that path.
    TableServer(const Source& configuration, const std::string& library);
    ~TableServer();

    const std::vector<Source>& functions() const {
        return functions_;
    }                     // They are f_server and f_certificates.
    std::string finish(); // Gives what the server has written if it doesn't end well, and else nothing.

private:
    std::unique_ptr<ChildProcess> process_;
    std::vector<Source> functions_;
};
