#pragma once
// What is taken over from an imported document, besides its meshes.

class CAnimFrameData;
class CBoneList;
class CModelDoc;
class CModelDocErrorList;
class CModelDocNode;
class CPolygonMeshData;

void CopyAttachmentsBetweenDocuments(const CModelDoc& source, float scale, CModelDoc& destination);
void CopyMorphControlsBetweenDocuments(const CModelDoc& source, CModelDoc& destination);
// The source's rule for a target wins; other ones are reported as warnings about the node.
void MergeMorphRules(const CModelDoc& source, CModelDoc& destination, const CModelDocNode* reportNode,
                     CModelDocErrorList& errors);

// Bones of old skeletons begin with "BraskBiped_" or "BraskBiped.", which their names here don't. Both stop at the
// first name that can't be shortened, with an error. Those of the bind pose change with the mesh.
void StripBonePrefixFromStreams(CAnimFrameData& animation, CModelDocErrorList& errors);
void StripBonePrefixFromMesh(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors);
