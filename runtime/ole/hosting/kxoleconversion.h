// Documents in other forms than the compound file, and the programs that convert them.
#pragma once

#include "com/com_storage.h"

// What the machine may offer. Both entries are null unless a host sets them, before threads run.
struct KXOLE_OUTSIDE_HELP {
    bool (*convert_ole1)(std::string_view bytes, IStorage& target);
    bool (*show_help)(const std::u16string& file, uint32_t context);
};
KXOLE_OUTSIDE_HELP& KXOLE_OutsideHelp();

// Both answer 0 or a code. The first gives a storage in memory for the bytes of a compound file, of an office
// program's package if the class's name tells which, or of an object of OLE 1.
[[nodiscard]] int32_t KXOLE_StorageOfObjectData(std::string_view bytes, std::u16string_view class_name,
                                                Counted<IStorage>* out);
// The file is replaced only when the new one is complete.
[[nodiscard]] int32_t KXOLE_ConvertOle1FileToOle2(const std::u16string& path);
