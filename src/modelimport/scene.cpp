/*
 * Turns a scene that a reader has filled into the nodes of a model document. RepairScene comes
 * first and replaces broken numbers and drops double shapes and takes, so that the later steps can
 * calculate without checks. FillDocument then turns the scene until Z is up, moves the rest scales
 * of the bones into their places, and creates nodes for bones, attachments, meshes, takes and
 * morphs. Bones are known by their index throughout, and a parent has to come before its children,
 * as the loops look up what they worked out for the parent. The names that the bone nodes got link
 * weights, attachments and takes to them.
 */
#include "modelimport/scene.h"

#include "meshprocessing/cornernormals.h"
#include "meshprocessing/skinningstreams.h"
#include "modeldoc/animation/animation.h"
#include "modeldoc/animation/morphs.h"
#include "modeldoc/compile.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/skeletons.h"

#include <algorithm>
#include <cmath>
#include <set>

// The index is the one that faces store, so materials may be added at the end but not reordered.
// Names that differ in letter case are different materials here.
int SceneMesh::FindOrAddMaterial(const std::string& material) {
    const auto found = std::ranges::find(materials, material);
    if (found != materials.end()) return int(found - materials.begin());
    materials.push_back(material);
    return int(materials.size()) - 1;
}

// The vertices must be in positions before the face comes. One bad corner drops the whole face,
// and nothing of it is stored.
void SceneMesh::AddFace(int material, std::span<const SceneCorner> face) {
    const auto isMissing = [&](const SceneCorner& corner) {
        return corner.vertex < 0 || corner.vertex >= int(positions.size());
    };
    if (face.size() < 3 || std::ranges::any_of(face, isMissing)) return;
    // The corners of all faces lie in one row, and a face knows just how many are its own. Whoever
    // reads them has to go through the faces in order and step on by cornerCount.
    corners.insert(corners.end(), face.begin(), face.end());
    faces.push_back({material, int(face.size())});
}

int Scene::FindBone(std::string_view name) const {
    const auto found = std::ranges::find(bones, name, &SceneBone::name);
    return found == bones.end() ? -1 : int(found - bones.begin());
}

int Scene::GetDepth() const {
    std::vector<int> depths;
    // Works in one pass because a parent comes before its children. A root counts 1, so a chain of
    // three bones gives 3, and a scene without bones 0.
    for (const SceneBone& bone : bones) depths.push_back(bone.parent < 0 ? 1 : depths[bone.parent] + 1);
    return depths.empty() ? 0 : std::ranges::max(depths);
}

SceneNames::SceneNames(std::span<const std::string> ofFile) {
    std::set<std::string, NoCaseLess> taken;
    // The valid names are reserved first, wherever they stand in the file, so that an invalid one
    // that comes earlier can't take the name of a valid one.
    std::ranges::copy_if(ofFile, std::inserter(taken, taken.end()), IsValidModelDocName);
    std::map<std::string, int, NoCaseLess> counts;
    for (const std::string& name : ofFile) {
        if (IsValidModelDocName(name)) continue;
        // An invalid name starts with no number and is handled once; a repetition, in any letter
        // case, finds its entry and shares it. Say two invalid names both turn into X. If X is
        // free, they become X and X1. If the file also has a valid X, they become X1 and X2. A
        // number whose result is taken is skipped.
        const auto [number, isNew] = m_Numbers.try_emplace(name);
        const std::string valid = MakeValidModelDocName(name);
        while (isNew && !taken.insert(valid + number->second).second) number->second = std::to_string(++counts[valid]);
    }
}

// A name that the constructor wasn't given is made valid but gets no number, so it may equal
// another one.
std::string SceneNames::Get(const std::string& name) const {
    const auto number = m_Numbers.find(name);
    return MakeValidModelDocName(name) + (number == m_Numbers.end() ? "" : number->second);
}

// --- What is damaged ------------------------------------------------------------------------------------

static bool IsValid(const Vector& v) { return v.IsValid(); }
static bool IsValid(const Vector2D& v) { return std::isfinite(v.x) && std::isfinite(v.y); }
// Looks for numbers that aren't finite, and not at whether the rotation has length 1.
static bool IsValid(const CTransform& t) {
    const Quaternion& q = t.orientation;
    return t.position.IsValid() && std::isfinite(t.scale) && std::isfinite(q.x) && std::isfinite(q.y) &&
           std::isfinite(q.z) && std::isfinite(q.w);
}

