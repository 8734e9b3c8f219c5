/*
 * Builds a pose in two stages: sequences first record operations, then Evaluate carries them out
 * in order at one level of detail. Each CAnimationBucket stands for a numbered pose, and bucket 0
 * is the root, which holds the starting pose and in the end the result. A setup goes through Init,
 * BeginSetup, AccumulateSequence for each sequence, and Evaluate, which empties the list. Setups
 * come from a pool shared by all threads, through CBoneSetupHandle, so that their poses can be
 * used again.
 */
#include "animgraph/bonesetup/bonesetup.h"

#include "animgraph/bonesetup/elements.h"
#include "animgraph/bonesetup/logchannel.h"
#include "animgraph/bonesetup/operations.h"
#include "morv0/profile.h"

#include <mutex>

// --- Recording ------------------------------------------------------------------------------------------

static constexpr size_t kMostOperations = 513;
// The depth is compared before it rises, so calls from depth 0 to 64 are accepted and one from 65
// is refused.
static constexpr int kMostCalls = 64; // of one sequence by another

CAnimationBucket::CAnimationBucket(CBoneSetup& owner) : m_Owner(owner), m_nIndex(owner.AllocateBucket()) {}
// The number becomes free for the next bucket while recorded operations still refer to it. That
// works because they run in the order of recording: the old bucket's are over before the new one's
// begin. Number 0 stays taken, as it belongs to the root.
CAnimationBucket::~CAnimationBucket() { m_Owner.m_IsBucketUsed[m_nIndex] = m_nIndex == 0; }

void CAnimationBucket::Record(BoneSetupOp_t operation) {
    // Beyond the limit operations are dropped without a word, and the caller isn't told.
    if (m_Owner.m_Operations.size() >= kMostOperations) return;
    // Destination and depth are filled in here for all kinds, so the methods below give only their
    // operands.
    operation.m_nDestBucket = m_nIndex;
    operation.m_nDepth = m_Owner.m_nCallDepth;
    m_Owner.m_Operations.push_back(operation);
}

void CAnimationBucket::Slerp(const CAnimationBucket& source, int weightList, float weight) {
    Record({.m_nKind = BoneSetupOp_t::Slerp,
            .m_nSourceBucket = source.m_nIndex,
            .m_flWeight = weight,
            .m_nWeightList = weightList});
}
void CAnimationBucket::Add(const CAnimationBucket& source, int weightList, float weight) {
    Record({.m_nKind = BoneSetupOp_t::Add,
            .m_nSourceBucket = source.m_nIndex,
            .m_flWeight = weight,
            .m_nWeightList = weightList});
}
void CAnimationBucket::Subtract(const CAnimationBucket& source, int weightList) {
    Record({.m_nKind = BoneSetupOp_t::Subtract, .m_nSourceBucket = source.m_nIndex, .m_nWeightList = weightList});
}
void CAnimationBucket::Scale(float weight) { Record({.m_nKind = BoneSetupOp_t::Scale, .m_flWeight = weight}); }
void CAnimationBucket::Copy(const CAnimationBucket& source) {
    Record({.m_nKind = BoneSetupOp_t::Copy, .m_nSourceBucket = source.m_nIndex});
}
void CAnimationBucket::Blend(const CAnimationBucket& source, float weight) {
    Record({.m_nKind = BoneSetupOp_t::Blend, .m_nSourceBucket = source.m_nIndex, .m_flWeight = weight});
}
void CAnimationBucket::Worldspace(const CAnimationBucket& source, int weightList, float weight) {
    Record({.m_nKind = BoneSetupOp_t::Worldspace,
            .m_nSourceBucket = source.m_nIndex,
            .m_flWeight = weight,
            .m_nWeightList = weightList});
}
void CAnimationBucket::FetchCycle(int sequence, float cycle) {
    Record({.m_nKind = BoneSetupOp_t::FetchCycle, .m_flCycle = cycle, .m_nSequence = sequence});
}
void CAnimationBucket::FetchFrame(int sequence, float frame) {
    Record({.m_nKind = BoneSetupOp_t::FetchFrame, .m_flFrame = frame, .m_nSequence = sequence});
}
void CAnimationBucket::IKLockInPlace(int bone, float weight, float rotationWeight, bool positiveAxis) {
    Record({.m_nKind = BoneSetupOp_t::IKLockInPlace,
            .m_flWeight = weight,
            .m_flRotationWeight = rotationWeight,
            .m_bPositiveAxis = positiveAxis,
            .m_nBone = bone});
}
void CAnimationBucket::IKRestoreAll() { Record({.m_nKind = BoneSetupOp_t::IKRestoreAll}); }
void CAnimationBucket::Transform(const CAnimationBucket& source, const Vector& position, const Quaternion& rotation) {
    Record({.m_nKind = BoneSetupOp_t::Transform,
            .m_nSourceBucket = source.m_nIndex,
            .m_vPosition = position,
            .m_qRotation = rotation});
}

