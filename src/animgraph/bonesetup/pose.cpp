/*
 * Stores a pose as typed channels in one shared buffer and translates between them and bone
 * transforms or float controllers. Prepare lays out the channels for a model and has to come
 * first. After that, a presence flag on each channel tells whether its bytes mean anything:
 * writers go through Write, which fills an absent channel before use, and readers go through Find,
 * which gives null for it. Bones without a present value fall back to the bind pose or stay as the
 * caller had them, depending on the method.
 */
#include "animgraph/bonesetup/bonesetuppose.h"

#include <algorithm>
#include <cstring>

void PoseStatistics_t::operator+=(const PoseStatistics_t& other) {
    m_nFetched += other.m_nFetched;
    m_nSlerped += other.m_nSlerped;
    m_nCopied += other.m_nCopied;
    m_nBlended += other.m_nBlended;
    m_nAdded += other.m_nAdded;
    m_nScaled += other.m_nScaled;
}

// --- Channels -------------------------------------------------------------------------------------------

void CBoneSetupPose::Prepare(const CModel* model, int lod) {
    // The model is set before SetLOD and the layout, since both use its animation data.
    m_pModel = model;
    m_Statistics = {};
    m_IKLocks.clear();
    m_Channels.clear();
    SetLOD(lod);
    const CModelAnimationData* data = GetAnimationData();
    if (!data) return;

    // Rounds up to whole blocks of 16 bytes. Five vectors of three floats take 60 bytes, so (60 +
    // 15) / 16 gives 4 blocks, and two floats take 1.
    const auto blocksOf = [](const PoseChannel_t& channel) { return (channel.GetByteSize() + 15) / 16; };
    size_t blocks = 0;
    for (const CModelAnimationData::Channel_t& channel : data->m_Channels) {
        // Channels are added in the order of the animation data, so an index means the same
        // channel in both. They start absent, which keeps bytes left in m_Data by an earlier use
        // from being read.
        m_Channels.push_back({false, channel.m_nType, channel.m_nElementCount});
        blocks += blocksOf(m_Channels.back());
    }
    // The buffer gets its final size before pointers into it are handed out, because growing it
    // later could move it.
    m_Data.resize(blocks);
    Block* next = m_Data.data();
    for (PoseChannel_t& channel : m_Channels) {
        channel.m_pData = reinterpret_cast<uint8_t*>(next);
        next += blocksOf(channel);
    }
}

void CBoneSetupPose::SetLOD(int lod) {
    const CModelAnimationData* data = GetAnimationData();
    // The clamp needs at least one level of detail; SetAnimationData refuses data that have none.
    m_nLOD = data ? std::clamp(lod, 0, data->m_LODs.Count() - 1) : 0;
}

void CBoneSetupPose::ClearPresence() {
    // The bytes stay, but the next Write to an absent channel fills it anew.
    for (PoseChannel_t& channel : m_Channels) channel.m_bPresent = false;
}

void CBoneSetupPose::SetToIdentity(int index) {
    if (!m_Channels.IsValidIndex(index)) return;
    PoseChannel_t& channel = m_Channels[index];
    const int count = channel.m_nElementCount;
    // These are the values that change nothing when combined: no rotation, a factor of 1 as
    // factors multiply, and 0 for the types that add. The presence flag is left to the caller.
    if (channel.m_nType == PoseChannelType_t::Quaternion)
        std::fill_n(reinterpret_cast<Quaternion*>(channel.m_pData), count, Quaternion());
    else if (channel.m_nType == PoseChannelType_t::Factor)
        std::fill_n(reinterpret_cast<float*>(channel.m_pData), count, 1.0f);
    else
        std::fill_n(channel.m_pData, channel.GetByteSize(), uint8_t(0));
}

void CBoneSetupPose::SetToDefault(int index) {
    if (!m_Channels.IsValidIndex(index)) return;
    // Channels exist only if Prepare found animation data, so the pointer isn't checked again.
    const CUtlVector<uint8_t>& defaults = GetAnimationData()->m_Channels[index].m_Defaults;
    if (defaults.empty())
        SetToIdentity(index);
    else
        std::ranges::copy(defaults, m_Channels[index].m_pData);
}

// Makes a channel ready for writing and marks it present. One written element makes the whole
// channel count, so an absent channel is filled first: setting only a knee's position leaves the
// other bones at their defaults instead of old bytes. A present channel keeps its values. The
// index must be valid.
PoseChannel_t& CBoneSetupPose::Write(int index, Start start) {
    PoseChannel_t& channel = m_Channels[index];
    if (!channel.m_bPresent) start == Start::Default ? SetToDefault(index) : SetToIdentity(index);
    channel.m_bPresent = true;
    return channel;
}

// --- Elements -------------------------------------------------------------------------------------------

template <class T> const T* CBoneSetupPose::Find(const CModelAnimationData::Element_t& element) const {
    // T has to match the channel's type, since the cast can't tell. The pointer leads into m_Data
    // and holds until Prepare lays it out again.
    if (!element.Exists() || !IsPresent(element.m_nChannel)) return nullptr;
    return reinterpret_cast<const T*>(m_Channels[element.m_nChannel].m_pData) + element.m_nElement;
}

