/*
 * Keeps named sets of nodes in a tree, and tells the document about changes to them. A set has its
 * children and, once something is selected, a data element with the handles of its nodes. Neither
 * knows its owner: parents, and the sets of a data element, are found through the attributes that
 * refer to them. Events climb the same way to the root set and from there to the map's document,
 * so a set that isn't in a tree yet reaches nobody.
 */
#include "mapdoc/savedselection.h"

#include "mapdoc/afterundo.h"
#include "mapdoc/mapdoc.h"

CLASS(CSelectionSetDataElement, CDmElement)
CLASS(CObjectSelectionSetDataElement, CSelectionSetDataElement)
CLASS(CMapSelectionSet, CDmElement)

// --- What sets hold -------------------------------------------------------------------------------------

// A node that was deleted stays in its sets, so that undo has nothing to do there.
CUtlVector<CMapNode*> CObjectSelectionSetDataElement::GetNodes() const {
    CUtlVector<CMapNode*> nodes;
    // Having no owning world is the sign of a deleted node. Its handle stays in m_SelectedObjects
    // and is only passed over here.
    for (int i = 0; i < m_SelectedObjects.Count(); ++i)
        if (CMapNode* node = m_SelectedObjects.GetElement(i); node && node->GetOwningWorld()) nodes.push_back(node);
    return nodes;
}

void CObjectSelectionSetDataElement::PreSaveToFile() {
    // Comes first, because it sets m_bSaving: the shorter list written below must not be announced
    // as a change of the set.
    CSelectionSetDataElement::PreSaveToFile();
    std::vector<DmElementHandle_t> saved;
    for (const CMapNode* node : GetNodes())
        if (node->ShouldSaveToFile()) saved.push_back(node->GetHandle());
    // With equal counts nothing was left out, and m_All stays empty. With five handles, one of a
    // deleted node and one of a node that isn't saved, three are written and m_All keeps the five.
    if (int(saved.size()) == m_SelectedObjects.Count()) return;
    m_All.assign(m_SelectedObjects.begin(), m_SelectedObjects.end());
    m_SelectedObjects.CopyArray(saved);
}

void CObjectSelectionSetDataElement::PostSaveToFile() {
    // The list is restored while m_bSaving still holds, so this is silent, too. The base call ends
    // that.
    if (!m_All.empty()) m_SelectedObjects.CopyArray(std::exchange(m_All, {}));
    CSelectionSetDataElement::PostSaveToFile();
}

CUtlVector<CMapNode*> CMapSelectionSet::GetNodes() const {
    const auto* data = ElementCast<CObjectSelectionSetDataElement>(m_Data);
    return data ? data->GetNodes() : CUtlVector<CMapNode*>();
}

bool CMapSelectionSet::ContainsNode(const CMapNode* node) const {
    const auto* data = ElementCast<CObjectSelectionSetDataElement>(m_Data);
    // Looks for the handle itself, so unlike GetNodes it also finds a node that was deleted.
    return data && node && data->m_SelectedObjects.Find(node->GetHandle()) >= 0;
}

bool CMapSelectionSet::SelectNodes(std::span<CMapNode* const> nodes, SelectionOp_t mode) {
    auto* present = ElementCast<CObjectSelectionSetDataElement>(m_Data);
    // The shortcut needs the ContainsNode test, as AddToTail would add a node twice. Everything
    // else goes the long way through a full selection.
    if (present && mode == SELECT_ADD && nodes.size() == 1 && nodes[0] && !ContainsNode(nodes[0])) {
        present->m_SelectedObjects.AddToTail(nodes[0]->GetHandle()); // thousands may be dragged into a map one by one
        return true;
    }
    CSelectionSet<CMapNode*> selection;
    selection.Select(GetNodes(), SELECT_ADD);
    // Leaves before any data is created, so a set without data that gains nothing still has none,
    // and takes anything.
    if (!selection.Select(nodes, mode)) return false;
    const bool isNew = !m_Data;
    auto* data =
        isNew ? g_pDataModel->CreateElement<CObjectSelectionSetDataElement>("objectSelectionSetData", GetFileId())
              : ElementCast<CObjectSelectionSetDataElement>(m_Data);
    // Null when the set holds something other than nodes, which must not be replaced.
    if (!data) return false;
    CUtlVector<DmElementHandle_t> handles;
    for (const CMapNode* node : selection.GetItems())
        if (node) handles.push_back(node->GetHandle());
    data->m_SelectedObjects.CopyArray(handles);
    // New data is attached after it was filled, so listeners hear of one change and find the nodes
    // in place.
    if (isNew) m_Data.Set(data);
    return true;
}

