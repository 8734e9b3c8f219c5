/*
 * Shows a tile list as nodes of the map and keeps the two in step. After Init has named parent and
 * owner, ShowList or SetList takes a list, and Realize reuses, makes or removes
 * CMapPrefabSubInstance nodes so that node i shows entry i, the tile being entry 0. New nodes get
 * no position from Realize, so Place has to follow. Visibility, selection, tint and highlight are
 * remembered here for nodes that are made later. CollapseToGroup copies what is seen into ordinary
 * nodes. CTileWorld holds a world of its own and passes its hits, bounds and ray tracing geometry
 * on to an owner.
 */
#include "mapdoc/tileinstances/tileinstanceset.h"

#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/hittest.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/proxies/proxy.h"
#include "mapdoc/tiles/tile.h"
#include "mapdoc/worldraytrace.h"

CTileInstanceSet& CTileInstanceSet::operator=(CTileInstanceSet&& other) noexcept {
    if (this == &other) return *this;
    // The nodes shown so far must go before their handles are overwritten, or nobody would remove
    // them any more.
    RemoveNodes();
    m_hParent = other.m_hParent;
    m_hOwner = other.m_hOwner;
    m_nSet = other.m_nSet;
    m_List = std::move(other.m_List);
    // Leaves the other set without handles, so that it can't remove nodes that belong to this one
    // now.
    m_Nodes = std::exchange(other.m_Nodes, {});
    m_Bounds = other.m_Bounds;
    m_TintColor = other.m_TintColor;
    m_nSelectionState = other.m_nSelectionState;
    m_nHighlighted = other.m_nHighlighted;
    m_bVisible = other.m_bVisible;
    return *this;
}

void CTileInstanceSet::Init(CMapNode* parent, CMapNode& owner, int set) {
    const DmElementHandle_t handle = parent ? parent->GetHandle() : DmElementHandle_t();
    // The nodes are children of the old parent and can't stay when it changes. The list is kept,
    // and the next Realize makes them again below the new one.
    if (handle != m_hParent) RemoveNodes();
    m_hParent = handle;
    m_hOwner = owner.GetHandle();
    m_nSet = set;
}

// --- What is shown --------------------------------------------------------------------------------------

CUtlVector<CMapPrefabSubInstance*> CTileInstanceSet::GetNodes() const {
    // An element that is gone leaves a null in its slot, so that indices still match those of the
    // list. Callers have to test each one.
    CUtlVector<CMapPrefabSubInstance*> nodes;
    for (const DmElementHandle_t handle : m_Nodes)
        nodes.push_back(g_pDataModel->GetElement<CMapPrefabSubInstance>(handle));
    return nodes;
}

// Null when nothing is shown, and also while the first node has no target, for instance because
// the prefab's map isn't loaded.
CMapNode* CTileInstanceSet::GetTileNode() const {
    const auto* first = m_Nodes.empty() ? nullptr : g_pDataModel->GetElement<CMapPrefabSubInstance>(m_Nodes[0]);
    return first ? first->GetTarget() : nullptr;
}

CMapTile* CTileInstanceSet::GetTile() const { return ElementCast<CMapTile>(GetTileNode()); }

// The meshes belong to the tile set's map and are the same objects wherever the tile is seen. Only
// the ids tell this place from the others, and what is stored for one place is found by them.
std::vector<ShownMesh_t> CTileInstanceSet::GetMeshes() const {
    std::vector<ShownMesh_t> meshes;
    for (CMapPrefabSubInstance* tile : GetNodes()) {
        if (!tile) continue;
        VisitSeenNodes(*tile, [&](CMapNode& node, const CMapInstancePath& path, const matrix3x4_t& toWorld) {
            if (auto* mesh = ElementCast<CMapMeshBase>(&node)) {
                matrix3x4_t place;
                ConcatTransforms(toWorld, mesh->GetTransformMatrix(), place);
                meshes.push_back({mesh, GetInstanceIDs(path), place});
            }
            return true;
        });
    }
    return meshes;
}

