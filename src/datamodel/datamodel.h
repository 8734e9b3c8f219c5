#pragma once
// The data model: every element of every open document, by handle.
//
//     DmFileId_t file = g_pDataModel->FindOrCreateFileId("maps/forest.kmap");
//     auto* node = g_pDataModel->CreateElement<CMapNode>("tree", file);
//     …
//     g_pDataModel->DestroyElement(node->GetHandle());
//
// Elements live until they are destroyed, or until nothing in their file refers to them any more and undo doesn't need
// them either. Keep their handles, not pointers. One thread uses the data model.
//
// README.md here shows how to declare element classes. Documents are read and written by what documents.h adds, and
// undo.h is about undo: all of that is reached through g_pDataModel as well.

#include "datamodel/documents.h"
#include "datamodel/handletable.h"
#include "datamodel/references.h"
#include "datamodel/undo.h"
#include "iface/appsystem.h"
#include "morv0/memory.h"

#include <map>
#include <optional>
#include <span>
#include <unordered_map>

struct ClassInfo;
struct ClassList;

class IDmElementFactoryListener {
public:
    virtual void OnElementCreated(CDmElement* element) = 0;

protected:
    ~IDmElementFactoryListener() = default;
};

// Hears of the edits of one file: what undo records, and undo itself. Several may be reported as one.
class IDmFileListener {
public:
    virtual void OnFileEdited() = 0;

protected:
    ~IDmFileListener() = default;
};

enum class DmUnloadMode_t {
    Destroy,          // the handle goes with the element
    Reserve,          // the handle waits for an element with the same id
    ReserveIfReferred // the same, unless nothing refers to the element
};

class CDataModel final : public IAppSystem, public CUndoManager, public CDmDocuments {
public:
    static constexpr const char* VERSION = "KDataModelVersion001";

    // --- Texts ---

    // Equal texts have equal symbols. The empty text has the null symbol.
    CUtlSymbolLarge GetSymbol(TextView text) { return m_Symbols.AddString(text); }
    CUtlSymbolLarge FindSymbol(TextView text) const { return m_Symbols.Find(text); } // null when it was never made
    int GetSymbolCount() const { return m_Symbols.GetNumStrings(); }
    CUtlSymbolLarge GetSymbol(int index) const { return m_Symbols.GetSymbol(index); }

    // --- Classes of elements ---

    // Makes a module's element classes known by their names. A standard class leaves a name alone that has a class; any
    // other takes it over.
    void AddElementClasses(const ClassList& classes, bool standard = true);
    void AddElementClass(TextView type, const ClassInfo& info);
    // For a type whose class isn't there: its elements are made as another class, and keep the type's name.
    void AddElementTypeLike(TextView type, const ClassInfo& info);
    bool HasElementFactory(TextView type) const { return FindElementClass(type); }
    const ClassInfo* FindElementClass(TextView type) const; // in any case; null for unknown types
    // For conversions, which know attributes by name only: every new element is a plain one of its type.
    void SetDefaultFactoryForAllTypes(bool on) { m_bPlainElements = on; }
    bool IsDefaultFactoryForAllTypes() const { return m_bPlainElements; }

    // Hears of every new element of a type, or of all types.
    void AddFactoryListener(TextView type, IDmElementFactoryListener* listener);
    void RemoveFactoryListener(TextView type, IDmElementFactoryListener* listener);

    // --- Elements ---

    // An unknown type makes a plain element, which keeps the type's name. The invalid handle when the class is
    // abstract, or while the element framework works. An element whose id others refer to already takes their
    // references over.
    DmElementHandle_t CreateElement(TextView type, TextView name, DmFileId_t file = {},
                                    const DmElementId_t* id = nullptr);
    DmElementHandle_t CreateElement(CUtlSymbolLarge type, TextView name, DmFileId_t file = {},
                                    const DmElementId_t* id = nullptr) {
        return CreateElement(type.String(), name, file, id);
    }
    template <class Class> Class* CreateElement(TextView name, DmFileId_t file = {}) {
        return GetElement<Class>(CreateElement(Class::s_classInfo.Name(), name, file));
    }
    // With undo, an element of a file is only hidden until undo has forgotten it.
    void DestroyElement(DmElementHandle_t element);

