#pragma once
// Keeps the descriptions that modules install.

#include "iface/schemasystem.h"

#include <memory>

class StandInHost;

std::shared_ptr<ISchemaSystem> MakeSchemaSystem(StandInHost& host);
