#pragma once
// The map files that are open, and who holds them: documents, prefabs, tile objects, and whoever else reads a map.
//
// Each holder has a tree of nodes of its own. The first one gets what is on disk, and every further one a copy of the
// newest tree. That is the tree of whoever has edited the map last; the others get a copy when they take one.
// Edits belong to the map and to the document in which they were made. Whatever becomes of the prefab that has shown
// them, their tree stays until that document is closed.
//
//     if (!g_pMapFileManager->OpenMapFile(*this, "maps/room.kmap")) return; // a warning has said why
//     …
//     g_pMapFileManager->RemoveReference(*this);

#include "common/toolevents.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class CMapDoc;
class CMapNode;
class CMapRootElement;
class CMapWorld;

// For SaveMapFile.
enum class MapEncoding { Binary, Text };

// Why a holder gets another root.
enum class MapDataReason : int {
    Opened = 1,
    Updated = 2, // the map was edited elsewhere
    Closed = 3,  // the root is null: the old one is about to go, or hidden
};

class IMapFileReference {
public:
    // The holder shows the root's world in its document (CMapWorld::SetHolder), and takes the old one out of it.
    virtual void SetRootElement(CMapRootElement* root, MapDataReason reason) = 0;
    virtual void SetFileName(const char* /*fullPath*/) {}
    virtual CMapDoc* GetHolderDocument() const = 0; // itself, or where it is shown; null while it is nowhere
    virtual CMapNode* GetHolderNode() const { return nullptr; } // which shows it in another map; null for documents
    // Whether it takes a newer tree now. Documents ask their host.
    virtual bool AcceptsReferenceUpdates() const;
    // Whether changes of its tree are edits of the map. Others only show the map.
    virtual bool IsEditOpen() const { return false; }
    // Around the moment when its tree has the map's own values, to be copied, written or changed.
    virtual void PreSave() {}
    virtual void PostSave() {}

protected:
    ~IMapFileReference() = default;
};

// Heard by GetMapEvents.
inline constexpr ToolEventID kMapFileOpened("EventMapFileOpened_t"); // the full path, a const char*
inline constexpr ToolEventID kMapFileClosed("EventMapFileClosed_t"); // the same

class CMapFileManager {
public:
    CMapFileManager();
    ~CMapFileManager();

    // The reference leaves the file that it had. False, after a warning, when the file can't be read or is no map, and
    // when the reference has it already: then nothing changes. Only one full editor document may have a file.
    bool OpenMapFile(IMapFileReference& reference, const char* path);
    // The same with an empty map, which isn't on disk yet.
    bool OpenNewMapFile(IMapFileReference& reference, const char* path);
    // False: it had none. With a document go all edits that were made in it and aren't saved.
    bool RemoveReference(IMapFileReference& reference);
    // Its tree goes where the file came from, or to another path. The old file stays as it was when that fails. So it
    // does when it has what the tree lacks: the user is told, and saving once more replaces it.
    bool SaveMapFile(IMapFileReference& reference, MapEncoding encoding, const char* path = nullptr);

    // For a holder that wants the map at this path now: whether it has it already, under its new name. Another program
    // may have moved the file, and all trees go on with their edits then.
    bool FollowMovedFile(const IMapFileReference& reference, const char* path);

    const char* GetFilePath(const IMapFileReference& reference) const; // the full one; null: it has no file
    // Whether the file holds the node, directly or through prefabs. It can't be shown there.
    bool IsShownIn(const char* path, const CMapNode& node) const;
    // Whether the newest edits of the file are in this tree, and nowhere on disk.
    bool HasUnsavedChanges(const IMapFileReference& reference) const;

    // The document is prepared for the map's build. What changes in it from now on, its prefabs included, is no edit of
    // any map. Nobody gets a copy of it, and it can't be saved in place of the map.
    void SetPrepared(const CMapDoc& document);

    // All trees with edits that aren't on disk, also of those that nobody shows any longer. Their maps may be listed
    // more than once: edits in two places don't come together.
    struct Unsaved_t {
        std::string path; // the full one
        CMapRootElement* root;
    };
    std::vector<Unsaved_t> GetUnsavedMaps() const;
    // The maps of prefabs that were edited in the document, also of those that are deleted by now.
    bool HasEditedMaps(const CMapDoc& document) const;
    bool SaveEditedMaps(const CMapDoc& document);

