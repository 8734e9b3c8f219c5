/*
 * Keeps a physics world in step with an open map and writes what falls back into its nodes. Change
 * events merely collect handles in m_Pending; ProcessPendingNodes later turns them into records,
 * one for each path by which a node is seen. Each frame first ends an undone run, then updates the
 * records, and then steps the world in fixed slices and writes moved records back within one chain
 * of undo. Records are kept up to date while nothing runs too, so Start finds the bodies already
 * there. Nodes are held by handle, since they can vanish between frames.
 */
#include "mapdoc/physicspreview/simulation.h"

#include "iface/globals.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/markers/physicspin.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/terrain/detail.h"
#include "mapdoc/terrain/ground.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/resourcedata.h"
#include "morv0/logging.h"
#include "toolmodels/modelinstance.h"

std::unique_ptr<CMapPhysicsSimulation> CMapPhysicsSimulation::Create(CMapDoc& document, uint32_t flags) {
    // A missing library and a world that couldn't be created end the same way: a warning and null.
    std::unique_ptr<IPhysicsWorld> world = g_pPhysics ? g_pPhysics->CreateWorld() : nullptr;
    if (!world) {
        Warning("Nothing can fall in %s: there is no physics library.\n", document.GetFileName());
        return nullptr;
    }
    return std::unique_ptr<CMapPhysicsSimulation>(new CMapPhysicsSimulation(document, std::move(world), flags));
}

// Both listeners hold a bare pointer to this object, so it must stay where it is. The records use
// the world by reference; m_Records is declared after m_pWorld and therefore goes before it.
CMapPhysicsSimulation::CMapPhysicsSimulation(CMapDoc& document, std::unique_ptr<IPhysicsWorld> world, uint32_t flags)
    : m_Document(document), m_nFlags(flags), m_pWorld(std::move(world)),
      m_KeyListener(document.GetEventDispatcher(), kMapNodeAttributeValueChanged,
                    {this,
                     [](void* self, const void* event) {
                         const auto* change = static_cast<const EventMapNodeAttributeValueChanged_t*>(event);
                         static_cast<CMapPhysicsSimulation*>(self)->OnNodeChanged(*change->node);
                     }}),
      m_ScopeListener(document.GetEventDispatcher(), kActiveEditScopeChanged,
                      {this, [](void* self, const void*) { static_cast<CMapPhysicsSimulation*>(self)->Stop(); }}) {
    // Comes last, when the members that the document's calls rely on exist.
    document.SetSimulation(this);
}

// The document lets go before any member is destroyed, so it can't call into a half-destroyed
// simulation.
CMapPhysicsSimulation::~CMapPhysicsSimulation() { m_Document.SetSimulation(nullptr); }

// --- What the user does ---------------------------------------------------------------------------------

void CMapPhysicsSimulation::Start(std::span<CMapNode* const> nodes) {
    // Must come before m_bRuns is set: on the first call, or after a change of map, this calls
    // Stop, which would end the new run at once. It also creates the records that are told to fall
    // below.
    ProcessPendingNodes();
    static int s_nRuns = 0x51000000; // no other chain of undo has such a number
    // Stays the same for the whole run, so that WriteBack's many undo scopes can join, and differs
    // from that of the run before.
    m_nRun = ++s_nRuns;
    m_bRuns = true;
    m_bUndone = false;
    m_flAccumulated = 0;
    m_Falling.clear();
    for (const CMapNode* node : nodes) m_Falling.push_back(node->GetHandle());
    ForEachRecord([this](CMapNodePhysics& record) {
        const CMapNode* node = record.GetNode();
        record.SetFalling(node && ShallFall(*node));
    });
}

// Bodies and records remain, and m_Falling too, but ShallFall says no from here on. May be called
// when nothing runs.
void CMapPhysicsSimulation::Stop() {
    m_bRuns = false;
    ForEachRecord([](CMapNodePhysics& record) { record.SetFalling(false); });
}