// --- The tree -------------------------------------------------------------------------------------------

CMapSelectionSet* CMapSelectionSet::GetParentSet() const {
    // Other elements may refer to a set as well, such as the map to its root set. Only the
    // children list of a set that isn't hidden makes a parent.
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(GetHandle()))
        if (auto* parent = ElementCast<CMapSelectionSet>(attribute.GetOwner());
            parent && !parent->IsHidden() && &attribute == parent->m_Children.GetAttribute())
            return parent;
    return nullptr;
}

CUtlVector<CMapSelectionSet*> CMapSelectionSet::GetAllSets() const {
    CUtlVector<CMapSelectionSet*> sets{const_cast<CMapSelectionSet*>(this)};
    // Goes level by level: a root with a and b, where a has c, gives root, a, b, c. Sets are
    // reached by index, since push_back may move the items.
    for (int i = 0; i < sets.Count(); ++i) // grows; a damaged file may lead round in circles
        for (int j = 0; j < sets[i]->m_Children.Count(); ++j)
            if (CMapSelectionSet* child = sets[i]->m_Children.GetElement(j); child && !std::ranges::count(sets, child))
                sets.push_back(child);
    return sets;
}

CMapSelectionSet* CMapSelectionSet::FindSet(const char* name) const {
    // The search begins with this set, so FindOrCreateSet with its own name returns the set
    // itself.
    for (CMapSelectionSet* set : GetAllSets())
        if (!K_stricmp_fast(set->GetSetName(), name)) return set;
    return nullptr;
}

CMapSelectionSet* CMapSelectionSet::CreateSet(const char* name) {
    auto* set = g_pDataModel->CreateElement<CMapSelectionSet>("", GetFileId());
    if (!set) return nullptr;
    // The name is set while the set is outside the tree, so no renaming is announced.
    // kSelectionSetCreated has to wait for AddTo, or it would find no document.
    set->RenameSet(name);
    set->AddTo(*this, nullptr);
    set->FireEvent(kSelectionSetCreated);
    return set;
}

void CMapSelectionSet::AddTo(CMapSelectionSet& parent, CMapSelectionSet* oldParent) {
    parent.m_Children.AddToTail(GetHandle());
    const EventSelectionSetReparented_t event{this, oldParent, &parent};
    FireEvent(kSelectionSetReparented, &event);
}

CMapSelectionSet* CMapSelectionSet::FindOrCreateSet(const char* name) {
    CMapSelectionSet* set = FindSet(name);
    return set ? set : CreateSet(name);
}

CUtlString CMapSelectionSet::MakeUniqueSetName(const char* base) const {
    const CUtlVector<CMapSelectionSet*> sets = GetAllSets();
    // The base alone is never returned: where "lamps" and "lamps0" are taken, the result is
    // "lamps1".
    for (int number = 0;; ++number) {
        const std::string name = base + std::to_string(number);
        if (std::ranges::none_of(sets, [&](const CMapSelectionSet* set) { return name == set->GetSetName(); }))
            return name;
    }
}

const ClassInfo* CMapSelectionSet::FindContentType() const {
    for (const CMapSelectionSet* set : GetAllSets())
        if (const CSelectionSetDataElement* data = set->m_Data) return &data->GetClassInfo();
    return nullptr;
}

bool CMapSelectionSet::MoveTo(CMapSelectionSet& parent) {
    // Read before the removal below, after which it couldn't be found any more, because the event
    // names the old parent.
    CMapSelectionSet* oldParent = GetParentSet();
    // GetAllSets begins with the set itself, so this refuses the set as its own parent along with
    // all sets below it.
    if (oldParent == &parent || std::ranges::count(GetAllSets(), &parent)) return false;
    const ClassInfo *own = FindContentType(), *others = parent.FindContentType();
    // The first data found stands for a whole branch. A branch without data fits anywhere, and
    // below the root everything fits.
    if (parent.GetParentSet() && own && others && own != others) return false;
    if (oldParent) oldParent->m_Children.Remove(oldParent->m_Children.Find(GetHandle()));
    AddTo(parent, oldParent);
    return true;
}

