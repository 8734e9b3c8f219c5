#include "mapdoc/selection/cordoning.h"

#include "mapdoc/selection/selection.h"

CCordonMgr::CCordonMgr(CMapDoc& document)
    : m_Document(document), m_OnChanged(document.GetEventDispatcher(), kCordonChange, {this, &Refresh}),
      m_OnLoaded(document.GetEventDispatcher(), kDocumentLoaded, {this, &Refresh}),
      m_OnUnloaded(document.GetEventDispatcher(), kDocumentUnloaded, {this, &Refresh}) {}

void CCordonMgr::Refresh(void* manager, const void*) {
    auto& self = *static_cast<CCordonMgr*>(manager);
    self.m_Cordons.reset();
    if (self.IsOn()) self.m_Document.QueueVisibilityRefresh(nullptr);
}

void CCordonMgr::OnFrameUpdate() {
    // What the user drags out of a cordon stays until it is there.
    if (!m_Document.GetSelection().IsTransforming()) Refresh(this);
}

CCordonMgr& CMapDoc::GetCordons() const { return *GetService<CCordonMgr>(MapDocService::Cordons); }

std::unique_ptr<IMapDocService> CreateCordonMgr(CMapDoc& document) { return std::make_unique<CCordonMgr>(document); }

bool CCordonMgr::IsOn() const {
    const CMapRootElement* root = m_Document.GetRootElement();
    return root && root->m_bIsCordoning;
}

void CCordonMgr::SetOn(bool on) {
    CMapRootElement* root = m_Document.GetRootElement();
    if (!root || IsOn() == on) return;
    const CUndoScope undo("Cordoning");
    root->m_bIsCordoning = on;
}

// Groups are as visible as what they hold, and others are seen with what is inside.
bool CCordonMgr::IsNodeShown(const CMapNode& node) const {
    if (!IsOn() || node.IsWorld() || node.IsGroup()) return true;
    const CMapWorld* world = node.GetParentWorld();
    if (world && world->HasTileObjects()) return true; // tiles are as visible as the node that shows them
    if (!m_Cordons) m_Cordons = GetActiveCordons(m_Document);
    return IsInsideCordons(const_cast<CMapNode&>(node), *m_Cordons) ||
           std::ranges::any_of(node.GetChildNodes(), [this](const CMapNode* child) { return IsNodeShown(*child); });
}
