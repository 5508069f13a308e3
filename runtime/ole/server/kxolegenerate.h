// The files by which a script class is registered: a .reg file, and a type library. The results are 0 or the
// negative statuses that clients get.
//
// A text that could add lines or keys to the .reg file is refused with -1, before anything is written.
#pragma once

#include <cstdint>
#include <string>

class KXOLEKORVEXSESSION;

struct KXOLE_REGISTRATION {
    std::u16string class_id;
    std::u16string class_name;
    std::u16string prog_id;
    int16_t major;
    int16_t minor;
    std::u16string description;
    std::u16string file; // the .reg file
};
int32_t KXOLE_GenerateRegFile(const KXOLEKORVEXSESSION& session, const KXOLE_REGISTRATION& request);

struct KXOLE_TYPE_REGISTRATION : KXOLE_REGISTRATION {
    uint32_t locale;
    uint32_t help_context;
    std::u16string help_file;
    std::u16string library_id;
    std::u16string library_file;
};
// It describes an instance that it makes for the purpose, and appends to the .reg file, which must be there.
int32_t KXOLE_GenerateTypeLib(KXOLEKORVEXSESSION& session, const KXOLE_TYPE_REGISTRATION& request);
