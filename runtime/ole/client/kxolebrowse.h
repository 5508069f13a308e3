// Types, members and classes as browsers show them to a script's author.
#pragma once

#include "com/com_types.h"
#include "ole/client/kxroidsp.h"

// "REF long[]", for instance. The values of an enumeration, which itself reads "int", are added to `values`.
std::u16string KXOLE_TypeDescName(const ComParam& parameter, std::vector<std::u16string>* values = nullptr);

// Both empty the list first. A method reads "Name(long x, string y)".
void KXOLE_ListMembers(ITypeInfo& type, const KXROI_LISTBOXINFO& request);
void KXOLE_ListClassNames(WsWindow list, bool is_combo_box);
