/*
 * Builds an animated figure from formulas, so that tests know where his feet belong at each
 * moment. A clip is a function from the cycle, 0 to 1, to a ManMoment with root, hips and feet,
 * put together from Stand and Step. GetBones solves the legs for such a moment, WriteScene samples
 * a clip into scene text, and LoadMan writes these texts to a workspace, names them in a model
 * document and loads it. The offset from ankle to ball stands both in the solver and in the
 * document text, so the two must change together.
 */
#include "man.h"

#include "mathlib/angles.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/tests/testdocument.h"
#include "modelimport/modelimport.h"
#include "standin/testworkspace.h"

#include <cmath>

// --- Clips ----------------------------------------------------------------------------------------------

ManMoment Stand(const PositionAndYaw_t& root) {
    // The root carries the feet with it in all axes: with a root 40 units lower, the balls are 40
    // lower too.
    const auto foot = [&](float side) { return ManFoot{root.TransformPoint({5, side, 0}), root.yaw}; };
    return {root, {foot(4), foot(-4)}};
}

// Outside the window the clamped t keeps the ball exactly at one of the two places, so a foot
// stands still before and after its step. begin and end must differ because their distance is a
// divisor. Yaw is blended as a plain number without wrapping, so 350 to 10 would turn the long way
// round.
ManFoot Step(const ManFoot& from, const ManFoot& to, float cycle, float begin, float end, float height) {
    const float t = std::clamp((cycle - begin) / (end - begin), 0.0f, 1.0f), share = t * t * (3 - 2 * t);
    ManFoot foot{from.ball + (to.ball - from.ball) * share, from.yaw + (to.yaw - from.yaw) * share};
    // The arc follows t and not the eased share, so it is zero at both ends and reaches the full
    // height at t = 0.5.
    foot.ball.z += std::sin(t * 3.1415927f) * height;
    // The heel leaves the ground first.
    const float rolled = std::clamp((cycle - begin + 0.1f) / 0.15f, 0.0f, 1.0f);
    // The roll starts 0.1 of a cycle before the step and is complete 0.05 into it. At begin it is
    // 0.1 / 0.15 = 0.67 of 25 degrees, about 17, while the ball is still in place; the factor 1 -
    // share lays the heel down again by the landing.
    foot.heel = height > 0 ? 25 * rolled * (1 - share) : 0;
    return foot;
}

// Each foot is in the air for two fifths of the time.
static ManMoment Walk(float cycle, float length, const Vector& direction = {1, 0, 0}, float turn = 0) {
    // length is the way of one cycle and turn the degrees turned in it; with a turn, direction has
    // no effect. For 44 units and 60 degrees the radius is 44 / 1.047 = 42, so the cycle ends at x
    // = 36.4, y = 21 with yaw 60.
    const auto rootAt = [&](float t) {
        if (turn == 0) return PositionAndYaw_t(direction * (length * t), 0);
        const float yaw = turn * t, radius = length / (turn / 57.29578f), angle = yaw / 57.29578f;
        return PositionAndYaw_t(radius * std::sin(angle), radius * (1 - std::cos(angle)), 0, yaw);
    };
    // A foot stands where Stand puts it at the middle of its time on the ground. The left one
    // lands at 0.45 and leaves at 1.05, so its place is that of the root at 0.75.
    const auto stands = [&](float middle, int foot) { return Stand(rootAt(middle)).feet[foot]; };
    ManMoment man{rootAt(cycle)};
    // The switch at 0.7 falls into the time when the left foot stands flat, so both steps give the
    // same place there. The right foot does the same half a cycle earlier, with its switch at 0.2.
    // Steps that reach below 0 and above 1 make the end of the cycle fit its beginning.
    man.feet[0] = cycle < 0.7f ? Step(stands(-0.25f, 0), stands(0.75f, 0), cycle, 0.05f, 0.45f)
                               : Step(stands(0.75f, 0), stands(1.75f, 0), cycle, 1.05f, 1.45f);
    man.feet[1] = cycle < 0.2f ? Step(stands(-0.75f, 1), stands(0.25f, 1), cycle, -0.45f, -0.05f)
                               : Step(stands(0.25f, 1), stands(1.25f, 1), cycle, 0.55f, 0.95f);
    return man;
}

