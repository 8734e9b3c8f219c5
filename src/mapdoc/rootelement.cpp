/*
 * Keeps a map's root element consistent while the map is loaded, edited and saved. FinishLoad adds
 * missing members before it lets the world, the visibility manager and the saved sets do their own
 * part. PrepareForSave and CleanUpAfterSave are a pair around the writing of the file: the first
 * changes the elements to what the file shall have, the second brings back what the editor needs.
 * Edits are reported to the document that has the map open, and recorded for undo once per step.
 */
#include "mapdoc/rootelement.h"

#include "datamodel/derivedids.h"
#include "datamodel/savedids.h"
#include "mapdoc/buildnumber.h"
#include "mapdoc/instances/opencontent.h"
#include "mapdoc/openmaps.h"
#include "morv0/hash.h"

#include <unordered_set>

CLASS(CStoredCamera, CDmElement)
CLASS(CStoredCameras, CDmElement)
CLASS(CMapRootElement, CDmElement)

static constexpr int kEditorVersion = 400;

IMapFileReference* CMapRootElement::GetHolder() const { return m_World ? m_World->GetHolder() : nullptr; }
CMapDoc* CMapRootElement::GetMapDoc() const { return m_World ? m_World->GetMapDoc() : nullptr; }

void CMapRootElement::OnDestruction() { GetMapEvents().Fire(kMapRootElementDestroyed, this); }

// Cordons are switched on or off, perhaps by undo.
void CMapRootElement::OnAttributeChanged(CDmAttribute* attribute) {
    CMapDoc* document = GetMapDoc();
    // Without a document nobody shows the map, so there is nothing to refresh.
    if (!document) return;
    document->QueueVisibilityRefresh(nullptr);
    if (attribute != m_bCordonsVisible.GetAttribute()) return;
    for (CMapNode* node : m_World->GetAllChildren(MAPWALK_SKIP_WORLDS))
        if (node->GetClassInfo().Name() == TextView("CMapCordon")) node->InvalidateRenderables();
}

void CMapRootElement::MarkDocumentModified() {
    IMapFileReference* holder = GetHolder();
    // Only a holder that is open for editing leads to a document here. Changes that come while
    // that document loads don't count as edits.
    CMapDoc* document = holder && holder->IsEditOpen() ? holder->GetHolderDocument() : nullptr;
    if (!document || document->IsLoading()) return;
    g_pMapFileManager->NotifyReferenceModified(*holder);
    document->OnMapModified();
}

void CMapRootElement::OnFileEdited() {
    const uint64_t step = g_pDataModel->IsUndoEnabled() ? g_pDataModel->GetOpenStep() : 0;
    // A step of 0 means that nothing is being recorded. Otherwise the first edit of a step stores
    // its number and records the open content: of three edits in step 7, the first finds another
    // number and records, the next two find 7 and don't.
    if (step && std::exchange(m_nEditedInStep, step) != step) g_pDataModel->AddUndoElement(RecordOpenContent(*this));
    MarkDocumentModified();
}

void CMapRootElement::OnOpenContentMoved() {
    const uint64_t step = g_pDataModel->IsUndoEnabled() ? g_pDataModel->GetOpenStep() : 0;
    // Before the first edit of a step there is nothing to bring up to date, since OnFileEdited
    // will record the content as it is then. After it, the step needs the new state as well.
    if (step && m_nEditedInStep == step) g_pDataModel->AddUndoElement(RecordOpenContent(*this));
}

template <class Element> static void AddMissing(CDmMemberElement<Element>& member, const char* name, DmFileId_t file) {
    if (!member) member = g_pDataModel->CreateElement<Element>(name, file);
}

