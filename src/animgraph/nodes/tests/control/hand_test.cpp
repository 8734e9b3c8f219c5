/*
 * Feeds a simulated tracked hand through the VR input component into the skeletal input node and
 * checks where the model's bones land. Each HandTest owns the model, the hand and a running
 * instance; At advances that instance and reads one bone from the new pose, so a change to the
 * hand or to the node's settings shows at the next call. The tests of finger separation and of
 * wrist settings call the functions for these directly instead of going through the node.
 */
#include "controlnodes.h"

#include "animgraph/nodes/skeletalinput.h"
#include "animgraph/poses/skeletalinput.h"
#include "animgraph/vrinput.h"
#include "modeldata/handskeleton.h"

namespace {

// A hand that points along X, with an index finger that may be bent up at its knuckle, and farther at the next joints.
struct TrackedHand final : IVRInputSource {
    bool isTracked = true;
    float bend = 0, curl = 0;
    float GetFingerCurl(int) override { return 0; }
    float GetFingerSplay(int) override { return 0; }
    bool GetHandPose(std::optional<AnimVRHandMotionRange_t>, std::span<CTransform> bones) override {
        // Everything is reset first because callers may pass an array that still holds the last
        // pose. The span must reach at least to bone 10.
        for (CTransform& bone : bones) bone = {};
        bones[1].position = {1, 0, 0};
        bones[6].position = {5, 0, 0};
        for (int bone = 7; bone <= 10; ++bone) {
            // The segments that end at bones 7 and 8 lean by bend alone, the next by bend + curl
            // and the last by bend + 2 * curl: 30 and 30 give 30, 30, 60 and 90 degrees. The pitch
            // is negated so that a positive angle lifts the finger towards +Z.
            const float angle = bend + curl * float(std::max(0, bone - 8));
            bones[bone].position = bones[bone - 1].position + QuaternionForward(AngleQuaternion({-angle, 0, 0}));
        }
        return isTracked;
    }
};

// The wrist, a finger with two bones and a tip, and the knuckle of another one. The finger's bones may be turned, so
// that their hinge, which is across the hand, is another of their axes.
struct HandTest {
    TestGraph test;
    // The component gets a plain pointer to this member. It is declared before the instance, so it
    // is destroyed after the instance's reference is released.
    TrackedHand hand;
    CSmartPtr<CAnimationGraphInstance> instance;
    CSkeletalInputUpdateNode& node = AddTestNode<CSkeletalInputUpdateNode>(test);

    explicit HandTest(const Vector& hinge = {0, 1, 0}) {
        // Turns the hinge onto Y, across the hand. The inverse then gives the step that, in the
        // turned space, still moves 2 along X in the model, so the bones stand in the same places
        // for every hinge.
        const CTransform turned{{}, 1, RotationBetweenVectors(hinge, {0, 1, 0})};
        const Vector way = InvertCTransform(turned).TransformPoint({2, 0, 0}); // from bone to bone
        CModel& model = test.model;
        model.m_Bones.clear();
        const char* names[] = {"root", "wrist", "finger1", "finger2", "tip", "knuckle"};
        const Vector places[] = {{}, {2, 0, 0}, {2, 0, 0}, way, way, {2, 2, 0}};
        // Each bone hangs from the one before it, which gives the root -1, but the knuckle hangs
        // from the wrist. Only finger1 is turned; finger2 and the tip inherit that. Along X the
        // bones are at 0, 2, 4, 6 and 8, with the knuckle beside finger1.
        for (int i = 0; i < 6; ++i)
            model.m_Bones.push_back({CUtlStringToken(names[i]),
                                     i == 5 ? 1 : i - 1,
                                     names[i],
                                     {places[i], 1, i == 2 ? turned.orientation : Quaternion()}});
        test.graph->m_pSkeleton = new CAnimSkeleton(model);
        SkeletalInputOpFixedSettings_t& settings = node.m_fixedOpData;
        settings.m_wristBones.emplace_back().m_boneIndex = 1;
        settings.m_outerKnuckle1 = 2, settings.m_outerKnuckle2 = 5;
        FingerChain_t& finger = settings.m_fingers.emplace_back();
        finger.m_targets.push_back({AnimVRFinger_t::AnimVrFinger_Index, 1});
        finger.m_bones.resize(2);
        // The bones are listed from the tip towards the root. The tip offset below is in the space
        // of bone 3, so it ends exactly at bone 4.
        finger.m_bones[0].m_boneIndex = 3;
        finger.m_bones[1].m_boneIndex = 2;
        for (FingerBone_t& bone : finger.m_bones) bone.m_hingeAxis = hinge;
        finger.m_tipParentBoneIndex = 3;
        finger.m_vTipOffset = way;
        // This must be added before Start, as the instance's component is fetched right after it,
        // and the cast relies on that one having index 0.
        test.graph->m_components.push_back(CSmartPtr<CAnimComponentUpdater>(new CVRInputComponentUpdater));
        instance = test.Start();
        static_cast<CVRInputComponentInstance*>(instance->GetComponentManager().GetComponent(0))
            ->SetVRInputSource(&hand);
    }
    Vector At(int bone) {
        instance->Update({}, instance->GetContext().GetTime(), instance->GetContext().GetTime() + 0.1f);
        return instance->GetPose({})->GetModelSpaceTransform(bone).position;
    }
};

} // namespace

