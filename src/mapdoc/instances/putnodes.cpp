#include "mapdoc/instances/putnodes.h"

#include "datamodel/undoexchange.h"
#include "mapdoc/afterundo.h"
#include "mapdoc/instances/prefab.h"
#include "mathlib/kmatrix.h"

namespace {

struct PutNode_t {
    DmElementHandle_t prefab, parent, node;
    uint64_t id; // which copies keep
    bool isInside = true;
};
using PutNodePtr = std::shared_ptr<PutNode_t>;

// Of the step that is undone or redone.
std::vector<PutNodePtr>& GetMoved() {
    static auto& moved = *new std::vector<PutNodePtr>;
    return moved;
}

void MoveOut(CMapNode& node, CMapNode& parent, const CMapPrefab& prefab) {
    const KMatrix toParent = KMatrixFrom3x4(prefab.GetContentTransform());
    if (!parent.AddChild(&node)) return;
    node.BeginTransform(CMapNode::MOVED_BY_EDITOR);
    node.DoTransform(toParent);
    node.EndTransform();
}

void Follow(PutNode_t& put) {
    auto* prefab = g_pDataModel->GetElement<CMapPrefab>(put.prefab);
    auto* parent = g_pDataModel->GetElement<CMapNode>(put.parent);
    if (!prefab || !prefab->GetTargetRoot() || !parent || !parent->GetMapDoc()) return;
    auto* node = g_pDataModel->GetElement<CMapNode>(put.node);
    if (node && !node->GetMapDoc()) node = nullptr;
    const bool isOutside = node && node->GetOwningWorld() == parent->GetOwningWorld();
    if (node && isOutside != put.isInside) return; // the step itself has moved it
    g_pMapFileManager->UpdateReferences(*prefab->GetTargetRoot()->GetHolder());
    CMapRootElement& map = *prefab->GetTargetRoot();
    CMapNode* inside = map.m_World->FindNodeByReferenceID(put.id);
    if (put.isInside ? inside || !node : !inside) return;
    if (put.isInside) {
        prefab->AddChild(node);
    } else {
        MoveOut(*inside, *parent, *prefab);
        put.node = inside->GetHandle();
    }
    map.MarkDocumentModified();
    g_pMapFileManager->PushReferenceChanges(*map.GetHolder());
}

} // namespace

void RecordPutNode(CMapPrefab& prefab, const CMapNode& parent, const CMapNode& node) {
    if (!g_pDataModel->IsUndoEnabled()) return;
    const auto put = std::make_shared<PutNode_t>(
        PutNode_t{prefab.GetHandle(), parent.GetHandle(), node.GetHandle(), node.m_nReferenceID});
    g_pDataModel->AddUndoElement(std::make_unique<CUndoExchange>("CUndoPutNode", [put] {
        put->isInside = !put->isInside;
        GetMoved().push_back(put);
        if (const CDmElement* shown = g_pDataModel->GetElement(put->prefab))
            CallAfterUndo(*shown, [](CDmElement&) {
                for (const PutNodePtr& moved : std::exchange(GetMoved(), {})) Follow(*moved);
            });
    }));
}
