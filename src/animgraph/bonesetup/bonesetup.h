#pragma once
// Makes poses of a model's sequences.
//
//   CBoneSetupHandle setup(model);
//   setup->BeginSetup();
//   setup->AccumulateSequence(run, cycle, 1);
//   setup->Evaluate(lod);
//   setup->GetResultPose().GetBoneTransforms(transforms);
//
// A sequence doesn't compute its pose: it says what it is made of. It records operations into buckets, each of which
// stands for a pose while the setup evaluates them.

#include "animgraph/bonesetup/bonesetuppose.h"

class CBoneSetup;

#define BONE_SETUP_OPERATIONS(ROW)                                                                                     \
    ROW(Slerp)                                                                                                         \
    ROW(Add)                                                                                                           \
    ROW(Subtract)                                                                                                      \
    ROW(Scale)                                                                                                         \
    ROW(Copy)                                                                                                          \
    ROW(Blend)                                                                                                         \
    ROW(Worldspace)                                                                                                    \
    ROW(IKLockInPlace)                                                                                                 \
    ROW(IKRestoreAll)                                                                                                  \
    ROW(FetchCycle)                                                                                                    \
    ROW(FetchFrame)                                                                                                    \
    ROW(CallSequence)                                                                                                  \
    ROW(Transform)                                                                                                     \
    ROW(Begin)

struct BoneSetupOp_t {
#define ROW(name) name,
    enum Kind { BONE_SETUP_OPERATIONS(ROW) };
#undef ROW
    Kind m_nKind{};
    int m_nDestBucket = 0, m_nSourceBucket = 0;
    float m_flWeight = 1;
    int m_nWeightList = 0;
    float m_flRotationWeight = 0;
    bool m_bPositiveAxis = false;
    float m_flCycle = 0, m_flFrame = 0;
    int m_nSequence = -1, m_nBone = -1;
    Vector m_vPosition{};
    Quaternion m_qRotation{};
    int m_nDepth = 0; // of sequences that call others
};

// A pose in the making. What the operations do is said in bonesetup/operations.h. Weight lists are those of the model.
class CAnimationBucket {
public:
    explicit CAnimationBucket(CBoneSetup& owner); // one beside the result
    ~CAnimationBucket();
    CAnimationBucket(const CAnimationBucket&) = delete;
    CAnimationBucket& operator=(const CAnimationBucket&) = delete;

    void Slerp(const CAnimationBucket& source, int weightList, float weight);
    void Add(const CAnimationBucket& source, int weightList, float weight);
    void Subtract(const CAnimationBucket& source, int weightList);
    void Scale(float weight);
    void Copy(const CAnimationBucket& source);
    void Blend(const CAnimationBucket& source, float weight);
    void Worldspace(const CAnimationBucket& source, int weightList, float weight);
    bool CallSequence(int sequence, float cycle, float weight);
    void FetchCycle(int sequence, float cycle);
    void FetchFrame(int sequence, float frame);
    void IKLockInPlace(int bone, float weight, float rotationWeight, bool positiveAxis);
    void IKRestoreAll();
    void Transform(const CAnimationBucket& source, const Vector& position, const Quaternion& rotation);
    // Forgets what another bucket may have left. What is made of differences has no places that limbs could keep.
    void Begin(bool isDifference);
    bool IsDifference() const { return m_bIsDifference; }

    CBoneSetup& GetOwner() const { return m_Owner; }
    int GetIndex() const { return m_nIndex; }

private:
    friend CBoneSetup;
    CAnimationBucket(CBoneSetup& owner, int index) : m_Owner(owner), m_nIndex(index) {}
    void Record(BoneSetupOp_t operation);

    CBoneSetup& m_Owner;
    const int m_nIndex;
    bool m_bIsDifference = false;
};

// What an evaluation did, for people. Operations of further evaluations are added.
struct BoneSetupDebugRecord_t {
    CUtlString m_sModelName;
    std::vector<CUtlString> m_PoseParameters, m_Messages, m_Operations, m_Fetched;
};

// One thread at a time uses it.
class CBoneSetup {
public:
    CBoneSetup() = default;
    CBoneSetup(const CBoneSetup&) = delete;
    CBoneSetup& operator=(const CBoneSetup&) = delete;

    void Init(const CModel* model); // forgets everything else
    const CModel* GetModel() const { return m_pModel; }

    void BeginSetup(float parameter = 0); // which sequences may ask for
    // Sequences are then added to a pose, instead of to the model's own.
    void BeginSetup(float parameter, std::span<const CTransform> transforms, std::span<const float> morphs);
    // False for a sequence that the model doesn't have, and for a model without compressed animations.
    bool AccumulateSequence(int sequence, float cycle, float weight);
    void Evaluate(int lod);
    // At the first level of detail that has the bones. Bits of the usage: levels have to be made for that use. Without
    // bones, and with both bits (3), it is the last level, which has everything.
    void Evaluate(BoneMask requiredBones, uint32_t usage) { Evaluate(ChooseLOD(requiredBones, usage)); }
    int ChooseLOD(BoneMask requiredBones, uint32_t usage) const;
    const CBoneSetupPose& GetResultPose() const { return *m_Poses[0]; }

