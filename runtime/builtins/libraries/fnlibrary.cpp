// Library files as scripts make, list and change them.
#include "builtins/libraries/fnlibrary.h"

#include "groups/loading/obliblist.h"
#include "kx_errors.h"
#include "numbers/enums.h"
#include "numbers/texts.h"
#include "os/os_module.h"
#include "rowboard/fnrbcall.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_local_time.h"

namespace {

constexpr int16_t DONE = 1;
constexpr int16_t FAILED = -1;

// Ties the name of a kind to the extensions of its entries. Where both extensions are the same, as
// srq for Query, a listing finds the entries whether or not it takes compiled ones.
struct Kind {
    std::u16string_view name;
    std::u16string_view compiled; // the extensions of its entries
    std::u16string_view source;
};

// In the order of libexporttype, and from 1 of libdirtype. Neither has a value for the last.
constexpr Kind KINDS[] = {
    {u"Application", u"apl", u"sra"}, {u"Rowboard", u"rbo", u"srd"},  {u"Function", u"fun", u"srf"},
    {u"Menu", u"men", u"srm"},        {u"Pipeline", u"srp", u"srp"},  {u"Project", u"srj", u"srj"},
    {u"Query", u"srq", u"srq"},       {u"Structure", u"str", u"srs"}, {u"UserObject", u"udo", u"sru"},
    {u"Window", u"win", u"srw"},      {u"Proxy", u"srx", u"srx"},
};
// Import and deletion take their extensions from this row, so a change to the order of KINDS would
// make them touch entries of another kind.
constexpr const Kind& ROWBOARD = KINDS[static_cast<size_t>(enums::libexporttype::exportrowboard)];

// The index counts from 0. Of the 11 rows, 0 to 9 can be reached here; 10, the row of Proxy, and
// anything beyond give null. Only the search in list_entry sees that last row.
const Kind* kind_at(size_t index) {
    return index + 1 < std::size(KINDS) ? &KINDS[index] : nullptr;
}

std::u16string entry_name(FnText object, std::u16string_view extension) {
    return std::u16string(object) + u'.' + std::u16string(extension);
}

// --- Entries -----------------------------------------------------------------------------------------------

using Library = std::unique_ptr<ShrLibrary, decltype(&shr_lib_close)>;

// When opening fails the pointer is null, which callers must test; shr_lib_close isn't called for
// it then.
Library open_library(const char16_t* path, ShrLibMode mode) {
    return {shr_lib_open(path, mode), shr_lib_close};
}

struct Entry {
    std::string bytes;
    std::u16string comment;
};

// A missing library, a missing entry and unreadable information all give the same empty result.
std::optional<Entry> read_entry(const char16_t* path, const std::u16string& name) {
    const Library library = open_library(path, ShrLibMode::Read);
    ShrLibEntry info;
    if (!library || shr_lib_open_entry(library.get(), name.c_str(), ShrLibMode::Read, nullptr) != 0 ||
        shr_lib_entry_info(library.get(), name.c_str(), &info) != 0)
        return std::nullopt;
    // The bytes are copied into the Entry while the library is still open, so the result can
    // outlive it.
    const std::span<const uint8_t> bytes = shr_lib_entry_bytes(library.get());
    return Entry{{bytes.begin(), bytes.end()}, info.comment};
}

// Without an entry to put there, the one of that name is deleted.
bool replace_entry(const char16_t* path, const std::u16string& name, const std::optional<Entry>& entry) {
    const Library library = open_library(path, ShrLibMode::ReadWrite);
    if (!library)
        return false;
    if (!entry)
        return shr_lib_delete_entry(library.get(), name.c_str()) == 0;
    // The steps stop at the first that fails. A short write counts as failure, and the entry is
    // closed explicitly because the result of closing counts too.
    return shr_lib_open_entry(library.get(), name.c_str(), ShrLibMode::Update, entry->comment.c_str()) == 0 &&
           shr_lib_write(library.get(), entry->bytes.data(), entry->bytes.size()) == entry->bytes.size() &&
           shr_lib_close_entry(library.get()) == 0;
}

const ShrEncoding SOURCE_ENCODING = ShrEncoding::UTF16LE;

std::u16string export_entry(const char16_t* path, FnText object, uint16_t type) {
    const Kind* kind = kind_at(type);
    const std::optional<Entry> entry =
        kind ? read_entry(path, entry_name(object, kind->source)) : std::nullopt;
    const std::u16string text = entry ? SOURCE_ENCODING.decode(entry->bytes) : u"";
    // The text ends at the first zero, if there is one. An unknown kind or an unreadable entry
    // gives an empty text.
    return text.substr(0, text.find(u'\0'));
}

int16_t delete_library(COB_THIS* ctx, const char16_t* path, std::optional<FnText> object,
                       std::optional<enums::libimporttype>) {
    // With an object, the two entries of a rowboard are deleted whatever type was passed, the
    // compiled one first; if that fails, the source stays. Without an object the whole file goes.
    const bool deleted = object ? replace_entry(path, entry_name(*object, ROWBOARD.compiled), std::nullopt) &&
                                      replace_entry(path, entry_name(*object, ROWBOARD.source), std::nullopt)
                                : shr_lib_delete_file(path) == 0;
    // This runs after a failure too, since the compiled entry may be gone although its source
    // couldn't be deleted.
    ob_liblist_clear_dirs(ctx);
    return deleted ? DONE : FAILED;
}

// The old source comes back when the compiled entry can't be saved, so that the two never differ.
bool save_rowboard(RbHandle rowboard, const char16_t* path, FnText object, const Entry& source) {
    const std::u16string source_name = entry_name(object, ROWBOARD.source);
    // This has to be read before the source is overwritten. If there was no source before, it is
    // empty, and putting it back deletes the new entry.
    const std::optional<Entry> before = read_entry(path, source_name);
    if (!replace_entry(path, source_name, source))
        return false;
    if (fn_rb(rbpos::save_entry, rowboard, path, entry_name(object, ROWBOARD.compiled).c_str()) == DONE)
        return true;
    replace_entry(path, source_name, before);
    return false;
}

FnNullable<int16_t> import_entry(COB_THIS* ctx) {
    // Arguments are taken one after another in the order of the script's call, so these lines
    // can't change places. They are all fetched before the checks, because met_null speaks of
    // those taken so far.
    FnArguments arguments(ctx);
    const auto path = arguments.next<const char16_t*>();
    const auto object = arguments.next<FnText>();
    const auto type = arguments.next<enums::libimporttype>();
    const auto syntax = arguments.next<const char16_t*>();
    const auto errors = arguments.next<FnNotNullRef>();
    const auto comment = arguments.next<std::optional<FnText>>();
    // A listing takes what follows the first point for the kind of an entry.
    const bool is_nameless = object.empty() && !arguments.met_null();
    // A null name is empty too, but it is left to the null check below. "my list" and "a.b" are
    // refused with a message, even if another argument is null; the answer itself is null in that
    // case.
    if (is_nameless || object.find_first_of(u" .") != object.npos) {
        errors.set(kx_message(texts::bad_entry_name));
        return {FAILED, arguments.met_null()};
    }
    // Here the answer is null and the variable for the errors isn't touched.
    if (arguments.met_null())
        return {FAILED, true};

    RbErrors problems = {};
    bool saved = false;
    // Only rowboards are imported. For another type, or without the engine, the call fails with an
    // empty error text.
    if (type == enums::libimporttype::importrowboard && FN_RowboardEngineLoad()) {
        if (const RbHandle rowboard = fn_rb(rbpos::create, syntax, &problems, ctx)) {
            // What creation wrote is dropped once there is a rowboard, so a source that was
            // accepted leaves no error text, even if saving it fails afterwards.
            problems = {};
            saved = save_rowboard(rowboard, path, object,
                                  {SOURCE_ENCODING.encode(syntax), std::u16string(comment.value_or(u""))});
            // Both calls are made whether or not saving worked: entries may have been changed and
            // put back, and the rowboard must be released either way.
            ob_liblist_clear_dirs(ctx);
            fn_rb(rbpos::destroy_unused, rowboard);
        }
    }
    errors.set(FnText(problems.data()));
    return {saved ? DONE : FAILED, false};
}

// --- Listings ----------------------------------------------------------------------------------------------

void list_entry(const ShrLibEntry& entry, FN_LIBDIR_CONTEXT& listing) {
    // The first point divides name and extension: "a.b.srw" has the extension "b.srw", which
    // matches no kind, so the entry is left out.
    const size_t dot = entry.name.find(u'.');
    const std::u16string extension = dot == entry.name.npos ? u"" : entry.name.substr(dot + 1);
    const Kind* kind = std::ranges::find_if(KINDS, [&](const Kind& each) {
        return shr_names_equal(extension, each.source) ||
               (listing.compiled && shr_names_equal(extension, each.compiled));
    });
    if (kind == std::end(KINDS))
        return;
    std::u16string comment = entry.comment;
    // Tabs separate the columns and line feeds end the lines, so a comment that contained them
    // would break the listing.
    std::ranges::replace_if(
        comment, [](char16_t unit) { return unit == u'\r' || unit == u'\n' || unit == u'\t'; }, u' ');
    const ShrDateTime time = shr_datetime_local(entry.time);
    // An entry w_main.srw becomes w_main, a tab, date and time, a tab, the comment and a tab,
    // followed by Window only in an extended listing. The last tab is written in both cases.
    listing.text += entry.name.substr(0, dot) + u'\t' + shr_format_apply_date(listing.date_format, time) +
                    u' ' + shr_format_apply_date(listing.time_format, time) + u'\t' + comment + u'\t';
    listing.text += listing.extended ? kind->name : u"";
    listing.text += u'\n';
}

template <class Unit>
std::basic_string<Unit> comment_of(const LIB_DIRENTRY<Unit>& record) {
    // A comment that fills all 256 units needs no closing zero, because the search then stops at
    // the end of the array.
    return {record.comment, std::ranges::find(record.comment, Unit{})};
}

void list_through_manager(const char16_t* path, const char16_t* pattern, FN_LIBDIR_CONTEXT& listing) {
    const std::unique_ptr<OsModule, decltype(&os_module_release)> module(
        os_module_load_placed(u"kxmgr126.dll"), os_module_release);
    // It stays null unless the factory sets it. If the module, its symbol or the manager is
    // missing, the listing simply remains empty.
    KXLibMgr* manager = nullptr;
    if (void* factory = module ? os_module_symbol(module.get(), "KX_LibMgrFactory") : nullptr)
        reinterpret_cast<decltype(&KX_LibMgrFactory)>(factory)(&manager, KXLibMgr::VERSION);
    if (!manager)
        return;
    if (void* library = manager->OpenLibrary(path, KXLibMgr::FOR_READING)) {
        // The manager calls FN_LibraryEntryList for the entries and hands it `listing`, whose
        // `ansi` is already set, so the records are read as char.
        manager->EnumerateEntries(library, pattern, FN_LibraryEntryList, &listing);
        manager->CloseLibrary(library);
    }
    // The manager has to go before `module` is released at the end of the function, since its code
    // lies in that module.
    manager->Release();
}

} // namespace

