#pragma once
// The enumerations and classes that belong to the host's own modules and that others refer to by name.

#include "schemalib/classinfo.h"

#include <span>

std::span<CSchemaEnumInfo> GetHostEnums();
std::span<CSchemaClassInfo> GetHostClasses();
