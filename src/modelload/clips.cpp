/*
 * Turns a model and its sampled animation frames into the engine's compressed animation data.
 * MakeAnimationData lays out channels and elements, and CompressClip writes frames for that same
 * layout, so both must walk bones, morphs and parameters in the same order. CompressClip first
 * collects the raw bytes of each element over all frames, then AddBlock cuts them into blocks,
 * picks a form for each element and packs elements of one form into segments. AddWeightList reads
 * the channel sizes, so it needs data whose channels are already there.
 */
#include "modelload/clips.h"

#include <map>
#include <numeric>

namespace {

// With these, a segment stays within its 64 KB in every form.
constexpr int kFramesPerBlock = 100;
// With quaternions of 16 bytes and blocks of up to 101 frames, 32 elements take 32 * 101 * 16 =
// 51,712 bytes uncompressed.
constexpr size_t kElementsPerSegment = 32;

// Elements count from 1.
enum Channel { POSITIONS, ROTATIONS, SCALES, MORPHS, PARAMETERS, CHANNEL_COUNT };
// The order follows the enum, which serves as the index. Only scales have two types: the channel
// declares Factor, while their forms are looked up as Float.
constexpr struct {
    PoseChannelType_t type, compressedType;
} kChannels[CHANNEL_COUNT] = {
    {PoseChannelType_t::Vector, PoseChannelType_t::Vector},
    {PoseChannelType_t::Quaternion, PoseChannelType_t::Quaternion},
    {PoseChannelType_t::Factor, PoseChannelType_t::Float},
    {PoseChannelType_t::Float, PoseChannelType_t::Float},
    {PoseChannelType_t::Float, PoseChannelType_t::Float},
};

// Copies the memory of the value as it is, so T has to be trivially copyable and its size must
// match the channel's type.
template <class T> void Append(const T& value, std::vector<uint8_t>& bytes) {
    const auto* first = reinterpret_cast<const uint8_t*>(&value);
    bytes.insert(bytes.end(), first, first + sizeof value);
}

// Channels other than these three add nothing, since a transform has no value for them.
void AppendValue(const CTransform& transform, int channel, std::vector<uint8_t>& bytes) {
    switch (channel) {
    case POSITIONS: Append(transform.position, bytes); break;
    case ROTATIONS: Append(transform.orientation, bytes); break;
    case SCALES: Append(transform.scale, bytes); break;
    }
}

// The smallest forms of each type come first, and the last one keeps everything.
const CompressedForm_t* ChooseForm(PoseChannelType_t type, std::span<const uint8_t> values, bool isExact) {
    // If no candidate passes, this still holds the last form of the type, which is the one that
    // keeps everything. It stays null only when the type has no form at all.
    const CompressedForm_t* form = nullptr;
    for (const CompressedForm_t& candidate : GetCompressedForms()) {
        if (candidate.m_nType != type) continue;
        form = &candidate;
        if (IsCompressible(candidate, values, isExact ? 0 : 1)) break;
    }
    return form;
}

using ElementValues = std::vector<std::vector<uint8_t>>; // all frames of each element

// Adds one entry to the clip's blocks, with the indices of its segments in the shared data. The
// entry is added even when there are no frames, so block n keeps starting at frame n * 100.
void AddBlock(const ElementValues (&values)[CHANNEL_COUNT], int first, int count, bool isExact, AnimationClip_t& clip,
              AnimationDataBlock_t& data) {
    CUtlVector<int>& segments = clip.m_FrameBlocks.emplace_back();
    if (count <= 0) return;
    for (int channel = 0; channel < CHANNEL_COUNT; ++channel) {
        const size_t size = GetPoseValueSize(kChannels[channel].type);
        // A segment has a single form, so elements are grouped by form first. The inputs are views
        // into the values, which must outlive this map.
        std::map<const CompressedForm_t*, std::vector<CompressorInput_t>> elements;
        for (size_t i = 0; i < values[channel].size(); ++i) {
            const auto frames = std::span(values[channel][i]).subspan(first * size, count * size);
            elements[ChooseForm(kChannels[channel].compressedType, frames, isExact)].push_back({int(i) + 1, frames});
        }
        for (const auto& [form, all] : elements)
            for (size_t i = 0; i < all.size(); i += kElementsPerSegment) {
                // 70 elements of one form become segments of 32, 32 and 6.
                const auto some = std::span(all).subspan(i, std::min(kElementsPerSegment, all.size() - i));
                // The count before the push is the index of the new segment, so this line has to
                // come first.
                segments.push_back(data.m_Segments.Count());
                data.m_Segments.push_back({.m_nChannel = channel, .m_Bytes = *CompressSegment(*form, some)});
            }
    }
}

} // namespace

