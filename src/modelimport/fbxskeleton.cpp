/*
 * Works out where each object is at rest, decides which objects become bones, and writes the
 * bones' transforms for every frame of the takes. Objects keep the order of the tree, parents
 * first, so one pass forward always finds the parent's result ready. AddMesh fixes the rest of
 * skinned meshes and their bones, AddBones fills in all the others and numbers the bones, and
 * AddTakes and GetMeshPlace build on both. An object's rest is therefore final only after
 * AddBones.
 */
#include "modelimport/fbxskeleton.h"

#include "modelimport/formats.h"
#include "morv0/text.h"

#include <algorithm>
#include <cmath>

using Imath::M44d;

static CTransform ToBoneTransform(const M44d& m) {
    const auto getRow = [&](int row) { return Vector(float(m[row][0]), float(m[row][1]), float(m[row][2])); };
    CTransform transform;
    CTransformFromAxes(transform, getRow(0), getRow(1), getRow(2), getRow(3));
    return transform;
}

FbxSkeleton::FbxSkeleton(const FbxGraph& graph, std::span<const FbxGraph::Object> tree, std::vector<FbxTake> takes)
    : m_Takes(std::move(takes)), m_FrameRate(GetFbxFrameRate(graph)) {
    const FbxFile& file = graph.GetScene().file;
    FbxPlace usual; // by the file's template
    if (CFbxParseNode* const definitions = graph.FindSection("Definitions"))
        for (const CFbxParseNode& kind : definitions->children)
            if (!kind.values.empty() && kind.values[0].text == "Model")
                if (const CFbxParseNode* const properties = kind.FindChild("PropertyTemplate"))
                    usual.ReadProperties(file, *properties);
    // Each object starts from a copy of the template's values and then reads its own over them.
    // The indices stay those of the tree, which the parents refer to.
    for (const FbxGraph::Object& known : tree) {
        Object& object = m_Objects.emplace_back(known.id, GetFbxName(*known.record), known.parent, usual);
        object.place.ReadProperties(file, *known.record);
    }
    for (int i = 0; i < int(m_Objects.size()); ++i)
        for (const FbxTake& take : m_Takes)
            if (take.objects.contains(m_Objects[i].id)) AddToSkeleton(i);
}

// Whatever is marked has everything above it marked too, so the climb can end at the first marked
// object.
void FbxSkeleton::AddToSkeleton(int object) {
    for (int i = object; i >= 0 && !m_Objects[i].isInSkeleton; i = m_Objects[i].parent)
        m_Objects[i].isInSkeleton = true;
}

// --- At rest --------------------------------------------------------------------------------------------

// What is hidden in the saved frame, and shown by a take, has a size at rest: it couldn't get one later.
FbxPose FbxSkeleton::GetRestPose(const Object& object) const {
    FbxPose pose = object.place.GetPose();
    for (int axis = 0; axis < 3; ++axis) {
        // True when the take has a key other than 0 for this axis. An object saved at 0 with keys
        // 0 and 2 rests at 1, not at 2.
        const auto shows = [&](const FbxTake& take) {
            const auto motion = take.objects.find(object.id);
            const FbxCurve* const curve = motion == take.objects.end() ? nullptr : motion->second.scaling[axis].get();
            return curve && std::ranges::any_of(curve->keys, [](const FbxCurve::Key& key) { return key.value != 0; });
        };
        if (pose.scaling[axis] == 0 && std::ranges::any_of(m_Takes, shows)) pose.scaling[axis] = 1;
    }
    return pose;
}

// Climbs towards the root, adding each parent's matrix on the right, and ends early at an object
// whose rest is known, as that already includes everything above.
M44d FbxSkeleton::GetRest(int object) const {
    M44d place;
    for (int i = object; i >= 0; i = m_Objects[i].parent) {
        if (m_Objects[i].rest) return place * *m_Objects[i].rest;
        place = place * m_Objects[i].place.GetMatrix(GetRestPose(m_Objects[i]));
    }
    return place;
}

// A scene may be saved in another pose than the one that it was skinned in. The first mesh says where its bones were
// then, and other meshes go where these are.
void FbxSkeleton::AddMesh(int object, std::span<const SkinBone> skin) {
    m_Objects[object].hasMesh = true;
    if (skin.empty()) return;
    m_Objects[object].isSkinned = true;
    const auto isPlaced = [&](const SkinBone& bone) { return m_Objects[bone.object].rest.has_value(); };
    const auto placed = std::ranges::find_if(skin, isPlaced);
    // A bone that an earlier mesh placed carries this one along: from the mesh to the bone, then
    // to the bone's place in the model.
    const M44d place = placed == skin.end() ? GetRest(object) : placed->fromMesh * *m_Objects[placed->object].rest;
    for (const SkinBone& bone : skin) {
        AddToSkeleton(bone.object);
        m_Objects[bone.object].hasSkin = true;
        const double volume = bone.fromMesh.determinant();
        // Solves place = fromMesh * rest for the bone. If the bone sits 5 above the mesh's origin
        // and the mesh is at 2, it rests at 7. Bones already placed stay, and a matrix without an
        // inverse leaves the bone to its own properties.
        if (!isPlaced(bone) && volume != 0 && std::isfinite(volume))
            m_Objects[bone.object].rest = bone.fromMesh.inverse() * place;
    }
    m_Objects[object].rest = place;
}

