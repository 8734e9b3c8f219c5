/*
 * Checks that the numbers inside a model's animation data fit its own arrays, and reads the float
 * controllers' shares out of a weight list. FindFault goes from the channels through bones,
 * controllers and weight lists to the clips, and stops at the first contradiction with a text that
 * names it. GetControllerWeights indexes largely unchecked, so it relies on data for which
 * FindFault returned an empty text.
 */
#include "modeldata/animationdata.h"

#include <algorithm>

std::vector<float> CModelAnimationData::GetControllerWeights(const WeightList_t& list) const {
    // Controllers that no channel of the list covers keep the weight 0.
    std::vector<float> weights(m_FloatControllers.size());
    for (const WeightedChannel_t& weighted : list.m_Channels) {
        if (!m_Channels.IsValidIndex(weighted.m_nChannel)) continue;
        // Filled with 0, so elements that the list doesn't name weigh nothing.
        std::vector<float> elements(m_Channels[weighted.m_nChannel].m_nElementCount);
        // The last level is the most detailed one. This needs a level in m_LODs and as many in the
        // weighted channel, both of which FindFault checks.
        const ElementList_t& shares = weighted.m_LODs[m_LODs.Count() - 1];
        for (int i = 0; i < shares.m_Elements.Count(); ++i) elements[shares.m_Elements[i]] = shares.m_Weights[i];
        for (size_t i = 0; i < weights.size(); ++i) {
            const Element_t& element = m_FloatControllers[i];
            if (element.Exists() && element.m_nChannel == weighted.m_nChannel)
                weights[i] = elements[element.m_nElement];
        }
    }
    return weights;
}

// Poses are written by these numbers without another look, so none may lead outside.
std::string CModelAnimationData::FindFault(int boneCount) const {
    using enum PoseChannelType_t;
    // Bounds the arrays that are sized by an element count, as in GetControllerWeights.
    constexpr int kMostElements = 1 << 20;
    const auto fault = [](const char* what, int number) {
        return std::string(what) + " " + std::to_string(number) + " is damaged";
    };
    const auto fits = [&](const Element_t& element, std::initializer_list<PoseChannelType_t> types) {
        // Naming nothing is allowed. Exists also rules out element numbers below 1, so the upper
        // limit is what is left to check.
        if (!element.Exists()) return true;
        if (!m_Channels.IsValidIndex(element.m_nChannel)) return false;
        const Channel_t& channel = m_Channels[element.m_nChannel];
        return element.m_nElement < channel.m_nElementCount && std::ranges::count(types, channel.m_nType);
    };
    const auto areBones = [&](const CUtlVector<int>& bones) {
        return std::ranges::all_of(bones, [&](int bone) { return bone >= 0 && bone < boneCount; });
    };

    for (int i = 0; i < m_Channels.Count(); ++i) {
        const Channel_t& channel = m_Channels[i];
        if (channel.m_nElementCount < 0 || channel.m_nElementCount > kMostElements) return fault("channel", i);
        const size_t size = size_t(channel.m_nElementCount) * GetPoseValueSize(channel.m_nType);
        // A channel of 4 elements at 12 bytes each needs 48 bytes of defaults, or none.
        if (!channel.m_Defaults.empty() && channel.m_Defaults.size() != size) return fault("channel", i);
    }
    if (m_Bones.Count() > boneCount) return "it has more bones than the model";
    for (int i = 0; i < m_Bones.Count(); ++i)
        if (!fits(m_Bones[i].m_Position, {Vector}) || !fits(m_Bones[i].m_Rotation, {Quaternion}) ||
            !fits(m_Bones[i].m_Scale, {Float, Factor}))
            return fault("bone", i);
    for (int i = 0; i < m_FloatControllers.Count(); ++i)
        if (!fits(m_FloatControllers[i], {Float, Factor})) return fault("float controller", i);
    for (int i = 0; i < m_ControllerRemap.Count(); ++i)
        if (!m_FloatControllers.IsValidIndex(m_ControllerRemap[i].m_nController) || m_ControllerRemap[i].m_nValue < 0)
            return fault("remapped controller", i);
    if (m_LODs.empty()) return "it has no level of detail";
    for (int i = 0; i < m_LODs.Count(); ++i)
        if (!areBones(m_LODs[i].m_Bones)) return fault("level of detail", i);

    if (m_WeightLists.empty()) return "it has no list of weights";
    for (int i = 0; i < m_WeightLists.Count(); ++i) {
        const WeightList_t& list = m_WeightLists[i];
        if (!list.m_BoneWeights.empty() && list.m_BoneWeights.Count() < boneCount) return fault("weight list", i);
        for (const WeightedChannel_t& weighted : list.m_Channels) {
            if (!m_Channels.IsValidIndex(weighted.m_nChannel)) continue; // nobody uses it
            const int count = m_Channels[weighted.m_nChannel].m_nElementCount;
            const auto isInside = [&](int element) { return element >= 0 && element < count; };
            // Lists are looked up by the model's level number, so fewer would lead outside; more
            // are accepted.
            if (weighted.m_LODs.Count() < m_LODs.Count()) return fault("weight list", i);
            for (const ElementList_t& elements : weighted.m_LODs)
                if (elements.m_Weights.size() != elements.m_Elements.size() ||
                    !std::ranges::all_of(elements.m_Elements, isInside))
                    return fault("weight list", i);
        }
    }

    for (int i = 0; i < m_Clips.Count(); ++i) {
        const AnimationClip_t& clip = m_Clips[i];
        if (clip.m_nFrameCount < 0 || clip.m_nFramesPerBlock < 0) return fault("animation", i);
        // A clip without frame blocks has nothing to look up, so it may lack data and masks.
        if (clip.m_FrameBlocks.empty()) continue;
        if (!clip.m_pData || clip.m_LODMasks.Count() < m_LODs.Count()) return fault("animation", i);
        // A segment names a channel of the data, and the clip's map turns that into a channel of
        // the pose. With segment 7 on channel 2, both m_Segments[7] and m_ChannelMap[2] must
        // exist.
        for (const CUtlVector<int>& block : clip.m_FrameBlocks)
            for (int segment : block)
                if (!clip.m_pData->m_Segments.IsValidIndex(segment) ||
                    !clip.m_ChannelMap.IsValidIndex(clip.m_pData->m_Segments[segment].m_nChannel))
                    return fault("animation", i);
        // The map's own entries are checked here; -1 leads to no channel and is allowed.
        for (int channel : clip.m_ChannelMap)
            if (channel != -1 && !m_Channels.IsValidIndex(channel)) return fault("animation", i);
    }
    return {};
}
