// Where a job's pages go; for the files of this folder alone.
#pragma once

#include "shr/printing/shr_print.h"

struct ShrDestination {
    std::u16string document;
    std::u16string printer;
    WsSize paper;
    std::string media; // The paper's name for CUPS. Without one the printer takes its own.
    int32_t copies;

    bool is_file() const; // The printer is "PDF".
};

// Fills in what the request leaves open, with the user's help if it asks for that. The paper is the
// document's own, else the one that was chosen in the dialog, else the printer's.
std::optional<ShrDestination> shr_choose_destination(const ShrPrintRequest& request);

enum class ShrPrintFormat { Pdf, Raw };
[[nodiscard]] bool shr_deliver(const ShrDestination& destination, ShrPrintFormat format,
                               std::string_view bytes);