// A number may have been used before, so the recorded Begin makes the pose forget its channels.
// Whether the bucket holds a difference is known only while recording and isn't part of the
// operation.
void CAnimationBucket::Begin(bool isDifference) {
    m_bIsDifference = isDifference;
    Record({.m_nKind = BoneSetupOp_t::Begin});
}

// The called sequence records into this same bucket. The number must be valid, since GetSequence
// is called without a check; AccumulateSequence makes sure of it for the first call.
bool CAnimationBucket::CallSequence(int sequence, float cycle, float weight) {
    int& depth = m_Owner.m_nCallDepth;
    if (!m_Owner.m_pModel || depth > kMostCalls) return false;
    // Recorded before the depth rises, so that it stands above its own operations in the report,
    // one step further left.
    Record({.m_nKind = BoneSetupOp_t::CallSequence, .m_flWeight = weight, .m_flCycle = cycle, .m_nSequence = sequence});
    // The depth limit alone wouldn't help: two calls in each sequence double the number at each
    // level, towards 2 to the power of 64.
    if (m_Owner.m_Operations.size() >= kMostOperations) return true; // two that call each other twice would go on
    ++depth;
    m_Owner.m_pModel->GetSequence(sequence).Record(*this, cycle, weight);
    --depth;
    return true;
}

// --- The setup ------------------------------------------------------------------------------------------

int CBoneSetup::AllocateBucket() {
    const auto free = std::ranges::find(m_IsBucketUsed, false);
    // Taken before push_back, which may make the iterator invalid.
    const int bucket = int(free - m_IsBucketUsed.begin());
    if (free == m_IsBucketUsed.end())
        m_IsBucketUsed.push_back(true);
    else
        *free = true;
    return bucket;
}

// Makes a new or used setup ready for a model. The poses of earlier use stay allocated, and only
// the root is prepared here, as Evaluate prepares the others when it knows the level of detail. A
// debug record has to be set after this call, for it is forgotten here.
void CBoneSetup::Init(const CModel* model) {
    m_pModel = model;
    m_PoseParameters.clear();
    m_flSetupParameter = 0;
    m_Operations.clear();
    // The one entry that is taken is the root's.
    m_IsBucketUsed.assign(1, true);
    m_nCallDepth = 0;
    m_pDebugRecord = nullptr;
    GetPose(0).Prepare(model, 0);
}

// Creates poses as they are asked for. They are held by pointer, so a reference to one stays good
// when a higher number makes the vector grow; Execute holds two at once.
CBoneSetupPose& CBoneSetup::GetPose(int bucket) {
    while (int(m_Poses.size()) <= bucket) m_Poses.push_back(std::make_unique<CBoneSetupPose>());
    return *m_Poses[bucket];
}

void CBoneSetup::BeginSetup(float parameter) {
    m_flSetupParameter = parameter;
    m_nCallDepth = 0;
    // Called for its effect on the pose alone, so that the root has each channel from the start
    // and a Slerp onto it blends instead of copying.
    for (int i = 0; i < m_Poses[0]->GetChannelCount(); ++i) m_Poses[0]->Write(i);
}

void CBoneSetup::BeginSetup(float parameter, std::span<const CTransform> transforms, std::span<const float> morphs) {
    // This comes first, so that the given transforms and morphs replace what it puts there. Bones
    // beyond the span keep it.
    BeginSetup(parameter);
    for (size_t bone = 0; bone < transforms.size(); ++bone) // whichever level of detail comes
        m_Poses[0]->SetBoneTransform(int(bone), transforms[bone]);
    m_Poses[0]->WriteFloatControllers(morphs);
}

float CBoneSetup::GetPoseParameter(int parameter) const {
    // The list of values may be shorter than the model's list of parameters, so its own size is
    // the limit. Anything unknown reads as 0.
    const bool isKnown = m_pModel && parameter >= 0 && parameter < int(m_PoseParameters.size());
    return isKnown ? m_pModel->GetPoseParameterValue(parameter, m_PoseParameters[parameter]) : 0;
}