void CMapSelectionSet::Delete() {
    if (CMapSelectionSet* parent = GetParentSet()) parent->m_Children.Remove(parent->m_Children.Find(GetHandle()));
    // Takes the children and their data along, but not the nodes, whose list is marked as never
    // followed.
    DestroyElementRecursive(this, DmTraversalDepth_t::MustFollow);
}

CMapSelectionSet* CMapSelectionSet::CopyTo(CMapSelectionSet& parent, const char* suffix) const {
    // Names are compared over the whole tree that receives the copy, not just below the new
    // parent.
    const CMapSelectionSet* root = &parent;
    while (const CMapSelectionSet* above = root->GetParentSet()) root = above;
    // Copying "lamps" into itself puts "lamps0" among the children that are being walked. It isn't
    // in this list, so it isn't copied again. Each child is taken off the list when its turn
    // comes, and so is copied once at most.
    CUtlVector<CMapSelectionSet*> sources = GetAllSets(); // the copy may come to stand among them
    const auto copyTo = [&](auto& self, const CMapSelectionSet& set, CMapSelectionSet& above) -> CMapSelectionSet* {
        CUtlString name = std::string(set.GetSetName()) + suffix;
        if (root->FindSet(name.c_str())) name = root->MakeUniqueSetName(name.c_str());
        CMapSelectionSet* copy = above.CreateSet(name.c_str());
        if (!copy) return nullptr;
        if (const CSelectionSetDataElement* data = set.m_Data)
            if (CDmElement* element = data->Copy(DmTraversalDepth_t::MustFollow)) {
                // The parent may belong to another file than the source, and the data has to go
                // with its new set.
                element->SetFileId(copy->GetFileId());
                copy->m_Data.Set(element);
            }
        for (int i = 0; i < set.m_Children.Count(); ++i)
            if (CMapSelectionSet* child = set.m_Children.GetElement(i); std::erase(sources, child) > 0)
                self(self, *child, *copy);
        return copy;
    };
    return copyTo(copyTo, *this, parent);
}

// --- Events ---------------------------------------------------------------------------------------------

void CMapSelectionSet::FireEvent(const ToolEventID& event, const void* data) const {
    const CMapSelectionSet* root = this;
    while (const CMapSelectionSet* parent = root->GetParentSet()) root = parent;
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(root->GetHandle()))
        if (const auto* map = ElementCast<CMapRootElement>(attribute.GetOwner()))
            if (const CMapDoc* document = map->GetMapDoc()) document->FireEvent(event, data ? data : this);
}

void CMapSelectionSet::TellUndo() const {
    // Registers a call that fires kSelectionSetUndoRedo for this set.
    CallAfterUndo(*this, [](CDmElement& set) { static_cast<CMapSelectionSet&>(set).FireEvent(kSelectionSetUndoRedo); });
}

// These come with undo, too.
void CSelectionSetDataElement::OnAttributeChanged(CDmAttribute*) {
    // PreSaveToFile and PostSaveToFile exchange the list for a while, and m_bSaving keeps that
    // from the listeners.
    if (!m_bSaving) FireContentsChanged();
}

void CSelectionSetDataElement::FireContentsChanged() const {
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(GetHandle()))
        if (const auto* set = ElementCast<CMapSelectionSet>(attribute.GetOwner())) {
            set->FireEvent(kSelectionSetContentsChanged);
            set->TellUndo();
        }
}

void CMapSelectionSet::OnAttributeChanged(CDmAttribute* attribute) {
    // Comes for each attribute, the children included, while the events below are for the name and
    // the data alone.
    TellUndo();
    if (attribute == m_SetName.GetAttribute()) FireEvent(kSelectionSetRenamed);
    if (attribute == m_Data.GetAttribute()) FireEvent(kSelectionSetContentsChanged);
}

void CMapSelectionSet::OnAttributeArrayElementAdded(CDmAttribute* attribute, int first, int last) {
    if (attribute != m_Children.GetAttribute()) return;
    // Both ends belong to the range. A child that is added changes its place but none of its own
    // attributes, so its parent has to register it.
    for (int i = first; i <= last; ++i)
        if (const CMapSelectionSet* child = m_Children.GetElement(i)) child->TellUndo();
}
