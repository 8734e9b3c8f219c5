#pragma once
// What the animations of a compiled model can move, and their compressed frames.
//
// A pose is a list of channels, each an array of elements of one type: the positions of bones, their rotations, weights
// of morphs. Element 0 stands for nothing: what has no value of its own names it.

#include "modeldata/compressedchannels.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

#include <memory>

struct AnimationDataBlock_t { // the compressed frames of some animations
    struct Segment_t {
        uint32_t m_nUsageMask = ~0u; // levels of detail choose by it
        int m_nChannel = 0;          // in the clip's map
        CUtlVector<uint8_t> m_Bytes{};
    };
    struct Form_t {
        Form_t(CUtlString name) : m_sName(std::move(name)), m_pForm(FindCompressedForm(m_sName)) {}
        CUtlString m_sName;
        const CompressedForm_t* m_pForm; // null when nobody knows it
    };
    CUtlString m_sName;
    CUtlVector<Form_t> m_Forms; // segments name them by their number
    CUtlVector<Segment_t> m_Segments;
};

// One animation. A frame is found in its block, so that a long animation needn't be read whole.
struct AnimationClip_t {
    // For some frames a bone moves with another one than its parent, such as a weapon that changes hands.
    struct LocalHierarchy_t {
        CUtlString m_sBone{}, m_sNewParent{}; // no such parent: the model
        int m_nStart = 0, m_nPeak = 0, m_nTail = 0, m_nEnd = 0;
    };
    CUtlString m_sName{};
    bool m_bStartsFromIdentity = false; // what it doesn't set is the identity, not the model's default
    int m_nFrameCount = 0;
    int m_nFramesPerBlock = 0;                   // 0: one block has all
    CUtlVector<CUtlVector<int>> m_FrameBlocks{}; // their segments
    CUtlVector<LocalHierarchy_t> m_LocalHierarchy{};

    std::shared_ptr<const AnimationDataBlock_t> m_pData{};
    CUtlVector<int> m_ChannelMap{};    // for each channel of the data, that of the pose, or -1
    CUtlVector<int> m_ElementMap{};    // the same for elements
    CUtlVector<uint32_t> m_LODMasks{}; // the segments that each level of detail uses
};

struct CModelAnimationData {
    CUtlString m_sModelName; // of the model whose animations these are; empty: they are the model's own

    struct Channel_t {
        PoseChannelType_t m_nType = PoseChannelType_t::Float;
        int m_nElementCount = 0;
        CUtlVector<uint8_t> m_Defaults{}; // empty: nothing is moved, turned or scaled
    };
    struct Element_t {
        int m_nElement = 0, m_nChannel = -1;
        bool Exists() const { return m_nElement > 0 && m_nChannel >= 0; }
    };
    struct Bone_t {
        Element_t m_Position{}, m_Rotation{}, m_Scale{};
    };
    struct LOD_t {
        uint32_t m_nFlags = 0;
        CUtlVector<uint32_t> m_AnimatedBones{}; // a bit each
        CUtlVector<uint32_t> m_MissingBones{};
        bool m_bUsageA = false, m_bUsageB = false;
        CUtlVector<int> m_Bones{}; // parents first
    };

    // Which elements an operation works on, and how much.
    struct ElementList_t {
        bool m_bAllWeightsAreOne = false;
        CUtlVector<int> m_Elements{};
        CUtlVector<float> m_Weights{};
    };
    struct WeightedChannel_t {
        int m_nChannel = -1; // none
        CUtlVector<ElementList_t> m_LODs{};
    };
    struct WeightList_t {
        CUtlString m_sName{};
        CUtlVector<float> m_BoneWeights{}; // may be empty
        CUtlVector<WeightedChannel_t> m_Channels{};

        float GetBoneWeight(int bone) const { return m_BoneWeights.IsValidIndex(bone) ? m_BoneWeights[bone] : 0; }
    };
    struct ControllerRemap_t {
        int m_nController = 0, m_nValue = 0;
    };

    CUtlVector<Channel_t> m_Channels;
    CUtlVector<Bone_t> m_Bones;
    CUtlVector<Element_t> m_FloatControllers;
    CUtlVector<ControllerRemap_t> m_ControllerRemap; // empty: values come in the controllers' order
    CUtlVector<LOD_t> m_LODs;
    CUtlVector<WeightList_t> m_WeightLists; // the first one has everything, in full
    CUtlVector<AnimationClip_t> m_Clips;    // as many as the model has sequences

    // The share of each float controller, such as a morph, at the highest level of detail.
    std::vector<float> GetControllerWeights(const WeightList_t& list) const;

    // What contradicts itself, for a person to read; empty when the data can be used for a model with so many bones.
    std::string FindFault(int boneCount) const;
};