// Expects a scene without bones, since owners is indexed by the bones' numbers and starts from 0.
void FbxSkeleton::AddBones(Scene& scene) {
    std::vector<int> owners; // of the bones
    for (Object& object : m_Objects) {
        const int index = int(&object - m_Objects.data());
        object.rest = GetRest(index); // that of the parent is known
        const int parent = object.parent < 0 ? -1 : m_Objects[object.parent].bone;
        // Named objects and those above them are bones, and so are unskinned meshes, which need
        // something to hang on. Other objects without a mesh become bones just when there is a
        // bone above them.
        object.isBone = object.isInSkeleton || (object.hasMesh ? !object.isSkinned : parent >= 0);
        // An object that is no bone passes on the nearest bone above, so its children skip over
        // it.
        object.bone = parent;
        if (!object.isBone) continue;
        object.boneAtRest = GetNearestBone(*object.rest);
        const M44d local =
            parent < 0 ? object.boneAtRest : object.boneAtRest * m_Objects[owners[parent]].boneAtRest.inverse();
        object.bone = int(scene.bones.size());
        scene.bones.push_back({object.name, parent, ToBoneTransform(local), object.hasSkin});
        owners.push_back(index);
    }
}

M44d FbxSkeleton::GetMeshPlace(int object) const {
    return m_Objects[object].place.GetMeshMatrix() * *m_Objects[object].rest;
}

// Uses this bone's rest instead of the mesh's; the two differ where the bone was placed by another
// mesh in another pose.
M44d FbxSkeleton::GetMeshPlace(int object, const SkinBone& bone) const {
    return m_Objects[object].place.GetMeshMatrix() * bone.fromMesh * *m_Objects[bone.object].rest;
}

// --- Takes ----------------------------------------------------------------------------------------------

double FbxSkeleton::GetTime(const FbxTake& take, size_t frame) const {
    return take.start + double(frame) * (kFbxTicksPerSecond / m_FrameRate);
}

void FbxSkeleton::AddTake(const FbxTake& take, const SceneNames& morphNames, Scene& scene) const {
    SceneTake* const added =
        ::AddTake(scene, take.name, float(m_FrameRate), (take.stop - take.start) / kFbxTicksPerSecond);
    if (!added) return;

    struct Moved {
        const FbxMotion* motion = nullptr;
        bool isMoving = false; // or something above it
        M44d local, place;     // below the parent, and in the model
        M44d fromRest;         // from the place at rest to the bone there
    };
    // Kept from frame to frame: what doesn't move is computed in frame 0 alone, and its children
    // go on using that place.
    std::vector<Moved> objects(m_Objects.size());
    std::vector<M44d> wayBack(scene.bones.size()); // from the model to the bones
    for (size_t frame = 0; frame < added->frames.size(); ++frame)
        for (size_t i = 0; i < m_Objects.size(); ++i) {
            const Object& object = m_Objects[i];
            Moved& moved = objects[i];
            const Moved* const parent = object.parent < 0 ? nullptr : &objects[object.parent];
            if (frame == 0) {
                const auto motion = take.objects.find(object.id);
                if (motion != take.objects.end()) moved.motion = &motion->second;
                moved.isMoving = moved.motion || (parent && parent->isMoving);
                // This is the saved pose, not the one at rest, so an object that is hidden when
                // saved stays tiny until a curve shows it.
                moved.local = object.place.GetMatrix(object.place.GetPose());
                // What the nearest bone left out, such as mirroring, is kept here. At rest,
                // fromRest * place gives boneAtRest again.
                if (object.isBone) moved.fromRest = object.boneAtRest * object.rest->inverse();
            } else if (!moved.isMoving) {
                if (object.isBone) added->frames[frame][object.bone] = added->frames[0][object.bone];
                continue;
            }
            if (moved.motion)
                moved.local =
                    object.place.GetMatrix(moved.motion->GetPose(object.place.GetPose(), GetTime(take, frame)));
            moved.place = parent ? moved.local * parent->place : moved.local;
            if (!object.isBone) continue;
            const M44d bone = GetNearestBone(moved.fromRest * moved.place);
            wayBack[object.bone] = bone.inverse();
            const int above = scene.bones[object.bone].parent;
            // The bone above has a lower number, so its way back is already that of this frame, or
            // of frame 0 if it stands still.
            added->frames[frame][object.bone] = ToBoneTransform(above < 0 ? bone : bone * wayBack[above]);
        }

    for (const FbxTake::Shape& shape : take.shapes)
        for (const std::string& name : shape.names) {
            const std::string control = morphNames.Get(name);
            const auto isSame = [&](const SceneMorphControl& known) {
                return K_stricmp_fast(known.name, control) == 0;
            };
            const auto found = std::ranges::find_if(scene.morphControls, isSame);
            if (found == scene.morphControls.end()) continue;
            // The first curve for a control wins; a shape's second name often leads to the same
            // control and then adds nothing. Percent become weights, 50 being 0.5.
            const auto [weights, isNew] = added->morphs.try_emplace(found->name);
            for (size_t frame = 0; isNew && frame < added->frames.size(); ++frame)
                weights->second.push_back(float(shape.percent->GetValue(GetTime(take, frame)) / 100));
        }
}

void FbxSkeleton::AddTakes(Scene& scene, const SceneNames& morphNames) const {
    for (const FbxTake& take : m_Takes) AddTake(take, morphNames, scene);
}