// The feet take turns: the left moves from 0.15 to 0.5, the right from 0.5 to 0.85, so one of them
// is on the ground all the time. Without bothStep the left foot stays where it was in from.
static ManMoment MoveFeet(const PositionAndYaw_t& root, const ManMoment& from, const ManMoment& to, float cycle,
                          bool bothStep = true) {
    return {root,
            {bothStep ? Step(from.feet[0], to.feet[0], cycle, 0.15f, 0.5f) : from.feet[0],
             Step(from.feet[1], to.feet[1], cycle, 0.5f, 0.85f)}};
}

std::vector<ManClip> GetManClips() {
    // Clips whose root moves carry this markup. The others, idle, pose and fall, leave the root at
    // the origin and need none.
    const std::string motion = R"({ _class = "ExtractMotion" root_bone_name = "root" motion_type = "Uniform"
        extract_tz = true extract_rz = true })";
    // The clips that use this capture it by copy, because their functions are kept after this one
    // has returned.
    const auto ease = [](float t) { return t * t * (3 - 2 * t); };
    return {
        {"idle", 31, true, [](float) { return Stand(); }},
        {"pose",
         1,
         false,
         [](float) {
             ManMoment man = Stand();
             man.feet[0].ball.x = 9, man.feet[0].yaw = 20;
             return man;
         }},
        {"walk", 31, true, [](float t) { return Walk(t, 44); }, motion},
        {"back",
         31,
         true,
         [](float t) {
             return Walk(t, 30, {-1, 0, 0});
         },
         motion},
        {"left",
         31,
         true,
         [](float t) {
             return Walk(t, 16, {0, 1, 0});
         },
         motion},
        {"curve",
         31,
         true,
         [](float t) {
             return Walk(t, 44, {1, 0, 0}, 60);
         },
         motion},
        {"run", 19, true, [](float t) { return Walk(t, 60); }, motion},
        {"stairs",
         31,
         true,
         [](float t) {
             // The direction is longer than 1 on purpose of the slope: 40 units ahead go with 40 *
             // 0.4 = 16 up in each cycle.
             ManMoment man = Walk(t, 40, {1, 0, 0.4f});
             // At 33 the left ankle would be about 34.6 units from its hip joint when the cycle
             // begins, which is more than the 34 of both leg bones.
             man.hips = 24;
             return man;
         },
         motion},
        {"leap", // 40 units ahead, and down by as much
         31,
         false,
         [](float t) {
             const float air = std::clamp((t - 0.25f) / 0.5f, 0.0f, 1.0f);
             // The body and both feet move as one. The height is 15 - 20 = -5 halfway through the
             // air and -40 at the end.
             return Stand({40 * air, 0, 60 * air * (1 - air) - 40 * air, 0});
         },
         motion},
        {"start",
         19,
         false,
         [](float t) { // ends as the walk begins
             // The root ends at 11 with the left ball at 5 and the right one at 27, which is -6
             // and 16 seen from the root. Walk has them at the same places at cycle 0.
             ManMoment man = MoveFeet({11 * t * t, 0, 0, 0}, Stand(), Stand({22, 0, 0, 0}), t, false);
             // Replaces the right step from MoveFeet by one over a longer window.
             man.feet[1] = Step(Stand().feet[1], Stand({22, 0, 0, 0}).feet[1], t, 0.2f, 0.9f);
             return man;
         },
         motion},
        {"stop",
         25,
         false,
         [](float t) { // cut from the walk in the middle of a step
             const ManMoment stand = Stand({20, 0, 0, 0});
             ManMoment man{{20 * (2 * t - t * t), 0, 0, 0}};
             // The window begins before the clip, so at t = 0 this foot is already halfway: its
             // ball is at x = 4 and 5 units up, while the right one still stands.
             man.feet[0] = Step({{-17, 4, 0}}, stand.feet[0], t, -0.25f, 0.25f);
             man.feet[1] = Step({{5, -4, 0}}, stand.feet[1], t, 0.4f, 0.85f);
             return man;
         },
         motion},
        {"turn",
         31,
         false,
         [=](float t) {
             return MoveFeet({0, 0, 0, 90 * ease(t)}, Stand(), Stand({0, 0, 0, 90}), t);
         },
         motion},
        {"attack",
         25,
         false,
         [=](float t) {
             ManMoment man = MoveFeet({20 * ease(t), 0, 0, 0}, Stand(), Stand({20, 0, 0, 0}), t, false);
             // The left foot stays behind while the root goes 20 ahead. At 33 its ankle would end
             // 36 units from the hip joint, beyond the 34 the leg can span; at 27 it is about 31.
             man.hips = 33 - 6 * ease(t);
             return man;
         },
         motion},
        {"jump",
         31,
         false,
         [](float t) {
             const float air = std::clamp((t - 0.25f) / 0.5f, 0.0f, 1.0f);
             // The factor 4 makes the parabola peak at 1, so he is 25 units up when air is 0.5.
             ManMoment man = Stand({40 * air, 0, 25 * 4 * air * (1 - air), 0});
             return man;
         },
         motion},
        {"fall",
         31,
         true,
         [](float t) {
             ManMoment man = Stand();
             // One whole sine wave per cycle, so the loop closes without a jump.
             man.feet[0].ball = {8, 6, 9 + std::sin(t * 6.2831853f)};
             man.feet[1].ball = {-4, -6, 6};
             return man;
         }},
    };
}

