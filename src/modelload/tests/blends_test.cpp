// Blends, layers, differences and locks in any combination, next to a plain account of what each of them does.

#include "animgraph/bonesetup/bonesetup.h"
#include "animgraph/ik/iksolvers.h"
#include "meshprocessing/scaleandmirror.h"
#include "testmodel.h"

#include <random>

namespace {

using BlendsTest = ModelDocTest;
using Pose = std::vector<CTransform>; // relative to the parent bones

// Parents come before their children, which ToModel relies on. The values index kLegBones,
// kLegParents, kPlaces, kTurns and every Pose, so a new bone needs an entry in each of them.
enum LegBone { HIP, THIGH, SHIN, FOOT, ARM, LEG_BONE_COUNT };
constexpr const char* kLegBones[] = {"hip", "thigh", "shin", "foot", "arm"};
constexpr int kLegParents[] = {-1, HIP, THIGH, SHIN, HIP};

// The conjugate is the inverse only for a unit quaternion.
Quaternion Inverse(const Quaternion& q) { return {-q.x, -q.y, -q.z, q.w}; }

// A share of 0 gives a and a share of 1 gives b. The copy of a is overwritten in place, and b must
// have at least as many bones.
Pose Mix(Pose a, const Pose& b, float share) {
    for (size_t i = 0; i < a.size(); ++i) CTransformSlerpApprox(a[i], a[i], b[i], share);
    return a;
}
// Offsets are summed in the parent's space, while the turn is multiplied on the right and so
// happens in the bone's own axes. The scale of a stays as it is.
Pose Add(Pose a, const Pose& change) {
    for (size_t i = 0; i < a.size(); ++i) {
        a[i].position += change[i].position;
        a[i].orientation = QuaternionMultiply(a[i].orientation, change[i].orientation);
    }
    return a;
}
// Undoes Add: with the inverse on the left, Add(below, Subtract(a, below)) turns a bone by below *
// inverse(below) * a, which is a again.
Pose Subtract(Pose a, const Pose& below) {
    for (size_t i = 0; i < a.size(); ++i) {
        a[i].position -= below[i].position;
        a[i].orientation = QuaternionMultiply(Inverse(below[i].orientation), a[i].orientation);
    }
    return a;
}

Pose ToModel(Pose pose) {
    // Going up through the indices, a parent is already in model space when its child is joined to
    // it. The foot, for one, comes after hip, thigh and shin.
    for (int i = 0; i < LEG_BONE_COUNT; ++i)
        if (kLegParents[i] >= 0) pose[i] = ConcatCTransforms(pose[kLegParents[i]], pose[i]);
    return pose;
}
// Bends the leg of one pose until the foot is where another pose has it in model space. Both poses
// are relative to the parents, and so is the result.
Pose PutFootBack(Pose pose, const Pose& before) {
    Pose model = ToModel(pose);
    const CTransform foot = ToModel(before)[FOOT];
    IK::BendLimb(model[THIGH], model[SHIN], model[FOOT], foot.position, true);
    // The foot takes its old rotation as well as its old place, whatever the bending made of it.
    model[FOOT] = foot;
    // Only these three have moved in model space, so only they need new values relative to their
    // parents. The arm hangs on the hip, which stays.
    for (const int bone : {THIGH, SHIN, FOOT})
        pose[bone] = ConcatCTransforms(InvertCTransform(model[kLegParents[bone]]), model[bone]);
    return pose;
}

struct Animation {
    int clip = -1;                 // whose frames it has
    bool isDifference = false;     // that is, these frames, or a blend
    // Both are set or neither is, so testing the first is enough. They point into m_All, as the
    // layers do.
    const Animation* ends[2] = {}; // between which it blends
    std::vector<const Animation*> layers;
    bool isLocked = false, isOnlyArm = false;

    // False for an empty animation and for a blend of nothing but such ones. Layers do not count,
    // as they are put on top and are not frames of its own.
    bool HasFrames() const { return clip >= 0 || (ends[0] && (ends[0]->HasFrames() || ends[1]->HasFrames())); }
    // Blending the joint rotations of two poses that agree on the foot's place still moves the
    // foot in between, so Play has to put it back after such a blend.
    bool BlendsLocked() const { return ends[0] && ends[0]->KeepsFoot() && ends[1]->KeepsFoot(); }
    // Layers are played after the blend's foot was put back and may move it again, so a blend with
    // layers keeps the foot only through its own lock.
    bool KeepsFoot() const { return isLocked || (layers.empty() && BlendsLocked()); }
};

// A document with random animations, of which the later ones are made of the earlier ones.
class RandomAnimations {
public:
    // Animations 0 to 3 are plain clips, 4 to 7 are the same files as differences, and 8 to 19 are
    // composed.
    static constexpr int kClips = 4, kDifferences = 4, kAll = 20;

