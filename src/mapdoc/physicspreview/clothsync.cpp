/*
 * Brings a cloth to the scale, place and pose of its model in the map. Nodes from m_nStaticNodes
 * on are written only when the cloth begins anew; the bones that hold it are handed over through
 * SetAnimation at each call.
 */
#include "mapdoc/physicspreview/clothsync.h"

#include "meshprocessing/bonelist.h"
#include "modeldata/clothmodel.h"
#include "modeldata/model.h"

void SyncClothState(IPhysicsCloth& cloth, const CModel& model, const CTransform& place, const Vector& scale,
                    std::span<const MapBone_t> bones, bool beginsAnew) {
    const PhysFeModelDesc_t& data = cloth.GetModel();
    // The cloth takes a single scale, so it gets the cube root of the product: 1, 2 and 4 give 2.
    const float size = std::cbrt(std::abs(scale.x * scale.y * scale.z)); // also of mirrored models
    const CTransform toMap{place.position, size, place.orientation};
    cloth.SetScale(size);
    const int nodes = std::min(int(data.m_nNodeCount), data.m_CtrlHash.Count());
    const auto findNode = [&](const CUtlString& bone) { // -1: none follows it
        for (int i = 0; i < nodes; ++i)
            if (data.m_CtrlHash[i] == CUtlStringToken(bone).m_nHashCode) return i;
        return -1;
    };

    if (beginsAnew) {
        cloth.Reset();
        const std::span<Vector4D> positions = cloth.GetNodePositions();
        const auto put = [&](int node, const Vector& inModel) {
            const Vector inMap = toMap.TransformPoint(inModel);
            // This also drops the -1 of findNode, which as a size_t lies past the end.
            if (node >= data.m_nStaticNodes && size_t(node) < positions.size())
                positions[size_t(node)] = {inMap.x, inMap.y, inMap.z, size};
        };
        // The given bones come second, so that they replace the initial pose where both place a
        // node.
        for (int i = 0; i < data.m_InitPose.Count(); ++i) put(i, data.m_InitPose[i].position);
        for (const MapBone_t& bone : bones) put(findNode(bone.name), bone.transform.position);
    }

    CBoneList pose(model), held; // what the cloth moves stays as in the bind pose
    for (const MapBone_t& bone : bones)
        if (findNode(bone.name) < data.m_nStaticNodes) held.SetTransform(bone.name, bone.transform);
    pose.SetPlaces(held);
    CUtlVector<CTransform> places = pose.GetModelTransforms();
    for (CTransform& bone : places) bone = ConcatCTransforms(toMap, bone);
    // Entry i is the model's bone for node i, as an index into places.
    std::vector<int16_t> boneOfNode;
    for (int i = 0; i < nodes; ++i)
        boneOfNode.push_back(int16_t(model.FindBoneIndexByToken(CUtlStringToken(data.m_CtrlHash[i]))));
    cloth.SetAnimation(boneOfNode, places);
}
