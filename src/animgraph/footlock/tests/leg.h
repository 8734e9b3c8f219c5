#pragma once
// A character with one leg: hips, thigh, calf and ankle, 20 units high and a little bent.

#include "animgraph/nodes/tests/control/controlnodes.h"

#include "animgraph/poses/footplacement.h"

MATCHER_P2(IsNear, expected, tolerance, "") { return (arg - expected).Length() <= tolerance; }

template <class Node> struct LegTest : NodeTest<Node> {
    LegTest() { this->test.GrowLeg(); }
    static FootFixedData_t MakeFoot() {
        FootFixedData_t foot;
        foot.m_vToeOffset = {3, 0, -1};
        foot.m_vHeelOffset = {-1, 0, -1};
        foot.m_nTargetBoneIndex = foot.m_nAnkleBoneIndex = 3;
        foot.m_nIKAnchorBoneIndex = 1;
        foot.m_ikChainIndex = foot.m_nFootIndex = 0;
        foot.m_flMaxIKLength = 19.5f;
        return foot;
    }
    // An update that ends with the character there.
    Vector AnkleAt(const CTransform& place) {
        this->Update(0.1f, place);
        return place.TransformPoint(this->Pose(place)->GetModelSpaceTransform(3).position);
    }
};

inline CTransform At(float x, float y = 0, float z = 0) { return {{x, y, z}, 1, {}}; }