CModelAnimationData MakeAnimationData(const CModel& model) {
    CModelAnimationData data;
    const int bones = model.GetNumBones();
    CModelAnimationData::LOD_t& lod = data.m_LODs.emplace_back();
    // One bit for each bone, rounded up to whole words: 40 bones need (40 + 31) / 32 = 2, and bone
    // 33 is bit 1 of word 1.
    lod.m_AnimatedBones.resize((bones + 31) / 32);
    for (int bone = 0; bone < bones; ++bone) {
        const int element = bone + 1;
        data.m_Bones.push_back({{element, POSITIONS}, {element, ROTATIONS}, {element, SCALES}});
        lod.m_AnimatedBones[bone / 32] |= 1u << bone % 32;
        lod.m_Bones.push_back(bone);
    }

    // Channels are pushed in the order of the enum, because elements and weight lists refer to
    // them by that index.
    for (const int channel : {POSITIONS, ROTATIONS, SCALES}) {
        std::vector<uint8_t> defaults;
        // Element 0 belongs to no bone and gets the values of a default transform. The bind pose
        // follows from element 1, which makes bones + 1 defaults.
        AppendValue({}, channel, defaults);
        for (int bone = 0; bone < bones; ++bone) AppendValue(model.GetBindLocalTransform(bone), channel, defaults);
        data.m_Channels.push_back({kChannels[channel].type, bones + 1, defaults});
    }
    const int morphs = model.m_Morphs.Count(), parameters = model.m_AnimParameters.Count();
    data.m_Channels.push_back({kChannels[MORPHS].type, morphs + 1});
    data.m_Channels.push_back({kChannels[PARAMETERS].type, parameters + 1});
    // Morphs come before parameters among the float controllers: with 10 morphs, parameter 0 is
    // controller 10.
    for (int morph = 0; morph < morphs; ++morph) {
        data.m_FloatControllers.push_back({morph + 1, MORPHS});
        if (parameters) data.m_ControllerRemap.push_back({morph, morph}); // whoever gives a pose has morphs only
    }
    for (int i = 0; i < parameters; ++i) data.m_FloatControllers.push_back({i + 1, PARAMETERS});
    // The first list has everything.
    AddWeightList("", CUtlVector<float>(bones, 1), CUtlVector<float>(morphs, 1), data);
    return data;
}

// Lists the elements with a weight other than 0. Weights of 1, 0 and 0.5 give elements 1 and 3
// with weights 1 and 0.5. The flag looks at listed weights only, so 1, 0 and 1 leave it set.
static CModelAnimationData::ElementList_t MakeElementList(const CUtlVector<float>& weights) {
    CModelAnimationData::ElementList_t elements{true};
    for (int i = 0; i < weights.Count(); ++i) {
        if (weights[i] == 0) continue;
        elements.m_bAllWeightsAreOne &= weights[i] == 1;
        elements.m_Elements.push_back(i + 1);
        elements.m_Weights.push_back(weights[i]);
    }
    return elements;
}

void AddWeightList(const CUtlString& name, const CUtlVector<float>& boneWeights, const CUtlVector<float>& morphWeights,
                   CModelAnimationData& data) {
    CModelAnimationData::WeightList_t& list = data.m_WeightLists.emplace_back(name, boneWeights);
    for (const int channel : {POSITIONS, ROTATIONS, SCALES})
        list.m_Channels.push_back({channel, {MakeElementList(boneWeights)}});
    list.m_Channels.push_back({MORPHS, {MakeElementList(morphWeights)}});
    // Element 0 is no parameter, hence one less than the count.
    const CUtlVector<float> parameterWeights(data.m_Channels[PARAMETERS].m_nElementCount - 1, 1);
    list.m_Channels.push_back({PARAMETERS, {MakeElementList(parameterWeights)}});
}

