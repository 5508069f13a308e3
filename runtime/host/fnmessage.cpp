#include "host/fnmessage.h"

#include "shr/shr_text.h"

#include <cstdio>
#include <utility>

static thread_local std::optional<int32_t> quit_message;

uint32_t FN_MessageBox(const char16_t* text, const char16_t* caption, uint32_t) {
    std::fprintf(stderr, "%s\n%s\n", shr_to_bytes(caption, SHR_UTF8).c_str(),
                 shr_to_bytes(text, SHR_UTF8).c_str());
    return FN_BOX_OK;
}

void FN_PostQuitMessage(int32_t exit_code) {
    quit_message = exit_code;
}

std::optional<int32_t> FN_TakeQuitMessage() {
    return std::exchange(quit_message, std::nullopt);
}
