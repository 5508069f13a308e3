// The test server's components of the kind "script", which the engine hosts. Their properties are the host's
// own, and "kx.class" is short for "com.vantrel.zephra.component.kx.class".
//
// An instance is made and activated by its first call. After a vote of SetComplete or SetAbort, and when its
// object goes, it is deactivated, and pooled if it can be. What it logs is noted with the server.
//
// With the property "results=writer" its result sets go through "Zephra/TDS".
//
// The component of the kind "journal" lets scripts look: `notes()` and `outcomes()` give strings of lines,
// and `objects()` the number of the clients' objects.
#pragma once

#include "appserver/server/server.h"

namespace zepd {

Kind new_script_kind();
Servant new_journal(Server& server, const Component&, const User&);

} // namespace zepd
