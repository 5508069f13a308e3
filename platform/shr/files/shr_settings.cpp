// In the file each key is a line "[path]", and each of its values a line "name=type:bytes" behind it. What
// would confuse that is escaped with "%".
#include "shr/files/shr_settings.h"

#include "kx_settings.h"
#include "os/os_application.h"
#include "os/os_file.h"
#include "os/os_process.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <sstream>
#include <unistd.h>

namespace {

struct Value {
    std::u16string name;
    ShrSetting setting;
};

bool is_same_name(std::u16string_view a, std::u16string_view b) {
    return std::ranges::equal(a, b, {}, shr_lower_unit, shr_lower_unit);
}

struct Key {
    std::u16string path; // as `normal` makes it
    std::vector<Value> values;

    std::vector<Value>::iterator find(std::u16string_view name) {
        return std::ranges::find_if(values,
                                    [&](const Value& value) { return is_same_name(value.name, name); });
    }
};

// Without empty names.
std::u16string normal(ShrSettingsKey key) {
    std::u16string path;
    for (const char16_t unit : key) {
        if (unit != u'\\' || !path.ends_with(unit))
            path += unit;
    }
    return path.substr(0, path.size() - path.ends_with(u'\\'));
}

bool is_root(std::u16string_view path) {
    return path.find(u'\\') == path.npos;
}

std::u16string_view parent_of(std::u16string_view path) {
    return path.substr(0, is_root(path) ? 0 : path.rfind(u'\\'));
}

class Store {
public:
    bool parse(std::string_view content);
    std::string text() const;

    Key* find(ShrSettingsKey key) {
        const std::u16string path = normal(key);
        const auto found =
            std::ranges::find_if(keys_, [&](const Key& it) { return is_same_name(it.path, path); });
        return found != keys_.end() ? &*found : is_root(path) ? &keys_.emplace_back(Key{path, {}}) : nullptr;
    }

    Key& create(ShrSettingsKey key) {
        if (Key* found = find(key))
            return *found;
        const std::u16string path = normal(key);
        create(parent_of(path));
        return keys_.emplace_back(Key{path, {}});
    }

    void erase(const Key* key) { keys_.erase(keys_.begin() + (key - keys_.data())); }

    std::vector<std::u16string> keys_under(const Key& parent) const {
        std::vector<std::u16string> names;
        for (const Key& key : keys_) {
            if (is_same_name(parent_of(key.path), parent.path))
                names.push_back(key.path.substr(parent.path.size() + 1));
        }
        std::ranges::sort(names,
                          [](auto& a, auto& b) { return shr_compare_lowered(a.c_str(), b.c_str()) < 0; });
        return names;
    }

private:
    std::vector<Key> keys_;
};

// --- The file ----------------------------------------------------------------------------------------------

constexpr std::string_view TYPE_NAMES[] = {"",       "text",       "expandable", "binary",
                                           "number", "big-endian", "link",       "list"};

std::string escaped_name(std::u16string_view name) {
    return shr_percent_encode(shr_to_utf8(name),
                              [](uint8_t byte) { return byte < ' ' || byte == '[' || byte == '='; });
}

std::u16string unescaped_name(std::string_view text) {
    return shr_from_utf8(shr_percent_decode(text));
}

std::string escaped(const ShrSetting& setting) {
    using enum ShrSettingType;
    if (setting.type == Binary || setting.type == Number || setting.type == BigEndianNumber)
        return shr_percent_encode(setting.bytes, [](uint8_t) { return true; });
    return shr_percent_encode(setting.bytes, [](uint8_t byte) { return byte < ' '; });
}

bool Store::parse(std::string_view content) {
    for (std::string_view line; !content.empty();
         content.remove_prefix(std::min(line.size() + 1, content.size()))) {
        line = content.substr(0, content.find('\n'));
        if (line.starts_with('[') && line.ends_with(']')) {
            keys_.push_back({normal(unescaped_name(line.substr(1, line.size() - 2))), {}});
        } else if (!line.empty()) {
            const size_t equals = line.find('=');
            const size_t colon = line.find(':', equals);
            if (keys_.empty() || colon == line.npos)
                return false;
            const auto type = std::ranges::find(TYPE_NAMES, line.substr(equals + 1, colon - equals - 1));
            if (type == std::end(TYPE_NAMES))
                return false;
            keys_.back().values.push_back(
                {unescaped_name(line.substr(0, equals)),
                 {ShrSettingType(type - TYPE_NAMES), shr_percent_decode(line.substr(colon + 1))}});
        }
    }
    return true;
}

std::string Store::text() const {
    std::ostringstream out;
    for (const Key& key : keys_) {
        out << '[' << escaped_name(key.path) << "]\n";
        for (const auto& [name, setting] : key.values)
            out << escaped_name(name) << '=' << TYPE_NAMES[size_t(setting.type)] << ':' << escaped(setting)
                << '\n';
    }
    return out.str();
}

// Empty for a user without a home.
std::filesystem::path store_path() {
    const std::pair<const char*, const char*> PLACES[] = {{settings::store_file, ""},
                                                          {settings::configuration_folder, "/kx/settings"},
                                                          {settings::home, "/.config/kx/settings"}};
    for (const auto& [variable, rest] : PLACES) {
        if (const std::string start = os_environment(variable).value_or(""); !start.empty())
            return os_from_first_folder(start + rest);
    }
    return {};
}

// The store as it was last read. Most calls read what nobody has changed, so only a new content is parsed.
class LastRead {
public:
    std::mutex lock; // to be held while the store is used

