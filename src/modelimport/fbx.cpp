// FBX scenes. The geometry comes from a library, the files of the materials from ours.

#include "fbxsystem/fbxsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modelimport/formats.h"
#include "morv0/buffer.h"

#include <algorithm>
#include <assimp/config.h>
#include <assimp/Importer.hpp>
#include <assimp/scene.h>
#include <map>
#include <set>
#include <stdexcept>

namespace {

Vector ToVector(const aiVector3D& v) { return {v.x, v.y, v.z}; }

matrix3x4_t ToMatrix(const aiMatrix4x4& m) {
    return {{{m.a1, m.a2, m.a3, m.a4}, {m.b1, m.b2, m.b3, m.b4}, {m.c1, m.c2, m.c3, m.c4}}};
}

// What is between two keys of a list that is sorted by time.
template <class Key>
std::pair<const Key*, const Key*> FindKeys(const Key* keys, unsigned count, double time, float& t) {
    const Key* next =
        std::upper_bound(keys, keys + count, time, [](double a, const Key& key) { return a < key.mTime; });
    t = 0;
    if (next == keys) return {next, next};
    if (next == keys + count) return {next - 1, next - 1};
    t = float((time - next[-1].mTime) / (next->mTime - next[-1].mTime));
    return {next - 1, next};
}

Vector Sample(const aiVectorKey* keys, unsigned count, double time) {
    float t;
    const auto [a, b] = FindKeys(keys, count, time, t);
    return VectorLerp(ToVector(a->mValue), ToVector(b->mValue), t);
}

Quaternion Sample(const aiQuatKey* keys, unsigned count, double time) {
    float t;
    const auto [a, b] = FindKeys(keys, count, time, t);
    const auto convert = [](const aiQuaternion& q) { return Quaternion{q.x, q.y, q.z, q.w}; };
    return QuaternionNlerp(convert(a->mValue), convert(b->mValue), t);
}

// The library finds nodes by their names, which files may give to several. So these get an end of their own while it
// reads the file.
constexpr char kEndMark = '\x1e';

std::string GetName(const aiNode& node) {
    const std::string_view name = node.mName.C_Str();
    return std::string(name.substr(0, name.find(kEndMark)));
}

// False when all of them differ already.
bool GiveUniqueNames(const FbxObjects& objects) {
    std::set<std::string> taken;
    bool isChanged = false;
    for (const auto& [id, model] : objects.models) {
        FbxParseValue_t& name = model->values[1];
        if (!name.isString || taken.insert(name.text).second) continue;
        name.text += kEndMark + std::to_string(id);
        isChanged = true;
    }
    return isChanged;
}

class FbxReader {
public:
    FbxReader(const aiScene& file, const std::vector<std::string>& materials, Scene& scene)
        : m_File(file), m_Materials(materials), m_Scene(scene) {}

    void Read() {
        int32_t upAxis = 1;
        if (m_File.mMetaData) m_File.mMetaData->Get("UpAxis", upAxis);
        m_Scene.isYUp = upAxis == 1;
        if (!m_File.mRootNode) return;
        FindSkeleton();
        ReadNode(*m_File.mRootNode, -1, {});
        PlaceBonesAtBind();
        for (const auto& [node, place, bone] : m_Meshes) ReadMesh(*node, place, bone);
        AddDefaultMorphControls(m_Scene);
        for (unsigned i = 0; i < m_File.mNumAnimations; ++i) ReadTake(*m_File.mAnimations[i]);
    }

private:
    // --- The tree ---

    struct MeshNode {
        const aiNode* node;
        matrix3x4_t place;
        int bone; // of an unskinned mesh alone; -1 for others
    };