bool CMapPhysicsSimulation::ShallFall(const CMapNode& node) const {
    if (!m_bRuns) return false;
    // Tests the list of names, not whether they still exist. If the named nodes have been deleted,
    // nothing falls, rather than everything.
    if (m_Falling.empty()) return !const_cast<CMapNode&>(node).GetMeshNode();
    return std::ranges::any_of(m_Falling, [&](DmElementHandle_t handle) {
        const auto* top = g_pDataModel->GetElement<CMapNode>(handle);
        return top && node.HasAncestor(top);
    });
}

// --- What is there --------------------------------------------------------------------------------------

bool CMapPhysicsSimulation::TakesPart(CMapNode& node) const {
    if (ElementCast<CMapPhysicsPin>(&node)) return false;
    const auto* mesh = ElementCast<CMapMesh>(&node);
    const auto* entity = node.FindAncestorOfType<CMapGameDataNode>();
    if (entity && !entity->IsWorld()) {
        const CFGDClass* gameClass = entity->GetGameClass();
        // A mesh that belongs to an entity is judged by the entity's key, where a missing one
        // counts as 1 and so isn't static. Anything else is judged by its class, and an unknown
        // class isn't static either.
        const bool isStatic = mesh ? entity->GetKeyValueInt("solidity", 1) == 2
                                   : gameClass && gameClass->m_Metadata.GetMemberBool("has_static_mesh");
        if (m_nFlags & ONLY_STATIC && !isStatic) return false;
        // The default of -1 lets entities without the key through; just an explicit 0 keeps them
        // out.
        if (m_nFlags & ONLY_SOLID && entity->GetKeyValueInt("solid", -1) == 0) return false;
    }
    if (mesh) return mesh->GetEffectivePhysicsType() != MapPhysicsType_t::None;
    // A path without collision isn't refused here: it may still take part through a model below.
    if (const auto* path = ElementCast<CMapPath>(&node); path && path->HasStaticCollision()) return true;
    if (ElementCast<CMapSmartProp>(&node) || ElementCast<CMapTerrainGround>(&node) ||
        ElementCast<CMapTerrainDetail>(&node))
        return true;

    const auto* helper = node.FindHelper<CModelHelper>();
    const auto* instance = helper ? dynamic_cast<CBaseToolsModelInstance*>(helper->GetInstance()) : nullptr;
    const CModel* model = instance ? instance->GetModelData() : nullptr;
    const KPhysXAggregateData_t* data = model ? GetResourceData(model->m_hPhysicsData) : nullptr;
    if (!data) return false;
    // A posable model needs either parts or m_pFeModel, and may be an editor model. Others need
    // parts and mustn't be one. The helper can't be null here, as the data was reached through it.
    if (helper->HasFlag(MAPMODEL_POSABLE)) return !data->m_parts.empty() || data->m_pFeModel;
    return !data->m_parts.empty() && !helper->IsEditorModel();
}

void CMapPhysicsSimulation::OnNodeChanged(const CMapNode& node) {
    // Just noted, as many changes may come before the next frame; the set merges repeated ones.
    m_Pending.insert(node.GetHandle());
    CMapNode* parent = node.GetParent(); // may be held by the node, or lead through it
    if (parent && (ElementCast<CMapPhysicsPin>(const_cast<CMapNode*>(&node)) || ElementCast<CMapPath>(parent)))
        m_Pending.insert(parent->GetHandle());
    // Also what has been deleted or locked meanwhile: if it fell on, nothing could be redone.
    m_bUndone |= g_pDataModel->IsUndoing() && ShallFall(node);
}

void CMapPhysicsSimulation::MarkAll() {
    // Nodes that already have records are included even if they are no longer in the map, so that
    // UpdateNode can drop them.
    for (const auto& [node, records] : m_Records) m_Pending.insert(node);
    for (const CMapWorld* world : m_Document.GetAllWorlds())
        for (const CMapNode* node : world->GetAllChildren(MAPWALK_SKIP_WORLDS)) m_Pending.insert(node->GetHandle());
}

