#pragma once
// The takes of an FBX scene: what they move, and when.

#include "modelimport/fbxgraph.h"
#include "modelimport/fbxplaces.h"

#include <array>
#include <memory>

struct FbxMotion {
    using Curves = std::array<std::shared_ptr<const FbxCurve>, 3>; // of the axes; null where the object's value counts
    Curves translation, rotation, scaling;

    FbxPose GetPose(const FbxPose& own, double time) const;
};

struct FbxTake {
    struct Shape {
        std::vector<std::string> names; // of its channel and its geometry: meshes may have it under either
        std::shared_ptr<const FbxCurve> percent;
    };
    std::string name;
    double start = 0, stop = 0; // ticks
    std::unordered_map<int64_t, FbxMotion> objects;
    std::vector<Shape> shapes;
};

// Those that move something.
std::vector<FbxTake> ReadFbxTakes(const FbxGraph& graph);

double GetFbxFrameRate(const FbxGraph& graph);
