#pragma once
// For members of node types:
//
//     FIELD(float, m_flMass, 1, .key = "mass", .label = "Mass", .state = SHOWN_IF(!self.m_bIsStatic))
//     FIELD(CUtlString, m_sMaterial, {}, .key = "material", .accept = ANY_CASE(m_sMaterial))

#include "modeldoc/node.h"

#include <algorithm>
#include <cfloat>

#define SHOWN_IF(condition) STATE((condition) ? Editable : Hidden)

// Nothing changes for a text that differs in letter case only.
#define ANY_CASE(member) ACCEPT(if (K_stricmp_fast(value, self.member) == 0) value = self.member)
