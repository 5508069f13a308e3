// A web gateway's request: one call of a method that returns a string or blobs, in a session of its own.
//
//   request   class, method, u32 count and pairs of name and value, and again for the CGI arguments
//   replies   without the protocol's header: 0xF0 and a string; or 0xF1 and a blob, again and again until one
//             is empty; or 0xF2 and the text of an error
#pragma once

#include "distrib/manager/smi.h"

// The session's own thread answers, and closes the connection. Meanwhile the link's thread can notice that
// the gateway has hung up.
void dkx_web_exec_request(SMI_ICONNECTION& link, SMI_MESSAGE& request, SMI_MESSAGE_ITER& body);
