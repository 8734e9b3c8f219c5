#pragma once
// A character with one leg: hips, thigh, calf and ankle, 20 units high and a little bent.

#include "animgraph/nodes/tests/control/controlnodes.h"

#include "animgraph/poses/footplacement.h"
#include "morv0/kv3text.h"

MATCHER_P2(IsNear, expected, tolerance, "") { return (arg - expected).Length() <= tolerance; }

template <class Node> struct LegTest : NodeTest<Node> {
    LegTest() {
        CModel& model = this->test.model;
        model.m_Bones.clear();
        const std::pair<const char*, Vector> bones[] = {
            {"hips", {0, 0, 20}}, {"thigh", {0, 0, -1}}, {"calf", {-4, 0, -9}}, {"ankle", {4, 0, -9}}};
        for (int i = 0; i < 4; ++i)
            model.m_Bones.push_back({CUtlStringToken(bones[i].first), i - 1, bones[i].first, {bones[i].second, 1, {}}});
        KeyValues3 settings;
        LoadKV3Text_NoHeader(&settings, nullptr, R"({ ikdata = { m_IKChains = [ { m_Name = "leg" m_Joints = [
            { m_Bone = { m_Name = "thigh" } }, { m_Bone = { m_Name = "calf" } }, { m_Bone = { m_Name = "ankle" } } ]
            } ] } })");
        EXPECT_TRUE(model.LoadSettings(settings));
        model.m_Feet.resize(1);
        this->test.graph->m_pSkeleton = new CAnimSkeleton(model);
    }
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
