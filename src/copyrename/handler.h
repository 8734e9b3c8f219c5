#pragma once
// What is known of one file of an asset operation: what it refers to, who refers to it, and what happens to it.
//
// Handlers are made by a load context (loadcontext.h), which owns them and lists their references on worker threads.
// Everything that is not said to be for the main thread may be called from any thread.

#include "copyrename/filekinds.h"
#include "copyrename/request.h"
#include "morv0/containers.h"
#include "morv0/threads.h"

#include <atomic>
#include <unordered_set>

class CReferenceVisitor;
class IAsset;
struct ModelMaterials_t;

enum class ECopyRenameState : int32_t {
    New,
    Resolving,  // waits for the asset system
    Resolved,   // has a content file
    Cached,     // known from the dependency cache, and not opened
    Queued,     // waits to be listed
    Listing,    // its references are being read
    Listed,     // its references are known
    Incomplete, // the same, but not everything below it was opened
    Complete,   // it and everything below it is known, or there is nothing to know
};

enum class EReferenceKind : uint32_t { Required, Optional, Unset };

// Each handler once, in the order in which they were added.
using HandlerList = CUtlOrderedSet<CCopyRename_Base*>;
// Where a walk has been. Files may refer to each other in circles.
using HandlerVisitSet = std::unordered_set<const CCopyRename_Base*>;

// A material that a scene names.
struct SceneMaterial_t {
    CUtlString name;          // as a file; "" for none
    CUtlString alternateName; // that it may have instead; "" for none
    CUtlString meshName;      // as loaded meshes name it, see common/meshmaterials.h
};

// A file that belongs to another one and is called like it: a mip image, a slice of a volume, a text file.
struct LinkedFile_t {
    CUtlString name{};
    CUtlString extension{}; // "" when it is the owner's
    int number = -1;        // the mip level or slice; -1 when only the extension differs
    bool isSlice = false;

    CUtlString GetNameFor(TextView ownerName) const; // what it is called when its owner gets this name
};
// Those of an image or a make-sheet that are in the content. Nothing belongs to other files.
std::vector<LinkedFile_t> FindLinkedFiles(TextView ownerName);

class CCopyRename_Base {
public:
    explicit CCopyRename_Base(const HandlerOrigin_t& origin);
    virtual ~CCopyRename_Base();
    CCopyRename_Base(const CCopyRename_Base&) = delete;

    // --- The file ---

    CUtlString m_sFileName;    // "materials/plaster.kmat", see names.h
    CUtlString m_sContentPath; // the absolute path of its source; "" when it has none
    CUtlString m_sModName;     // "<unknown>" when the asset system doesn't know it
    int64_t m_nFileTime = -1;  // when the source was last changed; 0: there is none; -1: not asked yet
    int m_nContentChange = 0;  // the dependency cache's, when the references were listed
    const FileKind_t& m_Kind;
    CCopyRename_HandlerMap& m_Handlers; // the files that are loaded together with it

    bool IsBitmap() const { return m_Kind.role == FileRole::Bitmap; }
    bool IsDCCFile() const { return m_Kind.role == FileRole::SceneFile; }
    bool IsAdditionalFile() const { return m_Kind.role == FileRole::Additional; }
    bool IsPlaceholder() const { return m_Kind.role == FileRole::Placeholder; }
    bool IsOtherFile() const { return m_Kind.role == FileRole::Other || IsPlaceholder(); }
    bool IsMaterialOrModel() const { return m_Kind.isMaterialOrModel; }
    // A format that nobody can load any more.
    virtual bool IsObsoleteFormat() const { return false; }
    // Neither the handler nor the asset system knows a source file.
    bool IsContentFileMissing() const;

    // --- What happens to it ---

    std::atomic<FileOp> m_nFileAction = FileOp::Unset;
    virtual FileOp GetFileAction() const { return m_nFileAction; }
    std::atomic<EReferenceKind> m_nReferenceKind = EReferenceKind::Unset; // "required" wins over "optional"

    // --- References ---

    CUtlVector<CCopyRename_Base*> GetDirectChildren() const;        // the files that it names
    CUtlVector<CCopyRename_Base*> GetDirectAdditionalFiles() const; // plain source files that it names
    // With all that comes along, such as the images of a texture or the contents of a prefab.
    HandlerList GetChildren();
    HandlerList GetAdditionalFiles();

    // The files that name it, as far as they are loaded. Filled by UpdateParentLinks of the load context; for the main
    // thread.
    HandlerList m_Parents;

    std::atomic<bool> m_bHasLinkedFiles = false; // some children belong to it
    bool IsLinked() const { return m_pLink != nullptr; }
    // Whether it takes its name from that one. Others may name it, too.
    bool BelongsTo(const CCopyRename_Base& owner) const;
    // What a linked file is called when its owner gets this name.
    CUtlString GetLinkedFileName(TextView ownerName) const;

    // --- Loading, for the main thread ---

    std::atomic<ECopyRenameState> m_nState = ECopyRenameState::New;
    bool IsFinished() const; // the state is Cached, Incomplete or Complete
    // The file belongs to the tree that was asked for, and all that it refers to is known.
    std::atomic<bool> m_bFindParents = false;

