// The content of a compound file as a tree, and the way between that and the file's bytes.
#pragma once

#include "com/com_base.h"

#include <map>

struct ComOpening;

// The format's order: shorter names first, then by their capitals.
struct ComNameOrder {
    bool operator()(const std::u16string& a, const std::u16string& b) const;
};

struct ComElement {
    bool is_stream = false;
    KX_GUID class_id = {};
    std::string bytes = {};
    std::map<std::u16string, std::shared_ptr<ComElement>, ComNameOrder> members = {};
    std::weak_ptr<ComOpening> opening = {};
};

constexpr uint32_t COM_MOST_NESTING = 256;
constexpr std::string_view COM_COMPOUND_MARK = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";

bool com_is_element_name(std::u16string_view name);

// What can't be read completely is refused.
[[nodiscard]] int32_t com_compound_read(std::string_view bytes, ComElement* root);
[[nodiscard]] int32_t com_compound_write(const ComElement& root, std::string* bytes);