    // The seed decides everything that is random here. m_All gets its full size before anything is
    // made, because ends and layers keep pointers to its elements, which growth would invalidate.
    explicit RandomAnimations(unsigned seed) : m_Random(seed), m_All(kAll) {
        std::string nodes;
        for (int i = 0; i < kAll; ++i) nodes += i < kClips + kDifferences ? MakeClip(i) : MakeComposed(i);
        std::string bones;
        for (int i = 0; i < LEG_BONE_COUNT; ++i)
            bones += CUtlString::CreateFormatted("%d \"%s\" %d\n", i, kLegBones[i], kLegParents[i]);
        // Each file has the same bones and three frames of its own. GetClip refers to it by the
        // path without the leading content/village/.
        for (int i = 0; i < kClips; ++i) {
            std::string file = "version 1\nnodes\n" + bones + "end\nskeleton\n";
            for (int frame = 0; frame < 3; ++frame) file += MakeFrame(frame);
            files.push_back({CUtlString::CreateFormatted("content/village/models/%d.smd", i), file + "end\n"});
        }
        // The arm stands before the thigh here, unlike in LegBone, so the bones of the loaded
        // model have to be found by name. The text ends without a comma, so that a test can append
        // another node after one.
        text = R"({ _class = "Skeleton" children = [ { _class = "Bone" name = "hip" children = [
            { _class = "Bone" name = "arm" },
            { _class = "Bone" name = "thigh" children = [ { _class = "Bone" name = "shin" children = [
                { _class = "Bone" name = "foot" } ] } ] } ] } ] },
            { _class = "IKData" children = [ { _class = "IKChain" name = "leg" children = [
                { _class = "IKChainJoint" bone = "thigh" }, { _class = "IKChainJoint" bone = "shin" },
                { _class = "IKChainJoint" bone = "foot" } ] } ] },
            { _class = "PoseParamList" children = [ { _class = "PoseParam" name = "share" } ] },
            { _class = "WeightListList" children = [
                { _class = "WeightList" name = "arm" default_weight = 0.0 weights = [ { bone = "arm" weight = 1.0 } ] } ] },
            { _class = "AnimationList" children = [ )" +
               nodes + "] }";
    }

    // What is seen when the animation is put on a pose.
    Pose Play(const Animation& animation, const Pose& below, const std::vector<Pose>& clips, float share) const {
        // An empty animation changes nothing itself, so its layers start from the pose below.
        Pose pose = below;
        // A difference is added to what is below, whereas whole frames replace it.
        if (animation.clip >= 0)
            pose = animation.isDifference ? Add(pose, clips[animation.clip]) : clips[animation.clip];
        // Both ends start from the same pose below, not from each other. The recursion ends
        // because an animation is made only of ones with lower numbers.
        if (animation.ends[0])
            pose = Mix(
                Play(*animation.ends[0], below, clips, share), Play(*animation.ends[1], below, clips, share), share);
        // The weight list limits the animation's own frames or blend. It is applied before the
        // layers, which may therefore still move the other bones.
        if (animation.isOnlyArm)
            for (int bone = 0; bone < LEG_BONE_COUNT; ++bone)
                if (bone != ARM) pose[bone] = below[bone];
        if (animation.BlendsLocked()) pose = PutFootBack(pose, below);
        // Each layer is put on the result of the one before, so their order matters.
        for (const Animation* layer : animation.layers) pose = Play(*layer, pose, clips, share);
        // The animation's own lock comes last and so also takes back what the layers did to the
        // foot. It returns to the pose from before the whole animation.
        return animation.isLocked ? PutFootBack(pose, below) : pose;
    }
    const Animation& operator[](int i) const { return m_All[i]; }

    std::vector<std::pair<std::string, std::string>> files;
    std::string text;