    CDmElement* GetElement(DmElementHandle_t element) const { return m_Elements.Get(element); } // null when it is gone
    // Null too when it isn't of that class.
    template <class Class> Class* GetElement(DmElementHandle_t element) const;
    bool IsElementHandleValid(DmElementHandle_t element) const { return m_Elements.IsValid(element); }
    DmElementHandle_t FindElement(const DmElementId_t& id) const;
    bool IsElementIdTaken(const DmElementId_t& id) const { return m_ElementsById.contains(id); } // also by hidden ones

    const char* GetElementName(DmElementHandle_t element) const; // "" when it is gone
    CUtlSymbolLarge GetElementType(DmElementHandle_t element) const;

    // All elements, in the order of their handles. Calls `use` with each; elements may go meanwhile.
    template <class Use> void ForEachElement(Use&& use) const {
        for (int slot = 0; slot < m_Elements.SlotCount(); ++slot)
            if (CDmElement* element = m_Elements.Get(m_Elements.At(slot))) use(*element);
    }
    int GetElementCount() const { return m_Elements.Count(); }
    int GetMaxElementCount() const { return m_nMaxElements; }
    int GetCreatedElementCount() const { return m_nCreatedElements; }
    int GetAttributeCount() const { return m_AttributePool.Count(); }

    // --- References ---

    // The attributes that refer to an element, the newest reference first.
    DmReferrers GetReferringAttributes(DmElementHandle_t element) const { return DmReferrers(FindRecord(element)); }
    CDmAttribute* GetAttribute(DmAttributeHandle_t attribute) const { return m_Attributes.Get(attribute); }
    bool IsAttributeHandleValid(DmAttributeHandle_t attribute) const { return m_Attributes.IsValid(attribute); }
    // Holders of handles count themselves: see CDmHandleRef.
    void AddReference(DmElementHandle_t element, DmHandleRefKind_t kind);
    void RemoveReference(DmElementHandle_t element, DmHandleRefKind_t kind);

    // Destroys what nothing in its file refers to any more; what undo needs is hidden. Before changed elements are
    // resolved, this happens by itself, as a rule with a look at the elements around the changes alone.
    void FindAndDeleteOrphanedElements();

    // --- Files ---

    // Names are normalised: a relative one is looked for in the content folders. An invalid id does nothing and gives
    // null, 0 or an invalid handle.
    DmFileId_t FindFileId(TextView name) const;
    DmFileId_t FindOrCreateFileId(TextView name); // invalid for the empty name
    int GetFileCount() const { return m_Files.SlotCount(); }
    DmFileId_t GetFileId(int slot) const;      // from 0 to GetFileCount(); invalid where there is none
    void RemoveFileId(DmFileId_t file);        // with its elements; references to them from other files wait
    void RemoveFileIdAndTree(DmFileId_t file); // with those of its elements that its root reaches

    const char* GetFileName(DmFileId_t file) const;
    void SetFileName(DmFileId_t file, TextView name);
    const char* GetFileFormat(DmFileId_t file) const;
    void SetFileFormat(DmFileId_t file, TextView format);
    DmElementHandle_t GetFileRoot(DmFileId_t file) const;
    void SetFileRoot(DmFileId_t file, DmElementHandle_t root);
    int64_t GetFileTimeStamp(DmFileId_t file) const; // of the file on disk, in nanoseconds
    void SetFileTimeStamp(DmFileId_t file, int64_t time);
    int GetFileElementCount(DmFileId_t file) const;

