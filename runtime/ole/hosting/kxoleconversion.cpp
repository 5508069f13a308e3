/*
 * Turns the stored bytes of an embedded object into an OLE storage. KXOLE_StorageOfObjectData
 * tries the bytes as a compound file, then as an office package, then as OLE 1. A package goes
 * through its own program by automation: written to a private folder, opened, saved in the older
 * form and read back. OLE 1 data goes to the function that a host has put into KXOLE_OutsideHelp,
 * and KXOLE_ConvertOle1FileToOle2 takes that same path for a file on disk.
 */
#include "ole/hosting/kxoleconversion.h"

#include "com/com_classes.h"
#include "com/com_dispatch.h"
#include "ole/hosting/kxolecontent.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"

#include <filesystem>

namespace {

// The program's name does two jobs: it is looked for in the object's class name, and with
// ".Application" behind it, it is the ProgID to start. "Excel.Sheet.12" thus leads to
// "Excel.Application".
struct Converter {
    const char16_t* program;
    const char16_t* collection;
    int32_t compound_format;
    bool opens_with_options;
};
constexpr Converter CONVERTERS[] = {{u"Word", u"Documents", 0, false},
                                    {u"Excel", u"Workbooks", 56, false},
                                    {u"PowerPoint", u"Presentations", 1, true}};

// Its name can't be guessed, and only the user can enter it.
class PrivateFolder {
public:
    PrivateFolder() {
        // mkdtemp writes the final name over the X's in place, so it needs a writable string, and
        // path is set only after it succeeds.
        std::string name = std::filesystem::temp_directory_path(error_) / "KXOXXXXXX";
        if (!error_ && mkdtemp(name.data()))
            path = name;
    }
    // A copy's destructor would remove the folder while the other object still uses it.
    PrivateFolder(const PrivateFolder&) = delete;
    // The overload with an error code is taken because a destructor mustn't throw.
    ~PrivateFolder() { std::filesystem::remove_all(path, error_); }

    std::filesystem::path path; // It is empty when the folder couldn't be made.

private:
    std::error_code error_;
};

std::optional<std::string> read_file(const std::string& path) {
    OsFile file;
    std::string bytes;
    return file.open(path, OS_READ) == OsError::None && file.read(bytes) ? std::optional(bytes)
                                                                         : std::nullopt;
}

bool write_file(const std::string& path, std::string_view bytes) {
    return os_save_file(path, bytes) == OsError::None;
}

bool save_in_compound_form(IDispatch* program, const Converter& converter, const std::string& from,
                           const std::string& to) {
    const ComValue source(com_variant(shr_from_utf8(from))), target(com_variant(shr_from_utf8(to)));
    const ComVariant no = com_variant(0);
    ComValue collection, document;
    // A program that refuses this goes on; the setting only keeps its questions from blocking the
    // call.
    static_cast<void>(com_call(program, u"DisplayAlerts", DISPATCH_PROPERTYPUT, {no}));
    if (com_call(program, converter.collection, DISPATCH_PROPERTYGET, {}, &collection) < 0 ||
        collection.type != VT_DISPATCH || !collection.dispatch)
        return false;
    const int32_t opened =
        converter.opens_with_options
            ? com_call(collection.dispatch, u"Open", DISPATCH_METHOD, {source, no, no, no}, &document)
            : com_call(collection.dispatch, u"Open", DISPATCH_METHOD, {source}, &document);
    if (opened < 0 || document.type != VT_DISPATCH || !document.dispatch)
        return false;
    const int32_t saved = com_call(document.dispatch, u"SaveAs", DISPATCH_METHOD,
                                   {target, com_variant(converter.compound_format)});
    // The document is closed even when SaveAs failed, and only the code of SaveAs decides the
    // answer.
    static_cast<void>(com_call(document.dispatch, u"Close", DISPATCH_METHOD));
    return saved >= 0;
}

int32_t convert_package(std::string_view bytes, const Converter& converter, Counted<IStorage>* out) {
    const auto class_id = com_class_of_prog_id(converter.program + std::u16string(u".Application"));
    Counted<KX_UNKNOWN> started;
    if (!class_id ||
        com_create(*class_id, nullptr, CLSCTX_LOCAL_SERVER, IID_IUnknown, com_receive(started)) < 0)
        return roi::converter_not_started;
    const auto program = com_query<IDispatch>(started.get());
    if (!program)
        return roi::no_control;

    // The folder must outlive the reading of the converted file at the end, since its destructor
    // deletes both files.
    const PrivateFolder folder;
    const std::string from = folder.path / "package", to = folder.path / "converted";
    const bool is_saved = !folder.path.empty() && write_file(from, bytes) &&
                          save_in_compound_form(program.get(), converter, from, to);
    // Quit comes before the test of is_saved, so that a failed conversion doesn't leave the
    // program running.
    static_cast<void>(com_call(program.get(), u"Quit", DISPATCH_METHOD));
    if (!is_saved)
        return roi::converter_failed;
    return com_storage_from_bytes(read_file(to).value_or(""), out) < 0 ? roi::data_not_a_storage : 0;
}

int32_t convert_ole1(std::string_view bytes, Counted<IStorage>* out) {
    // Without a host's function this is null, and the answer is ole1_not_converted.
    const auto convert = KXOLE_OutsideHelp().convert_ole1;
    *out = KXOLE_NewStorage();
    return convert && *out && convert(bytes, **out) ? 0 : roi::ole1_not_converted;
}

} // namespace

KXOLE_OUTSIDE_HELP& KXOLE_OutsideHelp() {
    // Static storage starts at zero, which makes both entries null. The reference lets a host's
    // setting reach convert_ole1.
    static KXOLE_OUTSIDE_HELP help;
    return help;
}

int32_t KXOLE_StorageOfObjectData(std::string_view bytes, std::u16string_view class_name,
                                  Counted<IStorage>* out) {
    if (com_storage_from_bytes(bytes, out) >= 0)
        return 0;
    for (const Converter& converter : CONVERTERS) {
        // "PK" begins a ZIP archive. A package whose class name fits no converter falls through to
        // OLE 1.
        if (bytes.size() > 2 && bytes.starts_with("PK") &&
            class_name.find(converter.program) != class_name.npos)
            return convert_package(bytes, converter, out);
    }
    return convert_ole1(bytes, out);
}

int32_t KXOLE_ConvertOle1FileToOle2(const std::u16string& path) {
    const std::string file = os_native_path(shr_to_utf8(path));
    std::optional<std::string> bytes = read_file(file);
    Counted<IStorage> converted;
    if (const int32_t code = bytes ? convert_ole1(*bytes, &converted) : roi::ole1_not_opened)
        return code;
    // The optional that held the old bytes takes the new ones; the return above has already dealt
    // with an empty optional.
    const bool is_replaced = com_storage_to_bytes(converted.get(), &*bytes) >= 0 && write_file(file, *bytes);
    return is_replaced ? 0 : roi::ole1_not_replaced;
}