// With the changed nodes go those that one sees through them, or saw until now. Of tiles, only what somebody has named
// takes part.
void CMapPhysicsSimulation::MarkWhatInstancesShow() {
    const auto isTile = [](const CMapInstance* instance) { return instance->GetSeenParent() != instance->GetParent(); };
    // Shared by all calls of mark below, so what several instances show needn't be walked again
    // for each.
    std::unordered_set<DmElementHandle_t> marked;
    const auto mark = [&](CMapNode* top) {
        if (!top) return;
        VisitSeenNodes(*top, [&](CMapNode& node, const CMapInstancePath& path, const matrix3x4_t&) {
            const CMapWorld* world = node.GetParentWorld();
            const bool isOfTiles = (world && world->GetParent()) || std::ranges::any_of(path, isTile);
            if (!isOfTiles || m_Records.contains(node.GetHandle())) m_Pending.insert(node.GetHandle());
            return marked.insert(node.GetHandle()).second;
        });
    };
    // Goes through a copy, because mark inserts into m_Pending and that could invalidate its
    // iterators.
    for (const DmElementHandle_t handle : std::vector(m_Pending.begin(), m_Pending.end())) {
        // What was shown before comes first. If an instance turns from A to B, A is marked here
        // and loses its path, then B is marked and remembered below. If the instance was deleted,
        // A is still marked and the entry stays gone.
        if (const auto shown = m_Shown.find(handle); shown != m_Shown.end()) {
            mark(g_pDataModel->GetElement<CMapNode>(shown->second));
            m_Shown.erase(shown);
        }
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        if (!node || !MovesOthers(*node)) continue;
        mark(node);
        const auto* instance = ElementCast<CMapInstance>(node);
        if (!instance || !instance->GetTarget()) continue;
        mark(instance->GetTarget()); // also while it isn't shown: then it is seen nowhere
        m_Shown[handle] = instance->GetTarget()->GetHandle();
    }
}

void CMapPhysicsSimulation::ProcessPendingNodes() {
    const CMapWorld* world = m_Document.GetWorld();
    const DmElementHandle_t map = world ? world->GetHandle() : DmElementHandle_t();
    // The first call with a world counts as another map as well, which is how the records are
    // first filled.
    const bool isOtherMap = std::exchange(m_hMap, map) != map;
    if (isOtherMap) {
        Stop(); // nobody has let anything fall in this one
        m_Shown.clear();
        MarkAll();
    }
    MarkWhatInstancesShow();
    // Deleted nodes and reloaded models are looked for here, whether or not a change was reported.
    for (const auto& [node, records] : m_Records)
        if (!g_pDataModel->GetElement(node) ||
            std::ranges::any_of(records, [](const auto& record) { return record->IsOutOfDate(); }))
            m_Pending.insert(node);
    // Emptied before the updates, so changes that these cause wait for the next call instead of
    // disturbing the loop.
    const std::unordered_set<DmElementHandle_t> pending = std::exchange(m_Pending, {});
    std::vector<DmElementHandle_t> nodes(pending.begin(), pending.end());
    std::ranges::sort(nodes); // the same map falls the same way
    for (const DmElementHandle_t node : nodes) UpdateNode(node);
}

void CMapPhysicsSimulation::UpdateNode(DmElementHandle_t handle) {
    auto* node = g_pDataModel->GetElement<CMapNode>(handle);
    const bool takesPart = node && node->GetMapDoc() == &m_Document && TakesPart(*node);
    const std::vector<CMapInstancePath> paths =
        takesPart ? node->GetInstancePaths(MapPaths::Visible) : std::vector<CMapInstancePath>();
    // Deleted, in another document, taking no part or nowhere visible: in each case the node's
    // records go, and their bodies with them.
    if (paths.empty()) {
        m_Records.erase(handle);
        return;
    }
    Records_t& records = m_Records[handle];
    Records_t before = std::exchange(records, {});
    for (const CMapInstancePath& path : paths) {
        // Records already moved out are null, hence the test. With paths A and B before and B and
        // C now, B's record is kept and its body goes on falling, C gets a new one, and A's is
        // destroyed on return.
        const auto known =
            std::ranges::find_if(before, [&](const auto& record) { return record && record->GetPath() == path; });
        const bool isNew = known == before.end();
        records.push_back(isNew ? std::make_unique<CMapNodePhysics>(*m_pWorld, *node, path) : std::move(*known));
        records.back()->Update();
        // Asked after Update, which gives the record its bodies. Known records keep the state they
        // had; a node that appears during a run joins it here.
        if (isNew) records.back()->SetFalling(ShallFall(*node));
    }
}