// --- The model ------------------------------------------------------------------------------------------

namespace {

constexpr int kBones = 8;
constexpr const char* kNames[kBones] = {"root", "hips", "thigh_l", "calf_l", "ankle_l", "thigh_r", "calf_r", "ankle_r"};
// Parents come before their children; WriteBone relies on it when it looks for children only at
// higher indices. The left leg takes 2 to 4 and the right 5 to 7, which GetBones uses to find
// them.
constexpr int kParents[kBones] = {-1, 0, 1, 2, 3, 1, 5, 6};
constexpr float kLegBone = 17;
const Vector kBall(5, 0, -3); // seen from the ankle

// All bones are turned like the model when he stands upright.
std::vector<CTransform> GetBones(const ManMoment& man) {
    std::vector<CTransform> bones(kBones);
    bones[0] = man.root.ToTransform();
    bones[1] = ConcatCTransforms(bones[0], {{0, 0, man.hips}, 1, {}});
    for (int i = 0; i < 2; ++i) {
        const ManFoot& foot = man.feet[i];
        CTransform* leg = &bones[2 + 3 * i];
        leg[0].position = bones[1].TransformPoint({0, i ? -4.0f : 4.0f, 0});
        leg[2].orientation = AngleQuaternion({foot.heel, foot.yaw, 0});
        // Turning the offset with the foot makes a lifted heel rotate about the ball, which stays
        // in its place.
        leg[2].position = foot.ball - QuaternionRotate(leg[2].orientation, kBall);
        const Vector way = leg[2].position - leg[0].position, down = VectorNormalized(way);
        // The knee points halfway between foot and body: with the foot at 90 degrees and the root
        // at 0, it points to 45.
        const Vector heading = PositionAndYaw_t(0, 0, 0, (foot.yaw + man.root.yaw) / 2).GetHeading();
        const Vector forward = VectorNormalized(heading - down * DotProduct(heading, down));
        // A leg that is too short gets half = 17 and thus no bend. The ankle keeps its place even
        // then, and the calf is drawn out to it.
        const float half = std::min(way.Length() / 2, kLegBone);
        // Thigh and calf are equally long, so the knee lies above the middle of the line, at right
        // angles to it. Standing, the line is 30 long: half is 15 and the knee is sqrt(289 - 225)
        // = 8 ahead.
        leg[1].position =
            leg[0].position + down * half + forward * std::sqrt(std::max(kLegBone * kLegBone - half * half, 0.0f));
        const Vector left = CrossProduct(forward, down);
        for (int bone = 0; bone < 2; ++bone) {
            const Vector up = VectorNormalized(leg[bone].position - leg[bone + 1].position);
            leg[bone].orientation = QuaternionFromForwardUp(CrossProduct(left, up), up);
        }
    }
    return bones;
}

CTransform GetLocal(const std::vector<CTransform>& bones, int bone) {
    return kParents[bone] < 0 ? bones[bone] : ConcatCTransforms(InvertCTransform(bones[kParents[bone]]), bones[bone]);
}

std::string WriteScene(const ManClip& clip) {
    std::string text = "version 1\nnodes\n";
    for (int bone = 0; bone < kBones; ++bone)
        text += CUtlString::CreateFormatted("%d \"%s\" %d\n", bone, kNames[bone], kParents[bone]);
    text += "end\nskeleton\n";
    for (int frame = 0; frame < clip.frames; ++frame) {
        text += CUtlString::CreateFormatted("time %d\n", frame);
        // The last frame is sampled at cycle 1, so a loop ends with the pose that it began with. A
        // clip of one frame divides by 1 instead of 0 and is sampled at 0.
        const auto bones = GetBones(clip.at(float(frame) / float(std::max(clip.frames - 1, 1))));
        for (int bone = 0; bone < kBones; ++bone) {
            const CTransform local = GetLocal(bones, bone);
            const QAngle angles = QuaternionAngles(local.orientation);
            const Vector& place = local.position;
            // Scene files take radians about x, y and z, which are roll, pitch and yaw; QAngle
            // holds pitch, yaw and roll in degrees.
            text += CUtlString::CreateFormatted("%d %f %f %f %f %f %f\n",
                                                bone,
                                                place.x,
                                                place.y,
                                                place.z,
                                                angles.z / 57.29578f,
                                                angles.x / 57.29578f,
                                                angles.y / 57.29578f);
        }
    }
    return text + "end\n";
}

// Writes the bone with its children nested inside it, by calling itself for each of them. Unlike
// in the scene text, the angles stay in degrees.
std::string WriteBone(const std::vector<CTransform>& bones, int bone) {
    const CTransform local = GetLocal(bones, bone);
    const QAngle angles = QuaternionAngles(local.orientation);
    std::string text = CUtlString::CreateFormatted(
        "{ _class = \"Bone\" name = \"%s\" origin = [ %f, %f, %f ] angles = [ %f, %f, %f ] children = [ ",
        kNames[bone],
        local.position.x,
        local.position.y,
        local.position.z,
        angles.x,
        angles.y,
        angles.z);
    for (int child = bone + 1; child < kBones; ++child)
        if (kParents[child] == bone) text += WriteBone(bones, child) + ", ";
    return text + "] }";
}

} // namespace

