/*
 * Opens, saves and closes the map of a document and brings a newly opened tree into a usable
 * state. Loading and saving go through g_pMapFileManager, which knows the document as an
 * IMapFileReference; trees and file names arrive by SetRootElement and SetFileName. SetRootElement
 * first takes down the old tree, then repairs, converts and generates the new one, and only then
 * announces it. Events go to the document's own dispatcher and to one shared by all documents.
 */
#include "mapdoc/mapdoc.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/instances/editscopes.h"

#include "datamodel/framework.h"
#include "iface/application.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/instances/copylimit.h"
#include "mapdoc/nodetypes.h"
#include "mapdoc/resources.h"
#include "morv0/buffer.h"
#include "morv0/keyvalues.h"

CMapDoc::CMapDoc(uint32_t flags, IMapDocHost* host)
    : m_nFlags(flags), m_pHost(host), m_nDisplay(SHOW_PREFABS | SHOW_NAV_MARKUP),
      m_nDisplayOptions(GetEditorOptions().GetDisplayState()), m_pEditScopes(std::make_unique<CEditScopeStack>(*this)) {
    if (!HasFlag(MAPDOC_NOT_INTERACTIVE)) m_nDisplay |= SHOW_WORLD_LAYERS;
    // A missing factory still takes its place as null, because GetService uses the value of
    // MapDocService as index. Were it skipped, with AutoVisGroups (1) absent, Cordons (2) would be
    // looked up one place too far.
    for (const auto create : GetMapDocTypes().services) m_Services.push_back(create ? create(*this) : nullptr);
}

CMapDoc::~CMapDoc() {
    // Done in the body, while all members still exist for whatever the file manager does with the
    // document.
    ReleaseMapFile();
    if (s_pActive == this) s_pActive = nullptr;
}

CMapWorld* CMapDoc::GetWorld() const { return m_pRoot ? m_pRoot->m_World.Get() : nullptr; }

CMapRootElement* CMapDoc::GetActiveRootElement() const {
    const std::vector<IMapEditScope*> scopes = m_pEditScopes->GetScopes();
    // From the innermost scope outwards. Scopes without a root element of their own are passed
    // over, and with none left the document's own root counts.
    for (auto scope = scopes.rbegin(); scope != scopes.rend(); ++scope)
        if (CMapRootElement* root = (*scope)->GetScopeRootElement()) return root;
    return m_pRoot;
}

CMapWorld* CMapDoc::GetActiveWorld() const {
    const CMapRootElement* root = GetActiveRootElement();
    return root ? root->m_World.Get() : nullptr;
}

CToolEventDispatcher& GetMapEvents() {
    static auto& events = *new CToolEventDispatcher; // documents may outlive every static object
    return events;
}

void CMapDoc::FireEvent(const ToolEventID& event, const void* data) const {
    // Listeners of this document hear an event before those that listen to all documents.
    m_Events.Fire(event, data);
    GetMapEvents().Fire(event, data);
}

// --- Files ----------------------------------------------------------------------------------------------

bool CMapDoc::NewMap(const char* path) {
    // IsLoading answers true to whatever runs during the call.
    m_bLoading = true;
    const bool made = g_pMapFileManager->OpenNewMapFile(*this, path);
    m_bLoading = false;
    return made;
}

// That the user waits for. Prefabs load their maps meanwhile.
static CMapDoc* s_pLoadedDocument = nullptr;

void ReportMapLoadProgress(MapLoadStage_t stage, float fraction) {
    // Lives on the stack, so a listener must copy what it wants to keep.
    const EventMapLoadProgress_t event{stage, fraction};
    if (s_pLoadedDocument) s_pLoadedDocument->FireEvent(kMapLoadProgress, &event);
}