// Whether it wasn't.
template <class T> static bool MakeValid(T& value, const T& replacement = {}) {
    if (IsValid(value)) return false;
    value = replacement;
    return true;
}

// Answers whether something was replaced that deserves a warning. Normals don't count: a broken
// one becomes 0, which FillMesh treats like one that the file doesn't have.
static bool RepairMesh(SceneMesh& mesh) {
    bool isDamaged = false;
    for (Vector& position : mesh.positions) isDamaged |= MakeValid(position);
    for (SceneCorner& corner : mesh.corners) {
        MakeValid(corner.normal); // which faces without an area often have; they get another one
        for (Vector2D& texCoord : corner.texCoords) isDamaged |= MakeValid(texCoord);
    }
    // Broken weights are removed instead of set to 0. The others needn't add up to 1 afterwards,
    // as AddWeights divides by their sum.
    for (std::vector<SceneWeight>& weights : mesh.weights)
        isDamaged |= std::erase_if(weights, [](const SceneWeight& weight) { return !std::isfinite(weight.weight); });
    for (SceneMorph& morph : mesh.morphs)
        for (auto& [vertex, move] : morph.moves) isDamaged |= MakeValid(move);
    for (ScenePaintMap& map : mesh.paintMaps)
        for (float& number : map.numbers)
            if (!std::isfinite(number)) number = 0, isDamaged = true;
    return isDamaged;
}

// A bone stays where it was in the frame before.
static bool RepairTake(SceneTake& take, const std::vector<SceneBone>& bones) {
    bool isDamaged = false;
    // Frames go in ascending order, so the frame before is already repaired: if frames 3 to 5 are
    // broken, all three get the place of frame 2. Frame 0 falls back to the rest place. Each frame
    // must have a transform for every bone.
    for (size_t frame = 0; frame < take.frames.size(); ++frame)
        for (size_t i = 0; i < bones.size(); ++i)
            isDamaged |= MakeValid(take.frames[frame][i], frame > 0 ? take.frames[frame - 1][i] : bones[i].transform);
    for (auto& [control, weights] : take.morphs)
        for (float& weight : weights)
            if (!std::isfinite(weight)) weight = 0, isDamaged = true;
    return isDamaged;
}

void RepairScene(Scene& scene) {
    const auto warn = [&](const char* kind, const std::string& name) {
        scene.warnings.push_back(std::string(kind) + ' ' + name + " has values that are no numbers: they are replaced");
    };
    // Bones come before takes, because RepairTake uses their rest places as replacements.
    for (SceneBone& bone : scene.bones)
        if (MakeValid(bone.transform)) warn("the bone", bone.name);
    for (SceneAttachment& attachment : scene.attachments)
        if (MakeValid(attachment.transform)) warn("the attachment", attachment.name);
    for (SceneMesh& mesh : scene.meshes) {
        if (mesh.positions.empty()) scene.warnings.push_back("the mesh " + mesh.name + " has no vertices");
        if (RepairMesh(mesh)) warn("the mesh", mesh.name);
        std::set<std::string, NoCaseLess> shapes;
        // Shapes are compared by the valid form of their names, in any letter case, since that is
        // what their morphs will be called. The first one stays.
        std::erase_if(mesh.morphs, [&](const SceneMorph& morph) {
            const bool isSecond = !shapes.insert(MakeValidModelDocName(morph.name)).second;
            if (isSecond)
                scene.warnings.push_back("the mesh " + mesh.name + " has a second shape " + morph.name +
                                         ", which is left out");
            return isSecond;
        });
    }
    for (SceneTake& take : scene.takes)
        if (RepairTake(take, scene.bones)) warn("the animation", take.name);

    // The names are gathered before the loop below renames takes, as SceneNames must know all of
    // them to number those that would come out alike.
    std::vector<std::string> names;
    for (const SceneTake& take : scene.takes) names.push_back(take.name);
    const SceneNames valid(names);
    std::set<std::string, NoCaseLess> known;
    std::erase_if(scene.takes, [&](SceneTake& take) {
        // Compared by the name in the file, so two different names that only become equal when
        // made valid are both kept, with different numbers. Takes without a name aren't counted as
        // doubles.
        const bool isSecond = !take.name.empty() && !known.insert(take.name).second;
        if (isSecond) scene.warnings.push_back("there is a second animation " + take.name + ", which is left out");
        take.name = valid.Get(take.name);
        return isSecond;
    });
}

// --- Places ---------------------------------------------------------------------------------------------