void CMapRootElement::FinishLoad() {
    // The field is declared without this flag, unlike m_bIsCordoning. From here on its changes
    // reach OnAttributeChanged, which redraws the cordons.
    m_bCordonsVisible.GetAttribute()->AddFlag(DMATTRIBUTE_NOTIFY);
    // Must be in place before the first AddMissing: the elements created below get ids that follow
    // from the saved id of this root.
    const CDmDerivedIds ids(GetSavedId(*this)); // whoever opens the map
    AddMissing(m_DefaultCamera, "defaultcamera", GetFileId());
    AddMissing(m_Cameras, "3dcameras", GetFileId());
    AddMissing(m_Variables, "mapVariables", GetFileId());
    AddMissing(m_VisibilityMgr, "visbility", GetFileId());
    AddMissing(m_RootSelectionSet, "RootSelectionSet", GetFileId());
    m_World->PostLoadFromFile();
    m_VisibilityMgr->PostLoadFromFile();
    m_Variables->FinishLoad();
    for (CMapSelectionSet* set : m_RootSelectionSet->GetAllSets())
        if (set->m_Data) set->m_Data->PostLoadFromFile();
    // Comes last, because it needs the hidden nodes and the saved sets as they are after loading.
    SelectLostHiddenNodes();
}

void CMapRootElement::SelectLostHiddenNodes() {
    std::unordered_set<const CMapNode*> selected;
    for (const CMapSelectionSet* set : m_RootSelectionSet->GetAllSets())
        for (const CMapNode* node : set->GetNodes()) selected.insert(node);
    std::vector<CMapNode*> lost, hiddenByOldEditors;
    for (int i = 0; i < m_VisibilityMgr->m_Nodes.Count(); ++i) {
        CMapNode* node = m_VisibilityMgr->m_Nodes.GetElement(i);
        const int flags = m_VisibilityMgr->GetHiddenFlags(node);
        // The automatic flag is tested first, so such a node goes to "Old Auto Hidden" even when
        // it is in a saved selection already.
        if (flags & CVisibilityMgr::HIDDEN_AUTOMATICALLY)
            hiddenByOldEditors.push_back(node);
        else if (flags & CVisibilityMgr::HIDDEN_BY_USER && !selected.contains(node))
            lost.push_back(node);
    }
    // Done after the loop, so that m_Nodes isn't changed while it is walked. The nodes count as
    // hidden by the user now, and being in a set keeps them from being taken for lost next time.
    for (CMapNode* node : hiddenByOldEditors) m_VisibilityMgr->SetHiddenFlags(node, CVisibilityMgr::HIDDEN_BY_USER);
    if (!lost.empty()) m_RootSelectionSet->FindOrCreateSet("lost_hidden_nodes")->SelectNodes(lost, SELECT_ADD);
    if (!hiddenByOldEditors.empty())
        m_RootSelectionSet->FindOrCreateSet("Old Auto Hidden")->SelectNodes(hiddenByOldEditors, SELECT_ADD);
}

static CMapSelectionSet* FindSameSet(CMapSelectionSet& root, const CMapSelectionSet& set) {
    const CMapSelectionSet* parent = set.GetParentSet();
    // Climbs to the other map's root and makes the path on the way back: for "red" in "lamps" it
    // finds or creates "lamps" below this root, then "red" below that. The other root stands for
    // this one, whatever its name.
    return parent ? FindSameSet(root, *parent)->FindOrCreateSet(set.GetSetName()) : &root;
}

void CMapRootElement::MarkCopies(const CMapRootElement& from, const CMapNode::CloneMap& copies) {
    const auto find = [&](const CMapNode* node) {
        const auto copy = copies.find(node);
        return copy == copies.end() ? nullptr : copy->second;
    };
    const CVisibilityMgr& visibility = *from.m_VisibilityMgr;
    // When both maps are the same, a copy that gets flags may join the list being walked. The
    // count from before ends the loop ahead of those.
    for (int i = 0, count = visibility.m_Nodes.Count(); i < count; ++i) // may grow
        if (CMapNode* source = visibility.m_Nodes.GetElement(i); CMapNode* copy = find(source))
            m_VisibilityMgr->SetHiddenFlags(copy, visibility.GetHiddenFlags(source));
    for (const CMapSelectionSet* set : from.m_RootSelectionSet->GetAllSets()) {
        std::vector<CMapNode*> joining;
        for (const CMapNode* node : set->GetNodes())
            if (CMapNode* copy = find(node)) joining.push_back(copy);
        // A set without copied nodes is skipped, so that no empty set appears in this map.
        if (!joining.empty()) FindSameSet(*m_RootSelectionSet, *set)->SelectNodes(joining, SELECT_ADD);
    }
}

