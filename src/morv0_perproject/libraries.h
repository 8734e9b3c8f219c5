#pragma once
// What the libraries of the module hand to the host.

#include "morv0_perproject/convar.h"
#include "morv0_perproject/schemainstall.h"

#include <vector>

std::span<const SchemaLibrary> GetSchemaLibraries();
std::vector<std::span<const ConVarRow>> GetConVarTables();
std::vector<std::span<ConCommandRow>> GetConCommandTables();