bool CBoneSetup::AccumulateSequence(int sequence, float cycle, float weight) {
    if (!m_pModel || !m_pModel->GetAnimationData()) return false;
    const bool exists = m_pModel->IsValidSequence(sequence);
    // A sequence of -1 fails silently, while any other number that the model lacks leaves a
    // message.
    if (m_pDebugRecord && (exists || sequence != -1))
        m_pDebugRecord->m_Messages.push_back(
            exists ? CUtlString::CreateFormatted(
                         "Sequence( %s, %.3f ) : %.3f", m_pModel->GetSequence(sequence).GetName(), cycle, weight)
                   : CUtlString::CreateFormatted("Sequence out of range: %d", sequence));
    // The order matters: CallSequence must not be reached with a number that doesn't exist.
    return exists && m_RootBucket.CallSequence(sequence, cycle, weight);
}

// Picks the first level of detail that has all required bones and serves each use asked for, or
// the last level if none does.
int CBoneSetup::ChooseLOD(BoneMask requiredBones, uint32_t usage) const {
    const CModelAnimationData* data = m_pModel ? m_pModel->GetAnimationData() : nullptr;
    if (!data) return 0;
    constexpr uint32_t kForSomeUse = 0x170;
    // With no bones required, and both uses asked for or neither, the search is skipped and the
    // last level taken. Usage 1 without bones still searches, for the first level that has
    // m_bUsageA and one of the flags.
    const bool a = usage & 1, b = usage & 2, last = requiredBones.empty() && a == b;
    for (int i = 0; i < data->m_LODs.Count() && !last; ++i) {
        const CModelAnimationData::LOD_t& lod = data->m_LODs[i];
        bool fits = (!a || lod.m_bUsageA) && (!b || lod.m_bUsageB);
        if (requiredBones.empty()) fits = fits && (lod.m_nFlags & kForSomeUse);
        // The masks may differ in length, so only the words that both have are compared. One
        // required bone among the missing ones rules the level out.
        for (size_t word = 0; word < std::min(requiredBones.size(), lod.m_MissingBones.size()); ++word)
            fits = fits && !(requiredBones[word] & lod.m_MissingBones[word]);
        if (fits) return i;
    }
    return data->m_LODs.Count() - 1;
}

// Does nothing when called a second time without new recordings, because the list is emptied at
// the end.
void CBoneSetup::Evaluate(int lod) {
    if (!m_pModel || m_Operations.empty()) return;
    int buckets = 1;
    // Sources count too, since a bucket may be read that nothing was recorded into.
    for (const BoneSetupOp_t& operation : m_Operations)
        buckets = std::max({buckets, operation.m_nDestBucket + 1, operation.m_nSourceBucket + 1});
    for (int i = 1; i < buckets; ++i) GetPose(i).Prepare(m_pModel, lod);
    // The root only changes its level and isn't prepared again, for it already holds what
    // BeginSetup put there.
    m_Poses[0]->SetLOD(lod);
    for (const BoneSetupOp_t& operation : m_Operations) Execute(operation);
    // Has to come before the list is cleared, which it prints.
    Report();
    m_Operations.clear();
}

void CBoneSetup::Execute(const BoneSetupOp_t& operation) {
    using namespace PoseOperations;
    // The counter is looked up once, at the first call, and kept for all later ones.
    static std::atomic<int64_t>& counter = FindOrCreateCounter("Animation/AccumulatePose");
    ++counter;
    CBoneSetupPose& pose = GetPose(operation.m_nDestBucket);
    const CBoneSetupPose& source = GetPose(operation.m_nSourceBucket);
    const CModelAnimationData* data = m_pModel->GetAnimationData();
    // A list that doesn't exist becomes null, and then Slerp, Add and Subtract leave the pose as
    // it is. Kinds that use no list aren't affected.
    const WeightList* weights = data && data->m_WeightLists.IsValidIndex(operation.m_nWeightList)
                                    ? &data->m_WeightLists[operation.m_nWeightList]
                                    : nullptr;
    const float weight = operation.m_flWeight;
    switch (operation.m_nKind) {
    case BoneSetupOp_t::Slerp: return Slerp(pose, weights, source, weight);
    case BoneSetupOp_t::Add: return Add(pose, weights, source, weight);
    case BoneSetupOp_t::Subtract: return Subtract(pose, weights, source);
    case BoneSetupOp_t::Scale: return Scale(pose, weight);
    case BoneSetupOp_t::Copy: return Copy(pose, source);
    case BoneSetupOp_t::Blend: return Blend(pose, source, weight);
    case BoneSetupOp_t::Worldspace: return Worldspace(pose, weights, source, weight);
    case BoneSetupOp_t::IKLockInPlace:
        return IKLockInPlace(pose, operation.m_nBone, weight, operation.m_flRotationWeight, operation.m_bPositiveAxis);
    case BoneSetupOp_t::IKRestoreAll: return IKRestoreAll(pose);
    case BoneSetupOp_t::FetchCycle: return FetchCycle(pose, operation.m_nSequence, operation.m_flCycle);
    case BoneSetupOp_t::FetchFrame: {
        // Frame 12.25 becomes frame 12 and the fraction 0.25 towards the next.
        const int frame = PoseElement::Truncate(operation.m_flFrame);
        return FetchFrame(pose, operation.m_nSequence, frame, operation.m_flFrame - float(frame));
    }
    case BoneSetupOp_t::CallSequence: return; // its operations follow
    case BoneSetupOp_t::Transform: return Transform(pose, source, operation.m_vPosition, operation.m_qRotation);
    case BoneSetupOp_t::Begin: return pose.ClearPresence();
    }
}