private:
    // Gives 0 to count - 1, so count must be at least 1.
    int GetNumber(int count) { return std::uniform_int_distribution(0, count - 1)(m_Random); }
    std::string MakeFrame(int frame) {
        std::string text = CUtlString::CreateFormatted("time %d\n", frame);
        // Only the hip's place varies between frames. The shin and the foot stay 10 from their
        // parents, so the limb keeps its lengths, and the locks have the same leg to bend in every
        // frame.
        constexpr float kPlaces[][3] = {{0, 0, 20}, {0, 3, 0}, {10, 0, 0}, {10, 0, 0}, {0, 5, 10}};
        constexpr float kTurns[] = {0, 1.2f, 0.7f, -0.4f, 0}; // the knee is always bent
        for (int i = 0; i < LEG_BONE_COUNT; ++i) {
            // From 0 to 0.198, so the knee's middle angle runs from 0.7 to 0.898 and the hip moves
            // by at most 0.99 along an axis.
            const auto vary = [&] { return float(GetNumber(100)) / 500; };
            text += CUtlString::CreateFormatted("%d %f %f %f %f %f %f\n",
                                                i,
                                                kPlaces[i][0] + (i == HIP ? 5 * vary() : 0),
                                                kPlaces[i][1],
                                                kPlaces[i][2] + (i == HIP ? 5 * vary() : 0),
                                                vary(),
                                                kTurns[i] + vary(),
                                                vary());
        }
        return text;
    }
    // Each file as it is, and as its difference from a pose.
    static CUtlString GetClip(int clip) {
        // Clip 6, for example, reads models/2.smd and subtracts frame 1 of animation 0. The list
        // of children is left open for the caller, who may add layers before closing it.
        return clip < kClips ? CUtlString::CreateFormatted(
                                   R"(_class = "AnimFile" source_filename = "models/%d.smd" children = [ )", clip)
                             : CUtlString::CreateFormatted(
                                   R"(_class = "AnimFile" source_filename = "models/%d.smd" delta = true children = [
                             { _class = "AnimSubtract" anim_name = "0" frame = 1 }, )",
                                   clip - kClips);
    }
    std::string MakeClip(int i) {
        m_All[i].clip = i;
        m_All[i].isDifference = i >= kClips;
        return CUtlString::CreateFormatted("{ name = \"%d\" ", i) + GetClip(i) + "] }, ";
    }
    CUtlString MakeBlend(int i) {
        Animation& blend = m_All[i];
        // Drawn before the ends, since it decides which of them are allowed.
        blend.isDifference = GetNumber(2);
        int ends[2];
        // Draws again while an end has frames of the other kind. This comes to an end because i is
        // at least 8, so there are always clips of both kinds to find, and an end without frames
        // fits either.
        for (int end : {0, 1}) {
            do ends[end] = GetNumber(i); // frames that are differences belong into blends of differences
            while (m_All[ends[end]].HasFrames() && m_All[ends[end]].isDifference != blend.isDifference);
            blend.ends[end] = &m_All[ends[end]];
        }
        // The weights of 0 and 1 make the pose parameter the same number as the share that Play
        // gives to Mix.
        return CUtlString::CreateFormatted(R"(_class = "1DBlend" poseParam = "share" delta = %s blendList = [
            { name = "%d" weight = 0.0 }, { name = "%d" weight = 1.0 } ] children = [ )",
                                           blend.isDifference ? "true" : "false",
                                           ends[0],
                                           ends[1]);
    }
    // Writes each random choice both into the document text and into the Animation that Play
    // reads. The two must stay in step, or the test would compare different animations.
    std::string MakeComposed(int i) {
        Animation& animation = m_All[i];
        std::string text = CUtlString::CreateFormatted("{ name = \"%d\" ", i);
        // 0 is empty, 1 is a clip and both 2 and 3 are blends, which makes blends twice as likely.
        const int kind = GetNumber(4);
        // The assignment is intended: one in three gets the weight list. Empty animations never
        // do, and for them no number is drawn.
        if (kind > 0 && (animation.isOnlyArm = !GetNumber(3))) text += R"(weight_list_name = "arm" )";
        if (kind == 0) text += R"(_class = "EmptyAnim" children = [ )";
        if (kind == 1) {
            animation.clip = GetNumber(kClips + kDifferences);
            animation.isDifference = animation.clip >= kClips;
            text += GetClip(animation.clip);
        }
        if (kind > 1) text += MakeBlend(i);
        // Counting down to 0 inclusive gives one to three layers. The same animation may be drawn
        // twice, and a layer may be a difference, whole frames or itself composed.
        for (int layers = GetNumber(3); layers >= 0; --layers) {
            const int layer = GetNumber(i);
            animation.layers.push_back(&m_All[layer]);
            text += CUtlString::CreateFormatted(R"({ _class = "AnimAddLayer" anim_name = "%d" }, )", layer);
        }
        if ((animation.isLocked = GetNumber(2))) text += R"({ _class = "AnimIkLockLocal" ik_chain_name = "leg" }, )";
        return text + "] }, ";
    }

    std::mt19937 m_Random;
    std::vector<Animation> m_All;
};