std::optional<Vector> CMapPhysicsSimulation::FindBodyPoint(const CMapNode& node, const CMapInstancePath& path,
                                                           const char* body, const Vector& point) const {
    // The point is given in the body's space and returned in the map's. There is no result when
    // the node has no record for exactly this path, or that record has no such body.
    const auto records = m_Records.find(node.GetHandle());
    if (records == m_Records.end()) return {};
    for (const auto& record : records->second)
        if (const IPhysicsBody* found = record->GetPath() == path ? record->FindBody(body) : nullptr)
            return found->GetTransform().TransformPoint(point);
    return {};
}

// --- Steps ----------------------------------------------------------------------------------------------

void CMapPhysicsSimulation::OnFrameUpdate(float elapsed) {
    // Before anything is stepped, or the next WriteBack would overwrite what undo has just
    // restored.
    if (std::exchange(m_bUndone, false)) Stop();
    ProcessPendingNodes();
    const CHistory* history = g_pDataModel->GetActiveHistory();
    const CMapRootElement* root = m_Document.GetActiveRootElement();
    const bool isUsed = !history || (root && history == &root->m_History); // else the steps would be another map's
    if (m_bRuns && isUsed) Step(elapsed);
}

void CMapPhysicsSimulation::Step(float elapsed) {
    constexpr float kStep = 1.0f / 60;
    // At most two steps are owed; the rest of a long frame is dropped. Frames of 0.025 s give one
    // step and leave about 0.0083 s, then two steps. A frame of 0.5 s also gives two, so things
    // fall more slowly than in real time.
    m_flAccumulated = std::min(m_flAccumulated + elapsed, 2 * kStep); // a slow frame doesn't make the next one slower
    // The small addend counts a step that rounding left a hair short. The remainder could then
    // fall just below zero, which the next line prevents.
    const int steps = int(m_flAccumulated * 59.999996f + 0.0001f);
    m_flAccumulated = std::max(m_flAccumulated - float(steps) * kStep, 0.0f);
    for (int i = 0; i < steps; ++i) m_pWorld->Step(kStep);
    if (steps > 0) WriteBack();
}

void CMapPhysicsSimulation::WriteBack() {
    std::vector<std::pair<int, CMapNodePhysics*>> moved; // by how deep they lie in the tree: nodes take others along
    ForEachRecord([&](CMapNodePhysics& record) {
        if (!record.IsFalling()) return;
        int depth = 0;
        // A node without a parent counts 1, its child 2, so parents are written first.
        for (const CMapNode* node = record.GetNode(); node; node = node->GetParent()) ++depth;
        moved.emplace_back(depth, &record);
    });
    std::ranges::stable_sort(moved, {}, &std::pair<int, CMapNodePhysics*>::first);
    std::optional<CUndoScope> undo;
    for (const auto& [depth, record] : moved) {
        // Asked here and not while collecting, because writing a parent may already have brought
        // this node to its place.
        if (!record->HasMoved()) continue;
        // Opened at the first node that has moved, so a step in which everything rests adds
        // nothing to the history.
        if (!undo) {
            undo.emplace("Simulate Physics", nullptr, m_nRun);
            g_pDataModel->KeepOnlyFirstStates();
        }
        record->WriteBackToNode();
    }
}
