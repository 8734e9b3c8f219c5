#pragma once
// What the file manager knows of an open map file, and of those who hold it.

#include "mapdoc/mapfilemanager.h"

std::string FullContentPath(const char* path);

// Null: it is no document, but shows its map in one.
const CMapDoc* AsDocument(const IMapFileReference& reference);

// Has a tree for the sake of its edits, which nobody shows any longer.
struct CMapFileManager::KeptTree final : IMapFileReference {
    explicit KeptTree(const CMapDoc& editor) : document(&editor) {}
    void SetRootElement(CMapRootElement*, MapDataReason) override {}
    CMapDoc* GetHolderDocument() const override { return nullptr; }

    const CMapDoc* const document; // it goes with this one
};

struct CMapFileManager::Holder {
    IMapFileReference* reference;
    DmElementHandle_t node; // that is the reference, or was it; none for documents and their like
    CMapRootElement* root;
    DmFileId_t elements;
    uint64_t changes;                  // of the file, as far as its tree has them
    int64_t fileTime;                  // of the file on disk that may be replaced by its tree
    bool isPrepared = false;           // for the map's build: its tree concerns nobody else
    bool isActive = true;              // else undo may show it again
    const CMapDoc* editedIn = nullptr; // where its tree got edits that aren't saved yet; null: it has none of its own
    bool isApart = false;              // the newest tree lacks these edits
    const CMapDoc* stepsIn = nullptr;  // whose steps of undo lead to nodes of its tree; null: nobody's
    std::string copyPath{};            // where it was last saved under another name,
    uint64_t copiedChanges = 0;        // and what it had then
    std::unique_ptr<KeptTree> kept{};  // the reference, once the node has let go
};

struct CMapFileManager::MapFile {
    std::string path;
    std::vector<Holder> holders;
    uint64_t changes = 0, savedChanges = 0;
    MapEncoding encoding = MapEncoding::Binary; // on disk
    int64_t time = 0;                           // of what was last read or written there
};

// What a holder's tree is to its map.
enum class CMapFileManager::MapHolding {
    Newest,   // the newest tree, without unsaved edits that were made here
    Edited,   // the newest tree, with unsaved edits that were made here
    Behind,   // an older tree, with nothing of its own
    Included, // an older tree; the newest one has its edits, and isn't saved
    Apart,    // an older tree, with edits that the newest one lacks
    Replaced, // the same, since others were saved over them: they are still to be saved
    Prepared, // for the map's build: it concerns nobody else
};