std::vector<ShownModel_t> CTileInstanceSet::GetModels() const {
    std::vector<ShownModel_t> models;
    if (!g_pMapModelFactory) return models; // nobody shows them
    for (CMapPrefabSubInstance* tile : GetNodes()) {
        if (!tile) continue;
        VisitSeenNodes(*tile, [&](CMapNode& node, const CMapInstancePath& path, const matrix3x4_t&) {
            const auto* helper = node.FindHelper<CModelHelper>();
            if (helper && helper->GetInstance())
                models.push_back({helper->GetInstance(), FormatNodeIDPath(path, node)});
            return true;
        });
    }
    return models;
}

static CMapNode* FindTileNode(const CMapTileObject* object, int id) {
    const CMapWorld* world = object ? object->GetTargetWorld() : nullptr;
    return world ? world->FindNodeByID(id) : nullptr;
}

// Chooses anew, with the given list as the former one; only the id of its first entry decides
// which tile it is. Returns false and changes nothing if the object's map doesn't have that node.
bool CTileInstanceSet::ShowList(const TileInstanceList_t& list, CMapTileObject* object, const TilePlace_t& place,
                                CUniformRandomStreamImpl* random) {
    CMapNode* tile = list.instances.empty() ? nullptr : FindTileNode(object, list.instances[0].nodeID);
    if (!tile) return false;
    // The builder returns a list that isn't suppressed, so the flag has to be carried over by
    // hand.
    const bool isSuppressed = m_List.isSuppressed;
    m_List = BuildTileInstanceList(*tile, place, list, random);
    m_List.isSuppressed = isSuppressed;
    Realize(object);
    return true;
}

// Takes the list as it is, including its suppressed flag, and makes no choices. ShowList is the
// one that chooses.
void CTileInstanceSet::SetList(const TileInstanceList_t& list, CMapTileObject* object) {
    m_List = list;
    Realize(object);
}

// The list survives while its nodes are removed, so the same choices come back afterwards. The
// nodes are new then and need Place.
void CTileInstanceSet::SetSuppressed(bool suppressed, CMapTileObject* object) {
    if (m_List.isSuppressed == suppressed) return;
    m_List.isSuppressed = suppressed;
    Realize(object);
}

// The suppressed flag and the map index outlast this.
void CTileInstanceSet::Clear() {
    m_List.instances.clear();
    m_List.nameChoices.clear();
    RemoveNodes();
}

static void RemoveNode(DmElementHandle_t handle) {
    auto* node = g_pDataModel->GetElement<CMapNode>(handle);
    if (!node) return; // it went with its parent
    if (node->GetParent()) node->GetParent()->RemoveChild(node);
    g_pDataModel->DestroyElement(handle);
}

// Has to run while the nodes are still there, since GetMeshes and GetModels find the entries by
// walking through them. The data sits on shared meshes and models and would otherwise remain after
// the nodes.
void CTileInstanceSet::ForgetLook() const {
    for (const ShownMesh_t& shown : GetMeshes()) {
        // Asked before the removal, so that only meshes that looked different here are drawn anew.
        const bool hadLook = shown.mesh->FindInstanceData(shown.id);
        shown.mesh->RemoveInstanceData(shown.id);
        if (hadLook) shown.mesh->InvalidateRenderables();
    }
    for (const ShownModel_t& shown : GetModels()) shown.model->SetReplacedMaterials(shown.view.c_str(), {});
}

void CTileInstanceSet::RemoveNodes() {
    // The data model may be gone already, and its elements with it.
    if (!g_pDataModel) return;
    ForgetLook();
    const CDisableUndo disableUndo;
    // The member is emptied before the first node goes, so whatever is called during the removal
    // finds no half-removed set.
    for (const DmElementHandle_t node : std::exchange(m_Nodes, {})) RemoveNode(node);
    m_Bounds = {};
}

