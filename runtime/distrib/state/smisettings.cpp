#include "distrib/state/smisettings.h"

#include "shr/text/shr_names.h"

#include <algorithm>
#include <optional>

namespace {

bool is_in_word(char16_t unit) {
    return shr_is_name_unit(unit) || std::u16string_view(u"./\\:-").find(unit) != std::u16string_view::npos;
}

// Each function takes its kind of item when that is the next one.
class Tokenizer {
public:
    explicit Tokenizer(std::u16string_view text) : rest_(text) { advance(0); }

    bool at_end() const { return rest_.empty(); }

    bool punctuation(char16_t mark) {
        if (!rest_.starts_with(mark))
            return false;
        advance(1);
        return true;
    }

    std::optional<std::u16string> name() {
        return !at_end() && shr_is_name_letter(rest_.front()) ? word() : std::nullopt;
    }

    std::optional<std::u16string> value() {
        return rest_.starts_with(u'\'') || rest_.starts_with(u'"') ? quoted() : word();
    }

private:
    std::optional<std::u16string> word() {
        const std::u16string text(rest_.begin(), std::ranges::find_if_not(rest_, is_in_word));
        advance(text.size());
        return text.empty() ? std::nullopt : std::optional(text);
    }

    std::optional<std::u16string> quoted() {
        const size_t end = rest_.find(rest_.front(), 1);
        if (end == rest_.npos)
            return std::nullopt;
        const std::u16string text(rest_.substr(1, end - 1));
        advance(end + 1);
        return text;
    }

    void advance(size_t units) {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(u" \t\r\n", units), rest_.size()));
    }

    std::u16string_view rest_;
};

} // namespace

SMI_SETTINGS smi_parse_settings(std::u16string_view text) {
    SMI_SETTINGS settings;
    for (Tokenizer items(text); !items.at_end(); items.punctuation(u',')) {
        const std::optional<std::u16string> name = items.name();
        if (!name || !items.punctuation(u'='))
            return settings;
        if (const std::optional<std::u16string> value = items.value())
            settings.list.push_back({*name, *value});
    }
    settings.is_well_formed = true;
    return settings;
}
