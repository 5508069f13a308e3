// Rowboard objects in libraries. The entry "NAME.rbo" is a tag and the checked text in UTF-8.
#include "rbe/rbe_operations.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

namespace rbe {
namespace {

constexpr std::string_view ENTRY_TAG = "KXRBO1\n";
constexpr char16_t ENGINE_LIBRARY[] = u"kxvm126.dll";

using Library = std::unique_ptr<ShrLibrary, void (*)(ShrLibrary*)>;

Library open_library(const char16_t* path, ShrLibMode mode) {
    return {shr_lib_open(path, mode), shr_lib_close};
}

// The name may have its extension already.
Text entry_for(TextView name) {
    // The test is made on a lowered copy, so "board.RBO" stays as it is, while "board" becomes
    // "board.rbo".
    constexpr TextView EXTENSION = u".rbo";
    return lowered(name).ends_with(EXTENSION) ? Text(name) : Text(name).append(EXTENSION);
}

// Several failures give the same empty result: a library or entry that can't be opened, content
// without the tag, and text that read_definition rejects with a Mistake. The content is only a
// view of the library's bytes, so the library must stay open until the text has been converted.
std::optional<Definition> load(const char16_t* path, TextView name) {
    const Library library = open_library(path, ShrLibMode::Read);
    if (!library || shr_lib_open_entry(library.get(), entry_for(name).c_str(), ShrLibMode::Read, nullptr) < 0)
        return std::nullopt;
    const std::span<const uint8_t> bytes = shr_lib_entry_bytes(library.get());
    const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    try {
        if (content.starts_with(ENTRY_TAG))
            return read_definition(shr_from_utf8(content.substr(ENTRY_TAG.size())));
    } catch (const Mistake&) {
    }
    return std::nullopt;
}

} // namespace

// The engine library is tried last, so an entry in the caller's libraries hides one of the same
// name there. An entry that can't be read, or from which no object can be made, is passed over and
// the search goes on.
RbHandle op::by_name(const char16_t* const* libraries, uint32_t count, const char16_t* name, COB_THIS* ctx) {
    std::vector<const char16_t*> searched(libraries, libraries + count);
    searched.push_back(ENGINE_LIBRARY);
    for (const char16_t* library : searched) {
        std::optional<Definition> definition = load(library, name);
        if (Object* made = definition ? Object::make(ctx, std::move(*definition)) : nullptr) {
            // The object gets the caller's list without the engine library, which each search adds
            // for itself.
            set_libraries(*made, libraries, count);
            return made->handle();
        }
    }
    log_failure(ctx, u"no library has \"" + Text(name) + u"\"");
    return 0;
}

int32_t op::save_entry(Object& object, const char16_t* path, const char16_t* entry) {
    const std::string content = std::string(ENTRY_TAG) + shr_to_utf8(write_definition(object.definition()));
    const Library library = open_library(path, ShrLibMode::ReadWrite);
    // Each step runs only if the one before it worked. A short write or a failed close of the
    // entry counts as failure too.
    return outcome(
        library &&
        shr_lib_open_entry(library.get(), entry_for(entry).c_str(), ShrLibMode::ReadWrite, nullptr) == 0 &&
        shr_lib_write(library.get(), content.data(), content.size()) == content.size() &&
        shr_lib_close_entry(library.get()) == 0);
}

// A field that choices are to come from, and that their object lacks, is told as "NAME.field".
int32_t op::uses(COB_THIS*, const char16_t* library, const char16_t* name, std::vector<Text>* entries) {
    const std::optional<Definition> definition = load(library, name);
    if (!definition)
        return RB_FAILED;
    *entries = entries_used(*definition);
    for (const Item& item : definition->items) {
        // The source is looked for in this same library only. One that can't be loaded is passed
        // over and doesn't make the call fail.
        const std::optional<Definition> source =
            item.source ? load(library, item.source->object) : std::nullopt;
        if (!source)
            continue;
        for (const Text& field : {item.source->shown, item.source->stored}) {
            if (!source->number_of(field))
                entries->push_back(field + u".field");
        }
    }
    return 1;
}

} // namespace rbe
