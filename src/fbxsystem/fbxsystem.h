#pragma once
// Reads FBX scenes, and finds the material files that their materials stand for.
//
//     CDmFbxSerializer fbx;
//     if (const auto scene = fbx.ReadFbx("c:/content/village/models/box.fbx"))
//         for (CFbxParseNode* material : scene->objects.materials)
//             if (fbx.GetMaterialPath(&path, *scene, material, &tried)) …

#include "fbxsystem/fbxobjects.h"
#include "morv0/text.h"
#include "morv0/vector.h"

#include <functional>
#include <memory>

struct FbxScene {
    std::string path, bytes;
    FbxFile file; // points into the bytes
    FbxObjects objects;
};

class CDmFbxSerializer {
public:
    // Where materials are looked for besides the game's own folders.
    CUtlVector<CUtlString> m_MaterialFolders;
    // Tells materials that the scene still means although their files are gone by now.
    std::function<bool(const std::string& name)> m_IsMovedMaterial;

    // Null, with a message on the channel "FbxSystem", when the file can't be read. The time mode is one of the
    // format's numbers, 6 when the scene has none.
    std::unique_ptr<FbxScene> ReadFbx(const std::string& path, int* timeMode = nullptr) const;

    // Each of these answers whether there is such a material, and adds what it tried in vain to `tried`.

    // The path that the material holds, or the file of its name, or the one that belongs to its colour texture.
    bool GetMaterialPath(CUtlString* out, const FbxScene& scene, CFbxParseNode* material,
                         CUtlVector<CUtlString>* tried) const;
    // Source files first, then compiled ones.
    bool FindMaterialByName(CUtlString* out, TextView name, CUtlVector<CUtlString>* tried) const;
    bool GetMaterialPathFromTexture(CUtlString* out, const std::string& scenePath, const CFbxParseNode& texture,
                                    CUtlVector<CUtlString>* tried) const;
    bool GetMaterialPathFromTextures(CUtlString* out, const FbxObjects& objects, const std::string& scenePath,
                                     const CFbxParseNode& material, CUtlVector<CUtlString>* tried) const;
};