AnimationClip_t CompressClip(const CUtlString& name, const CAnimFrameData& frames, const CModel& model, bool isExact) {
    const int count = frames.GetFrameCount();
    auto data = std::make_shared<AnimationDataBlock_t>();
    data->m_sName = model.m_sName;
    // Forms are stored by name, in the order of the table.
    for (const CompressedForm_t& form : GetCompressedForms()) data->m_Forms.push_back(CUtlString(form.m_pszName));

    // Index i of a channel becomes element i + 1, so each bone, morph and parameter needs its
    // entry here, even one without a stream.
    ElementValues values[CHANNEL_COUNT];
    for (int bone = 0; bone < model.GetNumBones(); ++bone) {
        // Bones have no fallback like the one below for morphs: their streams have to exist.
        const int stream = frames.FindStream(model.m_Bones[bone].m_sName, MeshStreamType::Transform);
        for (const int channel : {POSITIONS, ROTATIONS, SCALES}) {
            std::vector<uint8_t>& bytes = values[channel].emplace_back();
            for (int frame = 0; frame < count; ++frame)
                AppendValue(frames.GetStream(stream).GetFrame<CTransform>(frame), channel, bytes);
        }
    }
    for (const CFlexController& morph : model.m_Morphs) {
        int stream = frames.FindStream(morph.m_szName, MeshStreamType::Morph);
        // A morph's own stream goes first. Without one, "left_smile" takes the frames of "smile".
        for (const std::string_view side : {"right_", "left_"}) // both follow their control
            if (stream < 0 && morph.m_szName.starts_with(side))
                stream = frames.FindStream(morph.m_szName.substr(side.size()), MeshStreamType::Morph);
        std::vector<uint8_t>& bytes = values[MORPHS].emplace_back();
        for (int frame = 0; frame < count; ++frame)
            Append(stream < 0 ? 0 : frames.GetStream(stream).GetFrame<float>(frame), bytes);
    }

    for (const CModel::AnimParameter_t& parameter : model.m_AnimParameters) {
        const int stream = frames.FindStream(parameter.m_sName, MeshStreamType::UserAnimationFloat);
        std::vector<uint8_t>& bytes = values[PARAMETERS].emplace_back();
        // The conditional is a float even when it gives 0, so a missing stream adds four zero
        // bytes for each frame.
        for (int frame = 0; frame < count; ++frame)
            Append(stream < 0 ? 0 : frames.GetStream(stream).GetFrame<float>(frame), bytes);
    }

    AnimationClip_t clip{.m_sName = name, .m_nFrameCount = count, .m_nFramesPerBlock = kFramesPerBlock};
    // Each block ends with the first frame of the next one, and the last frame has one more for itself.
    for (int first = 0; first <= count; first += kFramesPerBlock)
        AddBlock(values, first, std::min(kFramesPerBlock + 1, count - first), isExact, clip, *data);
    // 250 frames give blocks of 101, 101 and 50 frames, then one with frame 249 alone. With 200
    // frames the blocks have 101, 100 and 0 frames, and the empty one keeps its place before the
    // one for frame 199.
    if (count > kFramesPerBlock) AddBlock(values, count - 1, 1, isExact, clip, *data);
    clip.m_pData = data;
    clip.m_ChannelMap = {POSITIONS, ROTATIONS, SCALES, MORPHS, PARAMETERS};
    // Clips use the numbering of the model data unchanged, so both maps are identities. This one
    // is shared by all channels and fits the largest of them, plus element 0.
    clip.m_ElementMap.resize(std::max({model.GetNumBones(), model.m_Morphs.Count(), model.m_AnimParameters.Count()}) +
                             1);
    std::iota(clip.m_ElementMap.begin(), clip.m_ElementMap.end(), 0);
    clip.m_LODMasks = {~0u};
    return clip;
}