void CMapRootElement::PrepareForSave() {
    // First of all, so that the steps below work on a tree that has its open content back.
    ReturnOpenContent(*this);
    m_nEditorVersion = kEditorVersion;
    m_nEditorBuild = GetBuildNumber();
    if (!GetHolder() || GetHolder() != GetMapDoc())
        m_Variables->ApplyAllVariables(*m_World); // a prefab may show others
    FollowMovedResources(*this);
    // Follows FollowMovedResources, so that the list has the names that the nodes hold by then.
    WriteAssetReferences();
    for (CMapNode* top : std::initializer_list<CMapNode*>{m_World.Get(), m_VisibilityMgr.Get()}) {
        const CDmDerivedIds ids(GetSavedId(*top));
        top->PreSaveToFile();
    }
    for (CMapSelectionSet* set : m_RootSelectionSet->GetAllSets())
        if (set->m_Data) set->m_Data->PreSaveToFile();
    // What deleted nodes had isn't written, but undo may need it.
    const std::span<const DmElementHandle_t> data = m_NodeInstanceData.GetAttribute()->GetReferences();
    // The full list is put aside before it is cut down, and CleanUpAfterSave copies it back.
    // Entries whose element no longer exists, or whose node is gone, are left out of the file.
    m_InstanceDataBeforeSave.assign(data.begin(), data.end());
    CUtlVector<DmElementHandle_t> kept;
    for (const DmElementHandle_t handle : m_InstanceDataBeforeSave)
        if (const CDmElement* element = g_pDataModel->GetElement(handle);
            element && !FindNodeByFullIDPath(*m_World, element->GetName()).isGone)
            kept.push_back(handle);
    m_NodeInstanceData.CopyArray(kept);
}

void CMapRootElement::CleanUpAfterSave() {
    // Relies on a PrepareForSave before it: the list put aside replaces the current one even when
    // it is empty.
    const std::vector<DmElementHandle_t> data = std::exchange(m_InstanceDataBeforeSave, {});
    m_NodeInstanceData.CopyArray(CUtlVector<DmElementHandle_t>(data.begin(), data.end()));
    m_World->PostSaveToFile();
    m_VisibilityMgr->PostSaveToFile();
    for (CMapSelectionSet* set : m_RootSelectionSet->GetAllSets())
        if (set->m_Data) set->m_Data->PostSaveToFile();
    // The reverse of the first step of PrepareForSave, so it comes after all others.
    PlaceOpenContent(*this);
}

void CMapRootElement::WriteAssetReferences() {
    CMapResourceRegistrationTable table;
    ProcessMapResources(*this, table);

    // The list is derived from the map, so writing it must not become something that the user can
    // undo.
    const CDisableUndo disableUndo;
    // Tools read this element alone, which stands at the beginning of the file.
    CDmAttribute* attribute = GetOrCreateAttribute("$prefix_attribute$", DmAttributeType_t::Element);
    if (!attribute) return;
    CDmElement* prefix = attribute->GetValueElement();
    if (!prefix) {
        // The id follows from the root's saved id and a fixed text, so the same map gets the same
        // one. Later saves find the element and only replace its names.
        const CDmDerivedIds ids({MD5("$prefix_element$" + UniqueIdToString(GetSavedId(*this)))});
        prefix = g_pDataModel->GetElement(g_pDataModel->CreateElement("$prefix_element$", "", GetFileId()));
        attribute->SetValue(prefix->GetHandle());
    }
    CUtlVector<CUtlSymbolLarge> names;
    for (const auto& resource : table.GetResources()) names.push_back(g_pDataModel->GetSymbol(resource.name.Get()));
    if (prefix->GetOrCreateAttribute("map_asset_references", DmAttributeType_t::StringArray))
        CDmArrayRef<CUtlSymbolLarge>(prefix, "map_asset_references").CopyArray(names);
}
