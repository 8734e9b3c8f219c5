// What a document puts off until the next frame.

#include "iface/globals.h"
#include "iface/physics.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/nodetypes.h"
#include "morv0/threads.h"

// Works off what has piled up since the last frame, in an order where later steps see the results
// of earlier ones: followers and visibility first, then the simulation, generated content and
// cloth, then those who listen to bounds, and the view last. Without a world it ends after the
// simulation.
void CMapDoc::FrameUpdate(float elapsed) {
    ProcessNotifyList();
    FollowOptions();
    m_pEditScopes->TellChanges();
    if (m_bRefreshAllVisibility) UpdateAllVisibility();
    // The queue is taken out first, so nodes that are queued during the refresh wait for the next
    // frame. Handles whose element has ended give null and are passed over.
    for (const DmElementHandle_t handle : std::exchange(m_VisibilityQueue, {}))
        if (auto* node = g_pDataModel->GetElement<CMapNode>(handle)) RefreshNodeVisibilityTree(node);
    FlushVisibilityChanges();

    if (m_pSimulation) m_pSimulation->OnFrameUpdate(elapsed);
    CMapWorld* world = GetWorld();
    if (!world) return;
    // Asked before each of the two bounds updates, so that changes from before this frame's
    // generation count as well as those that generation and cloth have made.
    bool hasChanged = world->m_Bounds != CMapNode::Dirty::None;
    world->UpdateBounds();
    for (int i = 0; i < 2; ++i) UpdateDirtyProceduralObjects(); // terrain may follow what the first one has changed
    if (m_pClothWorld) m_pClothWorld->Step(0);                  // only the simulation moves cloth by itself
    hasChanged |= world->m_Bounds != CMapNode::Dirty::None;
    world->UpdateBounds();
    ShowStoredLight();
    DispatchDirtyRegions();
    // Services are called only in frames where bounds had changed, but the view in each frame that
    // has a world.
    for (const auto& service : m_Services)
        if (service && hasChanged) service->OnFrameUpdate();
    if (m_pView) m_pView->OnFrameUpdate(elapsed);
}

void CMapDoc::ShowStoredLight() {
    const CDisableUndo disableUndo; // the user has done nothing
    const auto show = GetMapDocTypes().showStoredLight;
    // The exchange stands first, so the request is used up even if there is no function to call or
    // the document isn't interactive.
    if (std::exchange(m_bShowStoredLight, false) && show && !HasFlag(MAPDOC_NOT_INTERACTIVE)) show(*this);
}

// Changes are kept only while somebody listens. One valid box is enough: a node that has just
// appeared has no box before, and one that has gone has none after.
void CMapDoc::AddBoundsChange(const MapBoundsChange_t& change) {
    const bool isAnywhere = change.before.IsValid() || change.after.IsValid();
    if (!m_BoundsListeners.empty() && isAnywhere) m_BoundsChanges.push_back(change);
}

// The list is taken out first, so changes that listeners cause go into the next dispatch. A node
// that moved gives two dirty boxes, and so touches regions at its old place and at its new one.
void CMapDoc::DispatchDirtyRegions() {
    const std::vector<MapBoundsChange_t> changes = std::exchange(m_BoundsChanges, {});
    if (changes.empty()) return;
    std::vector<AABB_t> dirty;
    for (const MapBoundsChange_t& change : changes)
        for (const AABB_t& box : {change.before, change.after})
            if (box.IsValid()) dirty.push_back(box);
    // Goes through a copy, so a listener may add or remove listeners during its call without
    // breaking the loop.
    for (IBoundingBoxChangeListener* listener : std::vector(m_BoundsListeners)) {
        listener->OnBoundsChanged(changes);
        std::vector<AABB_t> regions;
        listener->GetRegionsOfInterest(regions);
        // The index refers to the list the listener has just filled. A region is told at most once
        // in a dispatch, however many boxes meet it.
        for (size_t i = 0; i < regions.size(); ++i)
            if (std::ranges::any_of(dirty, [&](const AABB_t& box) {
                    return regions[i].IntersectsBox(box.m_vMinBounds, box.m_vMaxBounds);
                }))
                listener->OnRegionTouched(i);
    }
}

std::shared_ptr<IPhysicsWorld> CMapDoc::GetClothWorld() {
    // The world is made at the first request and shared from then on. Without a root or physics
    // the result is null, and a later call tries again.
    if (m_pClothWorld || !m_pRoot || !g_pPhysics) return m_pClothWorld;
    m_pClothWorld = g_pPhysics->CreateWorld();
    if (m_pClothWorld) m_pClothWorld->SetDebugName("MapDoc Cloth World");
    return m_pClothWorld;
}

void CMapDoc::AddPerFrameObject(CMapNode* node) { m_PerFrameObjects.Add(node->GetHandle()); }

// --- Nodes that follow others ---------------------------------------------------------------------------

void CMapDoc::AddToNotifyList(CMapNode* node, MapNodeChange_t change) { m_NotifyList.Add({node->GetHandle(), change}); }

// What these nodes change now is told in the next frame, so that circles come to an end.
void CMapDoc::ProcessNotifyList() {
    for (const auto& [handle, change] : std::exchange(m_NotifyList, {})) {
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        if (!node) continue;
        // A copy, as a follower may change whom it depends on while it is being told.
        for (const DmElementHandle_t dependent : std::vector(node->m_DependentNodes))
            if (auto* follower = g_pDataModel->GetElement<CMapNode>(dependent))
                follower->OnNodeItDependsOnChanged(node, change);
    }
}

// --- Generated content ----------------------------------------------------------------------------------

bool CMapDoc::AddProceduralNode(CMapNode* node) {
    // False means that the node wasn't queued, because updates are switched off.
    if (m_bProceduralUpdates) m_ProceduralNodes.push_back(node->GetHandle());
    return m_bProceduralUpdates;
}

void CMapDoc::UpdateDirtyProceduralObjects() {
    // Terrain gets its ground first, on which the rest may stand.
    const auto findNode = [this](DmElementHandle_t handle) {
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        return node && node->GetMapDoc() == this ? node : nullptr;
    };
    // Also a copy, since a node may register others while it updates. Nodes that have ended or
    // left this document are not updated, and are dropped from the set afterwards.
    for (const DmElementHandle_t handle : std::vector(m_PerFrameObjects.begin(), m_PerFrameObjects.end()))
        if (CMapNode* node = findNode(handle)) node->OnFrameUpdate();
    m_PerFrameObjects.RemoveIf([&](DmElementHandle_t handle) { return !findNode(handle); });
    std::vector<std::unique_ptr<IMapProceduralJob>> jobs;
    for (const DmElementHandle_t handle : std::exchange(m_ProceduralNodes, {})) {
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        // The flag makes a node that is queued twice create its jobs once. It is cleared before
        // the jobs are created, so the node can be queued again from then on.
        if (!node || !node->m_bProceduralUpdateQueued) continue;
        node->m_bProceduralUpdateQueued = false;
        node->CreateProceduralUpdateJobs(jobs);
    }
    for (const auto& job : jobs) job->Prepare();
    // Jobs may run at the same time here, so Execute must not touch what another job uses. Prepare
    // and Finish run one after another in the order of creation, which makes them the place for
    // work on shared data.
    ParallelFor(jobs.size(), [&](size_t i) { jobs[i]->Execute(); });
    for (const auto& job : jobs) job->Finish();
}
