#include "mapdoc/selection/clipboard.h"

#include "mapdoc/instances/copylimit.h"
#include "mapdoc/instances/editscopes.h"

// Nobody edits this map, and its prefabs needn't be there.
CTolmerClipboard::CTolmerClipboard() : m_Document(MAPDOC_NOT_INTERACTIVE | MAPDOC_NO_PREFABS) {}

bool CTolmerClipboard::IsEmpty() const { return m_Nodes.empty(); }

// All that instances among the nodes show, and what is shown inside of that. Proxies choose anew where they are pasted.
static std::vector<CMapNode*> FindTargets(std::span<CMapNode* const> nodes) {
    std::vector<CMapNode*> open(nodes.begin(), nodes.end()), targets;
    for (size_t i = 0; i < open.size(); ++i) { // grows
        const auto add = [&](CMapNode* node) {
            const bool isRegular = node->GetInstanceKind() == MapInstanceKind::Regular;
            CMapNode* target = isRegular ? static_cast<CMapInstance*>(node)->GetTarget() : nullptr;
            if (!target || target->IsWorld() || std::ranges::count(open, target)) return;
            open.push_back(target);
            targets.push_back(target);
        };
        CMapNode* node = open[i];
        add(node);
        for (CMapNode* child : node->GetAllChildren()) add(child);
    }
    return targets;
}

// A map has the same nodes when it is opened again, and in each prefab that shows it.
static std::string GetFileOf(const CMapWorld* world) {
    const IMapFileReference* holder = world ? world->GetHolder() : nullptr;
    const char* path = holder ? g_pMapFileManager->GetFilePath(*holder) : nullptr;
    return path ? path : "";
}

void CTolmerClipboard::Copy(const CSelection& selection, const matrix3x4_t& frame) {
    const CDisableUndo disableUndo;
    m_Nodes.clear();
    m_Targets.clear();
    m_Document.ReleaseMapFile();
    if (!m_Document.NewMap("maps/tolmerClipboard.kmap")) return;
    const std::span<const MapItem_t> items = selection.GetItems();
    matrix3x4_t toFrame;
    MatrixInverseGeneral(frame, toFrame);
    m_Frame = frame;
    m_nMode = selection.GetMode();
    m_Bounds = GetItemBounds(items);
    m_LocalBounds = GetItemBounds(items, toFrame);

    // Targets come along in the same step, so that the copied instances show the copies.
    std::vector<CMapNode*> sources = GetNodes(items);
    std::erase_if(sources, [](const CMapNode* node) { return !node->CanClone(); });
    const size_t count = sources.size();
    for (CMapNode* target : FindTargets(sources))
        if (target->CanClone()) sources.push_back(target);
    // Keys that name a node which isn't copied must name no other one here, and the same when they come back.
    const CMapWorld* world = items.empty() ? nullptr : items[0].GetNode()->GetParentWorld();
    m_SourceFile = GetFileOf(world);
    if (world) m_Document.GetWorld()->AvoidNodeIDsOf(*world);
    CMapNode::CloneMap copies;
    m_Document.CloneObjects(sources, m_Document.GetWorld(), CMapDoc::CLONE_KEEP_REFERENCES, &copies);
    const auto find = [&copies](const CMapNode* source) {
        const auto copy = copies.find(source);
        return copy == copies.end() ? DmElementHandle_t() : copy->second->GetHandle();
    };
    for (size_t i = 0; i < sources.size(); ++i) {
        if (i < count) {
            m_Nodes.push_back(find(sources[i]));
            continue;
        }
        m_Targets.push_back({sources[i]->m_nReferenceID, find(sources[i]), false});
        for (const CMapNode* node : sources[i]->GetAllChildren(MAPWALK_SKIP_WORLDS))
            m_Targets.push_back({node->m_nReferenceID, find(node), true});
    }

    MapItems_t parts(items.begin(), items.end());
    std::erase_if(parts, [](const MapItem_t& item) { return item.kind == MapItemKind::Node; });
    for (const CMapNode* mesh : CopyItems(m_Document, parts, m_Document.GetWorld()))
        m_Nodes.push_back(mesh->GetHandle());
}

CUtlVector<CMapNode*> CTolmerClipboard::Paste(CMapDoc& document, const matrix3x4_t& frame, CMapNode* parent) {
    const CUndoScope undo("Paste");
    std::vector<CMapNode*> sources;
    for (const DmElementHandle_t handle : m_Nodes)
        if (auto* node = g_pDataModel->GetElement<CMapNode>(handle)) sources.push_back(node);
    const size_t count = sources.size();
    // What the map has still isn't pasted again.
    if (!parent) parent = document.GetEditScopes().GetEditedContent();
    const CMapWorld* world = parent ? parent->GetOwningWorld() : nullptr;
    const bool isBack = world && GetFileOf(world) == m_SourceFile;
    CMapNode::CloneMap present;
    bool isPresent = false; // the last one that wasn't below another
    for (const Target& target : m_Targets) {
        auto* copy = g_pDataModel->GetElement<CMapNode>(target.copy);
        CMapNode* original = isBack ? world->FindNodeByReferenceID(target.original) : nullptr;
        if (!target.isBelow) isPresent = original;
        if (copy && isPresent && original)
            present.emplace(copy, original);
        else if (copy && !target.isBelow)
            sources.push_back(copy);
    }
    const uint32_t flags = isBack ? uint32_t(CMapDoc::CLONE_KEEP_REFERENCES) : 0;
    CUtlVector<CMapNode*> pasted = document.CloneObjects(sources, parent, flags, &present);
    if (size_t(pasted.Count()) > count) pasted.resize(count); // without what instances show
    if (!pasted.empty()) HideEndlessCopies(*document.GetWorld());

    matrix3x4_t fromOld, move;
    MatrixInverseGeneral(m_Frame, fromOld);
    ConcatTransforms(frame, fromOld, move);
    if (frame != m_Frame)
        for (CMapNode* node : pasted) TransformItems(std::array{MapItem_t(*node)}, move);
    return pasted;
}

CTolmerClipboard& GetTolmerClipboard() {
    static auto& clipboard = *new CTolmerClipboard; // its map may outlive every static object
    return clipboard;
}
