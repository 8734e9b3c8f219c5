/*
 * Lets a node show one of several candidates through a preview child. GetCandidates supplies nodes
 * with weights, ChooseTarget picks one, and RestorePreview makes a CMapProxyInstance for it, then
 * adds previews for proxies inside the target. UpdatePreview does the same but switches
 * m_bShowPreview off if no preview results, while cloning and procedural updates call
 * RestorePreview and leave the setting alone. Group proxies take their candidates from the
 * children of a target group, found by its reference id.
 */
#include "mapdoc/proxies/proxy.h"

#include "mapdoc/groups/groups.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/mapdoc.h"

CLASS(CMapProxy, CMapNode, .label = "Proxy")
CLASS(CMapGroupProxy, CMapProxy, .label = "Group Proxy")

// --- What it says about itself --------------------------------------------------------------------------

CUtlString CMapProxy::DescribeProxy(const char* kind) const {
    // A kind "Proxy" with the name "Door" gives "Proxy <Door>"; without a name it is just "Proxy".
    const CUtlString name = GetProxyName();
    return name.IsEmpty() ? CUtlString(kind) : CUtlString::CreateFormatted("%s <%s>", kind, name.Get());
}

void CMapProxy::OnAttributeChanged(CDmAttribute* attribute) {
    TilePropertyNode::OnAttributeChanged(attribute);
    // While loading, the node is treated as if it had no document: no events and no helpers.
    const CMapDoc* document = IsLoading() ? nullptr : GetMapDoc();
    if (!document) return;
    if (attribute == m_ProxyName.GetAttribute()) document->FireEvent(kMapNodeDescriptionChanged, this);
    if (attribute != m_bConditional.GetAttribute()) return;
    // The switch decides whether CreateHelpers adds those of the requirements and whether
    // GetShownTileProperties offers them, so both the helpers and the attribute list are renewed.
    RebuildHelpers();
    document->FireEvent(kMapNodeAttributeListChanged, this);
}

void CMapProxy::SetProbability(const float& probability) {
    // 1.5 becomes 1 and -0.2 becomes 0.
    m_flProbability = probability > 0 ? std::min(probability, 1.0f) : 0; // also for what is no number
}

void CMapProxy::SetShowPreview(const bool& show) {
    m_bShowPreview = show;
    UpdatePreview();
}

// --- What it asks of its place ------------------------------------------------------------------------------

void CMapProxy::OnConstruction() {
    TilePropertyNode::OnConstruction();
    m_Requirements.Init(*this, "tile requirements", TILE_FACE_OF_MESH, [](const CMapNode& node) {
        return const_cast<CMapNode&>(node).FindAncestorOfType<CMapTileSet>();
    });
}

// An unconditional proxy fits everywhere. Otherwise each record for a face of a mesh has to match;
// other records are passed over, and an empty place is accepted.
bool CMapProxy::AreRequirementsMet(std::span<const TilePropertyRecord_t> place, int quarterTurns, bool mirrored) const {
    return !m_bConditional || std::ranges::all_of(place, [&](const TilePropertyRecord_t& wanted) {
        return !(wanted.targetTypeFlags & TILE_FACE_OF_MESH) || m_Requirements.Matches(wanted, quarterTurns, mirrored);
    });
}

// --- What it shows --------------------------------------------------------------------------------------

CMapNode* CMapProxy::ChooseTarget(TilePick how, const CMapNode* current, bool mayBeEmpty) const {
    // The index found for `current` is -1 if it isn't among the candidates. Without `mayBeEmpty`
    // the probability is given as 1, which is how the previews here call it. A negative pick means
    // nothing to show.
    const Candidates_t candidates = GetCandidates();
    const int index = PickTileIndex(candidates.nodes.Count(),
                                    candidates.nodes.Find(const_cast<CMapNode*>(current)),
                                    how,
                                    candidates.weights,
                                    mayBeEmpty ? GetProbability() : 1);
    return index < 0 ? nullptr : candidates.nodes[index];
}

CMapProxyInstance* CMapProxy::GetPreview() const {
    CMapProxyInstance* preview = nullptr;
    // The walk goes on after a match, so the check keeps the first one.
    ForEachChildNode([&](CMapNode& child) {
        if (!preview) preview = ElementCast<CMapProxyInstance>(&child);
    });
    return preview;
}

// For nested previews `proxy` and `parent` differ: the source is the proxy inside the target,
// while the new node goes under the preview that is being filled.
static CMapProxyInstance* AddPreview(CMapProxy& proxy, CMapNode& parent, CMapNode* target) {
    auto* preview = parent.GetMapDoc()->CreateNode<CMapProxyInstance>("", &parent);
    if (!preview) return nullptr;
    preview->m_SourceProxy = &proxy;
    preview->SetTarget(target);
    return preview;
}

