#pragma once
// A small skeleton, and constraints read from text.

#include "modeldata/boneconstraints.h"
#include "modeldata/model.h"
#include "morv0/kv3text.h"
#include "schemalib/class_list.h"
#include "schemalib/serialize.h"

#include <gtest/gtest.h>

extern const ClassList g_ModelDataClasses;

template <class T> void Read(T& object, const std::string& text) {
    RegisterClasses(g_ModelDataClasses);
    KeyValues3 value;
    CUtlString error;
    ASSERT_TRUE(LoadKV3Text_NoHeader(&value, &error, text)) << error;
    ASSERT_TRUE(LoadObject(object, value, &error)) << error;
}

inline CTransform At(const Vector& position, const Quaternion& rotation = {}) { return {position, 1, rotation}; }

enum TestBone { BODY, ARM, HAND, GOAL, OTHER_GOAL };

// The arm hangs on the body and the hand on the arm; the two goals stand alone. The attachment "tip" is 5 units along X
// from the hand, "middle" lies between the goals.
inline CModel MakeTestModel() {
    CModel model;
    constexpr struct {
        const char* name;
        int parent;
    } bones[] = {{"body", -1}, {"arm", BODY}, {"hand", ARM}, {"goal", -1}, {"other_goal", -1}};
    for (auto& bone : bones) model.m_Bones.push_back({CUtlStringToken(bone.name), bone.parent});

    CModel::Attachment_t tip{CUtlStringToken("tip"), {}, {HAND}};
    tip.m_Attachment.m_nInfluences = 1;
    tip.m_Attachment.m_vInfluenceOffsets[0] = {5, 0, 0};
    CModel::Attachment_t middle{CUtlStringToken("middle"), {}, {GOAL, OTHER_GOAL}};
    middle.m_Attachment.m_nInfluences = 2;
    middle.m_Attachment.m_influenceWeights[0] = middle.m_Attachment.m_influenceWeights[1] = 0.5f;
    model.m_Attachments = {tip, middle};

    CFlexController smile, frown;
    smile.m_szName = "smile", smile.min = -1, smile.max = 1;
    frown.m_szName = "frown", frown.min = frown.max = 0.5f;
    model.m_Morphs = {smile, frown};
    return model;
}

inline std::vector<CTransform> MakeTestPose() {
    std::vector<CTransform> pose(5);
    pose[ARM].position = {0, 0, 10};
    pose[HAND].position = {10, 0, 10};
    pose[GOAL].position = {0, 20, 10};
    pose[OTHER_GOAL].position = {0, 0, 50};
    return pose;
}
