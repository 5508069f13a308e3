// The system's printers, through CUPS. Its library is loaded on first use; without it there are none.
#pragma once

#include "ws/ws_geometry.h"

#include <cups/cups.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// clang-format off
#define SHR_CUPS_FUNCTIONS(X) \
    X(cupsGetDests2) X(cupsFreeDests) X(cupsCreateJob) X(cupsStartDocument) X(cupsWriteRequestData) \
    X(cupsFinishDocument) X(cupsCancelJob2) X(cupsGetNamedDest) X(cupsCopyDestInfo) X(cupsFreeDestInfo) \
    X(cupsFindDestDefault) X(cupsCheckDestSupported) X(ippGetString) X(pwgMediaForPWG) X(pwgMediaForPPD) \
    X(pwgMediaForSize)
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
    std::string media; // the paper that lpoptions or lpadmin has chosen for it, if any
};

std::vector<ShrSpooledPrinter> shr_spooler_printers();

// The default printer that CUPS has named last, which stays it while CUPS restarts. Without one it is empty.
std::string shr_spooler_default();

// Papers are measured in hundredths of a millimetre here, and named as CUPS or a printer's driver does.
constexpr int32_t SHR_MEDIA_DENSITY = 2540; // units per inch

// Not every name tells a size.
std::optional<WsSize> shr_media_size(const std::string& media);

// Each of these asks CUPS about one printer: for the paper that it has when none is chosen, and for a
// standard paper of that size, upright or turned. What it doesn't have is empty. They fail if CUPS can't
// tell, which takes it a minute for a printer that it has only seen in the network, and that doesn't answer.
std::optional<std::string> shr_spooler_own_media(const std::string& printer);
std::optional<std::string> shr_spooler_media(const std::string& printer, WsSize size);

struct ShrSpooledJob {
    std::string printer;
    std::string title;
    std::string media; // If it is empty, the printer's own paper is taken.
    int32_t copies = 1;
    bool raw = false; // The bytes are for the printer itself, and no PDF.
};

[[nodiscard]] bool shr_spooler_submit(const ShrSpooledJob& job, std::string_view bytes);