    // After an edit: it has the newest tree now.
    void NotifyReferenceModified(IMapFileReference& reference);
    // Edits the newest version of a map that the document doesn't show. It is saved with the document, as if it did.
    void EditUnshownMap(CMapDoc& document, const std::string& fullPath, const std::function<void(CMapWorld&)>& edit);
    // Gives the newest tree to all who take it. False when the reference doesn't have it. Who has edits of its own that
    // nobody else has keeps them.
    bool PushReferenceChanges(IMapFileReference& reference);
    // Gives it to all holders of that file who take it, also to this one.
    void UpdateReferences(const IMapFileReference& reference);
    // The same before an edit in a prefab. Of several in its document, it gets the tree to which the steps of undo
    // lead.
    void UpdateBeforeEdit(IMapFileReference& reference);
    // Whether there is a newer tree, or a newer file on disk, and this one has nothing that it lacks.
    bool IsOutdated(const IMapFileReference& reference);
    // For a node that leaves its document, and for one that joins a document. While undo may bring it back, or its
    // edits aren't saved, its tree is kept; else the file is closed.
    void HideReference(IMapFileReference& reference);
    // False: nothing was kept, or the node is in that map now.
    bool ShowReferenceAgain(IMapFileReference& reference);

private:
    struct KeptTree;
    struct Holder;
    struct MapFile;
    struct Place { // null: there is none
        MapFile* file = nullptr;
        Holder* holder = nullptr;
    };
    struct Tree { // null: it couldn't be read
        CMapRootElement* root = nullptr;
        int64_t fileTime = 0; // of the file that it may replace
    };
    enum class MapHolding;
    static MapHolding GetHolding(const MapFile& file, const Holder& holder);
    static bool IsNewest(const MapFile& file, const Holder& holder);
    static bool HasUnsavedEdits(const MapFile& file, const Holder& holder); // of its own
    static void BecomeNewest(MapFile& file, Holder& holder);                // others keep what it doesn't have
    template <class Test> static Holder* FindNewestEdited(MapFile& file, const Test& test); // null: there is none
    static IMapFileReference* FindEdited(MapFile& file, const CMapDoc& document);           // the same
    // In which document its tree was edited, or the map of a prefab in it. Null: all edits are saved.
    const CMapDoc* FindEditor(const Holder& holder) const;
    const Holder* FindHolderOf(const CMapNode& node) const;      // in whose tree it is; null: in none
    bool Release(IMapFileReference& reference, bool keepsEdits); // of prefabs in that document
    void ForgetTreesOf(const CMapDoc& closed);
    // Where nobody has the newest tree any longer, what others have edited before counts again, or what is on disk.
    void GoBackToWhatIsLeft();
    Place Find(const IMapFileReference& reference) const;
    MapFile* FindFile(const std::string& fullPath) const;
    MapFile& FindOrAddFile(const std::string& fullPath);
    void CloseWithoutHolders(const std::string& fullPath);
    // Without the edits of a document that is about to close.
    Tree LoadOrCopy(MapFile& file, const CMapDoc* closing = nullptr);
    // Whether the map on disk has become newer, and nobody has unsaved edits. All holders are outdated then.
    bool NoticeOtherPrograms(MapFile& file);
    enum class SameFile { ByTime, ByNodes };
    bool MoveFile(MapFile& file, const std::string& fullPath, SameFile test); // false: it isn't the same map there
    static bool MayReplaceFile(MapFile& file, Holder& holder);                // false: the user decides, and knows why
    std::optional<bool> SaveNewest(MapFile& file, MapEncoding encoding);      // nothing: nobody has it
    void ReadAgain(const std::string& fullPath);                              // when another map has been saved there
    // Gives it the tree that it has edited before, if that is the newest: the steps of undo lead back through it.
    bool TakeBack(IMapFileReference& reference, MapFile& file);
    void AddHolder(IMapFileReference& reference, const Tree& tree, const std::string& fullPath,
                   bool keepsEdits = false);

    std::vector<std::unique_ptr<MapFile>> m_Files;
};

// Made before main begins, and never destroyed.
extern CMapFileManager* const g_pMapFileManager;
