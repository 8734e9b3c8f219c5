/*
 * Keeps the operations of an update in blocks of memory and runs them in order. Each step's result
 * goes into a list under the index of the step, so a dynamic handle is an index into that list and
 * can only reach steps that ran before. The use counts from the recipe tell when a pose is asked
 * for the last time: then it is handed over and may be changed in place, where earlier requests
 * share or copy it. Static handles don't touch the list, as their poses are made anew from the
 * graph's cache.
 */
#include "animgraph/poserecipe.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"
#include "reflection/typeinfo.h"

#include <algorithm>

CLASS(CPoseOperation, void)
const Reflection::CTypeInfo& CPoseOperation::GetTypeInfo() const { return Reflection::GetTypeInfo(GetClassInfo()); }

// --- Writing it -----------------------------------------------------------------------------------------

void CPoseRecipe::Reset() {
    // No destructor runs, which Add makes sure is allowed. Operations and copied arrays from
    // before must not be used any more, since the next ones overwrite them.
    m_Steps.clear();
    m_nBlock = m_nUsed = 0;
}

void* CPoseRecipe::Allocate(size_t size, size_t alignment) {
    // What doesn't fit goes to the next block, and the rest of this one stays unused until Reset.
    for (;; ++m_nBlock, m_nUsed = 0) {
        // The extra alignment leaves room for padding, so a new block fits and the loop ends: 5000
        // bytes aligned to 16 get a block of 5016. When the outer vector grows, it moves the inner
        // ones without moving their bytes.
        if (m_nBlock == m_Blocks.size()) m_Blocks.emplace_back(std::max(kBlockSize, size + alignment));
        std::vector<std::byte>& block = m_Blocks[m_nBlock];
        void* place = block.data() + m_nUsed;
        size_t space = block.size() - m_nUsed;
        if (!std::align(alignment, size, place, space)) continue;
        // Counts the padding too: with 10 bytes used in a block that starts aligned, 8 bytes
        // aligned to 8 go to offset 16, and 24 are used.
        m_nUsed = static_cast<std::byte*>(place) - block.data() + size;
        return place;
    }
}

// --- Running it -----------------------------------------------------------------------------------------

CPoseEvaluationContext::CPoseEvaluationContext(const CPoseRecipe& recipe, const CPoseUpdateResources& resources,
                                               const CModel* model, bool readOnly)
    : m_Recipe(recipe), m_Resources(resources), m_pModel(model), m_bReadOnly(readOnly) {}

CSmartPtr<CAnimPose> CPoseEvaluationContext::Execute(CPoseHandle last) {
    const std::span<const CPoseRecipe::Step> steps = m_Recipe.GetSteps();
    // Index 4 runs the five steps 0 to 4, and an index past the end runs them all.
    const size_t count = std::min<size_t>(steps.size(), size_t(last.m_nIndex) + 1);
    m_Results.reserve(count);
    CAnimationGraphVisualizationManager* shown =
        GetUpdateContext() ? GetUpdateContext()->m_pVisualization.Get() : nullptr;
    for (const CPoseRecipe::Step& step : steps.first(count)) {
        if (shown) shown->m_NodePath = step.node;
        CSmartPtr<CAnimPose> pose = step.operation->Execute(*this);
        // The count is copied because TakeResult counts it down, while the recipe must stay as it
        // is for another run.
        m_Results.push_back({std::move(pose), step.useCount});
    }
    if (shown) shown->m_NodePath.m_nCount = 0;
    // No step can have taken this pose, since it joined the list after the last one ran. It is
    // held here before the list is emptied, which a further run needs for its indices to start at
    // 0.
    CSmartPtr<CAnimPose> result = m_Results.empty() ? nullptr : m_Results.back().pose;
    while (!m_Results.empty()) m_Results.pop_back();
    return result;
}