// Nodes that are there show something else now.
void CTileInstanceSet::Realize(CMapTileObject* object) {
    auto* parent = g_pDataModel->GetElement<CMapNode>(m_hParent);
    if (!parent) return;
    if (object) m_List.tileSetMapIndex = object->m_nTileSetMapIndex;
    if (!object || m_List.isSuppressed) return RemoveNodes();
    const CDisableUndo disableUndo;
    while (m_Nodes.size() > m_List.instances.size()) {
        RemoveNode(m_Nodes.back());
        m_Nodes.pop_back();
    }
    for (size_t i = 0; i < m_List.instances.size(); ++i) {
        // Null for entries beyond the present nodes, and also for a node that was destroyed
        // elsewhere, whose slot is then filled again below.
        auto* node = i < m_Nodes.size() ? g_pDataModel->GetElement<CMapPrefabSubInstance>(m_Nodes[i]) : nullptr;
        const bool isNew = !node;
        if (isNew) {
            node = g_pDataModel->CreateElement<CMapPrefabSubInstance>("", parent->GetFileId());
            node->SetOwner(m_hOwner, m_nSet, int(i));
        }
        node->m_nTargetNodeID = m_List.instances[i].nodeID;
        node->m_TargetPrefab = object;
        // Setting the same number and prefab again changes no attribute and so wouldn't resolve
        // anything by itself.
        if (!isNew) node->ResolveTarget(); // the number may be another map's
        if (!isNew) continue;
        parent->AddChild(node);
        node->SetVisible(m_bVisible);
        node->SetSelectionState(m_nSelectionState);
        i < m_Nodes.size() ? void(m_Nodes[i] = node->GetHandle()) : m_Nodes.push_back(node->GetHandle());
    }
    // Needed for the whole set, as new nodes have neither yet and the highlight depends on the
    // paths of the new list.
    ApplyTint();
    ApplyHighlight();
}

// --- Where ----------------------------------------------------------------------------------------------

static matrix3x4_t MakeMatrix(const QAngle& angles, const Vector& origin) {
    matrix3x4_t matrix;
    AngleMatrixWithPosition(angles, origin, matrix);
    return matrix;
}
// The right factor is applied first, so a * b takes a point through b and then through a.
static matrix3x4_t operator*(const matrix3x4_t& a, const matrix3x4_t& b) {
    matrix3x4_t product;
    ConcatTransforms(a, b, product);
    return product;
}
// Only for rotations with a translation; a scaled matrix would need a full inverse.
static matrix3x4_t Invert(const matrix3x4_t& matrix) {
    matrix3x4_t inverse;
    MatrixInvertRigid(matrix, inverse);
    return inverse;
}

// The place of a rigid thing on a bent tile: its origin follows, and so do its axes as far as they stay at right
// angles.
static matrix3x4_t BendPlace(const TileDeformFrame_t& frame, const matrix3x4_t& place) {
    const Vector origin = place.Position();
    Vector points[3] = {origin, origin + place.Column(0), origin + place.Column(1)};
    DeformPoints(frame, g_MatrixIdentity, g_MatrixIdentity, points);
    Vector x = VectorNormalized(points[1] - points[0]);
    // Mirroring reverses the handedness. If x becomes (-1, 0, 0) and y stays (0, 1, 0), their
    // cross product points down; with x turned round, z is (0, 0, 1) again.
    if (frame.isMirrored) x = -x;
    const Vector z = VectorNormalized(CrossProduct(x, VectorNormalized(points[2] - points[0])));
    const Vector y = VectorNormalized(CrossProduct(z, x));
    matrix3x4_t bent;
    MatrixInitialize(bent, points[0], x, y, z);
    return bent;
}