// A rotation that brings what is up in the file to Z, and leaves one of the other axes where it is.
static Quaternion GetUpright(const Vector& up) {
    const Vector side = up.x != 0 ? Vector(0, 1, 0) : Vector(1, 0, 0);
    // Expects one of the six directions along an axis. Y up gives 90 degrees about X, and X up
    // gives -90 degrees about Y; both end at Z. With -Z up it is half a turn about X, and Z itself
    // gives 0.
    return AxisAngleQuaternion(up.z < 0 ? 180 : 90 * (up.y - up.x), side);
}

static void TurnUpright(Scene& scene) {
    CTransform upright;
    upright.orientation = GetUpright(scene.up);
    matrix3x4_t axes = QuaternionMatrix(upright.orientation, {});
    // The matrix of a quarter or half turn consists of 0, 1 and -1, but comes out of the
    // quaternion with small errors. Rounded, it just swaps axes and signs, and the vertices keep
    // their exact numbers.
    for (auto& row : axes.m)
        for (float& value : row) value = std::round(value);
    const auto turn = [&](Vector& v) { v = axes.RotateVector(v); };
    // Positions are in the model and not below a bone, so they are turned themselves. A normal of
    // 0 stays 0 and is still recognised as missing in FillMesh.
    for (SceneMesh& mesh : scene.meshes) {
        for (Vector& position : mesh.positions) turn(position);
        for (SceneCorner& corner : mesh.corners) turn(corner.normal);
        for (SceneMorph& morph : mesh.morphs)
            for (auto& [vertex, move] : morph.moves) turn(move);
    }
    for (size_t i = 0; i < scene.bones.size(); ++i) {
        // Children are placed below their parents and turn along with them. Turning them too would
        // add the rotation once more at each level. The frames of the takes follow the same rule.
        if (scene.bones[i].parent >= 0) continue;
        scene.bones[i].transform = ConcatCTransforms(upright, scene.bones[i].transform);
        for (SceneTake& take : scene.takes)
            for (std::vector<CTransform>& frame : take.frames) frame[i] = ConcatCTransforms(upright, frame[i]);
    }
    for (SceneAttachment& attachment : scene.attachments)
        if (attachment.bone < 0) attachment.transform = ConcatCTransforms(upright, attachment.transform);
}

// Modelling applications often scale the whole skeleton, while the game expects bones of scale 1.
static void RemoveRestScales(Scene& scene) {
    std::vector<float> scales;
    for (const SceneBone& bone : scene.bones) {
        // The scale of the bone in the model at rest: its own times that of all bones above it.
        // Vertices aren't touched by any of this, as they are in the model already.
        const float scale = bone.transform.scale * (bone.parent >= 0 ? scales[bone.parent] : 1);
        // A product of 0 or less counts as 1, which keeps the division in remove from dividing by
        // 0.
        scales.push_back(scale > 0 ? scale : 1);
    }
    // Say the root has scale 2 and its child stands at 10 with scale 1, so both have 2 in scales.
    // The root gets 2 * 1 / 2 = 1, and the child 1 * 2 / 2 = 1 and the place 20, where it stood
    // before. In a take, a root scaled by 4 gets 4 / 2 = 2: what remains is the change against
    // rest.
    const auto remove = [&](int bone, CTransform& transform) {
        const int parent = scene.bones[bone].parent;
        const float parentScale = parent >= 0 ? scales[parent] : 1;
        transform.position *= parentScale;
        transform.scale *= parentScale / scales[bone];
    };
    for (int i = 0; i < int(scene.bones.size()); ++i) {
        remove(i, scene.bones[i].transform);
        for (SceneTake& take : scene.takes)
            for (std::vector<CTransform>& frame : take.frames) remove(i, frame[i]);
    }
    // An attachment's place is below its bone and was scaled by it, so it takes over the whole
    // scale of the bone, not that of the bone's parent.
    for (SceneAttachment& attachment : scene.attachments)
        if (attachment.bone >= 0) attachment.transform.position *= scales[attachment.bone];
}

// --- Nodes ----------------------------------------------------------------------------------------------

