#pragma once
// What a loaded model has on its bones and says about its meshes.

#include "modeldata/model.h"
#include "polygonmesh/polygonmeshdata.h"

class CBoneList;
class CModelDoc;
class CModelDocErrorList;

// Shapes as CHitBox::m_nShapeType has them. The bounds of a capsule are its two points, and those of a sphere both its
// center.
enum HitBoxShape_t : uint8_t { HITBOX_BOX, HITBOX_SPHERE, HITBOX_CAPSULE };

void AddAttachments(const CModelDoc& document, CRenderMesh& mesh, CModelDocErrorList& errors);
void AddConstraints(const CModelDoc& document, const CBoneList& bones, CRenderMesh& mesh, CModelDocErrorList& errors);
// Automatic sets get a box for each bone that the meshes are skinned to.
void AddHitBoxSets(const CModelDoc& document, const CBoneList& bones,
                   std::span<const std::shared_ptr<const CPolygonMeshData>> meshes, CRenderMesh& mesh);

// Which meshes each choice of a body group shows, and which each level of detail. False, and an error, when there are
// too many.
bool AddBodyGroups(const CModelDoc& document, CModel& model, PermModelData_t& data, CModelDocErrorList& errors);
bool SetLevelsOfDetail(const CModelDoc& document, std::span<CModel::Mesh_t> meshes, PermModelData_t& data,
                       CModelDocErrorList& errors);

// Bounds that the document doesn't give are those of the meshes.
void AddModelInfo(const CModelDoc& document, const CModel& model, PermModelInfo_t& info);
