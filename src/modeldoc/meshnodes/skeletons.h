#pragma once
// Skeletons: as nodes of a document, and as the flat list that meshes are changed with.

#include "meshprocessing/bonelist.h"
#include "modeldoc/bone.h"
#include "modeldoc/modeldoc.h"

// A bone that stands for something in the source file which an unskinned mesh was attached to.
class CModelDocMeshParentTransform final : public CModelDocBone {
public:
    FIELDS(CModelDocMeshParentTransform)
    FIELD(CUtlString, m_sChildMeshName, {}, .key = "child_mesh_name", .label = "Child Mesh Name",
          .help = "The name of the unskinned child mesh of this transform in the source geometry file.",
          .state = STATE(ReadOnly))
    END_FIELDS
};

// Parents come before their children. Disabled bones are left out with all below them. `nodes` gets the node of each.
CBoneList GatherSkeleton(const CModelDoc& document, CUtlVector<const CModelDocBone*>* nodes = nullptr);

// Makes nodes of the bones that the target hasn't got. `imported` is the document that the bones come from: what only
// stood for the place of a mesh is left out unless its node says "do not discard".
void AddSkeletonBones(const CBoneList& bones, CModelDoc& target, bool doNotDiscard, const CModelDoc& imported);

// Moves what is skinned to bones from their places in one skeleton to those in the other.
void RebindMeshToSkeleton(CPolygonMeshData& mesh, const CBoneList& from, const CBoneList& to);
