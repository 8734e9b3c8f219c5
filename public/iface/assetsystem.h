#pragma once
// The assets of the workspace: every file below the mods' content folders, and every compiled file whose source is
// not there. An asset's name is its path below the mod's folder; of two mods with one name, the first in the order of
// the search path counts. Names are looked up without regard to case and to '\' or '/'.
//
// All of it may be called from any thread. Listeners are told on the thread that calls NotifyPathChanged.

#include "morv0/vector.h"

#include <cstdint>

class CUtlString;
struct ResourceBinding_t;

struct AssetType_t {
    const char* name;      // "Material"
    const char* icon;      // "game:tools/images/assettypes/material.png"
    uint64_t resourceType; // the extension as a number, its first character lowest; 0: nothing is compiled from it
    bool isMap;
};

struct AssetCompileInfo_t {
    const char* sourceFile;
    const char* compiledFile; // may not exist yet
};

using AssetTag_t = uint16_t;
inline constexpr AssetTag_t INVALID_ASSET_TAG = 0xffff;

class IAsset {
public:
    // The name by which files refer to it: lower case, '/'. False gives it as it is spelled on disk.
    virtual const char* GetName(bool normalized = true) const = 0;
    // The file's name without folders.
    virtual const char* GetDisplayName() const = 0;
    // The source in the content folder (true) or the compiled file (false); "" when there is none. `mod` is the number
    // of the mod that must hold it, -2 for any.
    virtual const char* GetFilePath(bool content, int mod = -2) const = 0;
    // Null for a kind of file that the host doesn't know.
    virtual const AssetType_t* GetAssetType() const = 0;
    // Null when nothing is compiled from it.
    virtual const AssetCompileInfo_t* GetCompileInfo() const = 0;
    virtual bool GetModIndex(int* out) const = 0;
    // Where a browser shows it: folders joined by '/'. With `withMod` the first is the mod.
    virtual const char* GetHierarchyPath(bool withMod) const = 0;
    // The compiled resource when it is loaded, else null.
    virtual ResourceBinding_t* GetResidentResource() const = 0;
    virtual bool HasTag(AssetTag_t tag) const = 0;
    virtual void GetTags(CUtlVector<AssetTag_t>* out) const = 0;

    // What the asset refers to, and what refers to it, as the host finds by itself. Each appends, and `recursive`
    // follows the references on. The plain ones are resources; the extra ones (B) are the files that something is made
    // from, such as images and scenes; the weak ones are only named, and not loaded along.
    virtual void GetReferences(CUtlVector<IAsset*>* out, bool recursive = false) const = 0;
    virtual void GetExtraReferences(CUtlVector<IAsset*>* out, bool recursive = false) const = 0;
    virtual void GetWeakReferences(CUtlVector<IAsset*>* out, bool recursive = false) const = 0;
    virtual void GetReferencersA(CUtlVector<IAsset*>* out, bool recursive = false) const = 0;
    virtual void GetReferencersB(CUtlVector<IAsset*>* out, bool recursive = false) const = 0;
    virtual void GetWeakReferencers(CUtlVector<IAsset*>* out, bool recursive = false) const = 0;

protected:
    ~IAsset() = default;
};

struct AssetFileChange_t {
    IAsset* asset;
    int kind; // 1: the file is new or changed; 2: it is gone
};

class IAssetFileListener {
public:
    virtual void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) = 0;

protected:
    ~IAssetFileListener() = default;
};

class IAssetSystem {
public:
    static constexpr const char* VERSION = "AssetSystem001";

    // Tells of a file that was written, moved here or removed. Until then an asset answers to its old name. Asset
    // objects stay valid for good, also those whose files are gone.
    virtual void NotifyPathChanged(const char* path) = 0;
    virtual IAsset* FindAsset(const char* name) = 0;
    // `extension` without the dot. Null when the host doesn't know it.
    virtual const AssetType_t* GetAssetTypeForExtension(const char* extension) = 0;
    // "" for a number that no mod has.
    virtual const char* GetModName(int modIndex) = 0;
    // All assets in the order of their names, or only those with a source in the content.
    virtual void GetAllAssets(CUtlVector<IAsset*>* out, bool withCompiledOnly = true) = 0;

    virtual void AddAssetFileListener(IAssetFileListener* listener) = 0;
    virtual void RemoveAssetFileListener(IAssetFileListener* listener) = 0;

    virtual AssetTag_t FindTag(const char* name) = 0;
    virtual const char* GetTagName(AssetTag_t tag) = 0;

protected:
    ~IAssetSystem() = default;
};