template <class T> void CBoneSetupPose::Set(const CModelAnimationData::Element_t& element, const T& value) {
    // An element that the model doesn't animate is passed over silently.
    if (element.Exists()) reinterpret_cast<T*>(Write(element.m_nChannel).m_pData)[element.m_nElement] = value;
}

CTransform CBoneSetupPose::GetBoneTransform(int bone) const {
    // Starts from the bind pose and replaces only the parts that have a present value, so a bone
    // with just a rotation keeps its bind position and scale.
    CTransform transform = m_pModel ? m_pModel->GetBindLocalTransform(bone) : CTransform();
    const CModelAnimationData* data = GetAnimationData();
    if (!data || !data->m_Bones.IsValidIndex(bone)) return transform;
    const CModelAnimationData::Bone_t& elements = data->m_Bones[bone];
    if (const auto* position = Find<Vector>(elements.m_Position)) transform.position = *position;
    if (const auto* rotation = Find<Quaternion>(elements.m_Rotation)) transform.orientation = *rotation;
    if (const auto* scale = Find<float>(elements.m_Scale)) transform.scale = *scale;
    return transform;
}

void CBoneSetupPose::GetBoneTransforms(std::span<CTransform> out, BoneMask mask) const {
    if (!m_pModel) return;
    const CModelAnimationData* data = GetAnimationData();
    const BoneMask animated = data ? BoneMask(data->m_LODs[m_nLOD].m_AnimatedBones) : BoneMask();
    for (int bone = 0; bone < std::min(int(out.size()), m_pModel->GetNumBones()); ++bone) {
        if (!IsBoneInMask(mask, bone)) continue;
        // An empty list of animated bones means none here, so it is tested before the mask is
        // asked. Bones that this level doesn't animate get the bind pose even if their channel has
        // a value.
        const bool isAnimated = !animated.empty() && IsBoneInMask(animated, bone);
        out[bone] = isAnimated ? GetBoneTransform(bone) : m_pModel->GetBindLocalTransform(bone);
    }
}

void CBoneSetupPose::UpdateBoneTransforms(std::span<CTransform> transforms) const {
    const CModelAnimationData* data = GetAnimationData();
    if (!data) return;
    // Unlike GetBoneTransforms, this never falls back to the bind pose: what has no present value
    // stays as the caller passed it.
    for (int bone : data->m_LODs[m_nLOD].m_Bones) {
        if (bone >= int(transforms.size()) || !data->m_Bones.IsValidIndex(bone)) continue;
        const CModelAnimationData::Bone_t& elements = data->m_Bones[bone];
        CTransform& transform = transforms[bone];
        if (const auto* position = Find<Vector>(elements.m_Position)) transform.position = *position;
        if (const auto* rotation = Find<Quaternion>(elements.m_Rotation)) transform.orientation = *rotation;
        if (const auto* scale = Find<float>(elements.m_Scale)) transform.scale = *scale;
    }
}

void CBoneSetupPose::SetBoneTransform(int bone, const CTransform& transform) {
    const CModelAnimationData* data = GetAnimationData();
    if (!data || !data->m_Bones.IsValidIndex(bone)) return;
    // The three writes make their channels present, even if the pose had only one of them before.
    Set(data->m_Bones[bone].m_Position, transform.position);
    Set(data->m_Bones[bone].m_Rotation, transform.orientation);
    Set(data->m_Bones[bone].m_Scale, transform.scale);
}

void CBoneSetupPose::SetBoneTransforms(std::span<const CTransform> transforms) {
    if (const CModelAnimationData* data = GetAnimationData())
        for (int bone : data->m_LODs[m_nLOD].m_Bones)
            if (bone < int(transforms.size())) SetBoneTransform(bone, transforms[bone]);
}

void CBoneSetupPose::ReadFloatControllers(std::span<float> out) const {
    const CModelAnimationData* data = GetAnimationData();
    // Controllers without a present value leave their place in the array alone, so callers fill it
    // beforehand.
    for (int i = 0; data && i < std::min(int(out.size()), data->m_FloatControllers.Count()); ++i)
        if (const auto* value = Find<float>(data->m_FloatControllers[i])) out[i] = *value;
}

void CBoneSetupPose::WriteFloatControllers(std::span<const float> values) {
    const CModelAnimationData* data = GetAnimationData();
    if (!data) return;
    const auto& controllers = data->m_FloatControllers;
    // Without a remap the values match controllers one to one. If the counts then differ, nothing
    // is written.
    if (data->m_ControllerRemap.empty() && controllers.size() == values.size())
        for (int i = 0; i < controllers.Count(); ++i) Set(controllers[i], values[i]);
    // A remap may name values beyond the end of the array; those controllers keep what they have.
    for (const CModelAnimationData::ControllerRemap_t& remap : data->m_ControllerRemap)
        if (remap.m_nValue < int(values.size())) Set(controllers[remap.m_nController], values[remap.m_nValue]);
}
