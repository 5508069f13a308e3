// DCs that draw on the current page of a document instead of on pixels. Printing (shr_print.h) makes them.
#pragma once

#include "ws/draw/ws_dc.h"

class WsDocument;

struct WsDcPage {
    std::shared_ptr<WsDocument> document;
    int32_t density = 0; // units per inch
    WsSize size;         // of the paper, in those units
};

WsDc ws_create_page_dc(WsDcPage page);