// Puts the animations on each other in the given order, each at full weight, and returns the bones
// in the order of LegBone instead of the model's.
Pose PlayLoaded(const CModel& model, std::initializer_list<int> animations, float cycle, float share) {
    const CBoneSetupHandle setup(&model);
    setup->BeginSetup();
    // One value is enough, as the document has a single pose parameter.
    setup->SetPoseParameters(std::vector{share});
    for (const int i : animations)
        EXPECT_TRUE(setup->AccumulateSequence(model.LookupSequence(std::to_string(i).c_str()), cycle, 1));
    setup->Evaluate(0);
    Pose all(LEG_BONE_COUNT), pose;
    setup->GetResultPose().GetBoneTransforms(all);
    for (const char* bone : kLegBones) pose.push_back(all[model.FindBoneIndex(bone)]);
    return pose;
}

} // namespace

// Takes the clips from the loaded model itself, so that only the way they are combined is tested
// and not their import. For each seed, 20 animations are compared at two cycles and three shares,
// which is 120 poses.
TEST_F(BlendsTest, ShowWhatTheirPartsDo) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        const RandomAnimations animations(seed);
        // The files have to be in place before the model is loaded, as its animations name them.
        const TestWorkspace workspace{animations.files[0]};
        for (const auto& [path, file] : animations.files) workspace.Write(path, file);
        const auto loaded = LoadTestModel(animations.text);
        ASSERT_TRUE(loaded);
        const CModel& model = loaded->m_Model;
        // 0 shows the first frame, and 0.7 falls between two of the three.
        for (const float cycle : {0.0f, 0.7f}) {
            const Pose walk = PlayLoaded(model, {0}, cycle, 0);
            std::vector<Pose> clips;
            for (int i = 0; i < animations.kClips + animations.kDifferences; ++i) {
                // A plain clip hides the walk completely, so what is seen is the clip. A
                // difference is seen on top of the walk, which has to be subtracted again.
                const Pose seen = PlayLoaded(model, {0, i}, cycle, 0);
                clips.push_back(i < animations.kClips ? seen : Subtract(seen, walk));
            }
            for (const float share : {0.0f, 0.3f, 1.0f})
                for (int i = 0; i < animations.kAll; ++i) {
                    // Compared in model space, where an error in a parent also shows in the bones
                    // that hang on it.
                    const Pose seen = ToModel(PlayLoaded(model, {0, i}, cycle, share));
                    const Pose expected = ToModel(animations.Play(animations[i], walk, clips, share));
                    for (int bone = 0; bone < LEG_BONE_COUNT; ++bone)
                        EXPECT_LT((seen[bone].position - expected[bone].position).Length(), 0.1f)
                            << seed << ": " << i << " at " << share << ", " << kLegBones[bone];
                }
        }
    }
}

// Playing an animation on the changed model must give the same as changing the pose that the plain
// model plays. Blends, differences and foot locks all have to survive this.
TEST_F(BlendsTest, MoveAScaledAndMirroredModelAsBefore) {
    const RandomAnimations animations(1);
    const TestWorkspace workspace{animations.files[0]};
    for (const auto& [path, file] : animations.files) workspace.Write(path, file);
    const auto plain = LoadTestModel(animations.text);
    ASSERT_TRUE(plain);
    // The four bits stand for the three mirrors and the flipped bone direction: 5 mirrors x and z.
    // At 0 the model is only scaled.
    for (int mirrored = 0; mirrored < 16; ++mirrored) {
        const auto is = [&](int bit) { return mirrored & bit ? "true" : "false"; };
        const CScaleAndMirrorSettings settings{
            2, bool(mirrored & 1), bool(mirrored & 2), bool(mirrored & 4), bool(mirrored & 8)};
        const auto changed = LoadTestModel(
            animations.text + CUtlString::CreateFormatted(R"(, { _class = "ModelModifierList" children = [ {
                _class = "ModelModifier_ScaleAndMirror" scale = 2.0 mirror_x = %s mirror_y = %s mirror_z = %s
                flip_bone_forward = %s } ] })",
                                                          is(1),
                                                          is(2),
                                                          is(4),
                                                          is(8)));
        ASSERT_TRUE(changed);
        for (int i = 0; i < animations.kAll; ++i) {
            const Pose before = ToModel(PlayLoaded(plain->m_Model, {0, i}, 0.7f, 0.3f));
            const Pose after = ToModel(PlayLoaded(changed->m_Model, {0, i}, 0.7f, 0.3f));
            for (int bone = 0; bone < LEG_BONE_COUNT; ++bone) {
                const CTransform expected = settings.TransformCTransform(before[bone]);
                // A point away from all three axes of the bone shows a wrong rotation as well as a
                // wrong place, since a turn about any of these axes moves it.
                const Vector carried(5, 3, 1);
                EXPECT_LT((after[bone].TransformPoint(carried) - expected.TransformPoint(carried)).Length(), 0.3f)
                    << mirrored << ": " << i << ", " << kLegBones[bone];
            }
        }
    }
}