    // Bones are what skins and animations name, with all above and below them.
    void FindSkeleton() {
        const auto add = [&](const aiString& name) {
            const aiNode* const named = m_File.mRootNode->FindNode(name);
            for (const aiNode* node = named; node; node = node->mParent) m_Skeleton.insert(node);
            return named;
        };
        for (unsigned i = 0; i < m_File.mNumMeshes; ++i)
            for (unsigned bone = 0; bone < m_File.mMeshes[i]->mNumBones; ++bone)
                m_Skinning.insert(add(m_File.mMeshes[i]->mBones[bone]->mName));
        for (unsigned i = 0; i < m_File.mNumAnimations; ++i)
            for (unsigned channel = 0; channel < m_File.mAnimations[i]->mNumChannels; ++channel)
                add(m_File.mAnimations[i]->mChannels[channel]->mNodeName);
    }

    bool IsSkinned(const aiNode& node) const {
        return std::any_of(node.mMeshes, node.mMeshes + node.mNumMeshes, [&](unsigned mesh) {
            return m_File.mMeshes[mesh]->HasBones();
        });
    }

    void ReadNode(const aiNode& node, int parent, const matrix3x4_t& parentPlace) {
        matrix3x4_t place;
        ConcatTransforms(parentPlace, ToMatrix(node.mTransformation), place);
        const bool isRoot = &node == m_File.mRootNode;
        const bool isUnskinned = node.mNumMeshes > 0 && !IsSkinned(node);
        const bool isBone = m_Skeleton.contains(&node) || isUnskinned || (parent >= 0 && node.mNumMeshes == 0);
        int bone = parent;
        if (!isRoot && isBone) {
            bone = int(m_Scene.bones.size());
            m_Scene.bones.push_back({GetName(node), parent, {}});
            m_Places.push_back(ToTransform(place));
            m_Bones.emplace(node.mName.C_Str(), bone);
        }
        if (node.mNumMeshes > 0)
            m_Meshes.push_back({&node, place, isUnskinned && !isRoot && !m_Skinning.contains(&node) ? bone : -1});
        for (unsigned i = 0; i < node.mNumChildren; ++i) ReadNode(*node.mChildren[i], bone, place);
    }

    // A scene may be saved in another pose than the one that it was skinned in.
    void PlaceBonesAtBind() {
        for (const auto& [node, place, ownBone] : m_Meshes)
            for (unsigned i = 0; i < node->mNumMeshes; ++i) {
                const aiMesh& mesh = *m_File.mMeshes[node->mMeshes[i]];
                for (unsigned k = 0; k < mesh.mNumBones; ++k) {
                    const auto bone = m_Bones.find(mesh.mBones[k]->mName.C_Str());
                    matrix3x4_t fromMesh;
                    if (bone == m_Bones.end() ||
                        !MatrixInverseGeneral(ToMatrix(mesh.mBones[k]->mOffsetMatrix), fromMesh))
                        continue;
                    ConcatTransforms(place, fromMesh, fromMesh);
                    m_Places[bone->second] = ToTransform(fromMesh);
                }
            }
        for (size_t i = 0; i < m_Places.size(); ++i) {
            const int parent = m_Scene.bones[i].parent;
            m_Scene.bones[i].transform =
                parent < 0 ? m_Places[i] : ConcatCTransforms(InvertCTransform(m_Places[parent]), m_Places[i]);
        }
    }

    // --- Meshes: one for each node, though the library cuts them by material ---

