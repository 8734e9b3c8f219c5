#pragma once
// How shapes collide, by names that the game declares in scripts/collision_properties.txt.

#include "schemalib/decl.h"

struct CCollisionProperty {
    FIELDS(CCollisionProperty)
    FIELD(CUtlString, m_Name, {}, .key = "name")
    FIELD(CUtlString, m_Description, {}, .key = "description")
    FIELD(CUtlString, m_CollisionGroup, {}, .key = "collision_group")
    FIELD(CUtlVector<CUtlString>, m_InteractAs, {}, .key = "interact_as")
    FIELD(CUtlVector<CUtlString>, m_InteractWith, {}, .key = "interact_with")
    FIELD(CUtlVector<CUtlString>, m_InteractExclude, {}, .key = "interact_exclude")
    END_FIELDS

    CUtlString GetInteractAsText() const; // "solid,player"
};

// In any letter case; null when there is none. The file is read when it is first needed, and looked for again until it
// is there.
const CCollisionProperty* FindCollisionProperty(std::string_view name);