// --- For people -----------------------------------------------------------------------------------------

CUtlString CBoneSetup::Describe(const BoneSetupOp_t& operation) const {
#define ROW(name) #name,
    // Indexed by m_nKind, so the macro must list the names in the order of the enumeration.
    static constexpr const char* kNames[] = {BONE_SETUP_OPERATIONS(ROW)};
#undef ROW
    const CModelAnimationData* data = m_pModel->GetAnimationData();
    // An index out of range gives an empty name, so that a report can be made of operations that
    // do nothing.
    const auto nameIn = [](const auto& list, int i) { return list.IsValidIndex(i) ? list[i].m_sName.Get() : ""; };
    const char* weights = data ? nameIn(data->m_WeightLists, operation.m_nWeightList) : "";
    // For the two fetching kinds m_nSequence counts the clips of the animation data; for
    // CallSequence it counts the model's sequences.
    const char* clip = data ? nameIn(data->m_Clips, operation.m_nSequence) : "";
    const int source = operation.m_nSourceBucket;
    const float weight = operation.m_flWeight;
    const auto text = [](const char* format, auto... values) { return CUtlString::CreateFormatted(format, values...); };

    CUtlString operands;
    switch (operation.m_nKind) {
    case BoneSetupOp_t::Slerp:
    case BoneSetupOp_t::Add:
    case BoneSetupOp_t::Subtract:
    case BoneSetupOp_t::Worldspace: operands = text("%s, %d, %.2f", weights, source, weight); break;
    case BoneSetupOp_t::Scale: operands = text("%.2f", weight); break;
    case BoneSetupOp_t::Copy: operands = text("%d", source); break;
    case BoneSetupOp_t::Blend: operands = text("%d, %.2f", source, weight); break;
    case BoneSetupOp_t::IKLockInPlace:
        operands =
            text("%s, %.2f, %.2f", m_pModel->GetBoneName(operation.m_nBone), weight, operation.m_flRotationWeight);
        break;
    case BoneSetupOp_t::Begin:
    // Without operands there is nothing to put between the brackets, so these skip the common
    // ending.
    case BoneSetupOp_t::IKRestoreAll: return text("%d.%s( )", operation.m_nDestBucket, kNames[operation.m_nKind]);
    case BoneSetupOp_t::FetchCycle: operands = text("%s, %.2f", clip, operation.m_flCycle); break;
    case BoneSetupOp_t::FetchFrame: operands = text("%s, %.1f", clip, operation.m_flFrame); break;
    case BoneSetupOp_t::CallSequence:
        operands =
            text("%s, %.2f, %.2f", m_pModel->GetSequence(operation.m_nSequence).GetName(), operation.m_flCycle, weight);
        break;
    case BoneSetupOp_t::Transform: {
        RadianEulerAngles angles;
        QuaternionToRadianEuler(operation.m_qRotation, angles);
        const Vector& p = operation.m_vPosition;
        // Turns radians into degrees: 1.5708 becomes 90.
        constexpr float kDegrees = 57.2957763671875f;
        operands = text("%d, Vector( %.2f, %.2f, %.2f ), DegreeEuler( %.2f %.2f %.2f )",
                        source,
                        p.x,
                        p.y,
                        p.z,
                        angles.x * kDegrees,
                        angles.y * kDegrees,
                        angles.z * kDegrees);
    }
    }
    return text("%d.%s( %s )", operation.m_nDestBucket, kNames[operation.m_nKind], operands.Get());
}

