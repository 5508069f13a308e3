#include "appserver/zepvalues.h"

#include "shr/text/shr_text.h"

ZepString::ZepString(const char* text) : text_(text ? zep_library().ZepString_dup(text) : nullptr) {
    if (text && !text_)
        throw CORBA_NO_MEMORY();
}

ZepString::ZepString(std::u16string_view text) : ZepString(shr_to_bytes(text, shr_code_page()).c_str()) {}

ZepString ZepString::adopt(char* block) {
    ZepString string;
    string.text_ = block;
    return string;
}

ZepString::~ZepString() {
    if (text_)
        zep_library().ZepMemory__free(text_, 1);
}

std::u16string ZepString::wide() const {
    return shr_to_wide(view(), shr_code_page());
}

void ZepString::read_from(ZepStream* stream) {
    *this = {};
    stream->ops->read_string(stream, &text_, nullptr);
}
