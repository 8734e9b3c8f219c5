#pragma once
// Models: the root nodes of imported scenes, with their joints and stored poses.

#include "movieobjects/dag.h"

#include <optional>

struct AxisSystem_t {
    int upAxis, forwardParity, coordSys; // as scene files number them
};

// Which way the source of a scene was oriented.
class CDmeAxisSystem : public CDmElement {
    FIELDS(CDmeAxisSystem)
    FIELD(CDmMemberVar<int32_t>, m_nUpAxis, 2, .key = "upAxis")
    FIELD(CDmMemberVar<int32_t>, m_nForwardParity, 2, .key = "forwardParity")
    FIELD(CDmMemberVar<int32_t>, m_nCoordSys, 0, .key = "coordSys")
    END_FIELDS

    static std::optional<AxisSystem_t> GetPredefinedAxisSystem(int predefined); // from 0 to 5
};

class CDmeTransformList : public CDmElement {
    FIELDS(CDmeTransformList)
    FIELD(CDmMemberElementArray<CDmeTransform>, m_Transforms, {}, .key = "transforms") // one for each joint
    END_FIELDS
};

class CDmeJoint : public CDmeDag {
    FIELDS(CDmeJoint)
    END_FIELDS
};

class CDmeModel : public CDmeDag {
    FIELDS(CDmeModel)
    FIELD(CDmMemberElementArray<CDmeDag>, m_JointList, {}, .key = "jointList")
    FIELD(CDmMemberElementArray<CDmeTransformList>, m_BaseStates, {}, .key = "baseStates")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_UpAxis, "Y", .key = "upAxis")
    FIELD(CDmMemberElement<CDmeAxisSystem>, m_AxisSystem, {}, .key = "axisSystem", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    END_FIELDS
};
