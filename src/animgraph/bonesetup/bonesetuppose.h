#pragma once
// A pose as compiled animations write it: a channel for each kind of value that a model animates.

#include "modeldata/model.h"

struct PoseChannel_t {
    bool m_bPresent = false; // something has written it
    PoseChannelType_t m_nType = PoseChannelType_t::Float;
    int m_nElementCount = 0;
    uint8_t* m_pData = nullptr;

    int GetByteSize() const { return m_nElementCount * GetPoseValueSize(m_nType); }
};

// How many elements went into a pose, with those of the poses that it was made of.
struct PoseStatistics_t {
    uint32_t m_nFetched = 0, m_nSlerped = 0, m_nCopied = 0, m_nBlended = 0, m_nAdded = 0, m_nScaled = 0;
    bool operator==(const PoseStatistics_t&) const = default;
    void operator+=(const PoseStatistics_t& other);
};

struct PoseIKLock_t { // a bone that later finds back to where it was
    int m_nBone = -1;
    float m_flWeight = 0, m_flRotationWeight = 0;
    CTransform m_CapturedTransform{}; // in the model
    bool m_bPositiveAxis = false;     // the limb's bones lie along their X axes, not against them
};

class CBoneSetupPose {
public:
    CBoneSetupPose() = default;
    CBoneSetupPose(const CModel* model, int lod) { Prepare(model, lod); }
    CBoneSetupPose(const CBoneSetupPose&) = delete;
    CBoneSetupPose& operator=(const CBoneSetupPose&) = delete;

    // No channel is present after it. A model without animations, or none, has no channels. The memory is used again.
    void Prepare(const CModel* model, int lod);
    const CModel* GetModel() const { return m_pModel; }
    const CModelAnimationData* GetAnimationData() const { return m_pModel ? m_pModel->GetAnimationData() : nullptr; }
    int GetLOD() const { return m_nLOD; }
    void SetLOD(int lod); // the nearest that there is

    // --- Channels. Those that don't exist are never present ----------------------------------------------

    int GetChannelCount() const { return m_Channels.Count(); }
    const PoseChannel_t& GetChannel(int channel) const { return m_Channels[channel]; }
    bool IsPresent(int channel) const { return m_Channels.IsValidIndex(channel) && m_Channels[channel].m_bPresent; }
    void ClearPresence();
    void SetToDefault(int channel); // doesn't make it present
    void SetToIdentity(int channel);
    // Makes the channel present. What nobody has written yet begins as the model's default, or the identity.
    enum class Start { Default, Identity };
    PoseChannel_t& Write(int channel, Start start = Start::Default);

    // --- Bones, relative to their parents. The bind pose has what the animation doesn't ------------------

    CTransform GetBoneTransform(int bone) const;
    // The first bones, as many as there are and fit; only those in the mask, and animated only where the level of
    // detail is.
    void GetBoneTransforms(std::span<CTransform> out, BoneMask mask = {}) const;
    void UpdateBoneTransforms(std::span<CTransform> transforms) const; // only what animations of the model can move
    void SetBoneTransform(int bone, const CTransform& transform);
    void SetBoneTransforms(std::span<const CTransform> transforms); // of the bones of the level of detail

    // --- Weights of morphs and the like ------------------------------------------------------------------

    void ReadFloatControllers(std::span<float> out) const; // only those that are present
    // Without a list that tells whose value is whose there have to be as many as controllers.
    void WriteFloatControllers(std::span<const float> values);

    PoseStatistics_t m_Statistics;
    std::vector<PoseIKLock_t> m_IKLocks;
    std::vector<CTransform> m_LockedTransforms; // of all bones, relative to their parents, at the first lock

private:
    struct alignas(16) Block {
        uint8_t bytes[16];
    };
    template <class T> const T* Find(const CModelAnimationData::Element_t& element) const;
    template <class T> void Set(const CModelAnimationData::Element_t& element, const T& value);

    const CModel* m_pModel = nullptr;
    int m_nLOD = 0;
    CUtlVector<PoseChannel_t> m_Channels;
    std::vector<Block> m_Data; // of all channels
};