// The proxies in what is shown get previews of their own, since instances don't show the ones that they have. `path`
// are the targets that are being shown: one that shows itself would never end.
static void AddNestedPreviews(const CMapNode& node, const CMapNode& shown, CMapProxyInstance& parent,
                              std::vector<const CMapNode*>& path) {
    node.ForEachChildNode([&](CMapNode& child) {
        auto* proxy = ElementCast<CMapProxy>(&child);
        // Proxies may sit at any depth, so other nodes are searched with the same frame and
        // parent.
        if (!proxy) return AddNestedPreviews(child, shown, parent, path);
        CMapNode* target = proxy->GetMapDoc() ? proxy->ChooseTarget(TilePick::Random) : nullptr;
        // If A holds a proxy that shows B, and one in B picks A, then `path` is {A, B} and A isn't
        // shown again.
        if (!target || std::ranges::count(path, target)) return;
        CMapProxyInstance* preview = AddPreview(*proxy, parent, target);
        if (!preview) return;
        matrix3x4_t place;
        // First the place of the proxy relative to the shown node, then the same place inside the
        // preview. Without rotation, a node at x = 100 with a proxy at 130 gives 30, and a preview
        // at 500 puts the nested one at 530.
        ConcatTransforms(shown.GetInverseTransformMatrix(), proxy->GetTransformMatrix(), place);
        ConcatTransforms(parent.GetTransformMatrix(), place, place);
        preview->SetOriginAndAngles(place.Position(), MatrixAngles(place));
        path.push_back(target);
        AddNestedPreviews(*target, *target, *preview, path);
        // `path` holds just the chain down to here, so a sibling may show the same target again.
        path.pop_back();
    });
}

void CMapProxy::UpdatePreview() {
    RestorePreview();
    // Sets the field directly, since SetShowPreview would call this method again.
    if (m_bShowPreview && !GetPreview()) m_bShowPreview = false;
}

// A preview that still has its target is kept, so the random choice isn't made anew on each call.
// One whose target is gone is removed, and then another target is chosen.
void CMapProxy::RestorePreview() {
    const CMapProxyInstance* old = GetPreview();
    if (!m_bShowPreview || (old && !old->GetTarget())) RemovePreview();
    // Asks GetPreview again, because `old` may just have been deleted.
    if (!m_bShowPreview || GetPreview()) return;
    CMapNode* target = GetMapDoc() ? ChooseTarget(TilePick::Random) : nullptr;
    CMapProxyInstance* preview = target ? AddPreview(*this, *this, target) : nullptr;
    if (!preview) return;
    preview->SetOriginAndAngles(GetOrigin(), GetAngles());
    // Starts with the target itself, so that a proxy inside it can't show it once more.
    std::vector<const CMapNode*> path{target};
    AddNestedPreviews(*target, *target, *preview, path);
    preview->SetSelectionState(GetSelectionState());
}

void CMapProxy::RemovePreview() {
    if (CMapDoc* document = GetMapDoc()) document->DeleteNode(GetPreview(), false);
}

// --- In the map -----------------------------------------------------------------------------------------

static bool IsOfTiles(const CMapNode& node) {
    // A node outside of any world counts as one of tiles too, and so gets neither helpers nor a
    // restored preview.
    const CMapWorld* world = node.GetParentWorld();
    return !world || world->HasTileObjects();
}

void CMapProxy::SetOrigin(const Vector& origin) {
    // Taken before the base call, as the children are moved by the difference between the old
    // place and the new one.
    const Vector oldOrigin = GetOrigin();
    CMapNode::SetOrigin(origin);
    TransformChildrenByDelta(oldOrigin, GetAngles());
}

void CMapProxy::SetAngles(const QAngle& angles) {
    const QAngle oldAngles = GetAngles();
    CMapNode::SetAngles(angles);
    TransformChildrenByDelta(GetOrigin(), oldAngles);
}

void CMapProxy::DoTransform(const KMatrix& matrix, bool withChildren) {
    // The base version is called on purpose: SetAngles of this class would turn the children as
    // well, even where `withChildren` is false.
    CMapNode::SetAngles(GetTransformedAngles(matrix));
    CMapNode::DoTransform(matrix, withChildren);
}

void CMapProxy::CreateHelpers() {
    if (IsOfTiles(*this)) return;
    AttachEditorModel(*this, "models/editor/proxy_helper.kmdl");
    if (m_bConditional) m_Requirements.CreateHelpers();
}

// What it may show is there when the whole map is.
void CMapProxy::OnAddedToMapDoc(CMapDoc* document) {
    CMapNode::OnAddedToMapDoc(document);
    // A parent world other than the document's own means that the proxy is in a prefab. The
    // preview isn't made here but in CreateProceduralUpdateJobs, after the request.
    const bool isOfPrefab = GetParentWorld() != document->GetWorld();
    if (document->IsLoading() || isOfPrefab) RequestProceduralUpdate();
}