    bool IsFileLoaded(DmFileId_t file) const;
    void MarkFileLoaded(DmFileId_t file);
    void UnloadFile(DmFileId_t file); // its elements go; handles that are referred to wait for them
    void DestroyFileTree(DmFileId_t file);
    // Whether elements of the file are destroyed when nothing refers to them, as they are at first.
    void SetFileOrphanCheck(DmFileId_t file, bool check);

    void SetFileListener(DmFileId_t file, IDmFileListener* listener);
    // For elements that have more than attributes.
    void NotifyFileEdited(DmFileId_t file);

    // --- Undo ---

    // Whether changes of the element are recorded.
    bool UndoEnabledForElement(const CDmElement* element) const;

    // --- For readers of documents ---

    // The element of that id, or a handle that waits for it.
    DmElementHandle_t FindOrCreateElementHandle(const DmElementId_t& id);
    const DmElementId_t* GetUnloadedElementId(DmElementHandle_t element) const; // null unless the handle waits
    void UnloadElement(DmElementHandle_t element, DmUnloadMode_t mode);
    // The element's handle afterwards: another one when references to the new id were waiting. Invalid when another
    // element has the id.
    DmElementHandle_t ChangeElementId(DmElementHandle_t element, const DmElementId_t& id);

    // --- For elements, attributes and their undo records ---

    // Also one that is hidden: undo may change it before what brings it back.
    CDmElement* GetElementEvenIfHidden(DmElementHandle_t element) const { return m_Elements.GetEvenIfInvalid(element); }
    void AddAttributeReference(DmElementHandle_t element, CDmAttribute& attribute);
    void RemoveAttributeReference(DmElementHandle_t element, CDmAttribute& attribute);
    void CountAttributeReferences(CDmAttribute& attribute, bool add); // all that its value refers to
    void HideElement(DmElementHandle_t element);                      // until it is shown again or destroyed
    void ShowElement(DmElementHandle_t element);
    void ShowHandle(DmElementHandle_t element); // the element is found again, but still out of the document
    void RunPendingOrphanSearch();
    void RequestOrphanSearch() { m_bOrphanSearchPending = m_bAllNoted = true; } // through all elements
    // For tests: each search that looks only near what has changed is compared with one through all elements, and a
    // difference ends the program.
    void SetOrphanSearchesCompared(bool compared) { m_bOrphanSearchesCompared = compared; }

    // --- App system ---

    bool Connect(CreateInterfaceFn factory) override;
    void Disconnect() override {}
    void* QueryInterface(const char* name) override;
    int Init() override;
    void Shutdown() override;
    void PreShutdown() override {}
    const AppSystemDependency_t* GetDependencies() override { return nullptr; }
    int GetTier() override { return 6; }
    void Reconnect(CreateInterfaceFn, const char*) override {}
    bool IsSingleton() override { return true; }
    int GetBuildType() override { return 2; }

    CDataModel();
    CDataModel(const CDataModel&) = delete;

private:
    friend class CDmAttribute;
    friend class CDmElement;
    struct ElementClass {
        const ClassInfo* info;
        CUtlVector<IDmElementFactoryListener*> listeners;
        bool keepsTypeName = false; // else elements have the class's
    };

    DmElementRefRecord_t* FindRecord(DmElementHandle_t element) const;

    // Whoever changes what an element's place in its document depends on notes the element.
    struct OrphanSearch;
    void NoteForOrphanSearch(DmElementRefRecord_t& record);
    void NoteWithReferences(CDmElement& element);
    void ForgetNoted();
    bool MayBeOrphaned(DmElementHandle_t element) const;
    bool IsRootOfDocument(const CDmElement& element) const;
    OrphanSearch SearchAllForOrphans() const;
    std::optional<OrphanSearch> SearchNearForOrphans() const;
    void Apply(const OrphanSearch& found);

