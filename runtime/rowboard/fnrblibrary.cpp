/*
 * Puts the sources of Rowboard objects and pipelines into library entries, and asks the engine
 * what an entry uses. A Rowboard's text must first become an engine object; only then does the
 * engine save its own entry, with the source entry after it. A pipeline's text goes straight to
 * its entry. Both stores end in the same writer, and answer with a text that is empty after
 * success.
 */
#include "rowboard/fnrblibrary.h"

#include "groups/loading/obliblist.h"
#include "h/rtdb.h"
#include "rowboard/fnrbcall.h"
#include "shr/files/shr_library.h"

namespace {

bool store_source(const char16_t* path, const std::u16string& entry, FnText text) {
    const std::unique_ptr<ShrLibrary, void (*)(ShrLibrary*)> library(
        shr_lib_open(path, ShrLibMode::ReadWrite), shr_lib_close);
    // The library counts in bytes: a text of 10 characters has to come back as 20 written.
    const size_t size = text.size() * sizeof(char16_t);
    return library && shr_lib_open_entry(library.get(), entry.c_str(), ShrLibMode::ReadWrite, nullptr) == 0 &&
           shr_lib_write(library.get(), text.data(), size) == size && shr_lib_close_entry(library.get()) == 0;
}

} // namespace

std::u16string FN_RowboardStore(COB_THIS* ctx, const char16_t* library, const std::u16string& name,
                                const std::u16string& text) {
    if (!FN_RowboardEngineLoad())
        return u"the row engine can't be loaded";
    RbErrors errors = {};
    const RbHandle object = fn_rb(rbpos::create, text.c_str(), &errors, ctx);
    // The error text decides here, not the handle.
    if (errors[0])
        return errors.data();
    // The source is written only after the engine has saved its entry, so a failed save leaves the
    // old source in place.
    const bool stored = fn_rb(rbpos::save_entry, object, library, name.c_str()) > 0 &&
                        store_source(library, name + u".srd", text);
    fn_rb(rbpos::destroy_unused, object);
    // This is done after a failure too, since the first entry may be written although the second
    // isn't.
    ob_liblist_clear_dirs(ctx);
    return stored ? u"" : FN_LIBRARY_NOT_WRITTEN;
}

std::u16string FN_PipelineStore(COB_THIS*, const char16_t* library, const std::u16string& name,
                                const std::u16string& text) {
    return store_source(library, name + u".srp", text) ? u"" : FN_LIBRARY_NOT_WRITTEN;
}

bool FN_RowboardUses(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                     std::vector<std::u16string>* uses) {
    return FN_RowboardEngineLoad() && fn_rb(rbpos::uses, ctx, library, name, uses) > 0;
}
