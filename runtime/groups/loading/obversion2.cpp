/*
 * Judges an entry's format by its header, and brings the source of old functions up to date. The
 * conversion exports the source, copies the function's declaration into a prototype section, and
 * imports the result.
 */
#include "groups/loading/obversion2.h"

#include "core/context/obentryname.h"
#include "groups/storage/obgroupio.h"
#include "groups/storage/obsource.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>

namespace {

constexpr uint32_t LAST_WITHOUT_PROTOTYPES = 5;

// The function's declaration is repeated behind the block of its type; false when either is missing.
bool ob_insert_prototype_section(std::u16string* text) {
    const std::u16string lowered = ob_lowered(*text);
    // Each search starts where the one before ended. A miss gives npos, from which the later ones
    // fail too, so testing `end` covers them all. The positions are found in the lowered text but
    // applied to the original.
    const size_t line_end = lowered.find(u'\n', lowered.find(u"end type", lowered.find(u"type")));
    const size_t begin = lowered.find(u"global", line_end);
    const size_t end = lowered.find(u')', begin);
    if (end == lowered.npos)
        return false;
    // The copy runs from "global" to the first closing bracket, as in "global function integer
    // f_add (integer a)", and goes on the line after "end type".
    text->insert(line_end + 1, u"forward prototypes\r\n" + text->substr(begin, end + 1 - begin) +
                                   u"\r\nend prototypes\r\n");
    return true;
}

} // namespace

uint32_t ob_is_vers2_obj(COB_THIS* ctx, const char16_t* library, const char16_t* entry, uint32_t* usable) {
    ctx->last_error = OB_ERROR_NONE;
    OB_GROUP_HEADER header;
    *usable = ob_group_read_header(ctx, library, entry, &header) == OB_ERROR_NONE;
    if (!*usable)
        return 0;
    if (header.version < OB_GROUP_VERSION) {
        ctx->last_error = OB_ERROR_VERSION;
        return 0;
    }
    // The kind of build is in bits 2 to 4: flags of 12 give 3.
    if ((header.flags >> 2 & 7) == OB_BUILD_PARTIAL) {
        ctx->last_error = OB_ERROR_PARTIAL;
        return 0;
    }
    if (header.version > OB_GROUP_VERSION) {
        ctx->last_error = OB_ERROR_VERSION;
        *usable = 0;
    }
    return 1;
}

uint32_t ob_convert_to_ver2_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    OB_GROUP_HEADER header;
    if (ob_group_read_header(ctx, library, entry, &header) != OB_ERROR_NONE)
        return 0;
    // Entries whose extension doesn't begin with ".f", and those of version 6 or later, need no
    // change.
    if (!ob_extension_of(entry).starts_with(u".f") || header.version > LAST_WITHOUT_PROTOTYPES)
        return 1;
    std::u16string text;
    if (ob_export_source(ctx, library, entry, &text) != OB_ERROR_NONE)
        return 0;
    if (text.find(u"forward prototypes") != text.npos) // the header stays old until the entry is compiled
        return 1;
    if (!ob_insert_prototype_section(&text)) {
        kx_log(ctx, OB_LOG_ERRORS, u"Error converting function source\n");
        return 0;
    }
    return ob_import_source(ctx, library, entry, text) == OB_ERROR_NONE;
}
