// Mail for the engine's modules.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "mail/mail.h"

// The user composes a message to which the file is attached. It fails in a session without a window system.
KX_API MailResult FN_MailWithAttachment(COB_THIS* ctx, WsWindow parent, const char16_t* path);
