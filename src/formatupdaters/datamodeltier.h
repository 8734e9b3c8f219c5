#pragma once
// The element data model as modules and programs start it: the data model, the element framework, and all kinds of
// documents. Calls beyond the first change nothing, so that everybody who needs element documents can make them.

#include "iface/appsystem.h"

// False, with a warning, when the host lacks a service that they need.
bool ConnectDataModelTier(CreateInterfaceFn factory);
void DisconnectDataModelTier();
int InitDataModelTier(); // 1 is success
void ShutdownDataModelTier();
