/*
 * Keeps what is open for editing as handles, the outermost first, and looks the nodes up anew for
 * each question, so that one that has left the map ends the list. `SetScopes` and undo both go
 * through `Apply`, which closes what isn't wanted from the inside out. `Open` then opens from the
 * outside in, and `TellChanges` compares the result with what was told last and fires the events.
 * `TakeNewestMaps` closes everything before outdated maps are replaced, and finds the nodes again
 * by their numbers.
 */
#include "mapdoc/instances/editscopes.h"

#include "datamodel/undoexchange.h"
#include "mapdoc/instances/opencontent.h"

#include <unordered_set>

CEditScopeStack::CEditScopeStack(CMapDoc& document)
    : m_Document(document), m_pSelf(std::make_shared<CEditScopeStack*>(this)) {}

// Undo steps share this pointer and may outlive the stack; once it is null, they do nothing.
CEditScopeStack::~CEditScopeStack() { *m_pSelf = nullptr; }

static std::vector<IMapEditScope*> FindScopes(std::span<const DmElementHandle_t> handles) {
    std::vector<IMapEditScope*> scopes;
    for (const DmElementHandle_t handle : handles) {
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        // What is inside a missing one can't be reached either: with A, B and C open and B
        // deleted, only A is left. The handles stay in `m_Scopes`, so that all three are found
        // again once B is back.
        if (!node || !node->GetMapDoc() || !node->GetEditScope()) break;
        scopes.push_back(node->GetEditScope());
    }
    return scopes;
}

std::vector<IMapEditScope*> CEditScopeStack::GetScopes() const { return FindScopes(m_Scopes); }

IMapEditScope* CEditScopeStack::GetInnermost() const {
    const std::vector<IMapEditScope*> scopes = GetScopes();
    return scopes.empty() ? nullptr : scopes.back();
}

// Scopes that are no instances are left out, so the last one here needn't be the innermost scope.
CMapInstancePath CEditScopeStack::GetActivePath() const {
    CMapInstancePath path;
    for (IMapEditScope* scope : GetScopes())
        if (auto* instance = ElementCast<CMapInstance>(&scope->GetScopeNode())) path.push_back(instance);
    return path;
}

CMapInstance* CEditScopeStack::GetActiveInstance() const {
    const CMapInstancePath path = GetActivePath();
    return path.empty() ? nullptr : path.back();
}

CMapNode* CEditScopeStack::GetEditedContent() const {
    const IMapEditScope* scope = GetInnermost();
    return scope ? scope->GetScopeContent() : m_Document.GetWorld();
}

void CEditScopeStack::Forget() {
    m_Scopes.clear();
    m_Told.clear();
    m_pToldInstance = nullptr;
    m_pToldRoot = nullptr;
}

void CEditScopeStack::TellChanges() {
    std::vector<IMapEditScope*> scopes = GetScopes();
    if (scopes == m_Told) return;
    if (!g_pDataModel->IsUndoing()) ReturnLostContent();
    // Stored before anything is told, so that a listener that leads back here finds no change and
    // returns.
    m_Told = std::move(scopes);
    m_Document.UpdateAllVisibility();
    m_Document.UpdateActiveHistory();
    CMapInstance* instance = GetActiveInstance();
    const EventActiveInstanceChanged_t change{std::exchange(m_pToldInstance, instance), instance};
    if (change.previous != change.active) m_Document.FireEvent(kActiveInstanceChanged, &change);
    m_Document.FireEvent(kActiveEditScopeChanged, this);
    CMapRootElement* root = m_Document.GetActiveRootElement();
    if (std::exchange(m_pToldRoot, root) != root) m_Document.FireEvent(kActiveRootChanged, root);
}

static std::vector<int> GetIDs(const std::vector<IMapEditScope*>& scopes) {
    std::vector<int> ids;
    for (IMapEditScope* scope : scopes) ids.push_back(scope->GetScopeNode().m_nNodeID);
    return ids;
}

void CEditScopeStack::Apply(std::vector<DmElementHandle_t> wanted) {
    const std::vector<int> ids = GetIDs(FindScopes(wanted)); // what is closed may take a newer map, with other nodes
    m_Remembered.clear();
    const bool isUndoing = g_pDataModel->IsUndoing();
    // While nothing has been told, the document's own root counts as the active one. Else the
    // first instance to be opened would seem to change it.
    if (!m_pToldRoot) m_pToldRoot = m_Document.GetRootElement();
    const std::vector<IMapEditScope*> old = GetScopes();
    // With A, B and C open and A and D wanted, C is closed before B, while what is around it is
    // still open; A stays open throughout.
    for (auto scope = old.rbegin(); scope != old.rend(); ++scope)
        if (!std::ranges::count(wanted, (*scope)->GetScopeNode().GetHandle())) {
            for (const auto& service : m_Document.m_Services)
                if (service && !isUndoing) service->OnEditScopeClosing(**scope);
            (*scope)->SetOpen(false);
        }
    m_Scopes = std::move(wanted);
    Open(ids);
}

