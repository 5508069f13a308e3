// Reads lists of settings, as in: Level = 1, Log = logs\server.log, Name = 'two words'
//
// A value is a word or a quoted text. Words are made of letters, digits and . / \ : _ - so that numbers,
// names and plain file names need no quotes. A text stands between two single or two double quotes. Every
// other character is punctuation, and blanks may stand anywhere between the items.
#pragma once

#include <string>
#include <vector>

struct SMI_SETTING {
    std::u16string name;
    std::u16string value;
};

struct SMI_SETTINGS {
    std::vector<SMI_SETTING> list; // up to the first fault; a name with "=" and no value is left out
    bool is_well_formed = false;
};

SMI_SETTINGS smi_parse_settings(std::u16string_view text);
