// How hosts and scripts make a session record. A recording is opened, the kinds of activity are chosen,
// stretches are begun and ended, and the recording is closed (h/obactivity.h); only then can its file be
// read.
//
// The results are those of the enumeration `errorreturn`.
#pragma once

#include "h/obactivity.h"

// The timer is a `timerkind`. At first only users' records are enabled.
KX_API uint32_t ob_open_trace(COB_THIS* ctx, const char16_t* file_name, uint32_t timer);

// Within a stretch the kinds of activities stay as they are. Lines need calls: they bring them along, and go
// with them.
KX_API uint32_t ob_enable_event_trace(COB_THIS* ctx, uint32_t activity);
KX_API uint32_t ob_disable_event_trace(COB_THIS* ctx, uint32_t activity);

KX_API uint32_t ob_begin_trace(COB_THIS* ctx, const char16_t* label);
KX_API uint32_t ob_end_trace(COB_THIS* ctx);

// Writes an activity file as text in the code page. It is refused while the session has a recording open.
KX_API uint32_t ob_dump_trace(COB_THIS* ctx, const char16_t* activity_name, const char16_t* text_name);
