#pragma once
// A material of a model that is replaced by another one.

#include "common/resourcename.h"
#include "schemalib/member_types.h"

struct MaterialRemap_t {
    CResourceName m_From, m_To;
    bool operator==(const MaterialRemap_t&) const = default;
};
// As a member of a node: FIELD(CUtlVector<MaterialRemap_t>, m_Remaps, {}, .key = "remaps")
CUSTOM_TYPE(MaterialRemap_t)

// The best file name for a material as a mesh or a person names it.
CResourceName ToMaterialResource(TextView name);