CSmartPtr<CAnimPose> CPoseEvaluationContext::TakeResult(CPoseHandle handle, bool* isLast) {
    *isLast = false;
    if (handle.m_eType != PoseType_t::POSETYPE_DYNAMIC || handle.m_nIndex >= m_Results.size()) return nullptr;
    Result& result = m_Results[handle.m_nIndex];
    // With two uses, the first call leaves 1 and shares the pose, the second leaves 0 and gives it
    // away. One more call than Use was told of gets null.
    if (--result.usesLeft > 0) return result.pose;
    *isLast = true;
    return std::exchange(result.pose, nullptr);
}

CSmartPtr<const CAnimPose> CPoseEvaluationContext::GetPose(CPoseHandle handle) {
    if (!handle.IsValid()) return nullptr;
    if (handle.m_eType == PoseType_t::POSETYPE_STATIC) return MakeStaticPose(handle);
    bool isLast;
    return TakeResult(handle, &isLast);
}

CSmartPtr<CAnimPose> CPoseEvaluationContext::GetWritablePose(CPoseHandle handle) {
    // Made for this call alone, so it needs no copy before it is changed.
    if (handle.m_eType == PoseType_t::POSETYPE_STATIC && handle.IsValid()) return MakeStaticPose(handle);
    bool isLast;
    CSmartPtr<CAnimPose> pose = TakeResult(handle, &isLast);
    if (!pose) return AllocateBindPose();
    // The last use isn't enough: an operation may still hold the same pose from an earlier
    // GetPose, and would see it change.
    if (isLast && pose->GetRefCount() == 1) return pose; // nobody else has it
    CSmartPtr<CAnimPose> copy = AllocatePose();
    *copy = *pose;
    return copy;
}

CSmartPtr<CAnimPose> CPoseEvaluationContext::MakeStaticPose(CPoseHandle handle) {
    const CCachedPose* cached = GetCachedPose(handle);
    CSmartPtr<CAnimPose> pose = AllocateBindPose(); // which bones keep that the file says nothing of
    if (!cached) return pose;
    // If the LOD has 60 bones and the file 40, the last 20 stay in the bind pose; if the file has
    // 80, only 60 are copied.
    const size_t bones = std::min<size_t>(pose->GetLODBoneCount(), cached->m_transforms.size());
    std::copy_n(cached->m_transforms.begin(), bones, pose->WriteLocalTransforms().begin());
    if (AreMorphsWanted()) {
        const size_t morphs = std::min(pose->GetMorphWeights().size(), size_t(cached->m_morphWeights.size()));
        std::copy_n(cached->m_morphWeights.begin(), morphs, pose->WriteMorphWeights().begin());
    }
    return pose;
}

CSmartPtr<CAnimPose> CPoseEvaluationContext::AllocatePose() {
    CSmartPtr<CAnimPose> pose = m_Resources.m_pPool->Take();
    pose->SetLOD(m_Resources.m_pSettings ? m_Resources.m_pSettings->m_nLOD : 0);
    return pose;
}

CSmartPtr<CAnimPose> CPoseEvaluationContext::AllocateBindPose() {
    CSmartPtr<CAnimPose> pose = AllocatePose();
    pose->SetToBindPose();
    return pose;
}

const CCachedPose* CPoseEvaluationContext::GetCachedPose(CPoseHandle handle) const {
    const CStaticPoseCache* cache = m_Resources.m_pGraph ? m_Resources.m_pGraph->m_pStaticPoseCache.Get() : nullptr;
    return cache ? cache->GetCachedPose(handle) : nullptr;
}

float CPoseEvaluationContext::GetTime() const {
    return m_Resources.m_pSettings ? float(m_Resources.m_pSettings->m_flNextAnimTime) : 0;
}
float CPoseEvaluationContext::GetTimeSincePose() const {
    return m_Resources.m_pSettings ? m_Resources.m_pSettings->m_flTimeSincePose : 0;
}
const CTransform& CPoseEvaluationContext::GetWorldTransform() const {
    // Static, because the caller gets a reference that must outlive the call.
    static const CTransform identity;
    return m_Resources.m_pSettings ? m_Resources.m_pSettings->m_finalLocalToWorld : identity;
}