// Meshes of one name get different ones.
static std::vector<CUtlString> NameMeshes(const Scene& scene) {
    std::vector<CUtlString> names;
    std::set<CUtlString, NoCaseLess> taken;
    std::map<CUtlString, int, NoCaseLess> counts; // a scene may have thousands of one name
    for (const SceneMesh& mesh : scene.meshes) {
        const CUtlString valid = MakeValidModelDocName(mesh.name.empty() ? "mesh" : mesh.name);
        // Three meshes called box become box, box1 and box2. Names are given in the order of the
        // file, without reserving any: a mesh that is really called box1 but comes after these
        // becomes box11.
        CUtlString name = valid;
        while (!taken.insert(name).second) name = valid + std::to_string(++counts[valid]);
        names.push_back(name);
    }
    return names;
}

// The names that the bones got.
static std::vector<CUtlString> AddBones(const Scene& scene, std::span<const CUtlString> meshNames,
                                        CModelDoc& document) {
    // By the index of the bone, like the result, so the parent's node is there when a child needs
    // it. Bones without a parent go below the Skeleton node.
    std::vector<CModelDocBone*> nodes;
    std::vector<CUtlString> names;
    for (const SceneBone& bone : scene.bones) {
        CModelDocNode* parent = bone.parent >= 0 ? nodes[bone.parent] : document.FindSingletonNode("Skeleton");
        // The size of nodes is the index of this bone. If a mesh stands on it, the bone becomes a
        // node that names the mesh; of several meshes on one bone, the first is named.
        const auto mesh = std::ranges::find(scene.meshes, int(nodes.size()), &SceneMesh::place);
        const char* type = mesh == scene.meshes.end() ? "Bone" : "MeshParentTransform";
        auto* node = dynamic_cast<CModelDocBone*>(
            document.CreateNode(type, MakeValidModelDocName(bone.name.empty() ? "bone" : bone.name).c_str(), parent));
        node->SetOrigin(bone.transform.position);
        node->SetAngles(QuaternionAngles(bone.transform.orientation));
        node->SetScale(bone.transform.scale);
        if (auto* place = dynamic_cast<CModelDocMeshParentTransform*>(node)) {
            place->Set(&CModelDocMeshParentTransform::m_sChildMeshName, meshNames[mesh - scene.meshes.begin()]);
            place->Set(&CModelDocBone::m_bDoNotDiscard, bone.isJoint);
        }
        nodes.push_back(node);
        // Read back from the node instead of taking the name asked for, because the other nodes
        // refer to the bone by this one.
        names.emplace_back(node->GetName());
    }
    return names;
}

static void AddWeights(const SceneMesh& source, const std::vector<CUtlString>& boneNames, CPolygonMeshData& mesh) {
    constexpr size_t kMaxWeights = 8; // of a vertex; more than the game uses
    // The most weights that one vertex has, up to the limit. It decides how many streams the mesh
    // gets; a mesh without skin gets none.
    size_t count = 0;
    // Where each bone's name is in the mesh's strings, or -1 while no weight has used it. Bones
    // that no vertex follows aren't added.
    std::vector<int> strings(boneNames.size(), -1);
    for (const auto& weights : source.weights) {
        count = std::max(count, std::min(weights.size(), kMaxWeights));
        for (const SceneWeight& weight : weights)
            if (strings[weight.bone] < 0) strings[weight.bone] = mesh.AddString(boneNames[weight.bone]);
    }
    for (size_t slot = 0; slot < count; ++slot) AddBoneStream(mesh, int(slot), {-1, 0});
    const CUtlVector<std::span<BoneWeight_t>> streams = GetBoneWeights(mesh);
    // The index in the scene serves as the index in the streams, so FillMesh has to add the
    // vertices in the same order before it calls this.
    for (size_t vertex = 0; vertex < source.weights.size(); ++vertex) {
        std::vector<SceneWeight> weights = source.weights[vertex];
        // The heaviest weights come first, so the limit cuts off the lightest. What is left is
        // divided by its sum: 0.6 and 0.2 become 0.75 and 0.25. If the sum isn't above 0, the
        // slots keep bone -1 and weight 0.
        std::ranges::stable_sort(weights, std::greater(), &SceneWeight::weight);
        weights.resize(std::min(weights.size(), kMaxWeights));
        float sum = 0;
        for (const SceneWeight& weight : weights) sum += weight.weight;
        for (size_t slot = 0; slot < weights.size() && sum > 0; ++slot)
            streams[int(slot)][vertex] = {strings[weights[slot].bone], weights[slot].weight / sum};
    }
}

