/*
 * Runs a server as a child process for one table and tells the table's scripts how to reach it.
 * The constructor writes the configuration, starts the program and reads its two addresses, which
 * it then puts into the source of small functions that are compiled with the table. finish ends
 * the process and judges how it went.
 */
#include "server.h"

#include "support/child_process.h"

#include <filesystem>
#include <fstream>

namespace {

std::string replaced(std::string text, std::string_view word, const std::string& by) {
    // The search goes on behind the text put in, so a replacement that contains the word itself
    // can't make the loop endless.
    for (size_t at = 0; (at = text.find(word, at)) != text.npos; at += by.size())
        text.replace(at, word.size(), by);
    return text;
}

} // namespace

// Its log goes to a file, so that nobody needs to read what it writes while it serves.
TableServer::TableServer(const Source& configuration, const std::string& library) {
    const std::string file = library + ".conf";
    std::ofstream(file) << replaced(replaced(configuration.text, "LIBRARY", library), "CERTIFICATES",
                                    KX_CERTIFICATES)
                        << "log " << library << ".log\n";
    // The server's program is expected in the same folder as the running test program.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").replace_filename("zepd");
    process_ = std::make_unique<ChildProcess>(std::vector{program, file});
    const std::string plain = process_->line_from("iiop://"), secure = process_->line_from("iiops://");
    const auto add = [&](const std::string& name, const std::string& rest) {
        // The functions carry the configuration's line, so a compiler message about them points
        // there.
        functions_.push_back({name + ".fun",
                              "global type " + name +
                                  " from function_object\nend type\nglobal function string " + name + rest +
                                  "\nend function\n",
                              configuration.line});
    };
    add("f_server", " (boolean secure); if secure then return '" + secure + "'\nreturn '" + plain + "'");
    add("f_certificates", " (); return '" KX_CERTIFICATES "'");
}

// Defined here, where ChildProcess is a complete type, as unique_ptr needs to delete it.
TableServer::~TableServer() = default;

std::string TableServer::finish() {
    const auto [code, text] = process_->finish();
    return code == 0 && text.empty() ? "" : "the server ended with " + std::to_string(code) + '\n' + text;
}
