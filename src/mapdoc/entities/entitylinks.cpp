// Entities that stand in a row: paths, whose corners name the next one, and the nodes by which characters find their
// way.
//
// A copy of one corner goes on from there. Where an info node is copied, links that are copied with it lead to the
// copy.

#include "mapdoc/entities/entity.h"

#include "mapdoc/gamedata/infonodes.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/mapdoc.h"

static constexpr struct {
    const char *gameClass, *linkKey;
    bool copyNamesSource = false; // instead of standing between the source and the next one
    bool closesGap = false;       // when it is removed
} kPathClasses[] = {{"path_corner", "target"},
                    {"path_track", "target"},
                    {"info_blob_spit_path", "NextPath"},
                    {"info_mxvr_toner_path_node", "target", false, true},
                    {"zip_line_node", "connection_1", true},
                    {"payload_path_marker", "target"}};

static const auto* FindPathClass(const char* gameClass) {
    const auto* found = std::ranges::find_if(
        kPathClasses, [gameClass](const auto& path) { return !K_stricmp_fast(path.gameClass, gameClass); });
    return found == std::end(kPathClasses) ? nullptr : found;
}

// --- Copies ---------------------------------------------------------------------------------------------

static void LinkCopy(const CMapEntity& source, CMapEntity& copy) {
    const auto* path = FindPathClass(source.GetGameClassName());
    const CMapWorld* world = copy.GetOwningWorld();
    if (!path || !world || world != source.GetOwningWorld()) return; // the clipboard changes no map
    const CUtlString sourceName = source.GetTargetName();
    const CUtlString name = world->MakeUniqueEntityName(sourceName.IsEmpty() ? "path" : sourceName.c_str());
    copy.SetTargetName(name.c_str());
    if (path->copyNamesSource) return SetOwnKey(copy, path->linkKey, sourceName.c_str());
    if (const char* next = source.GetKeyValue(path->linkKey)) {
        const bool leadsBack = !K_stricmp_fast(next, name) || !K_stricmp_fast(next, sourceName);
        SetOwnKey(copy, path->linkKey, leadsBack ? "" : CUtlString(next).c_str());
    }
    SetOwnKey(const_cast<CMapEntity&>(source), path->linkKey, name.c_str());
}

// The copy's number. It gets one now when it still has that of the source, as nodes are copied in no certain order.
static int RenumberCopy(const CMapEntity& source, CMapEntity& copy) {
    CMapWorld* world = copy.GetOwningWorld();
    const int old = source.GetKeyValueInt("nodeid");
    while (world && copy.GetKeyValueInt("nodeid") == old) // another map may have come to the same number
        SetOwnKeyInt(copy, "nodeid", world->TakeNextEntityNodeID());
    return copy.GetKeyValueInt("nodeid");
}

void CMapEntity::PostCloneFixup(CMapNode& clone, const CloneMap& clones) const {
    CMapGameDataNode::PostCloneFixup(clone, clones);
    auto* copy = ElementCast<CMapEntity>(&clone);
    if (!copy) return;
    if (clones.size() == 1) LinkCopy(*this, *copy);
    if (IsInfoNode(*this)) RenumberCopy(*this, *copy);
}

void CMapEntity::RemapReferences(const CloneMap& clones, bool dropOthers) {
    CMapGameDataNode::RemapReferences(clones, dropOthers);
    if (!GetGameClass()) return;
    for (const CFGDVariable* variable : GetGameClass()->m_Variables) {
        const char* key = variable->m_Name.c_str();
        if (variable->m_Type.type != FGD_NODE_DEST || !GetKeyValue(key)) continue;
        const int number = GetKeyValueInt(key, -1);
        const auto leadsTo = [number](const auto& pair) {
            const auto* node = ElementCast<CMapEntity>(const_cast<CMapNode*>(pair.first));
            return node && ElementCast<CMapEntity>(pair.second) && IsInfoNode(*node) &&
                   node->GetKeyValueInt("nodeid", -2) == number;
        };
        const auto found = std::ranges::find_if(clones, leadsTo);
        if (found != clones.end())
            SetOwnKeyInt(
                *this,
                key,
                RenumberCopy(static_cast<const CMapEntity&>(*found->first), static_cast<CMapEntity&>(*found->second)));
        else if (dropOthers)
            SetOwnKeyInt(*this, key, -1);
    }
}

// --- Worlds ---------------------------------------------------------------------------------------------

void CMapEntity::OnAddedToWorld(CMapWorld* world) {
    CMapGameDataNode::OnAddedToWorld(world);
    if (!GetMapDoc()) TakeNodeID(*world); // of a file; an edit is answered
}

void CMapEntity::TakeNodeID(CMapWorld& world) {
    if (IsInfoNode(*this) && GetKeyValueInt("nodeid") <= 0) SetOwnKeyInt(*this, "nodeid", world.TakeNextEntityNodeID());
}

void CMapEntity::CloseGapInPath(CMapWorld& world) {
    const auto* path = FindPathClass(GetGameClassName());
    if (!path || !path->closesGap || !GetKeyValue(path->linkKey)) return;
    const CUtlString name = GetTargetName(), next = GetKeyValue(path->linkKey);
    if (name.IsEmpty() || next.IsEmpty()) return;
    const auto before = world.FindEntitiesByKeyValue(path->linkKey, name.c_str());
    const auto after = world.FindEntitiesByKeyValue("targetname", next.c_str());
    if (!before.empty() && !after.empty() && before[0] != after[0] && before[0] != this)
        SetOwnKey(*before[0], path->linkKey, next.c_str());
}