    // Null when the file isn't understood.
    Store* store() {
        OsFile file;
        read_.clear(); // Its room is used again.
        const OsError error = file.open(store_path(), OS_READ);
        if (error != OsError::NoFile && (error != OsError::None || !file.read_whole(read_)))
            return nullptr;
        if (read_ != content_) {
            Store changed;
            if (!changed.parse(read_))
                return nullptr;
            store_ = std::move(changed);
            content_.swap(read_);
        }
        return &store_;
    }

private:
    std::string read_;
    std::string content_; // what the store was made from
    Store store_;
};

LastRead& last_read() {
    static LastRead& the_last = *new LastRead; // Threads may outlive the process's statics.
    return the_last;
}

// What `take` gives for the key; nothing when that isn't there.
template <class Take>
std::invoke_result_t<Take, Store&, Key&> read_key(ShrSettingsKey key, Take take) {
    const std::scoped_lock lock(last_read().lock);
    Store* store = last_read().store();
    if (Key* found = store ? store->find(key) : nullptr)
        return take(*store, *found);
    return std::nullopt;
}

bool change_store(const std::function<bool(Store&)>& change) {
    const std::filesystem::path path = store_path();
    std::error_code error;
    std::filesystem::create_directories(path.parent_path(), error);
    if (const int made = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600); made >= 0)
        close(made);
    return os_edit_file(path, [&](std::string& content) {
        Store store;
        if (!store.parse(content) || !change(store))
            return false;
        content = store.text();
        return true;
    });
}

bool can_be_made(ShrSettingsKey key) {
    constexpr int MOST_LEVELS = 512;
    return std::ranges::count(key, u'\\') <= MOST_LEVELS;
}

} // namespace

std::optional<ShrSetting> shr_settings_get(ShrSettingsKey key, std::u16string_view name) {
    return read_key(key, [&](Store&, Key& found) {
        const auto value = found.find(name);
        return value != found.values.end() ? std::optional(value->setting) : std::nullopt;
    });
}

bool shr_settings_create_key(ShrSettingsKey key) {
    return can_be_made(key) && change_store([&](Store& store) {
               store.create(key);
               return true;
           });
}

bool shr_settings_set(ShrSettingsKey key, std::u16string_view name, const ShrSetting& setting) {
    if (!can_be_made(key) || setting.type > ShrSettingType::TextList)
        return false;
    return change_store([&](Store& store) {
        Key& made = store.create(key);
        if (const auto value = made.find(name); value != made.values.end())
            value->setting = setting;
        else
            made.values.push_back({std::u16string(name), setting});
        return true;
    });
}

bool shr_settings_delete_value(ShrSettingsKey key, std::u16string_view name) {
    return change_store([&](Store& store) {
        Key* found = store.find(key);
        return found && std::erase_if(found->values,
                                      [&](const Value& value) { return is_same_name(value.name, name); });
    });
}

bool shr_settings_delete_key(ShrSettingsKey key) {
    return change_store([&](Store& store) {
        const Key* found = store.find(key);
        if (!found || is_root(found->path) || !store.keys_under(*found).empty())
            return false;
        store.erase(found);
        return true;
    });
}

ShrSettingNames shr_settings_keys(ShrSettingsKey key) {
    return read_key(key, [](Store& store, Key& found) { return ShrSettingNames(store.keys_under(found)); });
}

ShrSettingNames shr_settings_values(ShrSettingsKey key) {
    return read_key(key, [](Store&, Key& found) {
        ShrSettingNames names(std::in_place);
        for (const Value& value : found.values)
            names->push_back(value.name);
        return names;
    });
}

std::optional<std::u16string> shr_settings_text(ShrSettingsKey key, std::u16string_view name) {
    const std::optional<ShrSetting> setting = shr_settings_get(key, name);
    if (!setting ||
        (setting->type != ShrSettingType::Text && setting->type != ShrSettingType::ExpandableText))
        return std::nullopt;
    return shr_from_utf8(setting->bytes);
}
