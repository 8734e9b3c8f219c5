#pragma once
// For enumerations that belong to the host: documents and editors have the names that it gives to their values.
//
//     ENUM_ROWS(AnimPoseControl, ANIM_POSE_CONTROLS, IS_HOST_ENUM) // without a host, the rows count

#include "schemalib/decl.h"

inline constexpr EnumRow kRowsOfTheHost[1] = {}; // no rows, but the place of these tells them apart
#define IS_HOST_ENUM .published = std::span(kRowsOfTheHost).first(0)

class CSchemaEnumInfo;

// As the host declares it. Null for an enumeration of ours, and without a host that knows it.
const CSchemaEnumInfo* FindHostEnum(const EnumInfo& info);