TEST(SkeletalInput, TheModelsHandFollowsTheTrackedOne) {
    HandTest test;
    EXPECT_LT((test.At(1) - Vector(1, 0, 0)).Length(), 1e-3f);
    EXPECT_LT((test.At(4) - Vector(7, 0, 0)).Length(), 1e-3f);
    test.hand.bend = 90;
    EXPECT_LT((test.At(4) - Vector(3, 0, 4)).Length(), 1e-2f) << "straight up from its root";
    // The model has six bones, so 99 is out of range. The hand is still bent by 90 degrees, yet
    // the finger must lie straight again, while the wrist keeps following.
    test.node.m_fixedOpData.m_fingers[0].m_bones[0].m_boneIndex = 99;
    EXPECT_LT((test.At(4) - Vector(7, 0, 0)).Length(), 1e-3f) << "a finger without its bones stays";
    test.hand.isTracked = false;
    EXPECT_LT((test.At(1) - Vector(2, 0, 0)).Length(), 1e-3f) << "the bind pose";
}

TEST(SkeletalInput, AFingerClosesAsEvenlyAsThePlayersWhateverAxisItBendsAbout) {
    struct Case {
        Vector hinge, named;
    };
    // In the last two cases the settings name Z although the bones are turned for X or Y, and the
    // same limits must hold.
    for (const auto& [hinge, named] : {Case{{1, 0, 0}, {1, 0, 0}},
                                       Case{{0, 1, 0}, {0, 1, 0}},
                                       Case{{0, 0, 1}, {0, 0, 1}},
                                       Case{{0, -1, 0}, {0, -1, 0}},
                                       Case{{1, 0, 0}, {0, 0, 1}}, // left as it is for new bones
                                       Case{{0, 1, 0}, {0, 0, 1}}}) {
        SCOPED_TRACE(testing::Message() << hinge.x << " " << hinge.y << " " << hinge.z << ", named " << named.z);
        HandTest test(hinge);
        for (FingerBone_t& bone : test.node.m_fixedOpData.m_fingers[0].m_bones) bone.m_hingeAxis = named;
        test.node.m_fixedOpData.m_bEnableIK = true;
        // The player's finger has three segments of length 1 from bone 7 to bone 10, and the
        // model's is 4 long from bone 2 to the tip, so 4 / 3 makes both equally long.
        const float size = test.node.m_fixedOpData.m_fingers[0].m_flFingerScaleRatio = 4 / 3.0f;
        CTransform hand[kHandBones];
        Vector tip, playersTip;
        for (int angle = 0; angle <= 70; ++angle) {
            test.hand.bend = test.hand.curl = float(angle);
            test.hand.GetHandPose({}, hand);
            // The old tips are saved here, before the next line overwrites them.
            const Vector wanted = (hand[10].position - hand[7].position) * size, last = tip, playersLast = playersTip;
            tip = test.At(4) - test.At(2), playersTip = wanted;
            EXPECT_LT((tip - wanted).Length(), 0.1f) << angle;
            // The hinge that the bones were built with must stay on Y; 0.99 allows about 8
            // degrees. A finger that reaches the right point by rolling or flipping over fails
            // here.
            const Vector across =
                QuaternionRotate(test.instance->GetPose({})->GetModelSpaceTransform(2).orientation, hinge);
            EXPECT_GT(across.y, 0.99f) << angle;
            if (angle == 0) continue;
            // For each degree the model's tip may go at most a tenth farther than the player's,
            // which catches a jump between two solutions that both end near the target.
            EXPECT_LT((tip - last).Length(), (playersTip - playersLast).Length() * 1.1f) << angle;
        }
    }
}

