/*
 * Helpers that fill a scene whatever the format it is read from: they convert transforms and
 * colors, make room for takes, settle the names and controls of morphs, and weld vertices. Takes
 * are sized by the bones and morph controls that the scene has by then, so these must be added
 * first.
 */
#include "modelimport/formats.h"

#include "mathlib/matrix.h"
#include "modeldoc/node.h"
#include "morv0/text.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <set>

CTransform ToTransform(const matrix3x4_t& matrix) {
    CTransform transform;
    CTransformFromAxes(transform, matrix.Column(0), matrix.Column(1), matrix.Column(2), matrix.Position());
    return transform;
}

Color ToColor(float red, float green, float blue, float alpha) {
    // The order of the arguments matters: std::min returns its first one when the comparison with
    // NaN fails. Adding 0.5 rounds, so 0.5 becomes 128.
    const auto toByte = [](float value) {
        return uint8_t(std::max(0.0f, std::min(1.0f, value)) * 255 + 0.5f); // NaN is 1
    };
    return {toByte(red), toByte(green), toByte(blue), toByte(alpha)};
}

// Every frame starts as a copy of the rest, so callers need to write only what moves. The pointer
// holds until another take is added. Null means that the take was refused, with a warning.
SceneTake* AddTake(Scene& scene, const std::string& name, float frameRate, double seconds) {
    // A few bytes of a file can ask for any length.
    constexpr double kMaxFrames = 200'000;        // almost two hours
    constexpr double kMaxFramesOfAll = 2'000'000; // of a file's takes together
    constexpr double kMaxTransforms = 1 << 25;    // 1 GB, of all as well
    if (!(frameRate > 0 && frameRate < 10000)) frameRate = 30;
    // Both ends get a frame: one second at 30 has 31.
    const double count = std::round(seconds * frameRate) + 1;
    double frames = count;
    for (const SceneTake& take : scene.takes) frames += double(take.frames.size());
    constexpr double kWeightSize = sizeof(float) / double(sizeof(CTransform));
    // The size of a frame in transforms, plus 1 so that empty frames count too. With 60 bones and
    // no controls it is 61, which allows about 550,000 frames.
    const double transforms = double(scene.bones.size()) + double(scene.morphControls.size()) * kWeightSize + 1;
    // Written as a negated whole so that a NaN length is refused as well.
    if (!(count >= 1 && count <= kMaxFrames && frames <= kMaxFramesOfAll && frames * transforms <= kMaxTransforms)) {
        scene.warnings.push_back("the animation " + name + " is too long, and left out");
        return nullptr;
    }
    std::vector<CTransform> rest;
    for (const SceneBone& bone : scene.bones) rest.push_back(bone.transform);
    return &scene.takes.emplace_back(
        SceneTake{name, frameRate, std::vector<std::vector<CTransform>>(size_t(count), rest), {}});
}

SceneNames NameMorphs(Scene& scene, std::span<const std::string> controls) {
    std::vector<std::string> names; // morphs first: documents may name the one without a number
    for (const SceneMesh& mesh : scene.meshes)
        for (const SceneMorph& morph : mesh.morphs) names.push_back(morph.name);
    names.insert(names.end(), controls.begin(), controls.end());
    const SceneNames valid(names);
    for (SceneMesh& mesh : scene.meshes)
        for (SceneMorph& morph : mesh.morphs) morph.name = valid.Get(morph.name);
    return valid;
}

void AddDefaultMorphControls(Scene& scene) {
    std::set<std::string, NoCaseLess> driven;
    for (const auto& [target, expression] : scene.morphRules) driven.insert(target);
    for (const SceneMesh& mesh : scene.meshes)
        for (const SceneMorph& morph : mesh.morphs) {
            // Skips morphs that a rule drives already, and those of the same name in earlier
            // meshes, so meshes share one control.
            if (!driven.insert(morph.name).second) continue;
            scene.morphControls.push_back({.name = morph.name});
            scene.morphRules.emplace_back(morph.name, morph.name);
        }
}

size_t VertexWelder::Hash::operator()(const Vector& v) const {
    size_t hash = 0;
    // Adding 0 turns -0 into 0: positions that compare equal must have equal hashes.
    for (const float coordinate : {v.x, v.y, v.z}) // 0 and -0 are equal
        hash = (hash ^ std::bit_cast<uint32_t>(coordinate + 0.0f)) * 0x9e3779b97f4a7c15u;
    return hash ^ hash >> 32;
}

int VertexWelder::FindOrAdd(const Vector& position, std::vector<SceneWeight> weights, const Moves& moves) {
    // Sorted by bone, the same weights given in another order still compare equal.
    std::ranges::sort(weights, {}, &SceneWeight::bone);
    const int vertex = int(m_Mesh.positions.size());
    if (position.IsValid()) { // others equal nothing, and each of them would be compared with all the rest
        // One position can have several vertices, which differ in weights or moves; only a match
        // in all three is reused.
        const auto [begin, end] = m_Vertices.equal_range(position);
        for (auto i = begin; i != end; ++i)
            if (m_Mesh.weights[i->second] == weights && m_Moves[i->second] == moves) return i->second;
        m_Vertices.emplace(position, vertex);
    }
    m_Mesh.positions.push_back(position);
    m_Mesh.weights.push_back(std::move(weights));
    for (const auto& [morph, move] : moves) m_Mesh.morphs[morph].moves.emplace_back(vertex, move);
    // Grows in step with the positions and weights, as all are looked up by the same vertex
    // number.
    m_Moves.push_back(moves);
    return vertex;
}