bool CMapDoc::LoadMapFile(const char* path) {
    const CUtlString message = CUtlString::CreateFormatted("Loading map: %s", K_UnqualifiedFileName(path).c_str());
    FireEvent(kMapLoadPushScope, message.c_str());
    if (g_pDmElementFramework->GetPhase() ==
        DmFrameworkPhase_t::Edit) { // what was changed before is resolved by itself
        g_pDmElementFramework->Operate();
        g_pDmElementFramework->BeginEdit();
    }
    m_bLoading = true;
    // Only the outermost load sets the pointer. If A is loading and a prefab makes B load, it
    // stays A, and the progress of B is fired at A; each call puts back what it found.
    CMapDoc* const outer = std::exchange(s_pLoadedDocument, s_pLoadedDocument ? s_pLoadedDocument : this);
    ReportMapLoadProgress(MAPLOAD_BEGIN, 0);
    const bool loaded = g_pMapFileManager->OpenMapFile(*this, path);
    ReportMapLoadProgress(MAPLOAD_END, 0);
    s_pLoadedDocument = outer;
    m_bLoading = false;
    FireEvent(kMapLoadPopScope);
    return loaded;
}

bool CMapDoc::SaveMapFile(const char* path, MapEncoding encoding) {
    const bool saved = g_pMapFileManager->SaveMapFile(*this, encoding, path);
    // A copy is a save to a path where the document's world isn't shown. Without a path it is
    // never one.
    const bool isCopy = path && GetWorld() && !g_pMapFileManager->IsShownIn(path, *GetWorld());
    // SaveEditedMaps stands before `saved`, so the edited maps of prefabs are written even if the
    // document's own map failed; the result is still false then. A copy leaves them alone.
    return (isCopy || g_pMapFileManager->SaveEditedMaps(*this)) && saved;
}
void CMapDoc::ReleaseMapFile() { g_pMapFileManager->RemoveReference(*this); }

void CMapDoc::OnMapModified() {
    if (m_pHost) m_pHost->OnDocumentModified(*this);
    FireEvent(kMapDocumentModified, this);
}

void CMapDoc::SetFileName(const char* fullPath) {
    // Setting the same name again fires no event.
    if (m_FileName == fullPath) return;
    m_FileName = fullPath;
    FireEvent(kMapFilenameChanged, fullPath);
}

void CMapDoc::SetRootElement(CMapRootElement* root, MapDataReason reason) {
    // The order matters: open scopes are remembered while their tree is there, and the holder is
    // cleared while GetWorld still finds the world through m_pRoot. The queues are emptied since
    // their entries belong to the old tree. Listeners to the unload event already find no root.
    if (m_pRoot) {
        m_pEditScopes->Remember();
        GetWorld()->SetHolder(nullptr);
        m_pClothWorld = nullptr;
        m_PerFrameObjects.RemoveAll();
        m_ProceduralNodes.clear();
        m_VisibilityQueue.clear();
        m_VisibilityChanges.clear();
        m_NotifyList.RemoveAll();
        m_pRoot = nullptr;
        m_pEditScopes->Forget();
        FireEvent(kDocumentUnloaded, this);
    }
    // Null only closes the map.
    if (!root) return;
    if (reason == MapDataReason::Opened) m_pEditScopes->m_Remembered.clear(); // it is another map
    m_pRoot = root;
    CMapWorld& world = *GetWorld();
    world.SetHolder(this);
    {
        const CNoMapEdits noEdits;
        RemoveInvalidNodes();
        TranslateMaterials();
        if (!HasFlag(MAPDOC_NO_CONVERSIONS)) ConvertModelStates();
        ReportMapLoadProgress(MAPLOAD_GENERATE, 0);
        HideEndlessCopies(world); // before somebody asks for all places where a node is seen
        world.UpdateBounds();     // decals look for what is near them, and what has no bounds may be anywhere
        UpdateDirtyProceduralObjects();
        HideEndlessCopies(world); // with what was generated
        ReportMapLoadProgress(MAPLOAD_GENERATE, 1);
    }
    // Again, since what was generated and hidden after the first update can change the bounds.
    world.UpdateBounds();
    // Sets the flag that makes the next call do something; without it no light would be wanted
    // yet.
    QueueStoredLight();
    ShowStoredLight();
    UpdateActiveHistory();
    FireEvent(kDocumentLoaded, this);
}