// Puts each node where its entry belongs and collects the bounds. Without a frame the tile stands
// at tileMatrix and the parts at placeMatrix * bending * rigid. With one, tileMatrix isn't used:
// everything is relative to placeMatrix, parts that bend get a deformation, and rigid ones only
// follow the face.
void CTileInstanceSet::Place(const matrix3x4_t& tileMatrix, const matrix3x4_t& placeMatrix,
                             const TileDeformFrame_t* frame) {
    if (!GetTileNode()) return;
    const CDisableUndo disableUndo;
    m_Bounds = {};
    for (size_t i = 0; i < m_Nodes.size(); ++i) {
        auto* node = g_pDataModel->GetElement<CMapPrefabSubInstance>(m_Nodes[i]);
        if (!node) continue;
        const TileInstance_t& instance = m_List.instances[i];
        const matrix3x4_t bending = MakeMatrix(instance.bendingAngles, instance.bendingOrigin);
        const matrix3x4_t rigid = MakeMatrix(instance.rigidAngles, instance.rigidOrigin);
        matrix3x4_t place = i == 0 ? tileMatrix : placeMatrix * bending * rigid;
        std::shared_ptr<const TileDeformation_t> bent; // null: it is rigid
        if (frame) {
            // Only the bending part of the way follows the face. What comes after the first rigid
            // proxy is added unbent, so it keeps its arrangement.
            const matrix3x4_t onFace = i == 0 ? g_MatrixIdentity : BendPlace(*frame, bending) * rigid;
            place = placeMatrix * onFace;
            const CMapNode* target = node->GetTarget();
            // The first matrix takes points from the target's map into the unbent tile. The last
            // one cancels the node's own place: placeMatrix * onFace * Invert(onFace) leaves just
            // placeMatrix, so bent points aren't moved by onFace a second time.
            if (instance.bends && target)
                bent = std::make_shared<TileDeformation_t>(
                    TileDeformation_t{*frame,
                                      bending * rigid * target->GetInverseTransformMatrix(),
                                      target->GetTransformMatrix() * Invert(onFace)});
        }
        // Passed on even when null, which takes away the bending of an earlier call.
        node->SetDeformation(std::move(bent));
        QAngle angles = MatrixAngles(place);
        // Keeps the yaw only: (10, 90, 5) becomes (0, 90, 0).
        if (instance.staysUpright) angles = {0, angles.y, 0};
        node->SetOriginAndAngles(place.Position(), angles);
        // The node has just moved, so its bounds must be renewed before they are added.
        node->UpdateBounds();
        m_Bounds.AddBox(node->GetWorldBounds());
    }
}

// --- How ------------------------------------------------------------------------------------------------

void CTileInstanceSet::SetVisible(bool visible) {
    if (m_bVisible == visible) return;
    m_bVisible = visible;
    for (CMapPrefabSubInstance* node : GetNodes())
        if (node) node->SetVisible(visible);
}

void CTileInstanceSet::SetSelectionState(int state) {
    if (m_nSelectionState == state) return;
    m_nSelectionState = state;
    for (CMapPrefabSubInstance* node : GetNodes())
        if (node) node->SetSelectionState(state);
}

void CTileInstanceSet::SetTintColor(const Color& color) {
    if (m_TintColor == color) return;
    m_TintColor = color;
    ApplyTint();
}

// The owner's colour is read at this moment and multiplied with the set's own. A missing owner
// leaves the set's colour alone.
void CTileInstanceSet::ApplyTint() {
    const auto* owner = g_pDataModel->GetElement<CMapNode>(m_hOwner);
    const Color color = owner ? MultiplyColors(owner->GetRenderColor(), m_TintColor) : m_TintColor;
    for (CMapPrefabSubInstance* node : GetNodes())
        if (node) node->Set(&CMapInstance::m_TintColor, color);
}

// The index refers to the list. It is kept when the list changes and then applies to whatever
// entry has that position; one out of range, such as -1, highlights nothing.
void CTileInstanceSet::SetHighlightedInstance(int instance) {
    m_nHighlighted = instance;
    ApplyHighlight();
}