void CBoneSetup::Report() const {
    const LoggingChannelID_t log = g_BoneSetupLog;
    const bool isLogged = LoggingSystem_IsChannelEnabled(log, LogSeverity::Detail);
    // Formatting all these lines costs time in each evaluation, so it is done only if the log or a
    // record wants them.
    if (!isLogged && !m_pDebugRecord) return;
    // Takes the entries when only the log is wanted, so that the code below needn't ask each time.
    BoneSetupDebugRecord_t unused;
    BoneSetupDebugRecord_t& record = m_pDebugRecord ? *m_pDebugRecord : unused;
    // m_Messages isn't cleared, since AccumulateSequence has already written to it for this
    // evaluation.
    record.m_PoseParameters.clear();
    record.m_Fetched.clear();
    const auto print = [&](const std::string& line) {
        // The line is passed as a value and not as the format, so a percent sign in a name does no
        // harm.
        if (isLogged) LoggingSystem_Log(log, LogSeverity::Detail, "%s\n", line.c_str());
    };

    record.m_sModelName = m_pModel->m_sName;
    print(record.m_sModelName);
    std::string parameters;
    // Stops at the shorter of the two lists, as not all values need to have been given.
    for (int i = 0; i < std::min(m_pModel->m_PoseParameters.Count(), int(m_PoseParameters.size())); ++i) {
        const char* name = m_pModel->m_PoseParameters[i].m_sName.Get();
        record.m_PoseParameters.push_back(CUtlString::CreateFormatted("%s %.3f", name, GetPoseParameter(i)));
        parameters += CUtlString::CreateFormatted("%s%s %.2f", i > 0 ? ", " : "", name, GetPoseParameter(i));
    }
    // Says so when the model has parameters but no values came. A model without any prints
    // nothing.
    if (!m_pModel->m_PoseParameters.empty()) print(parameters.empty() ? "missing all pose parameters" : parameters);

    for (const BoneSetupOp_t& operation : m_Operations) {
        record.m_Operations.push_back(Describe(operation));
        // Two spaces for each level of calls: an operation at depth 2 is moved in by four, after
        // the tab.
        print("\t" + std::string(operation.m_nDepth * 2, ' ') + record.m_Operations.back());
    }
    const CModelAnimationData* data = m_pModel->GetAnimationData();
    for (const BoneSetupOp_t& operation : m_Operations) {
        // Only clips fetched by cycle are listed, and only those that exist. The operations
        // themselves were all printed above.
        if (operation.m_nKind != BoneSetupOp_t::FetchCycle || !data ||
            !data->m_Clips.IsValidIndex(operation.m_nSequence))
            continue;
        const char* clip = data->m_Clips[operation.m_nSequence].m_sName.Get();
        record.m_Fetched.push_back(CUtlString::CreateFormatted("%s (%.2f)", clip, operation.m_flCycle));
        print(CUtlString::CreateFormatted("fetched: %s : %.3f", clip, operation.m_flCycle));
    }
    print("");
}

// --- Used again -----------------------------------------------------------------------------------------

static struct {
    // Guards the vector alone. A setup that has been taken out belongs to its handle and is used
    // without the lock.
    std::mutex mutex;
    std::vector<std::unique_ptr<CBoneSetup>> setups;
} s_Free;

CBoneSetupHandle::CBoneSetupHandle(const CModel* model) {
    {
        // Held only while one is taken from the pool, so that creating and preparing a setup keeps
        // no other thread waiting.
        const std::lock_guard lock(s_Free.mutex);
        if (!s_Free.setups.empty()) {
            // The last one returned is taken first. Moving it out leaves a null pointer behind,
            // which pop_back removes.
            m_pSetup = std::move(s_Free.setups.back());
            s_Free.setups.pop_back();
        }
    }
    if (!m_pSetup) m_pSetup = std::make_unique<CBoneSetup>();
    // Needed for new and used ones alike, as a setup from the pool has no model.
    m_pSetup->Init(model);
}

CBoneSetupHandle::~CBoneSetupHandle() {
    // Drops the model, the recorded operations and the debug record before the setup goes back, so
    // that the pool keeps no pointers to things that may be gone by the next use. The poses stay.
    m_pSetup->Init(nullptr);
    const std::lock_guard lock(s_Free.mutex);
    s_Free.setups.push_back(std::move(m_pSetup));
}
