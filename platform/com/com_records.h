// Record sets: tables in memory that are called by name.
//
//   "ADODB.Recordset"   Fields, RecordCount, BOF, EOF, Move, MoveFirst, MoveLast, MoveNext, MovePrevious,
//                       AddNew, Update
//   its Fields          Count, Item (by position from 0, or by name)
//   a field             Name, Type, DefinedSize, Value
//   "RDS.DataSpace"     CreateObject("RDSServer.DataFactory", "") gives an object whose CreateRecordSet takes
//                       an array with one array {name, type, size, nullable} for each field
//
// A change takes effect at once, and a value is converted to the type of its field.
#pragma once

#include "com/com_classes.h"

// clang-format off
enum ComFieldType : int32_t {
    adEmpty = 0, adSmallInt = 2, adInteger = 3, adSingle = 4, adDouble = 5, adCurrency = 6, adDate = 7,
    adBSTR = 8, adBoolean = 11, adDecimal = 14, adTinyInt = 16, adUnsignedTinyInt = 17, adUnsignedSmallInt = 18,
    adUnsignedInt = 19, adBigInt = 20, adUnsignedBigInt = 21, adFileTime = 64, adGUID = 72, adBinary = 128,
    adChar = 129, adWChar = 130, adNumeric = 131, adDBDate = 133, adDBTime = 134, adDBTimeStamp = 135,
    adVarNumeric = 139, adVarChar = 200, adLongVarChar = 201, adVarWChar = 202, adLongVarWChar = 203,
    adLongVarBinary = 205
};
// clang-format on

// Where Move counts from.
enum ComBookmark : int32_t { adBookmarkCurrent, adBookmarkFirst, adBookmarkLast };

constexpr int32_t COM_NO_CURRENT_RECORD = int32_t(0x800A0BCD), COM_NO_SUCH_FIELD = int32_t(0x800A0CC1);

Counted<IClassFactory> com_record_set_factory();
Counted<IClassFactory> com_data_space_factory();
