/*
 * Packs made-up frames for a chain of 40 bones into a clip, plays it through the model's only
 * sequence and compares the pose with the formula that made the frames. That formula, getPlace,
 * gives both the input and the expected values. The model is reused from round to round, while its
 * animation data and sequence are replaced.
 */
#include "modelload/clips.h"

#include "animgraph/bonesetup/bonesetup.h"

#include <gtest/gtest.h>

// Frames are stored in blocks of 100, and bones in groups of 32.
TEST(Clips, ShowEveryFrameAsItWas) {
    constexpr int kBones = 40;
    CModel model;
    for (int i = 0; i < kBones; ++i) {
        const CUtlString name = "bone" + std::to_string(i);
        model.m_Bones.push_back({CUtlStringToken(name), i - 1, name});
    }
    // All values change evenly with the frame, so the formula also holds between frames: bone 1 at
    // frame 2.5 has x 0.625 and scale 3.5.
    const auto getPlace = [](int bone, float frame) {
        const float moved = bone % 2 ? frame : 0; // the others stay where they are
        return CTransform{{moved * 0.25f, float(bone), 1}, 1 + moved, AxisAngleQuaternion(moved, {0, 0, 1})};
    };
    // One frame alone, then counts on both sides of a block's end, two full blocks and a third one
    // begun.
    for (const int count : {1, 2, 100, 101, 102, 200, 250})
        for (const bool isExact : {false, true}) {
            SCOPED_TRACE(count);
            CAnimFrameData frames;
            frames.SetFrameCount(count);
            for (int bone = kBones - 1; bone >= 0; --bone) { // in any order
                CAnimFrameStream& stream =
                    frames.GetStream(frames.AddStream(model.m_Bones[bone].m_sName, MeshStreamType::Transform));
                for (int frame = 0; frame < count; ++frame)
                    stream.GetValues<CTransform>()[frame] = getPlace(bone, float(frame));
            }
            auto data = std::make_shared<CModelAnimationData>(MakeAnimationData(model));
            data->m_Clips.push_back(CompressClip("walk", frames, model, isExact));
            ASSERT_TRUE(model.SetAnimationData(data));
            model.m_Sequences = {CSmartPtr<ISequence>(new CClipSequence({.m_sName = "walk"}, 0))};

            std::vector<CTransform> pose(kBones);
            for (float frame = 0; frame <= float(count - 1); frame += 0.5f) {
                // A single frame would otherwise give 0 / 0.
                SampleSequence(model, 0, count > 1 ? frame / float(count - 1) : 0, pose, {});
                // One still and one moving bone from each group.
                for (const int bone : {0, 1, 38, 39}) {
                    const CTransform expected = getPlace(bone, frame);
                    ASSERT_LT((pose[bone].position - expected.position).Length(), 0.002f) << frame;
                    ASSERT_NEAR(pose[bone].scale, expected.scale, 0.001f) << frame;
                    ASSERT_LT(QuaternionAngleDiff(pose[bone].orientation, expected.orientation), 0.02f) << frame;
                }
            }
        }
}