std::shared_ptr<const LoadedModel_t> LoadMan(const std::vector<ManClip>& clips, const ManOptions& options) {
    const TestWorkspace workspace{{"content/village/models/readme.txt", ""}};
    // The skeleton is taken from the standing pose and not from one of the clips.
    std::string text = "{ _class = \"Skeleton\" children = [ " + WriteBone(GetBones(Stand()), 0) + " ] },\n";
    text += "{ _class = \"AnimationList\" children = [\n";
    for (const ManClip& clip : clips) {
        const std::string file = std::string("models/") + clip.name + ".smd";
        workspace.Write("content/village/" + file, WriteScene(clip));
        text += CUtlString::CreateFormatted("{ _class = \"AnimFile\" name = \"%s\" source_filename = \"%s\" "
                                            "framerate = 30.0 looping = %s children = [ %s ] },\n",
                                            clip.name,
                                            file.c_str(),
                                            clip.loops ? "true" : "false",
                                            clip.markup.c_str());
    }
    text += "] },\n{ _class = \"GameDataList\" children = [ { _class = \"Feet\" " + options.feet + " children = [\n";
    // The ball offset repeats kBall. Both offsets lie 3 below the ankle, so ball and heel touch
    // the ground together when the foot is flat.
    for (const char* side : {"l", "r"})
        text += CUtlString::CreateFormatted("{ _class = \"Foot\" name = \"%s\" anklebone = \"ankle_%s\" "
                                            "balloffset = [ 5.0, 0.0, -3.0 ] heeloffset = [ -2.0, 0.0, -3.0 ] },\n",
                                            side,
                                            side);
    text += "] } ] },\n{ _class = \"IKData\" children = [\n";
    for (const char* side : {"l", "r"}) {
        // The constraint goes among the children of the calf joint, beside the ankle joint, so it
        // belongs to the knee.
        const char* hinge = options.hinges ? "{ _class = \"IKJointConstraint_Hinge\" hinge_axis = \"Right\" }" : "";
        text += CUtlString::CreateFormatted(
            "{ _class = \"IKChain\" name = \"leg_%s\" \"m_DefaultTargetSettings.m_Bone\" = { m_Name = \"ankle_%s\" } "
            "children = [ { _class = \"IKChainJoint\" bone = \"thigh_%s\" children = [ "
            "{ _class = \"IKChainJoint\" bone = \"calf_%s\" children = [ %s "
            "{ _class = \"IKChainJoint\" bone = \"ankle_%s\" } ] } ] } ] },\n",
            side,
            side,
            side,
            side,
            hinge,
            side);
    }
    text += "] }";

    CModelDoc document;
    CUtlString error;
    // EXPECT and not ASSERT, which can't be used in a function that returns a value. Callers
    // therefore check the result themselves.
    EXPECT_TRUE(document.LoadFromText(ModelText(text), &error)) << error;
    CModelDocErrorList errors;
    auto loaded = LoadModel(document, "models/man.kmdl", GetMeshFileLoader(), errors);
    for (const auto* list : {&errors.m_Errors, &errors.m_Warnings})
        for (const ModelDocErrorEntry_t& entry : *list) ADD_FAILURE() << entry.m_Text;
    return loaded;
}