static void SetPaint(CPolygonMeshData& mesh, int stream, HalfEdgeHandle_t corner, const ScenePaintMap& map, int place) {
    // A corner with paint -1, or one whose place is beyond the end of the map, keeps the stream's
    // default.
    if (stream < 0 || place < 0) return;
    if (place < int(map.colors.size())) mesh.m_FaceVertices.SetValue(stream, corner, map.colors[place]);
    if (place < int(map.numbers.size())) mesh.m_FaceVertices.SetValue(stream, corner, map.numbers[place]);
}

// Expects an empty mesh: vertices and materials are added in the order of the scene, so that the
// indices in weights and faces fit.
static void FillMesh(const SceneMesh& source, const std::vector<CUtlString>& boneNames, CPolygonMeshData& mesh) {
    const CUtlVector<VertexHandle_t> vertices = mesh.AddVertices(int(source.positions.size()));
    const int positions = mesh.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
    for (int i = 0; i < vertices.Count(); ++i) mesh.m_Vertices.SetValue(positions, vertices[i], source.positions[i]);
    for (const std::string& material : source.materials) mesh.SetMaterialName(mesh.AddMaterial(), material);
    AddWeights(source, boneNames, mesh);

    CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
    const int normals = streams.AddStream("normal", MeshStreamType::Normal3D);
    std::vector<int> texCoords;
    for (int set = 0; set < source.texCoordSets; ++set)
        texCoords.push_back(streams.AddStream("texcoord$" + std::to_string(set), MeshStreamType::Texcoord2D));
    const int colors = source.hasColors ? streams.AddStream("color$0", MeshStreamType::ColorInt) : -1;
    std::vector<int> paints;
    for (const ScenePaintMap& map : source.paintMaps)
        paints.push_back(
            streams.AddStream(map.name, map.numbers.empty() ? MeshStreamType::ColorInt : MeshStreamType::GenericFloat));
    // Moves on by the corners of each face at the end of the loop, even where the mesh took none
    // of them; otherwise the faces after it would get the values of others.
    const SceneCorner* corners = source.corners.data();
    std::vector<VertexHandle_t> polygon;
    CUtlVector<HalfEdgeHandle_t> added;
    std::vector<FaceHandle_t> unlit; // which would be drawn black
    for (const SceneMesh::Face& face : source.faces) {
        polygon.clear(), added.clear();
        for (int i = 0; i < face.cornerCount; ++i) polygon.push_back(vertices[corners[i].vertex]);
        const FaceHandle_t handle = mesh.AddFace(polygon, face.material, &added);
        const std::span given(corners, added.size());
        // One corner without a normal is enough for the whole face to get flat normals below, also
        // in place of those that its other corners have.
        if (std::ranges::find(given, Vector(), &SceneCorner::normal) != given.end()) unlit.push_back(handle);
        for (int i = 0; i < added.Count(); ++i) {
            mesh.m_FaceVertices.SetValue(normals, added[i], corners[i].normal);
            for (size_t set = 0; set < texCoords.size(); ++set)
                mesh.m_FaceVertices.SetValue(texCoords[set], added[i], corners[i].texCoords[set]);
            if (colors >= 0) mesh.m_FaceVertices.SetValue(colors, added[i], corners[i].color);
            for (size_t map = 0; map < paints.size(); ++map)
                SetPaint(mesh, paints[map], added[i], source.paintMaps[map], corners[i].paint);
        }
        corners += face.cornerCount;
    }
    SetFlatFaceNormals(mesh, unlit);
    // Rounding off replaces the normals of the entire mesh, so it is done only if no face came
    // with a full set of its own. It comes after the flat normals and overrides them.
    if (source.isRound && unlit.size() == source.faces.size()) RecomputeMeshNormals(mesh);

    CMeshMorphList& morphs = mesh.m_Vertices.m_Morphs;
    for (const SceneMorph& source : source.morphs) {
        const int index = morphs.AddMorph(MakeValidModelDocName(source.name));
        CMeshStreamSet& values = morphs[index].m_Values;
        const int stream = values.AddStream("position", MeshStreamType::Position3D);
        // Only vertices that move get an entry. Within this loop source is the shape and no longer
        // the mesh, while vertices still belongs to the mesh.
        for (const auto& [vertex, move] : source.moves)
            if (vertices.IsValidIndex(vertex))
                values.GetStream(stream).SetValue(morphs[index].AddEntry(vertices[vertex].id), &move);
    }
}