// Highlights the chosen entry and all that is shown inside it, which are those whose paths begin
// with its path. For {12}, the paths {12} and {12, 5, 8} match and {13} doesn't. Entry 0 has an
// empty path and so matches everything.
void CTileInstanceSet::ApplyHighlight() {
    const std::vector<TileInstance_t>& list = m_List.instances;
    const TileInstance_t* top =
        m_nHighlighted >= 0 && size_t(m_nHighlighted) < list.size() ? &list[size_t(m_nHighlighted)] : nullptr;
    for (size_t i = 0; i < m_Nodes.size(); ++i)
        if (auto* node = g_pDataModel->GetElement<CMapPrefabSubInstance>(m_Nodes[i]))
            node->SetHighlighted(top && std::ranges::mismatch(top->path, list[i].path).in1 == top->path.end());
}

// --- As nodes of the map --------------------------------------------------------------------------------

// Instances repeat what stands elsewhere, which can't bend in several ways.
static void CollapseInstances(const CMapNode& top) {
    // Collected before anything changes, as collapsing alters the tree that is being walked.
    // Handles are used because an earlier collapse may take a later instance with it, and the
    // lookup then skips it.
    std::vector<DmElementHandle_t> instances;
    for (const CMapInstance* instance : top.GetAllChildrenOfType<CMapInstance>(MAPWALK_SKIP_WORLDS))
        if (instance->GetInstanceKind() == MapInstanceKind::Regular && !instance->GetBuildInfo().mustExistAtRuntime)
            instances.push_back(instance->GetHandle());
    for (const DmElementHandle_t handle : instances)
        if (auto* instance = g_pDataModel->GetElement<CMapInstance>(handle))
            if (const CMapNode* group = instance->CollapseToGroup()) CollapseInstances(*group);
}

// In the space in which the deformation begins, as renderers do it.
static void Bend(const CMapNode& top, const TileDeformation_t& bend) {
    CollapseInstances(top);
    for (CMapMeshBase* mesh : top.GetAllChildrenOfType<CMapMeshBase>(MAPWALK_SKIP_WORLDS)) {
        // Points are kept in the space of their mesh, so its transform is added on the way in and
        // its inverse on the way out.
        const matrix3x4_t intoTile = bend.intoTile * mesh->GetTransformMatrix(),
                          back = mesh->GetInverseTransformMatrix() * bend.back;
        CPolygonMeshChangeGuard change(mesh->GetPolyMesh(), "Bend");
        change.Scope().SetUserMode(MAPMESH_WHOLE_EDIT);
        Reshape(mesh->GetPolyMesh(),
                [&](std::span<Vector> points) { DeformPoints(bend.frame, intoTile, back, points); });
    }
}

// What the file has for a part of the tile at this place, such as its baked light, it has for the copy, too.
static void CopyStoredData(CMapInstance& shownBy, const CMapNode::CloneMap& copies) {
    CMapRootElement* root = shownBy.GetMapDoc()->GetRootElement();
    // Taken before the loop, so that the entries added in it aren't visited themselves.
    const int count = root ? root->m_NodeInstanceData.Count() : 0;
    if (count == 0) return;
    const std::string start = FormatFullIDPath({shownBy.GetSeenParent(), {}}) + "."; // few are in the same mesh
    std::unordered_map<std::string, CMapNode*> places;
    for (int i = 0; i < count; ++i) {
        const CDmElement* data = root->m_NodeInstanceData.GetElement(i);
        if (!data || !std::string_view(data->GetName()).starts_with(start)) continue;
        // The table is filled at the first entry that matches the prefix; often there is none, and
        // the paths needn't be formatted.
        if (places.empty())
            for (const auto& [source, copy] : copies)
                places[FormatFullIDPath({const_cast<CMapNode*>(source), {&shownBy}})] = copy;
        const auto place = places.find(data->GetName());
        CDmElement* copy = place == places.end() ? nullptr : data->Copy(DmTraversalDepth_t::NotNeverFollow);
        if (!copy) continue;
        copy->SetName(FormatFullIDPath({place->second, {}}).c_str());
        root->m_NodeInstanceData.AddToTail(copy->GetHandle());
    }
}