void CEditScopeStack::Open(const std::vector<int>& ids) {
    for (size_t i = 0; i < ids.size(); ++i) {
        std::vector<IMapEditScope*> scopes = GetScopes();
        // All before i are open, so a shorter list means that handle i leads nowhere. With the
        // numbers {4, 9}, 4 is then looked up in the document's world, and 9 in the world of what
        // 4 shows.
        if (i == scopes.size()) { // the map around it is a newer one by now
            const CMapNode* content = i > 0 ? scopes.back()->GetScopeContent() : m_Document.GetWorld();
            const CMapNode* same = content ? content->GetOwningWorld()->FindNodeByID(ids[i]) : nullptr;
            m_Scopes.resize(std::max(m_Scopes.size(), i + 1));
            if (same) m_Scopes[i] = same->GetHandle();
            scopes = GetScopes();
        }
        if (i < scopes.size()) scopes[i]->SetOpen(true);
        // Asked anew, in case opening was refused or has changed what the handles lead to. One
        // that isn't open takes those inside it off the list.
        if (i < GetScopes().size() && GetScopes()[i]->IsOpen()) continue;
        m_Scopes.resize(i);
        break;
    }
    TellChanges();
}

// Other programs may have written the maps of closed prefabs.
static void TakeNewestMapsIn(const CMapWorld& world, std::unordered_set<std::string>& known) {
    std::vector<DmElementHandle_t> shown; // one may go with another
    for (const CMapWorld* inner : world.GetSubWorlds(false)) shown.push_back(inner->GetHandle());
    for (const DmElementHandle_t handle : shown) {
        const auto* inner = g_pDataModel->GetElement<CMapWorld>(handle);
        const IMapFileReference* holder = inner ? inner->GetHolder() : nullptr;
        const char* path = holder ? g_pMapFileManager->GetFilePath(*holder) : nullptr;
        // Each path is handled once, which also ends the walk where prefabs contain one another.
        if (!path || !known.insert(path).second) continue;
        const bool isOutdated = g_pMapFileManager->IsOutdated(*holder);
        g_pMapFileManager->UpdateReferences(*holder);     // other prefabs may be behind where this one isn't
        if (!isOutdated) TakeNewestMapsIn(*inner, known); // else the newest ones came with it
    }
}

void CEditScopeStack::TakeNewestMaps() {
    const std::vector<IMapEditScope*> scopes = GetScopes();
    const auto isOutdated = [](IMapEditScope* scope) {
        const CMapRootElement* root = scope->GetScopeRootElement();
        return root && root->GetHolder() && g_pMapFileManager->IsOutdated(*root->GetHolder());
    };
    const bool isAnyOutdated = m_Document.AcceptsReferenceUpdates() && !scopes.empty() &&
                               (g_pMapFileManager->IsOutdated(m_Document) || std::ranges::any_of(scopes, isOutdated));
    const CDisableUndo disableUndo;
    // Taken before `Apply`, which clears `m_Remembered`. If a map is outdated, what is open now
    // counts, else what was noted earlier.
    const std::vector<int> ids = isAnyOutdated ? GetIDs(scopes) : m_Remembered;
    if (isAnyOutdated) Apply({});
    g_pMapFileManager->UpdateReferences(m_Document);
    std::unordered_set<std::string> known;
    if (m_Document.GetWorld() && m_Document.AcceptsReferenceUpdates()) TakeNewestMapsIn(*m_Document.GetWorld(), known);
    m_Remembered.clear();
    if (!ids.empty()) Open(ids);
}

void CEditScopeStack::Remember() {
    // With nothing open, an earlier note stays, so that a second call before the user returns
    // doesn't lose it.
    if (const std::vector<int> open = GetIDs(GetScopes()); !open.empty()) m_Remembered = open;
}

void CEditScopeStack::SetScopes(const std::vector<IMapEditScope*>& scopes) {
    if (scopes == GetScopes()) return;
    const EventStatusBarPrompt_t closeAll{"Deactivate all instances", 0};
    const CUndoScope undo(scopes.empty() ? closeAll.text : "Edit Scope");
    const auto findEdited = [this] { // another prefab may go on with the same tree, and its steps
        const CMapRootElement* root = m_Document.GetActiveRootElement();
        return std::pair(g_pDataModel->GetActiveHistory(), root ? root->GetHolder() : nullptr);
    };
    const auto edited = findEdited();
    std::vector<DmElementHandle_t> before = m_Scopes, wanted;
    for (IMapEditScope* scope : scopes) wanted.push_back(scope->GetScopeNode().GetHandle());
    Apply(std::move(wanted));
    // Else the step would belong to a map that is open for editing no longer, or not yet.
    if (g_pDataModel->IsUndoEnabled() && findEdited() == edited)
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoExchange>("CUndoEditScopes", [self = m_pSelf, state = std::move(before)]() mutable {
                // Swaps the states, so that the same step leads both ways: after a change from {A}
                // to {B} it holds {A}, applies that, and keeps {B} for the way back.
                if (CEditScopeStack* stack = *self) stack->Apply(std::exchange(state, stack->m_Scopes));
            }));
    if (scopes.empty()) m_Document.FireEvent(kStatusBarPrompt, &closeAll);
}

void CEditScopeStack::CloseBelow(const CMapNode& node) {
    std::vector<IMapEditScope*> scopes = GetScopes();
    const auto isBelow = [&node](const CMapNode* other) { return other == &node || other->HasAncestor(&node); };
    // The first one that matches goes with all inside it. The content is tested too, for an
    // instance elsewhere may show a target that lies below the node.
    const auto goes = [&](IMapEditScope* scope) {
        const CMapNode* content = scope->GetScopeContent();
        return content && (isBelow(&scope->GetScopeNode()) || isBelow(content));
    };
    scopes.erase(std::ranges::find_if(scopes, goes), scopes.end());
    SetScopes(scopes);
}
