#pragma once
// Which material files an FBX scene means.

#include "formats/fbx.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

#include <functional>

// A material that a mesh of the scene uses.
struct FbxMaterial_t {
    std::string meshName;      // as loaded meshes name it
    std::string path;          // "materials/crate/wood.kmat"
    std::string alternateName; // the file that it would be by its name or texture, when that is another one

    CUtlVector<CUtlString> missed; // files that it would be if they were there

    // The places in the file to write when the material gets a new path.
    std::vector<FbxParseValue_t*> names; // "materials/crate/wood"
    FbxParseValue_t* pathProperty = nullptr;
};

// A material says itself which file it is, or has the name of one, or its texture lies beside one. `isMoved` tells
// which files were there until now. Materials that no mesh uses are left out.
std::vector<FbxMaterial_t> ListFbxMaterials(FbxFile& file, const std::string& scenePath,
                                            const std::function<bool(const std::string&)>& isMoved = {});