    // Values from 0 to 1, one for each pose parameter of the model.
    void SetPoseParameters(std::span<const float> values) { m_PoseParameters.assign(values.begin(), values.end()); }
    std::span<const float> GetPoseParameters() const { return m_PoseParameters; }
    float GetPoseParameter(int parameter) const; // in its own range; 0 when there is none
    float GetSetupParameter() const { return m_flSetupParameter; }
    void SetDebugRecord(BoneSetupDebugRecord_t* record) { m_pDebugRecord = record; } // null: none

    CAnimationBucket& GetRootBucket() { return m_RootBucket; } // of the result
    const std::vector<BoneSetupOp_t>& GetOperations() const { return m_Operations; }

private:
    friend CAnimationBucket;
    int AllocateBucket();
    CBoneSetupPose& GetPose(int bucket);
    void Execute(const BoneSetupOp_t& operation);
    CUtlString Describe(const BoneSetupOp_t& operation) const;
    void Report() const;

    const CModel* m_pModel = nullptr;
    std::vector<float> m_PoseParameters;
    float m_flSetupParameter = 0;
    std::vector<BoneSetupOp_t> m_Operations;
    std::vector<std::unique_ptr<CBoneSetupPose>> m_Poses; // by bucket
    std::vector<bool> m_IsBucketUsed{true};
    CAnimationBucket m_RootBucket{*this, 0};
    int m_nCallDepth = 0;
    BoneSetupDebugRecord_t* m_pDebugRecord = nullptr;
};

// Bone setups are large, and needed often: they are used again. Any thread may take one.
class CBoneSetupHandle {
public:
    explicit CBoneSetupHandle(const CModel* model);
    ~CBoneSetupHandle();
    CBoneSetupHandle(const CBoneSetupHandle&) = delete;
    CBoneSetupHandle& operator=(const CBoneSetupHandle&) = delete;
    CBoneSetup* operator->() const { return m_pSetup.get(); }

private:
    std::unique_ptr<CBoneSetup> m_pSetup;
};

// What a sequence answers, apart from its pose. Whoever loads the model fills it in.
struct SequenceInfo_t {
    CUtlString m_sName{};
    int m_nFrameCount = 0;
    float m_flDuration = 0; // seconds
    float m_flFadeInTime = 0, m_flFadeOutTime = 0;
    bool m_bLooping = false;
    bool m_bHidden = false; // from previews
    CUtlVector<SequenceActivity_t> m_Activities{};
    CUtlVector<SequenceEvent_t> m_Events{}; // with their numbers: ResolveSequenceEvents
    CUtlVector<CFootMotion> m_FootMotions{};
    // Where the character is at each frame, as seen from where it begins. With fewer than two, it doesn't move.
    CUtlVector<PositionAndYaw_t> m_RootMotion{};
};

// A sequence of a loaded model. Derived ones record the pose.
class CModelSequence : public ISequence {
public:
    explicit CModelSequence(SequenceInfo_t info) : m_Info(std::move(info)) {}

    const char* GetName() const override { return m_Info.m_sName.Get(); }
    bool IsLooping() const override { return m_Info.m_bLooping; }
    float GetDuration() const override { return m_Info.m_flDuration; }
    int GetFrameCount() const override { return m_Info.m_nFrameCount; }
    float GetFadeInTime() const override { return m_Info.m_flFadeInTime; }
    float GetFadeOutTime() const override { return m_Info.m_flFadeOutTime; }
    bool IsHiddenFromPreview() const override { return m_Info.m_bHidden; }
    std::span<const SequenceActivity_t> GetActivities() const override { return m_Info.m_Activities; }
    PositionAndYaw_t GetMovement(float from, float to) const override;
    Vector GetVelocity(float cycle) const override;
    std::span<const CFootMotion> GetFootMotions() const override { return m_Info.m_FootMotions; }
    std::span<const SequenceEvent_t> GetEvents() const override { return m_Info.m_Events; }

private:
    PositionAndYaw_t GetRoot(float cycle) const;
    const SequenceInfo_t m_Info;
};

// Plays one compressed animation of its model.
class CClipSequence final : public CModelSequence {
public:
    // `clip` is its place in the model's animation data.
    CClipSequence(SequenceInfo_t info, int clip) : CModelSequence(std::move(info)), m_nClip(clip) {}
    void Record(CAnimationBucket& bucket, float cycle, float weight) const override;

private:
    const int m_nClip;
};

// The pose of one of the model's sequences, relative to the parent bones. What it leaves alone is as in the bind pose,
// and so is everything for a sequence that the model doesn't have.
void SampleSequence(const CModel& model, int sequence, float cycle, std::span<CTransform> transforms,
                    std::span<float> morphs);
