#pragma once
// What the library consists of, in the order in which hosts see it. A row without its table is an error when the
// library is linked.

#include "morv0_perproject/convar.h"
#include "morv0_perproject/schemainstall.h"

std::span<const SchemaLibrary> GetSchemaLibraries();
std::span<const ConVarTable> GetConVarTables();
