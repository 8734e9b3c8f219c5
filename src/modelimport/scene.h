#pragma once
// A scene as its file has it, on the way into a model document. Each format fills one, and FillDocument does the rest.

#include "mathlib/color.h"
#include "mathlib/transform.h"
#include "morv0/text.h"

#include <array>
#include <map>
#include <span>
#include <string>
#include <vector>

class CModelDoc;

struct SceneBone {
    std::string name;
    int parent = -1;      // which comes before it
    CTransform transform; // below the parent, at rest
    bool isJoint = false; // else it is only there for the mesh that stands on it, if one does
};

// A place on a bone that the game can use.
struct SceneAttachment {
    std::string name;
    int bone = -1;
    CTransform transform; // below the bone
};

struct SceneWeight {
    int bone = -1;
    float weight = 0;
    bool operator==(const SceneWeight&) const = default;
};

constexpr int kMaxTexCoordSets = 4;

struct SceneCorner {
    int vertex = 0;
    Vector normal;                                    // 0: the file has none
    std::array<Vector2D, kMaxTexCoordSets> texCoords; // from the top
    Color color{255, 255, 255, 255};
    int paint = -1; // its place in the paint maps
};

// A cloth setting that an artist has painted on a mesh, as colours or as single numbers: see IsClothPaintMap.
struct ScenePaintMap {
    std::string name;
    std::vector<Color> colors{};
    std::vector<float> numbers{};
};

struct SceneMorph {
    std::string name;
    std::vector<std::pair<int, Vector>> moves; // by vertex
};

struct SceneMesh {
    std::string name;
    int place = -1; // the bone that an unskinned mesh stands on
    std::vector<std::string> materials;
    std::vector<Vector> positions;                 // in the model
    std::vector<std::vector<SceneWeight>> weights; // of each vertex; may be empty without skin
    bool hasColors = false;
    bool isRound = false; // where the file has no normals; else its faces are flat there
    int texCoordSets = 0;
    std::vector<SceneMorph> morphs;
    std::vector<ScenePaintMap> paintMaps;

    std::vector<SceneCorner> corners; // of all faces
    struct Face {
        int material, cornerCount;
    };
    std::vector<Face> faces;

    int FindOrAddMaterial(const std::string& name);
    // Faces of fewer than three corners, and with vertices that don't exist, are left out.
    void AddFace(int material, std::span<const SceneCorner> face);
};

struct SceneTake {
    std::string name;
    float frameRate = 30;
    std::vector<std::vector<CTransform>> frames;      // each with the place of every bone below its parent
    std::map<std::string, std::vector<float>> morphs; // the weights in each frame, by the name of the control
};

struct SceneMorphControl {
    std::string name;
    bool isStereo = false;
    float min = 0, max = 1;
};

struct Scene {
    Vector up{0, 0, 1};                // the axis that is up in the file, or the other way along it
    std::vector<std::string> warnings; // what isn't as the file has it
    std::vector<SceneBone> bones;
    std::vector<SceneAttachment> attachments;
    std::vector<SceneMesh> meshes;
    std::vector<SceneTake> takes;
    std::vector<SceneMorphControl> morphControls;
    std::vector<std::pair<std::string, std::string>> morphRules; // a shape, and the expression that it follows

    int FindBone(std::string_view name) const; // -1 for none
    int GetDepth() const;                      // how many bones stand below each other
};
// Far more than skeletons have, and few enough for recursion.
constexpr int kMaxSceneDepth = 1000;

// What nodes are called for the names of a file, which may hold any letters. Valid names stay as they are, and equal
// ones are equal here. Others get a number where they would be taken for the same.
class SceneNames {
public:
    SceneNames() = default;
    explicit SceneNames(std::span<const std::string> ofFile);
    std::string Get(const std::string& name) const; // in any letter case

private:
    std::map<std::string, std::string, NoCaseLess> m_Numbers; // behind names that aren't valid
};

// Replaces what no document can hold: numbers that are none, and a second take of the same name.
void RepairScene(Scene& scene);

// Z is up in the document. Bones have the scale 1 at rest: what they are scaled by is in their places. Names that
// nodes can't have become others. Meshes and takes come along when the load mode (MODELDOC_LOAD_MESHES and so on) says
// so.
void FillDocument(Scene scene, uint32_t loadMode, CModelDoc& document);
