// The entries of the drivers that the service manager knows from the start. runtime/distrib/README.md tells
// what each makes of the location and the application name, and which further properties it reads.
#pragma once

#include "distrib/manager/smidriver.h"

// "Local"
SMI_IDRIVER_CONNECTION* smi_local_get_connection(SMI_ICONTEXT* owner);

// "Inproc" and "Loopback"
SMI_IDRIVER_CONNECTION* smi_inproc_get_connection(SMI_ICONTEXT* owner);
SMI_IDRIVER_LISTENER* smi_inproc_get_listener(SMI_ICONTEXT* owner);

// "NamedPipes"
KX_API SMI_IDRIVER_CONNECTION* GetConnection_NPdriv(SMI_ICONTEXT* owner);
SMI_IDRIVER_LISTENER* smi_pipe_get_listener(SMI_ICONTEXT* owner);

// "Winsock"
SMI_IDRIVER_CONNECTION* shr_socket_get_connection(SMI_ICONTEXT* owner);
SMI_IDRIVER_LISTENER* shr_socket_get_listener(SMI_ICONTEXT* owner);
