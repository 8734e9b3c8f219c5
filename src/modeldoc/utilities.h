#pragma once
// What nodes of many types need of model documents.

#include "modeldoc/modeldoc.h"
#include "morv0/logging.h"

class CAnimFrameData;
class CBoneList;
class CModelDocErrorList;

// Those of the type in a list of the document and in its folders. None when there is no such list.
CUtlVector<CModelDocNode*> GetListedNodes(const CModelDoc& document, const char* list, const char* type);

// Unless it is empty, or there already in any letter case.
void AppendNewName(CUtlVector<CUtlString>& names, const CUtlString& name);

inline LoggingChannelID_t GetModelDocLog() { return LoggingSystem_RegisterLoggingChannel("ModelDoc"); }

// --- Places ---------------------------------------------------------------------------------------------

// In model space; the identity when there is none of that name. The answer is whether there is one.
bool FindBoneTransform(const CModelDoc* document, const char* boneName, CTransform* out);
bool FindAttachmentTransform(const CModelDoc* document, const char* attachmentName, CTransform* out);

// --- Meshes ---------------------------------------------------------------------------------------------

struct ModelDocNamedMesh_t {
    CUtlString m_Name; // "unnamed_1" for a node without a name
    CModelDocNode* m_pNode;
    CUtlVector<CPolygonMeshData*> m_Meshes;
};
// Appends all nodes below the list of render meshes that have any. False when there is no such list.
bool GetNamedMeshes(const CModelDoc& document, CUtlVector<ModelDocNamedMesh_t>& out);
int FindNamedMesh(const CUtlVector<ModelDocNamedMesh_t>& meshes, const char* name); // in any letter case; -1: none

// --- From an imported document to another ---------------------------------------------------------------

void CopyAttachmentsBetweenDocuments(const CModelDoc& source, float scale, CModelDoc& destination);
void CopyMorphControlsBetweenDocuments(const CModelDoc& source, CModelDoc& destination);
// The source's rule for a target wins; other ones are reported as warnings about the node.
void MergeMorphRules(const CModelDoc& source, CModelDoc& destination, const CModelDocNode* reportNode,
                     CModelDocErrorList& errors);

// Bones of old skeletons begin with "BraskBiped_" or "BraskBiped.", which their names here don't. Both stop at the
// first name that can't be shortened, with an error. Those of the bind pose change with the mesh.
void StripBonePrefixFromStreams(CAnimFrameData& animation, CModelDocErrorList& errors);
void StripBonePrefixFromMesh(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors);

// --- Animation graphs -----------------------------------------------------------------------------------

// Whether the node's model is animated by a graph, so that what that replaces is hidden.
bool RequiresAnimGraphCompatibility(const CModelDocNode* node);
// A member with the metadata "animgraph_incompatible" in such a model, or one that the node itself hides.
bool IsModelDocAttributeHidden(const CModelDocNode& node, IBaseToolAttr& attribute);

// --- Physics hulls --------------------------------------------------------------------------------------

enum class HullSimplificationAlgorithm_t : int32_t; // meshprocessing/hullsimplification.h
ENUM_INFO(HullSimplificationAlgorithm_t)
