/*
 * Keeps the path of opened instances as element handles and resolves it anew at each question, so
 * an instance that has left the map ends the path without its handle being dropped. SetScopes
 * makes the user's changes: it records undo, closes and opens the instances, and hands the new
 * list to Apply. Undo and redo go straight to Apply. MarkNodes then tells the nodes whether they
 * lie in the active scope, and does so again when objects are added or removed.
 */
#include "mapdoc/selection/editscopes.h"

#include "mapdoc/selection/itemedits.h"

CMapEditScopes::CMapEditScopes(CMapDoc& document)
    : m_Document(document), m_pSelf(std::make_shared<CMapEditScopes*>(this)),
      m_OnAdded(document.GetEventDispatcher(), kObjectAdded,
                {this, [](void* scopes, const void*) { static_cast<CMapEditScopes*>(scopes)->MarkNodes(); }}),
      m_OnRemoved(document.GetEventDispatcher(), kObjectRemoved,
                  {this,
                   [](void* scopes, const void* node) {
                       static_cast<CMapEditScopes*>(scopes)->MarkNodes(static_cast<const CMapNode*>(node));
                   }}),
      m_OnUnloaded(document.GetEventDispatcher(), kDocumentUnloaded,
                   {this, [](void* scopes, const void*) { static_cast<CMapEditScopes*>(scopes)->m_Scopes.clear(); }}) {}

// Undo elements share this pointer and may outlive the object. Once it is null, their Exchange
// does nothing.
CMapEditScopes::~CMapEditScopes() { *m_pSelf = nullptr; }

CMapInstancePath CMapEditScopes::GetScopes() const {
    CMapInstancePath path;
    for (const DmElementHandle_t handle : m_Scopes) {
        auto* instance = g_pDataModel->GetElement<CMapInstance>(handle);
        // A gap ends the path, since what was opened inside a missing instance can't be reached
        // either.
        if (!instance || !instance->GetMapDoc()) break;
        path.push_back(instance);
    }
    return path;
}

CMapInstance* CMapEditScopes::GetActiveInstance() const {
    const CMapInstancePath path = GetScopes();
    return path.empty() ? nullptr : path.back();
}

CMapRootElement* CMapEditScopes::GetActiveRoot() const {
    const CMapInstancePath path = GetScopes();
    // From the innermost outwards. A scope without a root element of its own is edited as part of
    // the map around it.
    for (auto scope = path.rbegin(); scope != path.rend(); ++scope)
        if (CMapRootElement* root = (*scope)->GetScopeRootElement()) return root;
    return m_Document.GetRootElement();
}

// With an open instance that is leaving the map, its scope ends. Undo brings it back.
void CMapEditScopes::MarkNodes(const CMapNode* leaving) {
    CMapInstancePath scopes = GetScopes();
    while (leaving && !scopes.empty() && scopes.back()->HasAncestor(leaving)) scopes.pop_back();
    // A removal that closes no scope leaves the marks of the other nodes as they are.
    if (leaving && scopes.size() == GetScopes().size()) return;
    const CMapNode* target = scopes.empty() ? nullptr : scopes.back()->GetTarget();
    const auto isInScope = [&](const CMapNode& node) {
        // The target itself is out of scope, only what is below it counts. An innermost scope
        // without a target leaves no node in scope.
        return scopes.empty() || (target && &node != target && node.HasAncestor(target));
    };
    std::vector<CMapWorld*> worlds;
    if (CMapWorld* world = m_Document.GetWorld()) worlds.push_back(world);
    // Each world is listed once, so worlds that show one another can't keep this going.
    for (size_t i = 0; i < worlds.size(); ++i) { // grows
        for (CMapNode* node : worlds[i]->GetAllChildren()) node->SetInActiveEditScope(isInScope(*node));
        for (CMapWorld* inner : worlds[i]->GetSubWorlds())
            if (!std::ranges::count(worlds, inner)) worlds.push_back(inner);
    }
}

void CMapEditScopes::Apply(std::vector<DmElementHandle_t> scopes) {
    // Taken before the scopes change, to compare with afterwards. MarkNodes reads m_Scopes and so
    // must follow the assignment.
    const CMapRootElement* oldRoot = GetActiveRoot();
    m_Scopes = std::move(scopes);
    MarkNodes();
    m_Document.FireEvent(kActiveEditScopeChanged, this);
    if (GetActiveRoot() == oldRoot) return;
    m_Document.SetEditedRoot(GetActiveRoot());
    m_Document.FireEvent(kActiveRootChanged, this);
}

// The instances are opened and closed by their own part of the step.
class CUndoEditScopes final : public IUndoElement {
public:
    CUndoEditScopes(std::shared_ptr<CMapEditScopes*> scopes, std::vector<DmElementHandle_t> state)
        : m_pScopes(std::move(scopes)), m_State(std::move(state)) {}
    void Undo() override { Exchange(); }
    void Redo() override { Exchange(); }
    const char* GetDesc() const override { return "CUndoEditScopes"; }

private:
    void Exchange() {
        CMapEditScopes* scopes = *m_pScopes;
        // The current list is stored before Apply overwrites it, so one element serves both undo
        // and redo.
        if (scopes) scopes->Apply(std::exchange(m_State, scopes->m_Scopes));
    }
    const std::shared_ptr<CMapEditScopes*> m_pScopes;
    std::vector<DmElementHandle_t> m_State;
};

void CMapEditScopes::SetScopes(const CMapInstancePath& wanted) {
    const CMapInstancePath old = GetScopes();
    if (wanted == old) return;
    const CUndoScope undo("Edit Scope");
    if (g_pDataModel->IsUndoEnabled())
        g_pDataModel->AddUndoElement(std::make_unique<CUndoEditScopes>(m_pSelf, m_Scopes));
    // The innermost closes first. Going from A, B to A, C closes B, leaves A open and opens C.
    for (auto scope = old.rbegin(); scope != old.rend(); ++scope)
        if (!std::ranges::count(wanted, *scope)) {
            if (CMapWorld* world = (*scope)->GetTargetWorld()) ShowAllItems(*world, HideReason::Quickly);
            (*scope)->SetOpen(false);
        }
    std::vector<DmElementHandle_t> scopes;
    for (CMapInstance* scope : wanted) {
        scope->SetOpen(true);
        if (!scope->IsOpen()) break;
        scopes.push_back(scope->GetHandle());
    }
    Apply(std::move(scopes));
}
