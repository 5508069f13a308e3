// The bridge between result sets and record sets. A record set is called by name, so that of any provider
// fits.
#pragma once

#include "com/com_dispatch.h"
#include "kx_export.h"
#include "native/results/kxresultset.h"

// Types without a counterpart give 0.
uint16_t CADO_AdoTypeToKXType(int32_t field_type);
int32_t CADO_KXTypeToAdoType(uint16_t value_type);

// A resultset object that reads the record set, and that nobody holds yet; null when it can't be made.
KX_API OB_OBJECT* KXADO_CreateResultSetFromDISPATCH(COB_THIS* ctx, IDispatch* record_set);

// A new record set with the same rows. Decimals become doubles, and blobs aren't copied.
KX_API int32_t KXADO_RecordsetFromResultSet(IKX_ResultSet* source, IDispatch** out);
// The same for the table of a resultset object; any failure is E_FAIL.
int32_t KXADO_GetObInstRecordsetDispatch(COB_THIS* ctx, OB_OBJECT* instance, IDispatch** out);