// Two fingers of one bone, the second one so far to the side of the first. Returns how far it is after they are
// separated.
static float SeparateTwoFingers(HandTest& test, float side) {
    SkeletalInputOpFixedSettings_t settings;
    for (int bone : {2, 4}) {
        FingerChain_t& finger = settings.m_fingers.emplace_back();
        finger.m_targets.push_back(
            {bone == 2 ? AnimVRFinger_t::AnimVrFinger_Middle : AnimVRFinger_t::AnimVrFinger_Ring, 1});
        FingerBone_t& capsule = finger.m_bones.emplace_back();
        capsule.m_boneIndex = bone;
        // Bone 2 is at x = 4 and bone 4 at x = 8, so both capsules stand at x = 18. They are
        // parallel, and only side keeps them apart.
        capsule.m_vCapsulePos1 = bone == 2 ? Vector(14, 0, 0) : Vector(10, side, 0); // the bones are 4 apart
        capsule.m_vCapsulePos2 = capsule.m_vCapsulePos1 + Vector(0, 0, 1);
    }
    // The update makes a pose available, and the bind pose then removes what the tracked hand did
    // to it. Bone 4 descends from bone 2, so a turn of the middle finger would carry the other
    // along and spoil the measurement.
    test.At(0);
    CSmartPtr<CAnimPose> pose = test.instance->GetPose({});
    pose->SetToBindPose();
    SeparateFingers(settings, *pose);
    EXPECT_EQ(pose->GetModelSpaceTransform(2).orientation, Quaternion()) << "the middle finger stays";
    return pose->GetModelSpaceTransform(4).TransformPoint({10, side, 0}).y;
}

TEST(SkeletalInput, OverlappingFingersAreSeparatedWithoutLeaps) {
    HandTest test;
    EXPECT_NEAR(SeparateTwoFingers(test, 0.7f), 1, 0.05f);
    EXPECT_NEAR(SeparateTwoFingers(test, -0.7f), -1, 0.05f);
    EXPECT_EQ(SeparateTwoFingers(test, 1.1f), 1.1f);
    constexpr float kStep = 0.02f;
    float last = -1.2f;
    // Between -0.7 and 0.7 the result has to go from about -1 to 1, on average some 1.4 times as
    // fast as side. The limit of three steps leaves room for that, but a finger that snapped from
    // one side to the other would leap by about 2.
    for (float side = last; side < 1.2f; side += kStep) { // through the other finger
        const float now = SeparateTwoFingers(test, side);
        EXPECT_LT(std::abs(now - last), 3 * kStep) << side;
        last = now;
    }
}

TEST(SkeletalInput, WristBonesSitOnTheReferenceHand) {
    HandTest test;
    CVrSkeletalInputSettings settings;
    CWristBone& wrist = settings.m_wristBones.emplace_back();
    wrist.m_name = "wrist";
    wrist.m_vForwardLS = {1, 0, 0};
    CWristBone second = wrist;
    second.m_vOffset = {-2, 0, 0}; // it is beyond the middle of the wrist
    settings.m_wristBones.push_back(second);
    settings.m_fingers.emplace_back().m_tipParentBoneName = "no such bone";
    const SkeletalInputOpFixedSettings_t resolved = ResolveHandSettings(test.test.model, settings);
    ASSERT_EQ(resolved.m_wristBones.Count(), 2);
    EXPECT_EQ(resolved.m_wristBones[0].m_boneIndex, 1);
    EXPECT_EQ(resolved.m_fingers[0].m_tipParentBoneIndex, -1);
    const std::span<const CTransform> hand = GetHandReferencePose(0);
    // The offset is relative to the reference wrist, so it is applied after hand[1]. Forward is
    // the direction from there to the midpoint between bones 7 and 22.
    const CTransform placed = ConcatCTransforms(hand[1], resolved.m_wristBones[0].m_xOffsetTransformMS);
    const Vector forward = VectorNormalized((hand[7].position + hand[22].position) * 0.5f - hand[1].position);
    EXPECT_LT((placed.position - hand[1].position).Length(), 1e-3f);
    EXPECT_LT((QuaternionForward(placed.orientation) - forward).Length(), 1e-3f);
    // The point at -2 along the bone's forward axis has to meet the reference wrist, which puts
    // the bone itself 2 ahead of it.
    const CTransform beyond = ConcatCTransforms(hand[1], resolved.m_wristBones[1].m_xOffsetTransformMS);
    EXPECT_LT((beyond.position - (hand[1].position + forward * 2)).Length(), 1e-3f);
}