std::u16string FN_LibraryListing(const char16_t* path, uint16_t type, FN_LIBDIR_CONTEXT listing) {
    const FnText name = path;
    // A path without a point gives an empty extension, because npos is limited to the length.
    const FnText extension = name.substr(std::min(name.rfind(u'.'), name.size()));
    // This is worked out from the path, so whatever the caller put into `compiled` is overwritten.
    listing.compiled = shr_names_equal(extension, u".exe") || shr_names_equal(extension, u".kxd") ||
                       shr_lib_form(path) == ShrLibForm::InProgram;
    // Type 0 and types without a row restrict nothing. Type 10 leads to index 9, Window, and the
    // pattern .+\.srw$, or .+\.win$ for compiled entries.
    const Kind* kind = type > 0 ? kind_at(type - 1) : nullptr;
    const std::u16string pattern =
        kind ? u".+\\." + std::u16string(listing.compiled ? kind->compiled : kind->source) + u'$' : u".*";

    if (listing.ansi) {
        list_through_manager(path, pattern.c_str(), listing);
    } else if (const Library library = open_library(path, ShrLibMode::Read)) {
        // The lambda captures nothing, so that it can serve as a plain callback; the listing
        // reaches it through the data pointer.
        const auto visit = [](const ShrLibEntry& entry, void* data) {
            list_entry(entry, *static_cast<FN_LIBDIR_CONTEXT*>(data));
            return true;
        };
        // If the enumeration fails, the lines gathered so far are dropped and the result is empty.
        if (shr_lib_enumerate(library.get(), pattern.c_str(), visit, &listing) != 0)
            return {};
    }
    // A member of a parameter isn't moved by itself on return, hence the explicit move.
    return std::move(listing.text);
}

