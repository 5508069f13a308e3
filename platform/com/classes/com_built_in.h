// The classes that are there without being registered.
#pragma once

#include "com/com_records.h"
#include "ink/ink_edit.h"
#include "ink/ink_picture.h"

struct ComBuiltInClass {
    KX_GUID id;
    const char16_t* prog_id;
    Counted<IClassFactory> (*factory)();
    const char16_t* name = nullptr; // for people; only those that can be embedded have one
};

inline constexpr ComBuiltInClass COM_BUILT_IN_CLASSES[] = {
    {{0x535, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x6D, 0x2E, 0xA4}}, u"ADODB.Recordset", com_record_set_factory},
    {{0xBD96C556, 0x65A3, 0x11D0, {0x98, 0x3A, 0, 0xC0, 0x4F, 0xC2, 0x9E, 0x36}},
     u"RDS.DataSpace",
     com_data_space_factory},
    {CKXInkEdit::CLASS, u"Ink.Edit", ComFactory<CKXInkEdit>::make, CKXInkEdit::NAME},
    {CKXInkPicture::CLASS, u"Ink.Picture", ComFactory<CKXInkPicture>::make, CKXInkPicture::NAME},
};