static void AddMeshes(const Scene& scene, std::span<const CUtlString> names, const std::vector<CUtlString>& boneNames,
                      CModelDoc& document) {
    for (size_t i = 0; i < scene.meshes.size(); ++i) {
        const SceneMesh& mesh = scene.meshes[i];
        auto* node = document.Create<CModelDocMesh>(names[i].c_str(), document.GetRootNode());
        // Where the node had to be called differently, it keeps the name from the file as its
        // source name.
        if (names[i] != mesh.name) node->SetSourceName(mesh.name.c_str());
        FillMesh(mesh, boneNames, *node->GetMeshDataForModify());
    }
}

static void AddTakes(Scene& scene, const std::vector<CUtlString>& boneNames, CModelDoc& document) {
    for (SceneTake& take : scene.takes) {
        auto* node = document.Create<CModelDocAnim>(MakeValidModelDocName(take.name).c_str());
        if (!node) continue;
        CAnimFrameData& frames = node->m_Frames;
        frames.SetFrameRate(take.frameRate);
        frames.SetFrameCount(int(take.frames.size()));
        for (size_t i = 0; i < scene.bones.size(); ++i) {
            const int stream = frames.AddStream(boneNames[i], MeshStreamType::Transform, &scene.bones[i].transform);
            // The parent's stream is found because parents come first and their streams were added
            // in earlier rounds.
            if (const int parent = scene.bones[i].parent; parent >= 0)
                frames.SetStreamParent(stream, frames.FindStream(boneNames[parent], MeshStreamType::Transform));
            const std::span<CTransform> values = frames.GetStream(stream).GetValues<CTransform>();
            // The scene stores the bones of one frame together, the document the frames of one
            // bone, so rows and columns change places here.
            for (size_t frame = 0; frame < values.size(); ++frame) values[frame] = take.frames[frame][i];
        }
        // Copied without a check of the length: a control must not have more weights than the take
        // has frames.
        for (const auto& [control, weights] : take.morphs)
            std::ranges::copy(
                weights, frames.GetStream(frames.AddStream(control, MeshStreamType::Morph)).GetValues<float>().begin());
        take.frames = {}; // long ones would need their memory twice
    }
}

// Takes its own copy of the scene, since it changes the places and frees the frames on the way.
// The places must be final before the first node is made, and the bones must exist before whatever
// refers to them by name. Bones, attachments, controls and rules are created in every load mode.
void FillDocument(Scene scene, uint32_t loadMode, CModelDoc& document) {
    if (scene.up != Vector(0, 0, 1)) TurnUpright(scene);
    RemoveRestScales(scene);
    // Needed even when no meshes are loaded, as the bones that meshes stand on name them.
    const std::vector<CUtlString> meshNames = NameMeshes(scene);
    const std::vector<CUtlString> boneNames = AddBones(scene, meshNames, document);
    for (const SceneAttachment& attachment : scene.attachments) {
        auto* node = document.Create<CModelDocAttachment>(MakeValidModelDocName(attachment.name).c_str());
        if (!node) continue;
        if (attachment.bone >= 0) node->Set(&CModelDocAttachment::m_ParentBoneName, boneNames[attachment.bone]);
        node->Set(&CModelDocAttachment::m_vRelativeOrigin, attachment.transform.position);
        node->Set(&CModelDocAttachment::m_aRelativeAngles, QuaternionAngles(attachment.transform.orientation));
    }
    if (loadMode & (MODELDOC_LOAD_MESHES | MODELDOC_LOAD_GEOMETRY_CACHE))
        AddMeshes(scene, meshNames, boneNames, document);
    if (loadMode & MODELDOC_LOAD_ANIMATIONS) AddTakes(scene, boneNames, document);
    for (const SceneMorphControl& control : scene.morphControls) {
        auto* node = document.Create<CModelDocMorphControl>(MakeValidModelDocName(control.name).c_str());
        if (!node) continue;
        node->Set(&CModelDocMorphControl::m_bStereo, control.isStereo);
        node->Set(&CModelDocMorphControl::m_flMin, control.min);
        node->Set(&CModelDocMorphControl::m_flMax, control.max);
        node->Set(&CModelDocMorphControl::m_bImplicit, true);
    }
    for (const auto& [target, expression] : scene.morphRules)
        if (auto* node = document.Create<CModelDocMorphRule>(MakeValidModelDocName(target).c_str())) {
            // The rule refers to the shape by the name as given, while the node's own name is made
            // valid.
            node->Set(&CModelDocMorphRule::m_target, target);
            node->Set(&CModelDocMorphRule::m_expression, expression);
            node->Set(&CModelDocMorphRule::m_bImplicit, true);
        }
}
