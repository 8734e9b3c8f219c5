#pragma once
// The two forms of an FBX file, for fbx.cpp.

#include "formats/fbx.h"

// Real files nest some ten deep. What walks the tree may recurse.
constexpr int MAX_FBX_DEPTH = 64;

bool ReadFbxBinary(std::string_view bytes, FbxFile& file);
std::string WriteFbxBinary(const FbxFile& file);
std::vector<double> ReadFbxBinaryNumbers(std::string_view properties);

bool ReadFbxText(std::string_view bytes, FbxFile& file);
std::string WriteFbxText(const FbxFile& file);
std::vector<double> ReadFbxTextNumbers(std::string_view values);
