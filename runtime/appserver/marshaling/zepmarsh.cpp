/*
 * Counts references to one marshaling operation with a journal entry for each change, and turns a
 * run-time error record into the one text it travels as and back. The two text functions must
 * agree on the order of the parts and on the separator.
 */
#include "appserver/marshaling/zepmarsh.h"

#include "numbers/texts.h"
#include "shr/text/shr_text.h"

ZEP_MARSHALING::ZEP_MARSHALING(ZEP_RemoteSession& remote)
    : OB_IMARSHALING(true, true), remote(&remote), ctx(remote.context->session->getContext()) {}

uint32_t ZEP_MARSHALING::AddRef() {
    const uint32_t count = OB_IMARSHALING::AddRef();
    journal().printMessage(SMI_JOURNAL_REF_COUNT, texts::journal_add_ref, u"ZEP_MARSHALING", id_, count);
    return count;
}

uint32_t ZEP_MARSHALING::Release() {
    // The entry is written first, since the object may be gone once the base class has released
    // it.
    journal().printMessage(SMI_JOURNAL_REF_COUNT, texts::journal_release, u"ZEP_MARSHALING", id_,
                           referenceCount() - 1);
    return OB_IMARSHALING::Release();
}

std::u16string zep_join_error(const RT_ERROR_STRUCT& record) {
    std::u16string text =
        record.text + shr_format(u";%d;%u;", record.number, static_cast<uint16_t>(record.line));
    // An empty name travels as one blank, and zep_split_error gives it back as that blank.
    for (const std::u16string* name : {&record.object_name, &record.class_name, &record.routine_name})
        text += (name->empty() ? u" " : *name) + u';';
    return text;
}

RT_ERROR_STRUCT zep_split_error(std::u16string text) {
    constexpr int PARTS_AFTER_MESSAGE = 5;
    const auto take_last = [&] {
        const size_t at = text.rfind(u';');
        const std::u16string part = text.substr(at + 1);
        text.resize(at);
        return part;
    };
    const auto take_number = [&] {
        // A line of -25536 travels as 40000, and this cast makes -25536 of it again.
        return static_cast<int16_t>(std::strtol(shr_to_utf8(take_last()).c_str(), nullptr, 10));
    };
    if (text.ends_with(u';'))
        text.pop_back();
    RT_ERROR_STRUCT record;
    if (std::ranges::count(text, u';') >= PARTS_AFTER_MESSAGE) {
        record.routine_name = take_last();
        record.class_name = take_last();
        record.object_name = take_last();
        record.line = take_number();
        record.number = take_number();
    }
    record.text = std::move(text);
    return record;
}