// The record arrives without a type, so `ansi` alone decides how it is read and must match what
// the sender passes. Names and comments in the ANSI form are converted with the code page before
// both forms meet in list_entry.
void FN_LibraryEntryList(const void* record, FN_LIBDIR_CONTEXT* listing) {
    if (listing->ansi) {
        const auto& entry = *static_cast<const LIB_DIRENTRY<char>*>(record);
        list_entry({shr_to_wide(entry.name, shr_code_page()), entry.size, entry.time,
                    shr_to_wide(comment_of(entry), shr_code_page())},
                   *listing);
    } else {
        const auto& entry = *static_cast<const LIB_DIRENTRY<char16_t>*>(record);
        list_entry({entry.name, entry.size, entry.time, comment_of(entry)}, *listing);
    }
}

uint32_t fnLibraryCreate(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"LibraryCreate",
                           [](const char16_t* path, std::optional<const char16_t*> comment) {
                               return shr_lib_create(path, comment.value_or(nullptr)) == 0 ? DONE : FAILED;
                           });
}

uint32_t fnLibraryDelete(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"LibraryDelete", delete_library);
}

uint32_t fnLibraryDirectory(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"LibraryDirectory", [](const char16_t* path, enums::libdirtype type) {
        // The form of the library decides the way: one in the ANSI form is listed through the
        // library manager, the others are opened directly.
        return FN_LibraryListing(path, static_cast<uint16_t>(type),
                                 {.ansi = shr_lib_form(path) == ShrLibForm::Ansi});
    });
}

uint32_t fnLibraryDirectoryEx(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"LibraryDirectory", [](const char16_t* path, enums::libdirtype type) {
        // `ansi` stays false here, so this listing never goes through the library manager.
        return FN_LibraryListing(path, static_cast<uint16_t>(type), {.extended = true});
    });
}

uint32_t fnLibraryExport(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"LibraryExport",
                           [](const char16_t* path, FnText object, enums::libexporttype type) {
                               // libexporttype counts from 0 and goes to kind_at as it is, while
                               // the types of a listing count from 1.
                               return export_entry(path, object, static_cast<uint16_t>(type));
                           });
}

uint32_t fnLibraryImport(COB_THIS* ctx, uint32_t) {
    // import_entry fetches its arguments itself, so when the function is forbidden none of them is
    // taken by it and nothing is imported.
    return fn_is_forbidden(ctx, u"LibraryImport") ? 1 : fn_return(ctx, import_entry(ctx));
}
