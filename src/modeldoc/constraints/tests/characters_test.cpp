/*
 * Tests the nodes that describe characters: defined bones, bone markup, jiggle bones, look-at
 * chains, movement, feet, foot cycles and tracked hands. A test builds a small document in code or
 * loads it from text, runs validation, transformation or compile steps on it, and compares the
 * result with values that can be worked out by hand. The fixture holds one document and one
 * compile context, so nodes, output and errors add up within a test. ModelHands extends it with a
 * settings node and a way to add whole fingers.
 */
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/constraints/feet.h"
#include "modeldoc/constraints/footcycles.h"
#include "modeldoc/constraints/jigglebone.h"
#include "modeldoc/constraints/movement.h"
#include "modeldoc/constraints/skeletalinput.h"
#include "modeldoc/constraints/specialbones.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/tests/testcompile.h"

namespace {

class ModelCharacters : public ModelDocTest {
protected:
    CModelDoc m_Document;
    TestCompile m_Compile;

    // Without a parent the bone's origin is also its position in the model, which the expected
    // numbers below rely on.
    CModelDocBone& AddBone(const char* name, const Vector& origin = {}, CModelDocNode* parent = nullptr) {
        auto& bone = *m_Document.Create<CModelDocBone>(name, parent);
        bone.SetOrigin(origin);
        return bone;
    }
    // Errors come before warnings, whatever order they were reported in, and an empty text means
    // that there were neither. The default pass is 1 because a missing parent bone is silent in
    // pass 0.
    static std::string FirstProblem(const CModelDocNode& node, int pass = 1) {
        CModelDocErrorList errors;
        node.Validate(errors, pass);
        return !errors.m_Errors.empty()    ? errors.m_Errors[0].m_Text
               : errors.m_Warnings.empty() ? ""
                                           : errors.m_Warnings[0].m_Text;
    }
};

// --- Bones ----------------------------------------------------------------------------------------------

TEST_F(ModelCharacters, HaveBonesThatNameTheirParent) {
    AddBone("hip", {1, 0, 0});
    auto& tail = *m_Document.Create<CModelDocDefineBone>("tail");
    tail.SetOrigin({0, 2, 0});
    EXPECT_EQ(FirstProblem(tail), "No parent bone specified");
    // Fails before anything is produced, so the output list is still empty when the later call
    // succeeds.
    EXPECT_EQ(tail.PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_NOT_POSSIBLE);
    tail.m_ParentBoneName = "hat";
    EXPECT_EQ(FirstProblem(tail, 0), "");
    EXPECT_EQ(FirstProblem(tail), "Parent bone 'hat' specified by define bone could not be found.");
    tail.m_ParentBoneName = "hip";
    EXPECT_EQ(FirstProblem(tail), "");
    // The hip at (1, 0, 0) plus the tail's own origin (0, 2, 0).
    EXPECT_EQ(tail.GetWorldTransform().position, Vector(1, 2, 0));
    // A bone with a parent keeps its local origin when the model is moved. It follows its parent,
    // and shifting both would move it twice.
    tail.Translate({5, 5, 5});
    EXPECT_EQ(tail.m_vOrigin, Vector(0, 2, 0));

    // In a circle nobody has a parent, and who hangs on it is fine.
    auto &a = *m_Document.Create<CModelDocDefineBone>("a"), &b = *m_Document.Create<CModelDocDefineBone>("b"),
         &c = *m_Document.Create<CModelDocDefineBone>("c"), &d = *m_Document.Create<CModelDocDefineBone>("d");
    // The circle is a, b, c and back to a, while d hangs on it from outside.
    a.m_ParentBoneName = "b", b.m_ParentBoneName = "c", c.m_ParentBoneName = "a", d.m_ParentBoneName = "a";
    EXPECT_EQ(FirstProblem(a), "Cannot specify self or any child as parent");
    EXPECT_EQ(a.GetParentBone(), nullptr);
    EXPECT_EQ(d.GetParentBone(), &a);
    // All origins are zero, so the point is less the value than that the walk up from d comes to
    // an end: it stops at a, which has no parent.
    EXPECT_EQ(d.GetWorldTransform().position, Vector());

    // Created before the compile step to show that children of the defined bone end up below its
    // replacement.
    CModelDocNode* tip = m_Document.CreateNode("Bone", "tip", &tail);
    // Asserts instead of expecting, because the lines below dereference the bone that this step
    // produces.
    ASSERT_EQ(tail.PrepareCompile(m_Compile, m_Compile.out), MODELDOC_COMPILE_PRODUCED);
    // The name now leads to the replacement, which is an ordinary bone and no longer a defined
    // one.
    const CModelDocNode* bone = m_Document.FindNodeByName(NAMES_BONE, "tail");
    EXPECT_EQ(bone, m_Compile.out.m_Nodes[0]);
    EXPECT_TRUE(bone->IsExactClass("Bone"));
    EXPECT_STREQ(bone->GetParent()->GetName(), "hip");
    EXPECT_EQ(tip->GetParent(), bone);

    // A driver bone is registered without a reference kind, so it gives no bone name although it
    // has the name "driver".
    EXPECT_EQ(m_Document.CreateNode("DriverBone", "driver")->GetReferenceName(REFERENCE_BONE), nullptr);
}

TEST_F(ModelCharacters, ShowTheMarkupOfBones) {
    auto& markup = *m_Document.Create<CModelDocBoneMarkup>();
    CUtlString text;
    // The flags are set before there is a target, to show that the first text leaves them out.
    markup.m_bIgnoreRotation = markup.m_bDoNotDiscard = true;
    markup.GetDisplayText(&text, 0);
    EXPECT_EQ(text, "BoneMarkup:: <NO TARGET BONE>");
    markup.m_TargetBone = "pelvis";
    markup.GetDisplayText(&text, 0);
    EXPECT_EQ(text, "BoneMarkup :: _R_D :: pelvis");
}

TEST_F(ModelCharacters, KeepTheLimitsOfJiggleBonesInOrder) {
    auto& bone = *m_Document.Create<CModelDocJiggleBone>();
    // Flipping the signs alone would turn the yaw limits -10 and 40 into 10 and -40, with the
    // minimum above the maximum, so mirroring also has to swap them. The maximum pitch keeps its
    // default.
    bone.m_flMinYaw = -10, bone.m_flMaxYaw = 40, bone.m_flMinPitch = -5;
    bone.ApplyScaleAndMirror({.m_bMirrorY = true});
    EXPECT_LT(bone.m_flMinYaw, bone.m_flMaxYaw);
    EXPECT_LE(bone.m_flMinPitch, bone.m_flMaxPitch);
    // Without a target bone the point lies in model space and moves along, here from x = 10 to 11.
    bone.Translate({1, 0, 0});
    EXPECT_EQ(bone.m_vPoint1, Vector(11, 0, 0));
    AddBone("tail");
    bone.SetTargetName("tail");
    // With a target bone the point is relative to that bone, so the same move leaves it at 11.
    bone.Translate({1, 0, 0});
    EXPECT_EQ(bone.m_vPoint1, Vector(11, 0, 0));
}

// --- Movement -------------------------------------------------------------------------------------------

TEST_F(ModelCharacters, TellGamesHowTheyMove) {
    // The chain carries the inner name "old" while its node is called "head", to show which of
    // them is written. The movement settings give just one speed, so the others have to come from
    // defaults.
    ASSERT_TRUE(m_Document.LoadFromText(ModelText(R"({ _class = "GameDataList" children = [
        { _class = "LookAtChain" name = "head" lookat_chain = { name = "old" bones = [ { name = "neck" weight = 0.5 } ] } },
        { _class = "MovementSettings" movementsettings = { runspeed = 200 } } ] })")));
    CModelDocNameRemapTable table;
    table.Insert("neck", "throat");
    KeyValues3 model(KV3BasicType::Table);
    for (CModelDocNode* node : m_Document.FindSingletonNode("GameDataList")->GetChildren()) {
        // Remapping comes first, because writing puts the bone names into the output as they are
        // at that moment.
        node->RemapReferences(table);
        node->WriteModelKeyValues(model);
    }
    // The node's name serves both as the key and as the inner name, in place of "old".
    const KeyValues3& chain = *model.FindMember("LookAtList")->FindMember("head");
    EXPECT_STREQ(chain.GetMemberString("name"), "head");
    const KeyValues3& bone = *chain.FindMember("bones")->GetArrayElement(0);
    EXPECT_STREQ(bone.GetMemberString("name"), "throat");
    EXPECT_EQ(bone.GetMemberFloat("weight"), 0.5f);
    const KeyValues3& movement = *model.FindMember("MovementSettings");
    EXPECT_EQ(movement.GetMemberFloat("runspeed"), 200);
    // Not given in the text above, so this is the default.
    EXPECT_EQ(movement.GetMemberFloat("walkspeed"), 75);
}

TEST_F(ModelCharacters, MeasureTheirFeet) {
    AddBone("ankle_l");
    auto& feet = *m_Document.Create<CModelDocFeet>();
    // The folder between the two nodes shows that a foot needn't stand directly below the feet
    // node to be written.
    auto& foot = *m_Document.Create<CModelDocFoot>("left", m_Document.CreateNode("Folder", "", &feet));
    // Differs in case from the bone "ankle_l" and still finds it.
    foot.m_ankleBoneName = "ANKLE_L";
    foot.m_vBallOffset = {0, 10, 0};
    foot.m_vHeelOffset = {0, -3, 2};
    foot.m_bAutoLevel = false;
    foot.GenerateData(m_Compile, m_Compile.out);
    // From heel to ball is (0, 13, -2), and 169 + 4 = 173.
    EXPECT_FLOAT_EQ(foot.m_flFootLength, std::sqrt(173.0f));
    foot.m_bAutoLevel = true;
    foot.GenerateData(m_Compile, m_Compile.out);
    // Levelling gives both points the mean of their heights, (0 + 2) / 2 = 1, and leaves the other
    // coordinates alone.
    EXPECT_EQ(foot.m_vBallOffset, Vector(0, 10, 1));
    EXPECT_EQ(foot.m_vHeelOffset, Vector(0, -3, 1));
    KeyValues3 model(KV3BasicType::Table);
    feet.WriteModelKeyValues(model);
    const KeyValues3& left = *model.FindMember("FeetSettings")->FindMember("left");
    // With equal heights the distance along Y is what remains: 10 - (-3) = 13.
    EXPECT_FLOAT_EQ(left.GetMemberFloat("m_flFootLength"), 13);
    EXPECT_FLOAT_EQ(left.GetMemberFloat("m_flBindPoseDirectionMS"), -90);
}

TEST_F(ModelCharacters, ScaleTheirFeetAndFingers) {
    AddBone("ankle_l");
    auto& foot = *m_Document.Create<CModelDocFoot>("left");
    auto& finger = *m_Document.Create<CModelDocFingerBone>("thumb");
    foot.m_ankleBoneName = finger.m_boneName = "ankle_l";
    foot.m_vBallOffset = {0, 10, 0};
    foot.Translate({1, 2, 3});
    // The offset is relative to the ankle, so moving the model doesn't change it.
    EXPECT_EQ(foot.m_vBallOffset, Vector(0, 10, 0));
    // The casts give both pointers one type, without which the braced list couldn't be deduced.
    for (CModelDocNode* node : {static_cast<CModelDocNode*>(&foot), static_cast<CModelDocNode*>(&finger)})
        node->ApplyScaleAndMirror({.m_flScale = 2});
    EXPECT_EQ(foot.m_vBallOffset, Vector(0, 20, 0));
    EXPECT_EQ(finger.m_vCapsulePos2, Vector(2, 0, 0));
    EXPECT_EQ(finger.m_flRadius, 1);
}

TEST_F(ModelCharacters, ShowTheCyclesOfFeet) {
    CUtlString text;
    auto& cycle = *m_Document.Create<CModelDocFootCycle>("", m_Document.FindSingletonNode("ScratchArea"));
    cycle.m_nCycleStartFrame = 12, cycle.m_nToeLiftFrame = 3, cycle.m_nHeelLiftFrame = 5;
    cycle.GetDisplayText(&text, 0);
    // HD and TD weren't set and show 0. The numbers are padded to one width, so that rows line up.
    EXPECT_EQ(text, "Foot Cycle (CS:  12, TU:   3, HU:   5, HD:   0, TD:   0)");
    auto& settings = *m_Document.Create<CModelDocFootCycleOverride>("", cycle.GetParent());
    settings.m_footName = "left";
    settings.GetDisplayText(&text, 0);
    EXPECT_EQ(text, "FootCycle Override (left)");
}

// --- Hands ----------------------------------------------------------------------------------------------

class ModelHands : public ModelCharacters {
protected:
    // Can be created in the initializer because the document belongs to the base class, which is
    // constructed first.
    CModelDocSkeletalInputSettings& m_Hand = *m_Document.Create<CModelDocSkeletalInputSettings>("left");