// CollapseToGroup writes this key and GetMapOfCopiedTile reads it.
static constexpr const char* kMapOfCopiedTile = "copiedFromTileSetMap";

const char* GetMapOfCopiedTile(const CMapNode& node) {
    return node.GetValue<CUtlSymbolLarge>(kMapOfCopiedTile).String();
}

// Makes one group with a part for each node that has something to copy, and returns null if
// nothing is left. The set itself doesn't change and goes on showing its nodes. Each part is
// filled and bent at the target's place in its own map and is moved to the node's place last.
CMapNode* CTileInstanceSet::CollapseToGroup(CMapNode& parent, CUtlVector<CMapNode*>* parts) const {
    CMapDoc* document = parent.GetMapDoc();
    if (!document || !m_bVisible || !GetTileNode()) return nullptr;
    CMapNode* group = document->CreateNodeOfType("CMapGroup", "", &parent);
    if (!group) return nullptr;
    group->SetOriginAndAngles(parent.GetOrigin(), parent.GetAngles());
    // The first node exists, as GetTileNode has found its target above.
    if (const CMapPrefab* map = GetNodes()[0]->m_TargetPrefab; map && !document->IsFullEditorDocument())
        group->SetValue(kMapOfCopiedTile, map->GetTargetMapPath());
    const std::vector<ShownMesh_t> meshes = GetMeshes();
    for (CMapPrefabSubInstance* node : GetNodes()) {
        CMapNode* target = node ? node->GetTarget() : nullptr;
        if (!target) continue;
        // What proxies show has entries of its own.
        CUtlVector<CMapNode*> content;
        // Of a tile only the children are copied, since the tile node itself has no use outside of
        // its tile set.
        if (ElementCast<CMapTile>(target))
            content = target->GetChildNodes();
        else
            content.push_back(target);
        CMapNode* part = document->CreateNodeOfType("CMapGroup", "", group);
        part->SetOriginAndAngles(target->GetOrigin(), target->GetAngles());
        CMapNode::CloneMap copies;
        document->CloneObjects(content, part, CMapDoc::CLONE_SKIP_HIDDEN | CMapDoc::CLONE_KEEP_VALUES, &copies);
        for (CMapNode* copy : part->GetAllChildren(MAPWALK_SKIP_WORLDS))
            copy->ClearVariableBindings(); // to variables of the tile set's map
        std::vector<int> id;
        node->AppendIDs(id);
        for (const ShownMesh_t& shown : meshes) { // as it looks here
            // Ids are compared because the same mesh may be seen several times. Only meshes
            // directly in this node match; those in nested instances have longer ids.
            const MeshInstanceData_t* look = shown.id == id ? shown.mesh->FindInstanceData(id) : nullptr;
            const auto copy = look ? copies.find(shown.mesh) : copies.end();
            if (copy != copies.end()) static_cast<CMapMeshBase*>(copy->second)->ApplyInstanceData(*look);
        }
        // Goes before the test for emptiness, so that a part with nothing but proxies is dropped
        // as well.
        for (CMapNode* copy : part->GetAllChildrenOfType<CMapProxy>()) document->DeleteNode(copy, false);
        if (part->GetChildNodes().empty()) {
            document->DeleteNode(part, false);
            continue;
        }
        CopyStoredData(*node, copies);
        TintNodesBelow(*part, node->m_TintColor);
        if (const TileDeformation_t* bend = node->GetDeformation()) Bend(*part, *bend);
        // Moves the part as an edit, so that its content comes along from the target's place to
        // the node's.
        part->BeginTransform(CMapNode::MOVED_BY_EDITOR);
        part->SetOriginAndAngles(node->GetOrigin(), node->GetAngles());
        part->EndTransform();
        if (parts) parts->push_back(part);
    }
    if (!group->GetChildNodes().empty()) return group;
    document->DeleteNode(group, false);
    return nullptr;
}

