/*
 * Checks how nodes for IK chains, their joints and their joint limits are saved, loaded, validated
 * and written into the model data. Each test builds a CModelDoc of its own, through Create or from
 * KV3 text, and then compares saved text, collected messages, KeyValues3 output or the members
 * themselves. The tests share no state, but the order of steps inside one matters, since later
 * checks build on nodes and values set earlier in it.
 */
#include "modeldoc/constraints/ikchains.h"
#include "modeldoc/tests/testcompile.h"

namespace {

using ModelIKChains = ModelDocTest;

TEST_F(ModelIKChains, StandInFilesAsGamesReadThem) {
    CModelDoc document, loaded;
    document.Create<CModelDocIKChain>("arm");
    const std::string text = SaveModelText(document);
    // Some keys end with a blank inside their quotes. That blank is part of the name in the file,
    // so trimming it here or in the writer would break the match.
    for (const char* line : {"m_bDoBonesOrientAlongPositiveX = true",
                             "m_DefaultSolverSettings.m_nNumIterations = 6",
                             "\"m_DefaultSolverSettings.m_SolverType \" = \"IKSOLVER_TwoBone\"",
                             "m_DefaultTargetSettings.m_TargetSource = \"Bone\"",
                             "m_id = 4294967295",
                             "\"m_PoleVectorForAxis \" = \"IKChainDataPoleVectorForAxis::Y\""})
        EXPECT_NE(text.find(line), text.npos) << line << "\n" << text;
    EXPECT_EQ(text.find("solver ="), text.npos);

    // The two chains differ in the blank after m_SolverType. The first lacks it, so its
    // IKSOLVER_CCD goes unread and the default stays; the second has it and is read.
    ASSERT_TRUE(loaded.LoadFromText(ModelText(R"({ _class = "IKData" children = [
        { _class = "IKChain" "m_DefaultSolverSettings.m_SolverType" = "IKSOLVER_CCD" "m_PoleVectorForAxis " = "none" },
        { _class = "IKChain" "m_DefaultSolverSettings.m_SolverType " = "IKSOLVER_CCD"
          "m_PoleVectorForAxis " = "ikchaindatapolevectorforaxis::z"
          "m_DefaultTargetSettings.m_Bone" = { m_Name = "hand" } } ] })")));
    const CModelDocNode& list = *loaded.FindSingletonNode("IKData");
    const auto &first = dynamic_cast<CModelDocIKChain&>(*list.GetChild(0)),
               &second = dynamic_cast<CModelDocIKChain&>(*list.GetChild(1));
    EXPECT_EQ(first.m_SolverType, IKSolverType::IKSOLVER_TwoBone) << "its name ends with a blank";
    // "none" is no value of this enum, so the default Y is kept. The lowercase spelling in the
    // second chain still gives Z, so case doesn't matter.
    EXPECT_EQ(first.m_PoleVectorForAxis, IKChainDataPoleVectorForAxis::Y);
    EXPECT_EQ(second.m_SolverType, IKSolverType::IKSOLVER_CCD);
    EXPECT_EQ(second.m_PoleVectorForAxis, IKChainDataPoleVectorForAxis::Z);
    EXPECT_EQ(second.m_TargetBone, "hand");
    // A clone has to save to the same text as its source, which covers every member that is
    // written without naming each one.
    EXPECT_EQ(SaveModelText(*loaded.Clone(MODELDOC_NO_UNDO)), SaveModelText(loaded));
}

TEST_F(ModelIKChains, ReportMissingJointsAndBones) {
    CModelDoc document;
    auto* chain = document.Create<CModelDocIKChain>("leg");
    // Joins the texts of one node's messages, warnings before errors whatever order they were
    // reported in. The expected strings below depend on that order.
    const auto check = [&](const CModelDocNode& node) {
        CModelDocErrorList errors;
        node.Validate(errors, 1);
        std::string text;
        for (const auto* list : {&errors.m_Warnings, &errors.m_Errors})
            for (const ModelDocErrorEntry_t& entry : *list) text += entry.m_Text + "\n";
        return text;
    };
    EXPECT_EQ(check(*chain),
              "Not enough joints for an IK chain of this default solver type (found 0, expected at least 3)\n"
              "Invalid bone specified for default target settings.\n");
    auto* joint = document.Create<CModelDocIKChainJoint>("", chain);
    // The number of joints needed depends on the solver: the default asks for three, while Fabrik
    // is content with the single joint made above. The chain also says nothing about that joint's
    // empty bone, which only the joint itself reports.
    chain->m_SolverType = IKSolverType::IKSOLVER_Fabrik;
    chain->m_TargetBone = "foot";
    EXPECT_EQ(check(*chain), "");
    EXPECT_EQ(check(*joint), "IKChainJoint :: No bone defined\n");
    joint->m_BoneName = "calf";
    EXPECT_EQ(check(*joint), "IKChainJoint :: Invalid bone referenced :: calf\n");
    // The same joint becomes valid without being changed, because the bone name is looked up in
    // the document at the time of validation.
    document.CreateNode("Bone", "calf");
    EXPECT_EQ(check(*joint), "");
}

TEST_F(ModelIKChains, ReachTheModelWithTheirJointsAndLimits) {
    CModelDoc document;
    KeyValues3 model(KV3BasicType::Table);
    // Without any chain, no "ikdata" member may be written at all, not even an empty one.
    document.FindSingletonNode("IKData")->WriteModelKeyValues(model);
    EXPECT_FALSE(model.FindMember("ikdata"));

    auto* chain = document.Create<CModelDocIKChain>("leg");
    auto* a = document.Create<CModelDocIKChainJoint>("", chain);
    // This joint is below the first one, not beside it. The written m_Joints is flat nevertheless,
    // with the parent before its child: thigh at 0, calf at 1.
    auto* b = document.Create<CModelDocIKChainJoint>("", a);
    auto* disabled = document.Create<CModelDocIKChainJoint>("", chain);
    a->m_BoneName = "thigh", b->m_BoneName = "calf";
    chain->m_nNumIterations = 40;
    disabled->SetDisabled(true);
    // A disabled limit inside a folder is still expected in the output, as the plane at index 0
    // shows, whereas the disabled joint above is left out and the count stays at two.
    document.Create<CModelDocIKJointConstraint_Plane>("", document.CreateNode("Folder", "", a))->SetDisabled(true);
    auto* hinge = document.Create<CModelDocIKJointConstraint_Hinge>("", b);
    EXPECT_EQ(hinge->GetConstrainedBoneName(), "calf");

    document.FindSingletonNode("IKData")->WriteModelKeyValues(model);
    const KeyValues3& record = *model.FindMember("ikdata")->FindMember("m_IKChains")->GetArrayElement(0);
    EXPECT_STREQ(record.GetMemberString("m_Name"), "leg");
    EXPECT_EQ(record.FindMember("m_DefaultSolverSettings")->GetMemberInt("m_nNumIterations"), 40);
    const KeyValues3& joints = *record.FindMember("m_Joints");
    ASSERT_EQ(joints.GetArrayElementCount(), 2);
    for (const auto& [index, bone, limit] :
         {std::tuple{0, "thigh", "CIKJointConstraintData_Plane"}, {1, "calf", "CIKJointConstraintData_Hinge"}}) {
        const KeyValues3& joint = *joints.GetArrayElement(index);
        EXPECT_STREQ(joint.FindMember("m_Bone")->GetMemberString("m_Name"), bone);
        ASSERT_EQ(joint.FindMember("m_JointConstraintData")->GetArrayElementCount(), 1);
        EXPECT_STREQ(joint.FindMember("m_JointConstraintData")->GetArrayElement(0)->GetMemberString("_class"), limit);
    }
}

TEST_F(ModelIKChains, KeepTheAnglesOfHingesWithinATurn) {
    CModelDoc document;
    auto* hinge = document.Create<CModelDocIKJointConstraint_Hinge>();
    const float none = std::numeric_limits<float>::infinity();
    struct Case {
        float min, max, expectedMin, expectedMax;
    };
    // Whole turns are taken off or added: 270 becomes -90, 200 becomes -160, and 1000 becomes 280
    // after two turns. A maximum below the minimum goes up by a turn, so -90 to -100 ends as -90
    // to 260.
    for (const Case& c : {Case{270, 90, -90, 90},
                          {-90, -100, -90, 260},
                          {200, 90, -160, 90},
                          {0, 1000, 0, 280},
                          {-1e9f, 0, -280 + 0.0f, 0},
                          {none, 0, -90, 90}}) {
        // Starts each case from a known range, because a range with an infinite angle is refused
        // and has to leave these values in place.
        hinge->SetAngleRange(-90, 90);
        hinge->SetAngleRange(c.min, c.max);
        // Floats near 1e9 are 64 apart, so no exact angle can be expected from such a case. It is
        // held only to the general limits below.
        if (std::abs(c.min) < 1e6f || c.min == none) {
            EXPECT_NEAR(hinge->GetMinDegrees(), c.expectedMin, 1e-3f);
            EXPECT_NEAR(hinge->GetMaxDegrees(), c.expectedMax, 1e-3f);
        }
        EXPECT_TRUE(hinge->GetMinDegrees() >= -180.001f && hinge->GetMaxDegrees() >= hinge->GetMinDegrees());
    }

    // The angles come in degrees and are kept in radians: -45 gives -0.785398 and 60 gives
    // 1.047198. Where both units are present, degrees win, so min_radians = 1 has no effect.
    // Saving writes no degrees again.
    ASSERT_TRUE(document.LoadFromText(ModelText(R"({ _class = "IKData" children = [ { _class = "IKChain" children = [
        { _class = "IKJointConstraint_Hinge" min_degrees = -45 max_degrees = 60 min_radians = 1 hinge_axis = "down" }
        ] } ] })")));
    hinge =
        dynamic_cast<CModelDocIKJointConstraint_Hinge*>(document.FindSingletonNode("IKData")->GetChild(0)->GetChild(0));
    EXPECT_NEAR(hinge->m_flMinRadians, -0.785398f, 1e-5f);
    EXPECT_NEAR(hinge->m_flMaxRadians, 1.047198f, 1e-5f);
    EXPECT_EQ(hinge->m_HingeAxis, HingeAxis::Down);
    EXPECT_EQ(SaveModelText(document).find("degrees"), std::string::npos);
}

TEST_F(ModelIKChains, KeepPlanesWithTheirPlaces) {
    CModelDoc document;
    auto* plane = document.Create<CModelDocIKJointConstraint_Plane>();
    plane->SetAngles({});
    // With zero angles the normal is the x axis, so a position of 5 along x gives a plane distance
    // of 5.
    plane->SetPosition({5, 0, 0});
    EXPECT_EQ(plane->m_Plane, Vector4D(1, 0, 0, 5));
    // Only the normal is brought to length one; the distance stays 1 and isn't halved along with
    // it. A normal of zero length can't be scaled and becomes the z axis, again with its distance
    // kept.
    plane->Set(&CModelDocIKJointConstraint_Plane::m_Plane, {0, 2, 0, 1});
    EXPECT_EQ(plane->m_Plane, Vector4D(0, 1, 0, 1));
    plane->Set(&CModelDocIKJointConstraint_Plane::m_Plane, {0, 0, 0, 3});
    EXPECT_EQ(plane->m_Plane, Vector4D(0, 0, 1, 3));
}

} // namespace