    // Builds a finger with a single bone, so that "index" gets the bone "index_0", which is tip
    // parent and knuckle at once. The bones are unrotated, so the plain difference is already the
    // offset in the bone's frame: (16, 0, 0) - (8, 4, 0) = (8, -4, 0).
    void AddFinger(const char* name, int index, const Vector& knuckle, const Vector& tip) {
        const CUtlString bone = CUtlString(name) + "_0";
        AddBone(bone.Get(), knuckle);
        auto& chain = *m_Document.Create<CModelDocFingerChain>(name, &m_Hand);
        chain.m_tipParentBoneName = bone;
        chain.m_vTipOffset = tip - knuckle;
        m_Document.Create<CModelDFingerSource>("", &chain)->m_nFingerIndex = index;
        m_Document.Create<CModelDocFingerBone>("", &chain)->m_boneName = bone;
    }
};

TEST_F(ModelHands, AreMeasuredInTheBindPose) {
    // Turned by 90 degrees so that directions in the wrist's frame differ from those in the model.
    // Its own X axis points along the model's Y, and its Y axis along the model's -X, which makes
    // the model's X (0, -1, 0) in that frame.
    AddBone("wrist").SetAngles({0, 90, 0});
    m_Document.Create<CModelDocWristBone>("", &m_Hand)->m_boneName = "wrist";
    // The order differs from the finger numbers on purpose: entry 0 of the settings is the pinky,
    // 1 the index finger and 2 the thumb.
    AddFinger("pinky", 4, {8, -4, 0}, {12, -4, 0});
    AddFinger("index", 1, {8, 4, 0}, {16, 0, 0});
    AddFinger("thumb", 0, {2, 9, 0}, {5, 9, 0});
    ASSERT_EQ(m_Hand.GenerateData(m_Compile, m_Compile.out), MODELDOC_COMPILE_DONE) << m_Compile.FirstError();
    const CVrSkeletalInputSettings& settings = m_Hand.m_Settings;
    // The thumb isn't taken as an outer knuckle, although at y = 9 it lies furthest out.
    EXPECT_EQ(settings.m_outerKnuckle1, "index_0");
    EXPECT_EQ(settings.m_outerKnuckle2, "pinky_0");
    // The hand points along X, which the wrist sees at its right side.
    EXPECT_NEAR((settings.m_wristBones[0].m_vForwardLS - Vector(0, -1, 0)).Length(), 0, 1e-5f);
    // Either sign is accepted here.
    EXPECT_NEAR(std::abs(settings.m_wristBones[0].m_vUpLS.z), 1, 1e-5f);
    // The length counts along the direction of the hand: 16 - 8 = 8, not the straight distance of
    // about 8.94. For the thumb it is 5 - 2 = 3.
    EXPECT_NEAR(settings.m_fingers[1].m_flFingerScaleRatio, 8 / 3.9416f, 1e-3f);
    EXPECT_NEAR(settings.m_fingers[2].m_flFingerScaleRatio, 3 / 4.0703f, 1e-3f);
}

TEST_F(ModelHands, ReportAllThatIsMissing) {
    // Differs in case from the name used below, which is expected to be reported as invalid.
    AddBone("Wrist");
    EXPECT_EQ(m_Hand.GenerateData(m_Compile, m_Compile.out), MODELDOC_COMPILE_FAILED);
    m_Document.Create<CModelDocWristBone>("", &m_Hand)->m_boneName = "wrist";
    m_Document.Create<CModelDocFingerChain>("f", &m_Hand);
    EXPECT_EQ(m_Hand.GenerateData(m_Compile, m_Compile.out), MODELDOC_COMPILE_FAILED);
    std::string text;
    for (const ModelDocErrorEntry_t& error : m_Compile.errors.m_Errors) text += error.m_Text + "\n";
    // Holds the errors of both calls in order, since they share one list. The second call goes on
    // after the invalid wrist and names three things that finger "f" lacks.
    EXPECT_EQ(text,
              "Skeletal Input Settings requires at least one wrist bone\n"
              "Skeletal Input Settings requires at least two fingers\n"
              "Invalid wrist bone \"wrist\"\n"
              "Finger \"f\" has no targets\n"
              "No bones defined for finger \"f\"\n"
              "Tip attachment not specified for finger \"f\"\n");
}

} // namespace
