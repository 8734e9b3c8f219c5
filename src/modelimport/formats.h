#pragma once
// The readers of the formats. Each answers what is in the way, or "".

#include "modelimport/scene.h"

#include <unordered_map>

std::string ReadDmxScene(const std::string& path, Scene& scene);
std::string ReadFbxScene(const std::string& path, Scene& scene);
std::string ReadSmdScene(const std::string& path, Scene& scene);
std::string ReadAlembicScene(const std::string& path, Scene& scene);

// --- What several of them do -----------------------------------------------------------------------------

CTransform ToTransform(const matrix3x4_t& matrix);
Color ToColor(float red, float green, float blue, float alpha = 1); // of numbers from 0 to 1
// A take in which all bones rest. Null for one of a damaged file, which is too long.
SceneTake* AddTake(Scene& scene, const std::string& name, float frameRate, double seconds);
// Gives the morphs of all meshes valid names. The result also has those of the controls, which are equal for equal
// ones.
SceneNames NameMorphs(Scene& scene, std::span<const std::string> controls = {});
// A control for each morph of the meshes that no rule drives yet, and a rule that makes it follow.
void AddDefaultMorphControls(Scene& scene);

// Joins equal vertices, in formats that have one for each corner. Those that only touch move apart: with other bones,
// or in a morph.
class VertexWelder {
public:
    explicit VertexWelder(SceneMesh& mesh) : m_Mesh(mesh) {}
    using Moves = std::vector<std::pair<int, Vector>>; // by the mesh's morphs, in ascending order
    int FindOrAdd(const Vector& position, std::vector<SceneWeight> weights, const Moves& moves); // the vertex

private:
    struct Hash {
        size_t operator()(const Vector& v) const;
    };
    SceneMesh& m_Mesh;
    std::unordered_multimap<Vector, int, Hash> m_Vertices;
    std::vector<Moves> m_Moves; // of each vertex
};
