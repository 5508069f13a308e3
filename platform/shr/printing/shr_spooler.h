// The system's printers, through CUPS. Its library is loaded on first use; without it there are none.
#pragma once

#include <cups/cups.h>

#include <cstdint>
#include <string>
#include <vector>

// clang-format off
#define SHR_CUPS_FUNCTIONS(X) \
    X(cupsGetDests2) X(cupsFreeDests) X(cupsCreateJob) X(cupsStartDocument) X(cupsWriteRequestData) \
    X(cupsFinishDocument) X(cupsCancelJob2)
// clang-format on

struct ShrCups {
#define MEMBER(name) decltype(&::name) name = nullptr;
    SHR_CUPS_FUNCTIONS(MEMBER)
#undef MEMBER
};

// A test's functions answer in the library's place, until they are replaced by null.
void shr_replace_cups(const ShrCups* stand_in);

// Its texts are UTF-8.
struct ShrSpooledPrinter {
    std::string name;
    std::string driver;
    std::string port;
    std::string media; // the paper that it has by default
    bool is_default = false;
};

std::vector<ShrSpooledPrinter> shr_spooler_printers();

struct ShrSpooledJob {
    std::string printer;
    std::string title;
    std::string media; // It may be empty.
    int32_t copies = 1;
    bool raw = false; // The bytes are for the printer itself, and no PDF.
};

[[nodiscard]] bool shr_spooler_submit(const ShrSpooledJob& job, std::string_view bytes);
