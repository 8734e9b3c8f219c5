/*
 * Reads and writes the pose of an entity's model as three arrays among the entity's attributes:
 * names, positions and rotations, where one index means one bone. Reading asks first whether the
 * game class can be posed and gives nothing if not. Writing doesn't ask, so its callers must.
 */
#include "mapdoc/entitymodels/posedbones.h"

#include "fgdlib/family.h"
#include "mapdoc/gamedata/gamedatanode.h"

#include <algorithm>

bool CanPoseBones(const CMapGameDataNode& entity) {
    return entity.GetGameClass() && CanPoseBones(*entity.GetGameClass());
}

bool CanPoseBones(const CFGDClass& gameClass) {
    return FindInFamily(gameClass,
                        [](const CFGDClass& asked) { return K_stricmp_fast(asked.m_Name, "PosableSkeleton") == 0; });
}

std::vector<MapBone_t> GetPosedBones(const CMapGameDataNode& entity) {
    if (!CanPoseBones(entity)) return {};
    // The pointer is there just to tell the compiler what T is. An attribute that is missing or
    // has another type reads as an empty array.
    const auto find = [&]<class T>(const char* name, DmAttributeType_t type, const T*) -> std::span<const T> {
        const CDmAttribute* attribute = entity.GetAttribute(name);
        if (!attribute || attribute->GetType() != type) return {};
        return attribute->GetValue<CUtlVector<T>>();
    };
    const auto names = find("boneNames", DmAttributeType_t::StringArray, static_cast<CUtlSymbolLarge*>(nullptr));
    const auto positions = find("bonePositions", DmAttributeType_t::Vector3Array, static_cast<Vector*>(nullptr));
    const auto rotations =
        find("boneRotations", DmAttributeType_t::QuaternionArray, static_cast<QuaternionStorage*>(nullptr));
    // The names decide how many bones there are. With three names and two positions, the third
    // bone keeps its default position; positions beyond the names are ignored.
    std::vector<MapBone_t> bones(names.size());
    for (size_t i = 0; i < bones.size(); ++i) {
        bones[i].name = names[i].String();
        if (i < positions.size()) bones[i].transform.position = positions[i];
        if (i < rotations.size()) bones[i].transform.orientation = rotations[i];
    }
    return bones;
}

void SetPosedBones(CMapGameDataNode& entity, std::span<const MapBone_t> bones) {
    CUtlVector<CUtlSymbolLarge> names;
    CUtlVector<Vector> positions;
    CUtlVector<QuaternionStorage> rotations;
    for (const MapBone_t& bone : bones) {
        names.push_back(g_pDataModel->GetSymbol(bone.name));
        positions.push_back(bone.transform.position);
        rotations.push_back(bone.transform.orientation);
    }
    entity.MarkModified(); // undo shows the model again
    entity.SetValue("boneNames", names);
    entity.SetValue("bonePositions", positions);
    entity.SetValue("boneRotations", rotations);
    // Comes after all three arrays, so that this notice doesn't find new names beside old
    // positions.
    entity.OnNodeChanged(MAPNODE_CHANGED);
}