// --- The world that they are in -------------------------------------------------------------------------

void CTileWorld::Open(CMapDoc* document) {
    const CDisableUndo disableUndo;
    Close();
    auto* world = g_pDataModel->CreateElement<CMapWorld>("", DmFileId_t()); // which saves it nowhere
    m_hWorld = world->GetHandle();
    world->SetHolder(document);
}

void CTileWorld::Close() {
    const CDisableUndo disableUndo;
    if (CMapWorld* world = Get()) {
        // The world is taken from its document before its nodes are destroyed, and the world
        // itself goes last.
        world->SetHolder(nullptr);
        for (CMapNode* node : world->GetAllChildren()) g_pDataModel->DestroyElement(node->GetHandle());
        g_pDataModel->DestroyElement(m_hWorld);
    }
    m_hWorld = {};
}

// Wraps the world's geometry in an environment with a single instance, moved into the owner's
// space. With an unrotated owner at x = 100, a tile at x = 130 is found at 30. The result stays
// owned here and is replaced when the world's environment is another object. Null if no world is
// open.
RayTracingEnvironment* CTileWorld::UpdateRayTraceGeometry(const CMapNode& owner) {
    CMapWorld* world = Get();
    if (!world) return nullptr;
    RayTracingEnvironment& tiles = world->GetRayTracing().Update();
    // The first instance is there in every environment kept here, as it is added right after
    // making one.
    const bool isKnown = m_pRayTrace && m_pRayTrace->Instances()[0]->m_pEnvironment == &tiles;
    if (isKnown) { // it may be placed already
        m_pRayTrace->SetInstanceTransform(m_pRayTrace->Instances()[0].get(), owner.GetInverseTransformMatrix());
    } else {
        m_pRayTrace = std::make_unique<RayTracingEnvironment>();
        m_pRayTrace->AddInstance(&tiles, owner.GetInverseTransformMatrix());
    }
    m_pRayTrace->UpdateAccelerationStructure();
    return m_pRayTrace.get();
}

void CTileWorld::HitTest(CMapNode& owner, CHitTestQuery& query, const matrix3x4_t& transform) const {
    CMapWorld* world = Get();
    if (!world) return;
    world->UpdateBounds(false);
    // A query of its own, so that hits can be changed before the caller's query gets them.
    CHitTestQuery inner(query.GetRays(), query.GetFlags() | HITTEST_ANY_SCOPE);
    HitTestTree(*world, inner, transform);
    for (HitTestResult_t hit : inner.GetResults()) {
        // Unless the caller wants to enter instances, a hit on any tile counts as one on the
        // owner, without a path to the node inside.
        if (!query.HasFlag(HITTEST_ENTER_INSTANCES)) {
            hit.owner = &owner;
            hit.path.clear();
        }
        query.AddHit(std::move(hit));
    }
}

void CTileWorld::AddBounds(const CMapNode& owner, AABB_t& world, AABB_t& local) const {
    CMapWorld* tiles = Get();
    // With nothing visible, or no nodes at all, the box is left out and can't widen the owner's
    // bounds.
    if (!tiles || std::ranges::none_of(tiles->GetChildNodes(), &CMapNode::IsVisible)) return;
    tiles->UpdateBounds(false);
    const AABB_t& box = tiles->GetWorldBounds();
    AABB_t own;
    TransformAABB(
        owner.GetInverseTransformMatrix(), box.m_vMinBounds, box.m_vMaxBounds, own.m_vMinBounds, own.m_vMaxBounds);
    // The tiles' box is in world space already; the local bounds need it in the owner's space.
    world.AddBox(box);
    local.AddBox(own);
}