// --- Content of older games -----------------------------------------------------------------------------

// Nodes of which nothing is left. Without them, their parents may be empty.
void CMapDoc::RemoveInvalidNodes() {
    // Repeats until a pass deletes nothing, because a deletion can leave a parent invalid. A group
    // that holds only an invalid node goes in the second pass, and the third ends the loop.
    for (bool found = true; std::exchange(found, false);) {
        std::vector<DmElementHandle_t> handles; // one may go with another
        for (const CMapNode* node : GetWorld()->GetAllChildren(MAPWALK_SKIP_WORLDS, true))
            handles.push_back(node->GetHandle());
        // Handles are looked up anew each time: a node that went with its parent gives null and is
        // skipped, where a stored pointer would dangle.
        for (const DmElementHandle_t handle : handles)
            if (auto* node = g_pDataModel->GetElement<CMapNode>(handle); node && !node->IsNodeValid()) {
                DeleteNode(node, false);
                found = true;
            }
    }
}

// The game may say which materials have taken the place of others: two names a line.
void CMapDoc::TranslateMaterials() {
    CUtlBuffer buffer;
    if (!g_pFullFileSystem->FileExists("materials/trans.txt") ||
        !g_pFullFileSystem->ReadFile("materials/trans.txt", nullptr, buffer))
        return;
    CMapResourceReplacementTable table;
    const std::string_view text(buffer.Base(), size_t(buffer.TellPut()));
    for (const CUtlString& line : K_SplitString(text, "\n")) {
        // The carriage return is a separator too, or it would stick to the second name in files
        // with Windows line ends. Lines with fewer than two names are ignored, and further names
        // have no effect.
        const CUtlVector<CUtlString> names = K_SplitString(line, " \t\r");
        if (names.Count() >= 2) table.AddReplacement(names[0], SetExtension(names[1], "kmat"));
    }
    if (table.IsEmpty()) return;
    for (CMapNode* node : GetWorld()->GetAllChildren())
        if (node->GetMeshNode() || TextView(node->GetTypeString()) == "CMapMesh") node->ProcessResources(table);
}

// "skin" and "bodygroups" became one property.
static void ConvertModelState(CMapGameDataNode& entity) {
    const char* skin = entity.GetKeyValue("skin");
    const char* bodyGroups = entity.GetKeyValue("bodygroups");
    CUtlString state = "{\n";
    if (skin && *skin && K_stricmp_fast(skin, "default") != 0)
        state += CUtlString::CreateFormatted("\tmaterial_group = \"%s\"\n", skin);
    if (bodyGroups && *bodyGroups) state += CUtlString::CreateFormatted("\tbody_groups = %s\n", bodyGroups);
    state += "}";
    // Worked out before the keys are removed, while the two pointers are still good to read.
    const bool hasState = (skin && *skin) || (bodyGroups && *bodyGroups);
    entity.RemoveKey("skin");
    entity.RemoveKey("bodygroups");
    const char* chosen = entity.GetKeyValue("model_state");
    if (hasState && (!chosen || !*chosen)) entity.SetKeyValue("model_state", state.c_str());
}

void CMapDoc::ConvertModelStates() {
    // Which classes are converted is up to the game's configuration. Without an application, a
    // configuration or that list, the entities stay as they are.
    const KeyValues* config = g_pApplication ? g_pApplication->GetGameConfig() : nullptr;
    const KeyValues* classes = config ? config->FindKey("Tolmer/ModelStateAutoConversionEntities") : nullptr;
    if (!classes) return;
    for (const KeyValues& gameClass : classes->SubKeys())
        for (CMapGameDataNode* entity : GetWorld()->FindEntitiesByClass(gameClass.GetString()))
            ConvertModelState(*entity);
}
