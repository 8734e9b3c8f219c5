#pragma once
// Places along a path, each turned to follow it.

#include "mathlib/transform.h"

#include <vector>

class CBezierPath;

struct PathPlacement_t {
    CTransform transform; // forward along the path, of scale 1
    float parameter = 0;  // how far along the path, from 0 to 1
};

struct PathSampling_t {
    CTransform pathTransform; // from the path to the world
    float spacing = 1;        // the straight distance from one place to the next
    float startOffset = 0;    // of the first place from the start of the path
    Vector2D sideOffset;      // of all places: to the left and up
    Vector up = Vector(0, 0, 1);
    bool isUpFixed = false;      // otherwise up only begins so, and turns with the path
    bool isSpacingLevel = false; // the spacing is measured perpendicular to up
};
// How many points of the path it takes to find the places: ten for each, and as many where the path only rises.
int CountPathSamples(const CBezierPath& path, const PathSampling_t& sampling);
// None for a path or a spacing of length 0.
std::vector<PathPlacement_t> SamplePathPositions(const CBezierPath& path, const PathSampling_t& sampling);
// The places of the path's nodes, without spacing and offsets.
std::vector<PathPlacement_t> GetPathNodePositions(const CBezierPath& path, const PathSampling_t& sampling);
