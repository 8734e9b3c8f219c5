#pragma once
// A man of 70 units whose feet are known in every frame: he walks, stops, turns, attacks, jumps and falls.
//
// His clips are written as scene files and loaded with a model document, as those of games are.

#include "mathlib/positionandyaw.h"
#include "modelload/loadedmodel.h"

#include <functional>
#include <string>
#include <vector>

struct ManFoot {
    Vector ball;
    float yaw = 0;
    float heel = 0; // degrees that it is lifted by
};
struct ManMoment {
    PositionAndYaw_t root;
    ManFoot feet[2]; // left and right, in the world
    float hips = 33; // height above the root
};
struct ManClip {
    const char* name;
    int frames;
    bool loops;
    std::function<ManMoment(float cycle)> at;
    std::string markup = "";
};

// He stands with the balls of his feet 5 units before him, 4 to each side.
ManMoment Stand(const PositionAndYaw_t& root = {});
// The foot goes from one place to the other within these shares of the time.
ManFoot Step(const ManFoot& from, const ManFoot& to, float cycle, float begin, float end, float height = 5);
std::vector<ManClip> GetManClips();

struct ManOptions {
    bool hinges = true;    // of the knees
    std::string feet = ""; // more members of the "Feet" node
};
std::shared_ptr<const LoadedModel_t> LoadMan(const std::vector<ManClip>& clips, const ManOptions& options = {});
