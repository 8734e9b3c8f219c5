#pragma once
// Where the objects of an FBX scene are at rest and in each frame of its takes, and the bones that stand for them.
//
//     FbxSkeleton skeleton(graph, tree, takes);
//     skeleton.AddMesh(body, skin);
//     skeleton.AddBones(scene);
//     … skeleton.GetMeshPlace(body), skeleton.GetBone(arm)

#include "modelimport/fbxtakes.h"
#include "modelimport/scene.h"

class FbxSkeleton {
public:
    // Objects are known by their index in the tree.
    FbxSkeleton(const FbxGraph& graph, std::span<const FbxGraph::Object> tree, std::vector<FbxTake> takes);

    struct SkinBone {
        int object;
        Imath::M44d fromMesh; // from the mesh to the bone, as they were when it was skinned
    };
    // All meshes come first, in the order of the tree. Without a skin, the mesh hangs on its object.
    void AddMesh(int object, std::span<const SkinBone> skin);

    void AddBones(Scene& scene);
    void AddTakes(Scene& scene, const SceneNames& morphNames) const; // after the morph controls, too

    int GetBone(int object) const { return m_Objects[object].bone; } // or that of the next object above; -1 for none
    // The one that an unskinned mesh hangs on; -1 for others.
    int GetMeshBone(int object) const { return m_Objects[object].isSkinned ? -1 : m_Objects[object].bone; }
    Imath::M44d GetMeshPlace(int object) const;                       // in the model, at rest
    Imath::M44d GetMeshPlace(int object, const SkinBone& bone) const; // where this bone takes it

private:
    struct Object {
        int64_t id;
        std::string name;
        int parent;
        FbxPlace place;
        bool hasMesh = false, isSkinned = false;
        bool hasSkin = false;      // meshes are skinned to it
        bool isInSkeleton = false; // a skin or a take names it, or something below it
        bool isBone = false;
        int bone = -1;
        std::optional<Imath::M44d> rest; // in the model; at first only what meshes decide
        Imath::M44d boneAtRest;
    };
    FbxPose GetRestPose(const Object& object) const;
    Imath::M44d GetRest(int object) const;
    void AddToSkeleton(int object); // with all above
    void AddTake(const FbxTake& take, const SceneNames& morphNames, Scene& scene) const;
    double GetTime(const FbxTake& take, size_t frame) const;

    std::vector<Object> m_Objects;
    std::vector<FbxTake> m_Takes;
    double m_FrameRate;
};
