// SMD files. Their triangles name the vertices by position alone.

#include "common/smdparser.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modelimport/formats.h"
#include "morv0/buffer.h"

#include <algorithm>
#include <map>

namespace {

// The parser calls the handlers while it goes through the text, and Finish then moves what they
// gathered into the scene. For a triangle they expect the material, then for each corner the
// vertex, its weights and the end of the vertex, and at last the end of the triangle.
class SmdReader final : public CSmdParseContext {
public:
    SmdReader(const std::string& path, Scene& scene) : m_Scene(scene), m_Name(K_FileBase(path)) { SetFileName(path); }

    void Finish() {
        // The bones go first, because the take below is built on those of the scene.
        for (const SmdBone_t& bone : GetBones())
            m_Scene.bones.push_back({bone.m_Name, bone.m_nParent, ToTransform(bone.m_Transform)});
        if (!m_Mesh.faces.empty()) {
            m_Mesh.name = m_Name;
            m_Mesh.texCoordSets = 1;
            m_Scene.meshes.push_back(std::move(m_Mesh));
        }
        if (m_Frames.empty()) return;
        // What a frame doesn't say stays as it was.
        const int first = m_Frames.begin()->first, last = m_Frames.rbegin()->first;
        SceneTake* take = AddTake(m_Scene, m_Name, m_flFrameRate, (double(last) - first) / m_flFrameRate);
        if (!take) return;
        for (size_t frame = 0; frame < take->frames.size(); ++frame) {
            if (frame > 0) take->frames[frame] = take->frames[frame - 1];
            if (const auto lines = m_Frames.find(first + int(frame)); lines != m_Frames.end())
                for (const auto& [bone, transform] : lines->second)
                    if (bone >= 0 && bone < int(m_Scene.bones.size())) take->frames[frame][bone] = transform;
        }
    }

private:
    bool HandleUpAxis(const std::string& axis) override {
        if (K_stricmp_fast(axis, "Y") == 0) m_Scene.up = {0, 1, 0};
        return true;
    }
    bool HandleFrameRate(float rate) override {
        m_flFrameRate = rate;
        return true;
    }
    bool HandleSkeletonLine(int frame, int bone, const Vector& position, const RadianEulerAngles& rotation) override {
        if (!CSmdParseContext::HandleSkeletonLine(frame, bone, position, rotation)) return false;
        matrix3x4_t matrix;
        RadianEulerMatrixWithPosition(rotation, position, matrix);
        // If a frame names a bone twice, both lines are kept and the later one wins in Finish,
        // which applies them in order.
        m_Frames[frame].emplace_back(bone, ToTransform(matrix));
        return true;
    }

    bool HandleTriangleMaterial(const std::string& name) override {
        m_Material = name;
        // Drops the corners of a triangle that was begun but not ended.
        m_Triangle.clear();
        return true;
    }
    bool HandleTriangleVertex(int bone, const Vector& position, const Vector& normal, const Vector2D& uv) override {
        // The vertex stays -1 until HandleVertexEnd, since the welder needs the weights too. The
        // file counts v from below and the scene from the top: 0.25 becomes 0.75.
        m_Triangle.push_back({-1, normal, {Vector2D(uv.x, 1 - uv.y)}});
        m_Position = position;
        m_Weights = {{bone, 1}};
        return true;
    }
    bool HandleVertexWeight(int bone, float weight) override {
        // With 0.3 and 0.2 for other bones, the bone of the line keeps 0.5. A negative weight
        // takes nothing from it and is removed at the end of the vertex.
        m_Weights[0].weight -= std::max(0.0f, weight); // the bone of the line has the rest
        m_Weights.push_back({bone, weight});
        return true;
    }
    bool HandleVertexEnd() override {
        if (m_Triangle.empty()) return false;
        constexpr float kRounding = 0.01f; // of the numbers in the file
        // Files may list the bone of the line again among the weights. With 0.6 for it and 0.4 for
        // another, its first entry falls to about 0; without this, a crumb from rounding would
        // stay as an extra weight.
        if (m_Weights[0].weight < kRounding) m_Weights[0].weight = 0;
        const int boneCount = int(GetBones().size());
        std::erase_if(m_Weights, [&](const SceneWeight& weight) {
            return weight.bone < 0 || weight.bone >= boneCount || !(weight.weight > 0);
        });
        m_Triangle.back().vertex = m_Welder.FindOrAdd(m_Position, m_Weights, {});
        return true;
    }
    bool HandleTriangleEnd() override {
        m_Mesh.AddFace(m_Mesh.FindOrAddMaterial(m_Material), m_Triangle);
        return true;
    }
    void HandleMissingEnd() override { m_Scene.warnings.emplace_back("the file is cut off: a section has no \"end\""); }

    Scene& m_Scene;
    const std::string m_Name;
    float m_flFrameRate = 30;
    // By the number in the file, and sorted, so that Finish finds the first and the last at the
    // ends.
    std::map<int, std::vector<std::pair<int, CTransform>>> m_Frames;
    SceneMesh m_Mesh;
    // Adds its vertices to m_Mesh, so none may come after Finish has moved the mesh away.
    VertexWelder m_Welder{m_Mesh};
    std::string m_Material; // of the next triangles; in damaged files, each line may look like one
    std::vector<SceneCorner> m_Triangle;
    Vector m_Position; // of the vertex
    std::vector<SceneWeight> m_Weights;
};

} // namespace

std::string ReadSmdScene(const std::string& path, Scene& scene) {
    CUtlBuffer text;
    if (!g_pFullFileSystem->ReadFile(path.c_str(), nullptr, text)) return "it can't be read";
    SmdReader reader(path, scene);
    if (!CSmdParser().Parse(reader, text.View())) return "it is no SMD file";
    reader.Finish();
    if (scene.bones.empty() && scene.meshes.empty()) return "it has neither bones nor faces";
    return {};
}
