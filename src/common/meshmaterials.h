#pragma once
// Which file a material of a mesh is.
//
// Meshes name materials in the terms of their modelling program: "Wood", "textures\Wall.BMP", or "Wood.001" for a copy
// of "Wood". A copy is the same material until somebody gives it something of its own. Where only a texture led to the
// file, the mesh names both: "Wood|materials/oak.kmat".

#include "morv0/text.h"

#include <functional>

// The names that the material may have as a file, the best first: "wood.001.kmat", "wood.kmat". None for no name, and
// for a path outside of all mods. Name spaces ("hero::Wood") don't count.
std::vector<std::string> GetMeshMaterialNames(TextView name);

std::string JoinMeshMaterialNames(TextView own, TextView fileOfTexture);
std::string GetOwnMeshMaterialName(TextView name); // as it is while the texture leads nowhere

struct MeshMaterial {
    // By these names others may replace it, the first one that they know counts. The last one led to the file.
    std::vector<std::string> names;
    std::string file; // the best name when there is none
    bool hasFile = false;
};
// Who is replaced by one of its names doesn't answer to those behind it, as if the replacement were its file.
void EndAtReplacedName(std::vector<std::string>& names, const std::function<bool(const std::string& name)>& isReplaced);

using HasMaterialFile = std::function<bool(const std::string& name)>;
// What isn't found by its name may lie in the folder that is searched for the materials of the mesh.
MeshMaterial FindMeshMaterial(TextView name, TextView searchPath, const HasMaterialFile& hasFile);
// Source files first, then compiled ones.
MeshMaterial FindMeshMaterial(TextView name, TextView searchPath = {});
