#pragma once
// The geometry of an FBX scene, which a library reads: meshes with their skins and shapes. All else is ours. In the
// library's scene, objects are named by their numbers.

#include "modelimport/fbxgraph.h"

#include <assimp/Importer.hpp>
#include <assimp/scene.h>

// What is in the way, or "". The scene belongs to the importer.
std::string ReadFbxGeometry(const FbxGraph& graph, Assimp::Importer& importer);