    void ReadMesh(const aiNode& node, const matrix3x4_t& place, int bone) {
        SceneMesh& mesh = m_Scene.meshes.emplace_back();
        mesh.name = GetName(node);
        mesh.place = bone;
        matrix3x4_t normalMatrix;
        if (!MatrixInverseTranspose(place, normalMatrix)) normalMatrix = {};
        VertexWelder welder(mesh);
        for (unsigned i = 0; i < node.mNumMeshes; ++i) {
            const aiMesh& part = *m_File.mMeshes[node.mMeshes[i]];
            const std::vector<std::vector<SceneWeight>> weights = ReadWeights(part);
            const std::vector<VertexWelder::Moves> moves = ReadMorphs(part, place, mesh);
            std::vector<int> vertices;
            for (unsigned k = 0; k < part.mNumVertices; ++k)
                vertices.push_back(
                    welder.FindOrAdd(place.TransformVector(ToVector(part.mVertices[k])), weights[k], moves[k]));

            mesh.texCoordSets = std::max(mesh.texCoordSets, std::min(int(part.GetNumUVChannels()), kMaxTexCoordSets));
            mesh.hasColors |= part.HasVertexColors(0);
            const int material = mesh.FindOrAddMaterial(
                part.mMaterialIndex < m_Materials.size() ? m_Materials[part.mMaterialIndex] : "");
            std::vector<SceneCorner> corners;
            for (unsigned face = 0; face < part.mNumFaces; ++face) {
                corners.clear();
                for (unsigned k = 0; k < part.mFaces[face].mNumIndices; ++k) {
                    const unsigned index = part.mFaces[face].mIndices[k];
                    SceneCorner& corner = corners.emplace_back();
                    corner.vertex = vertices[index];
                    if (part.HasNormals())
                        corner.normal = VectorNormalized(normalMatrix.RotateVector(ToVector(part.mNormals[index])));
                    for (int set = 0; set < kMaxTexCoordSets && part.HasTextureCoords(unsigned(set)); ++set) {
                        const aiVector3D& uv = part.mTextureCoords[set][index];
                        corner.texCoords[set] = {uv.x, 1 - uv.y};
                    }
                    if (part.HasVertexColors(0)) {
                        const aiColor4D& color = part.mColors[0][index];
                        const auto toByte = [](float value) {
                            return uint8_t(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
                        };
                        corner.color = {toByte(color.r), toByte(color.g), toByte(color.b), toByte(color.a)};
                    }
                }
                mesh.AddFace(material, corners);
            }
        }
    }

    std::vector<std::vector<SceneWeight>> ReadWeights(const aiMesh& part) const {
        std::vector<std::vector<SceneWeight>> weights(part.mNumVertices);
        for (unsigned i = 0; i < part.mNumBones; ++i) {
            const auto bone = m_Bones.find(part.mBones[i]->mName.C_Str());
            if (bone == m_Bones.end()) continue;
            for (unsigned k = 0; k < part.mBones[i]->mNumWeights; ++k) {
                const aiVertexWeight& weight = part.mBones[i]->mWeights[k];
                if (weight.mVertexId >= weights.size() || !(weight.mWeight > 0)) continue;
                std::vector<SceneWeight>& known = weights[weight.mVertexId];
                if (std::ranges::find(known, bone->second, &SceneWeight::bone) == known.end())
                    known.push_back({bone->second, weight.mWeight});
            }
        }
        return weights;
    }

    // Of each vertex; adds the morphs to the mesh.
    static std::vector<VertexWelder::Moves> ReadMorphs(const aiMesh& part, const matrix3x4_t& place, SceneMesh& mesh) {
        std::vector<VertexWelder::Moves> moves(part.mNumVertices);
        for (unsigned i = 0; i < part.mNumAnimMeshes; ++i) {
            const aiAnimMesh& shape = *part.mAnimMeshes[i];
            if (!shape.mVertices || shape.mNumVertices != part.mNumVertices) continue;
            const int morph =
                int(std::ranges::find(mesh.morphs, shape.mName.C_Str(), &SceneMorph::name) - mesh.morphs.begin());
            if (morph == int(mesh.morphs.size())) mesh.morphs.push_back({shape.mName.C_Str(), {}});
            for (unsigned k = 0; k < shape.mNumVertices; ++k) {
                const Vector move = ToVector(shape.mVertices[k] - part.mVertices[k]);
                if (move != Vector()) moves[k].emplace_back(morph, place.RotateVector(move));
            }
        }
        for (VertexWelder::Moves& ofVertex : moves)
            std::ranges::stable_sort(ofVertex, {}, &std::pair<int, Vector>::first);
        return moves;
    }

    // --- Animations ---

    void ReadTake(const aiAnimation& animation) {
        const double ticks = animation.mTicksPerSecond > 0 ? animation.mTicksPerSecond : 30;
        SceneTake* take = AddTake(m_Scene, animation.mName.C_Str(), float(ticks), animation.mDuration / ticks);
        if (!take) return;
        for (unsigned i = 0; i < animation.mNumChannels; ++i) {
            const aiNodeAnim& channel = *animation.mChannels[i];
            const auto bone = m_Bones.find(channel.mNodeName.C_Str());
            if (bone == m_Bones.end() || !channel.mNumPositionKeys || !channel.mNumRotationKeys ||
                !channel.mNumScalingKeys)
                continue;
            for (size_t frame = 0; frame < take->frames.size(); ++frame) {
                CTransform& transform = take->frames[frame][bone->second];
                const double time = double(frame);
                transform.position = Sample(channel.mPositionKeys, channel.mNumPositionKeys, time);
                transform.orientation = Sample(channel.mRotationKeys, channel.mNumRotationKeys, time);
                const Vector scale = Sample(channel.mScalingKeys, channel.mNumScalingKeys, time);
                transform.scale = std::max({scale.x, scale.y, scale.z});
            }
        }
    }

    const aiScene& m_File;
    const std::vector<std::string>& m_Materials;
    Scene& m_Scene;
    std::set<const aiNode*> m_Skeleton, m_Skinning; // the latter by skins
    std::map<std::string, int> m_Bones;
    std::vector<CTransform> m_Places; // of the bones in the model
    std::vector<MeshNode> m_Meshes;
};

// The files of the materials, or their names where there is none.
std::vector<std::string> FindMaterials(const CDmFbxSerializer& fbx, const FbxScene* scene, const aiScene& file) {
    std::vector<std::string> names;
    for (unsigned i = 0; i < file.mNumMaterials; ++i) {
        std::string& name = names.emplace_back(file.mMaterials[i]->GetName().C_Str());
        if (!scene) continue;
        for (CFbxParseNode* material : scene->objects.materials) {
            CUtlVector<CUtlString> tried;
            CUtlString found;
            const auto hasName = [&](const FbxParseValue_t& value) { return value.isString && value.text == name; };
            if (!std::ranges::any_of(material->values, hasName)) continue;
            if (fbx.GetMaterialPath(&found, *scene, material, &tried)) name = found;
            break;
        }
    }
    return names;
}

} // namespace

// Distributions build the scene library with its assertions, and damaged files break them. Its own answer ends the
// process; this one takes its place when the program is loaded, and the library catches what it throws. The library's
// is found first where the host's program itself links the scene library: there, such a file still ends the process.
namespace Assimp {
[[gnu::visibility("default")]] void aiAssertViolation(const char* expression, const char*, int) {
    throw std::runtime_error(std::string("the file is damaged: ") + expression);
}
} // namespace Assimp

std::string ReadFbxScene(const std::string& path, Scene& scene) {
    CUtlBuffer bytes;
    if (!g_pFullFileSystem->ReadFile(path.c_str(), nullptr, bytes)) return "it can't be read";
    const CDmFbxSerializer fbx;
    const std::unique_ptr<FbxScene> records = fbx.ReadFbx(path);
    std::string renamed;
    if (records && GiveUniqueNames(records->objects)) renamed = WriteFbxFile(records->file);
    const std::string_view text = renamed.empty() ? bytes.View() : renamed;
    Assimp::Importer importer;
    importer.SetPropertyBool(AI_CONFIG_IMPORT_FBX_PRESERVE_PIVOTS, false); // or each pivot becomes a node
    const aiScene* file = importer.ReadFileFromMemory(text.data(), text.size(), 0, "fbx");
    if (!file) return importer.GetErrorString();
    FbxReader(*file, FindMaterials(fbx, records.get(), *file), scene).Read();
    return {};
}
