#pragma once
// The skeleton that animation graphs are compiled for.

#include "mathlib/decl_types.h"
#include "morv0/refcount.h"
#include "schemalib/decl.h"

struct CAnimFoot {
    FIELDS(CAnimFoot)
    FIELD(CUtlString, m_name)
    FIELD(Vector, m_vBallOffset)
    FIELD(Vector, m_vHeelOffset)
    FIELD(int32_t, m_ankleBoneIndex, -1)
    FIELD(int32_t, m_toeBoneIndex, -1)
    END_FIELDS
};

class CModel;

// Each array has an entry for each bone, and parents come before their children.
class CAnimSkeleton : public CRefMT {
public:
    CAnimSkeleton() = default;
    explicit CAnimSkeleton(const CModel& model);

    FIELDS(CAnimSkeleton)
    FIELD(CUtlVector<CTransform>, m_localSpaceTransforms) // the bind pose
    FIELD(CUtlVector<CTransform>, m_modelSpaceTransforms)
    FIELD(CUtlVector<CUtlString>, m_boneNames)
    FIELD(CUtlVector<CUtlVector<int32_t>>, m_children)
    FIELD(CUtlVector<int32_t>, m_parents) // -1 for a root
    FIELD(CUtlVector<CAnimFoot>, m_feet)
    FIELD(CUtlVector<CUtlString>, m_morphNames)
    FIELD(CUtlVector<int32_t>, m_lodBoneCounts) // the first so many bones are used at each level of detail
    END_ROOT

    int FindBoneIndex(const CUtlString& name) const { return m_boneNames.Find(name); } // exactly this name, or -1
};
