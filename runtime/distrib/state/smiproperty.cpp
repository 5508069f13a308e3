#include "distrib/state/smiproperty.h"

#include "distrib/state/smijournal.h"
#include "numbers/texts.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_scan.h"

#include <algorithm>

static auto is_named(const char16_t* name) {
    return [name](const SMI_SETTING& entry) {
        return shr_compare_lowered(entry.name.c_str(), name) == 0;
    };
}

// The words are looked for anywhere, since a list that is badly formed may carry a secret too.
static bool tells_secret(const SMI_SETTING& entry) {
    const std::u16string both = entry.name + u'=' + entry.value;
    return shr_pattern_found(u"password", both.c_str()) || shr_pattern_found(u"connectstring", both.c_str());
}

std::optional<std::u16string> SMI_PROPERTY::getProperty(const char16_t* name) const {
    const std::lock_guard guard(lock_);
    const auto entry = std::ranges::find_if(entries_, is_named(name));
    return entry == entries_.end() ? std::nullopt : std::optional(entry->value);
}

int32_t SMI_PROPERTY::getPropertyLong(const char16_t* name, int32_t absent) const {
    const std::optional<std::u16string> value = getProperty(name);
    if (!value)
        return absent;
    return static_cast<int32_t>(std::clamp<int64_t>(shr_text_to_longlong(*value), INT32_MIN, INT32_MAX));
}

void SMI_PROPERTY::putProperty(const char16_t* name, const char16_t* value) {
    const std::lock_guard guard(lock_);
    if (!value)
        std::erase_if(entries_, is_named(name));
    else if (const auto entry = std::ranges::find_if(entries_, is_named(name)); entry != entries_.end())
        entry->value = value;
    else
        entries_.push_back({name, value});
}

void SMI_PROPERTY::setProperty(const char16_t* name, const char16_t* value) {
    const std::lock_guard guard(lock_);
    for (const SMI_SETTING& old : smi_parse_settings(getProperty(name).value_or(u"")).list)
        putProperty(old.name.c_str(), nullptr);
    putProperty(name, value);
    for (const SMI_SETTING& setting : smi_parse_settings(value ? value : u"").list)
        putProperty(setting.name.c_str(), setting.value.c_str());
}

void SMI_PROPERTY::printProperties(SMI_JOURNAL& journal) const {
    if (!journal.isOn(SMI_JOURNAL_PROPERTIES))
        return;
    const std::lock_guard guard(lock_);
    for (const SMI_SETTING& entry : entries_) {
        if (!tells_secret(entry))
            journal.printMessage(SMI_JOURNAL_PROPERTIES, texts::journal_property, entry.name.c_str(),
                                 entry.value.c_str());
    }
}

std::vector<std::u16string> SMI_PROPERTY::getPropertyArray() const {
    constexpr std::u16string_view PREFIX = u"ORB";
    const std::lock_guard guard(lock_);
    std::vector<std::u16string> arguments;
    for (const SMI_SETTING& entry : entries_) {
        if (shr_names_equal(entry.name.substr(0, PREFIX.size()), PREFIX)) {
            arguments.push_back(u"-ORB" + entry.name.substr(PREFIX.size()));
            arguments.push_back(entry.value);
        }
    }
    return arguments;
}
