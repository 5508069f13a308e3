// Long print jobs, full Maildirs and large libraries. The time for each page, message and entry must not grow
// with their number.
#include "builtins/libraries/fnlibrary.h"
#include "mail/mail.h"
#include "shr/files/shr_library.h"
#include "shr/files/shr_settings.h"
#include "shr/printing/shr_print.h"
#include "shr/text/shr_text.h"
#include "support/working_folder.h"

#include <benchmark/benchmark.h>

#include <fstream>

namespace {

// One round is a whole job from open to close, so the fixed cost of a job is part of the time and
// weighs more on 10 pages than on 1000.
void print_pages(benchmark::State& state) {
    constexpr int LINES = 50;
    const WorkingFolder folder;
    for (auto _ : state) {
        const ShrPrintJob job = shr_print_open({.printer = SHR_PDF_PRINTER});
        // With the argument 1000 this prints 50,000 lines, 50 for each page.
        for (int page = 0; page < state.range(); ++page) {
            for (int line = 0; line < LINES; ++line)
                shr_print_at_cursor(job, u"Customer 顧客 12345\r\n");
            shr_print_page(job);
        }
        if (!shr_print_close(job))
            state.SkipWithError("The job wasn't stored.");
    }
    state.SetComplexityN(state.range());
}
// The sizes are 10, 100 and 1000 pages. Complexity() fits a curve to the three times, and linear
// growth is what it should find.
BENCHMARK(print_pages)->RangeMultiplier(10)->Range(10, 1000)->Complexity()->Unit(benchmark::kMillisecond);

void list_and_read_messages(benchmark::State& state) {
    const WorkingFolder folder;
    for (const char* part : {"box/new", "box/cur", "box/tmp"})
        std::filesystem::create_directories(part);
    // The messages are files named 0, 1, 2 and so on. The empty line in each ends its headers.
    for (int number = 0; number < state.range(); ++number)
        std::ofstream("box/new/" + std::to_string(number))
            << "From: ann@example.org\nSubject: hello\n\ntext\n";
    const std::shared_ptr<MailSession> session = shr_mail_open_session();
    // The logon is tried only after the setting has been stored. An error set here, before the
    // loop, makes the loop run no rounds, so nothing is listed without a logon.
    if (!shr_settings_set(u"Mail\\Default", u"Maildir", {ShrSettingType::Text, "box"}) ||
        session->Logon(0, {}, {}, 0) != MailResult::Success)
        state.SkipWithError("There is no mail system.");
    for (auto _ : state) {
        std::vector<std::u16string> ids;
        session->List({}, 0, ids);
        // One message object serves all ids of a round, while `ids` starts empty in each round.
        for (MailMessage message; const std::u16string& id : ids)
            session->ReadMail(id, MAIL_ENVELOPE_ONLY | MAIL_PEEK, message);
    }
    state.SetComplexityN(state.range());
}
BENCHMARK(list_and_read_messages)
    ->RangeMultiplier(10)
    ->Range(100, 10'000)
    ->Complexity()
    ->Unit(benchmark::kMillisecond);

// Every entry that is written rewrites the directory, so that filling the library takes far longer than this.
void list_library(benchmark::State& state) {
    const WorkingFolder folder;
    ShrLibrary* library =
        shr_lib_create(u"large.kxl", nullptr) == 0 ? shr_lib_open(u"large.kxl", ShrLibMode::Update) : nullptr;
    for (int number = 0; library && number < state.range(); ++number) {
        const std::u16string name = shr_from_utf8("w_" + std::to_string(number) + ".srw");
        // Nothing is written between opening and closing, so an entry has a name and a comment but
        // no content. Closing is tried only if opening has succeeded.
        if (shr_lib_open_entry(library, name.c_str(), ShrLibMode::Update, u"comment") != 0 ||
            shr_lib_close_entry(library) != 0)
            state.SkipWithError("The library wasn't filled.");
    }
    shr_lib_close(library);
    // The library was closed above, so each listing starts from the file's name and not from the
    // open handle.
    for (auto _ : state)
        benchmark::DoNotOptimize(FN_LibraryListing(u"large.kxl", 0, {.extended = true}));
    state.SetComplexityN(state.range());
}
// With a fixed count the function runs once for each size. Otherwise the framework would call it
// again with growing counts and fill the library each time.
BENCHMARK(list_library)
    ->RangeMultiplier(10)
    ->Range(100, 10'000)
    ->Iterations(10)
    ->Complexity()
    ->Unit(benchmark::kMillisecond);

} // namespace