    // Whether it or anything below it has still to be loaded.
    bool IsLoadPending() const;
    // Settles the states of the tree once nothing is pending.
    ECopyRenameState UpdateState();

    // --- Rewriting references, for the main thread ---

    // Whether DoFixup will be able to do its work: reads the file and walks over its references, as a preview does, and
    // writes nothing. Ask it for all files before the first of them changes. Only when it answers false it adds lines,
    // which say what stands in the way.
    virtual bool CanFixup(const CopyRenameRequest_t& request, CBufferString& report);
    // Leads the references of the file to where the request's files go, and saves it; a preview only reports. False
    // when the run must stop. `hasChanged`: whether any reference is another one.
    bool DoFixup(const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& file, CBufferString& report,
                 bool* hasChanged = nullptr);
    // What the file would consist of then; nothing when that can't be told. Writes nothing.
    std::optional<std::string> GetNewContent(const CopyRenameRequest_t& request);
    // Makes it a file outside the operation: only its references to the moved ones of these files are rewritten. They
    // are all of one load context.
    void PruneToMovedChildren(const HandlerVisitSet& requestHandlers);
    // Appends lines on references that the asset system knows and the handler doesn't; nothing once `out` is long.
    void AppendBrokenReferences(CUtlString& out);

    // --- For handlers ---

    // Reads the file and lists its references, on a worker thread. When it answers false, it is called once more on the
    // main thread, which can do more. Most handlers need no own one: this lists by FixupReferences.
    virtual bool Load();
    // A handler whose Load needs other files first hands itself to WaitForMainThread of its handler map. It is loaded
    // once more when it is ready.
    virtual bool IsReadyForMainThreadLoad() const { return true; }
    std::atomic<bool> m_bMainThreadLoadPending = false;
    // The file couldn't be read. Its children are those that it had before, and what its text seems to name.
    std::atomic<bool> m_bListingFailed = false;

    // Walks over the document and asks `visit` for every reference in it. See fixup.h for what all have in common.
    virtual bool FixupReferences(CReferenceVisitor& visit) = 0;

    // The child, or null when there is none: a file doesn't refer to itself.
    CCopyRename_Base* AddChildReference(TextView reference, EReferenceKind kind = EReferenceKind::Unset);
    void AddAdditionalFileReference(TextView reference);
    // The source file that a scene means. When there is none, the report warns. `request` may be null.
    std::string ResolveDCCFilePath(TextView reference, CBufferString& report, const CopyRenameRequest_t* request);
    // "../a.tga" becomes a name below the content folder.
    std::string ResolveRelativeReference(TextView reference);
    // For files that are only meant when they are there. Who looks for one in vain is examined again when a file of
    // that name appears.
    bool FindContentFile(TextView name);
    const IAsset* FindAsset(TextView name);
    void NoteMissedFile(TextView name);
    std::unordered_set<uint32_t> m_MissedFiles; // by HashFileName

    // The materials of a scene file; null for all other files.
    virtual const CUtlVector<SceneMaterial_t>* GetMaterialList() const { return nullptr; }
    // A model has made them children of the scene file, which may rewrite them from then on.
    bool m_bMaterialsListed = false;
    // The models that show such a scene file, and replace its materials by their names there. For the main thread.
    CUtlVector<CCopyRename_Base*> GetViewersOfMaterials() const;
    // What the meshes of a model or its prefab bring along, for the main thread; null until its scenes are listed, and
    // for all other files.
    virtual const ModelMaterials_t* GetModelMaterials() const { return nullptr; }

    // References that are never reported as broken.
    virtual bool IsIgnoredReference(TextView reference) const;
    // Takes over what the handler of the same file in another load context has found out.
    virtual void CopySettingsFrom(const CCopyRename_Base& other);
    // False for a file that can't be written any more: it counts as rewritten only when none of its references change.
    virtual bool CanRewrite() const { return true; }

    // Behind GetChildren and GetAdditionalFiles.
    virtual void CollectChildren(HandlerList& out, HandlerVisitSet& visited);
    virtual void CollectAdditionalFiles(HandlerList& out, HandlerVisitSet& visited);

    // Behind Load. Also replaces what was listed before, unless the file can't be read.
    void ListReferences();
    void ResolveFileName();

private:
    friend class CCopyRename_HandlerMap;
    friend class CCopyRename_LoadContext;
    FileOp GetDefaultAction(TextView childName) const;
    void GuessReferences();
    void AddChild(CCopyRename_Base* child);
    void AddLinkedFiles();
    void AddAdditionalFile(CCopyRename_Base* file);
    CCopyRename_Base* FindBrokenPrefabChild() const;

    void SetLink(const LinkedFile_t& link); // the first one counts

    std::atomic<const LinkedFile_t*> m_pLink = nullptr; // owned
    mutable CThreadMutex m_Mutex;                       // guards the lists; never held together with another handler's
    HandlerList m_Children, m_AdditionalFiles;
};