// What it shows may be gone.
void CMapProxy::OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change) {
    CMapNode::OnNodeItDependsOnChanged(node, change);
    // UpdatePreview leaves a preview with a living target as it is, so only a lost one leads to a
    // new choice or to switching off.
    if (node == GetPreview() && !IsOfTiles(*this)) UpdatePreview();
}

// Adds no job to the list: the preview is restored during the call itself, while undo is disabled.
void CMapProxy::CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>&) {
    const CDisableUndo disableUndo; // the user has done nothing
    if (!IsOfTiles(*this)) RestorePreview();
}

void CMapProxy::PostCloneFixup(CMapNode& clone, const CloneMap& clones) const {
    CMapNode::PostCloneFixup(clone, clones);
    // The clone is asked, not this node, because it may be in another kind of world than its
    // source.
    if (!IsOfTiles(clone)) static_cast<CMapProxy&>(clone).RestorePreview();
}

// --- Proxies of groups ----------------------------------------------------------------------------------

static constexpr const char* kOldTarget = "targetGroupNodeID"; // older maps have the node's id

CMapGroup* CMapGroupProxy::GetTargetGroup() const {
    const CMapWorld* world = GetParentWorld();
    if (!world) return nullptr;
    // The reference id comes first; 0 means that none is stored, and then the old attribute is
    // tried, with -1 if it is missing.
    return ElementCast<CMapGroup>(m_nTargetGroup ? world->FindNodeByReferenceID(m_nTargetGroup)
                                                 : world->FindNodeByID(GetValue<int>(kOldTarget, -1)));
}

void CMapGroupProxy::SetTargetGroup(const CMapGroup* group) {
    const uint64_t id = group ? uint64_t(group->m_nReferenceID) : 0;
    if (id == m_nTargetGroup) return;
    m_nTargetGroup = id;
    // RestorePreview would keep the old preview while its target exists, and so go on showing a
    // node of the former group.
    RemovePreview();
    UpdatePreview();
}

int CMapGroupProxy::GetTargetGroupID() const {
    const CMapGroup* group = GetTargetGroup();
    return group ? int(group->m_nNodeID) : -1;
}

void CMapGroupProxy::SetTargetGroupID(const int& nodeID) {
    const CMapWorld* world = GetParentWorld();
    if (const auto* group = world ? ElementCast<CMapGroup>(world->FindNodeByID(nodeID)) : nullptr)
        SetTargetGroup(group);
}

// Nodes and weights are added in pairs, so that one index fits both. A weighted group with
// probability 0.25 beside a plain node gives the weights {0.25, 1}.
CMapProxy::Candidates_t CMapGroupProxy::GetCandidates() const {
    Candidates_t candidates;
    const CMapGroup* group = GetTargetGroup();
    if (!group) return candidates;
    group->ForEachChildNode([&](CMapNode& child) {
        if (IsInside(&child)) return; // it would show itself
        const auto* weighted = ElementCast<CMapWeightedGroup>(&child);
        candidates.nodes.push_back(&child);
        candidates.weights.push_back(weighted ? float(weighted->m_flProbability) : 1);
    });
    return candidates;
}

// Compares the groups found, not the stored ids, so two proxies without a group are equivalent
// too.
bool CMapGroupProxy::IsEquivalentTo(const CMapNode& other) const {
    const auto* proxy = ElementCast<CMapGroupProxy>(const_cast<CMapNode*>(&other));
    return proxy && proxy->GetTargetGroup() == GetTargetGroup();
}

// If the target group was copied along, the proxy turns to the copy, and SetTargetGroup renews the
// preview. It returns at the first match, as m_nTargetGroup has then changed.
void CMapGroupProxy::RemapReferences(const CloneMap& clones, bool dropOthers) {
    CMapProxy::RemapReferences(clones, dropOthers);
    for (const auto& [source, clone] : clones)
        if (m_nTargetGroup && source->m_nReferenceID == m_nTargetGroup)
            if (const auto* group = ElementCast<CMapGroup>(clone)) return SetTargetGroup(group);
}

// Moves an old node id over to the reference id. If the group isn't found, the old attribute
// stays, so GetTargetGroup can still try it later.
void CMapGroupProxy::OnAddedToMapDoc(CMapDoc* document) {
    CMapProxy::OnAddedToMapDoc(document);
    if (m_nTargetGroup || !HasAttribute(kOldTarget)) return;
    if (const CMapGroup* group = GetTargetGroup()) {
        // Written directly, since the group remains the same and its preview needn't be rebuilt.
        m_nTargetGroup = group->m_nReferenceID;
        RemoveAttribute(kOldTarget);
    }
}