    CUtlMemoryPoolBase& GetElementPool(const ClassInfo& info);
    void AddToIdIndex(DmElementHandle_t element, const DmElementId_t& id);
    void RemoveFromIdIndex(DmElementHandle_t element, const DmElementId_t& id);
    void SetElementPresent(CDmElement& element, bool present);
    void UnloadFileElements(DmFileId_t file, DmUnloadMode_t mode);
    void CountFileElement(DmFileId_t file, int change);
    void RenameFile(DmFileId_t file, CUtlSymbolLarge name); // null for none
    void RemoveFileRecord(DmFileId_t file);
    void ForgetUnneededIds(); // of elements that aren't loaded, and that nobody refers to any more

    DmHandleTable<CDmElement, 23> m_Elements;
    DmHandleTable<CDmAttribute, 23> m_Attributes;
    DmHandleTable<DmFileRecord_t, 20> m_Files;
    // The names are symbols' texts. Maps open thousands of files, and ask for each by name.
    std::unordered_multimap<std::string_view, DmFileId_t, NoCaseHash, NoCaseEqual> m_FilesByName;
    struct IndexedElement {
        DmElementHandle_t handle;
        int order; // the oldest of several elements with one id is found
    };
    std::unordered_multimap<DmElementId_t, IndexedElement> m_ElementsById;
    // Handles that wait for an element, and what is known of their holders.
    std::unordered_map<DmElementId_t, DmElementRefRecord_t> m_Unloaded;
    std::unordered_map<DmElementHandle_t, DmElementId_t> m_UnloadedIds;
    size_t m_nNeededIds = 0; // of these, when somebody last looked

    std::map<std::string, ElementClass, NoCaseLess> m_Classes;
    std::unordered_map<const ClassInfo*, std::unique_ptr<CUtlMemoryPoolBase>> m_ElementPools;
    CUtlMemoryPoolBase m_AttributePool, m_ValuePool;
    CUtlSymbolTableLarge m_Symbols;
    int m_nCreatedElements = 0, m_nMaxElements = 0, m_nIndexedElements = 0;
    bool m_bPlainElements = false;
    std::vector<DmElementHandle_t> m_Noted; // for the next search for orphans
    bool m_bAllNoted = false;               // too many for a list
    bool m_bOrphanSearchPending = false, m_bOrphanSearchesCompared = false;
};

// Made before main begins, and never destroyed.
extern CDataModel* const g_pDataModel;

// All changes until the end of the scope are one step of undo.
class CUndoScope {
public:
    explicit CUndoScope(const char* undoDesc, const char* redoDesc = nullptr, int chainId = 0) {
        g_pDataModel->PushUndo(undoDesc, redoDesc, chainId);
    }
    CUndoScope(const CUndoScope&) = delete;
    ~CUndoScope() {
        if (!m_bEnded) g_pDataModel->PopUndo();
    }
    void Abort() { // takes the changes back; inside another scope it only ends this one
        if (!m_bEnded) g_pDataModel->AbortUndoableOperation();
        m_bEnded = true;
    }

private:
    bool m_bEnded = false;
};

// Nothing is recorded until the end of the scope. The changes are no edits either: a file whose listener is to hear of
// them needs a NotifyFileEdited after the scope.
class CDisableUndo {
public:
    CDisableUndo() : m_bWasEnabled(g_pDataModel->IsUndoEnabled()) { g_pDataModel->SetUndoEnabled(false); }
    CDisableUndo(const CDisableUndo&) = delete;
    ~CDisableUndo() { g_pDataModel->SetUndoEnabled(m_bWasEnabled); }

private:
    const bool m_bWasEnabled;
};

// Listeners hear of the changes, and changed elements are resolved, at the end of the outermost such scope.
class CNotifyScope {
public:
    CNotifyScope(const char* reason, uint32_t source = 0, uint32_t flags = 0) {
        g_pDataModel->PushNotificationScope(reason, source, flags);
    }
    CNotifyScope(const CNotifyScope&) = delete;
    ~CNotifyScope() { g_pDataModel->PopNotificationScope(); }
};
