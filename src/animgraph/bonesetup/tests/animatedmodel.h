/*
 * Builds a small animated model in memory for the tests. The constructor sets up the skeleton,
 * channels and weights, and AddClip compresses frames and adds a clip together with a sequence
 * that plays it. Tests may still change the data afterwards; Finish then hands them to the model,
 * which checks them.
 */
#pragma once
// A model with compressed animations: a leg, whose bones each lie 10 units from their parent, and one morph.

#include "animgraph/bonesetup/bonesetup.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

enum TestBone { HIP, KNEE, FOOT, TOE, BONE_COUNT };
// The values are indices into m_Channels, so the list in the constructor has to keep this order.
enum TestChannel { POSITIONS, ROTATIONS, SCALES, MORPHS, CHANNEL_COUNT };

template <class T> std::vector<uint8_t> ToBytes(const std::vector<T>& values) {
    // Copies raw memory, so T must be trivially copyable.
    std::vector<uint8_t> bytes(values.size() * sizeof(T));
    std::memcpy(bytes.data(), values.data(), bytes.size());
    return bytes;
}

inline Quaternion TurnZ(float degrees) { return AxisAngleQuaternion(degrees, {0, 0, 1}); }

class AnimatedModel {
public:
    AnimatedModel() {
        for (int bone = 0; bone < BONE_COUNT; ++bone) {
            static constexpr const char* kNames[] = {"hip", "knee", "foot", "toe"};
            // The parent is the bone before, which gives the hip -1 and makes it the root.
            CModel::Bone_t added{CUtlStringToken(kNames[bone]), bone - 1, kNames[bone]};
            added.m_BindPose.position = {bone ? 10.0f : 0.0f, 0, 0};
            model.m_Bones.push_back(added);
            // A bone uses the element after its own number, so element 0 of these channels belongs
            // to no bone.
            data->m_Bones.push_back({{bone + 1, POSITIONS}, {bone + 1, ROTATIONS}, {bone + 1, SCALES}});
        }
        std::vector<Vector> positions(BONE_COUNT + 1);
        for (int bone = 0; bone < BONE_COUNT; ++bone) positions[bone + 1] = model.m_Bones[bone].m_BindPose.position;
        // Only positions have defaults, the bind pose. The other channels fall back to identity
        // values.
        data->m_Channels = {{PoseChannelType_t::Vector, BONE_COUNT + 1, ToBytes(positions)},
                            {PoseChannelType_t::Quaternion, BONE_COUNT + 1},
                            {PoseChannelType_t::Factor, BONE_COUNT + 1},
                            {PoseChannelType_t::Float, 2}};
        data->m_FloatControllers = {{1, MORPHS}};
        data->m_LODs.push_back({.m_AnimatedBones = {0xf}, .m_Bones = {HIP, KNEE, FOOT, TOE}});

        CModelAnimationData::WeightList_t all;
        for (int channel = 0; channel < CHANNEL_COUNT; ++channel) {
            // The flag says that all weights are 1. A test that changes a weight has to clear it.
            CModelAnimationData::ElementList_t elements{true};
            for (int i = 1; i < data->m_Channels[channel].m_nElementCount; ++i) {
                elements.m_Elements.push_back(i);
                elements.m_Weights.push_back(1);
            }
            all.m_Channels.push_back({channel, {elements}});
        }
        all.m_BoneWeights = {1, 1, 1, 1};
        data->m_WeightLists.push_back(all);
    }

    // Whose frames are those of one element of a channel.
    template <class T>
    AnimationClip_t& AddClip(const char* name, const char* form, int channel, int element,
                             const std::vector<T>& frames) {
        auto block = std::make_shared<AnimationDataBlock_t>();
        block->m_sName = "test";
        // Segments name their form by its place in this list, so it follows the order of
        // GetCompressedForms.
        for (const CompressedForm_t& known : GetCompressedForms())
            block->m_Forms.push_back(CUtlString(known.m_pszName));
        const std::vector<uint8_t> values = ToBytes(frames);
        const CompressorInput_t input{0, values};
        block->m_Segments.push_back({.m_Bytes = *CompressSegment(*FindCompressedForm(form), {&input, 1})});
        blocks.push_back(block);
        AnimationClip_t clip{.m_sName = name, .m_nFrameCount = int(frames.size()), .m_FrameBlocks = {{0}}};
        clip.m_pData = block;
        // The segment holds one element of one channel, and these two maps tell which ones of the
        // model they are.
        clip.m_ChannelMap = {channel};
        clip.m_ElementMap = {element};
        clip.m_LODMasks = {1};
        const int index = data->m_Clips.AddToTail(clip);
        // At 30 frames a second, three frames last 2 / 30 seconds and a single one lasts 0.
        // Sequence and clip indices agree as long as only AddClip adds sequences.
        model.m_Sequences.push_back(CSmartPtr<ISequence>(new CClipSequence(
            {.m_sName = name, .m_nFrameCount = clip.m_nFrameCount, .m_flDuration = float(frames.size() - 1) / 30},
            index)));
        // The reference holds until the next clip is added, which may move the array.
        return data->m_Clips.back();
    }
    // A failed ASSERT only leaves this function; the calling test goes on.
    void Finish() { ASSERT_TRUE(model.SetAnimationData(data)); }

    CModel model;
    std::shared_ptr<CModelAnimationData> data = std::make_shared<CModelAnimationData>();
    std::vector<std::shared_ptr<AnimationDataBlock_t>> blocks; // of the clips
};
