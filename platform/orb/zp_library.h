// What all files of the library share. Inside it a failure is thrown; the entries turn it into their code.
#pragma once

#include "kx_export.h"
#include "orb/zpclient.h"

#include <new>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#define X(Result, name, parameters) KX_API Result name parameters;
ZEP_ENTRIES(X)
#undef X

namespace zp {

struct Failure {
    ZepCode code;
};

// Runs the body of an entry. A failure gives the empty value of the body's result.
template <class Body>
auto guarded(int32_t* code, const Body& body) -> decltype(body()) {
    *code = ZEP_OK;
    try {
        return body();
    } catch (const Failure& failure) {
        *code = failure.code;
    } catch (const std::bad_alloc&) {
        *code = ZEP_NO_MEMORY;
    } catch (const std::exception&) {
        *code = ZEP_NO_RESOURCES;
    }
    return decltype(body())();
}

// A new block lies in the library's memory. Without room the call in progress fails.
void* new_block(const char* tag, size_t size);
char* new_text(std::string_view text);
uint8_t* new_bytes(std::string_view bytes);

void log(std::string line);
void set_log_file(const std::string& name); // There is one log for the process.

bool same_word(std::string_view a, std::string_view b); // ASCII letters are folded.
// The parts come without the blanks around them, and empty ones are left out.
std::vector<std::string> split(std::string_view text, char separator);
std::string to_hex(std::string_view bytes);
std::string native_path(std::string_view name);  // The name is one that an application gave.
std::string to_byte_text(std::string_view utf8); // The result is in the current code page.
uint64_t random_id();

} // namespace zp
