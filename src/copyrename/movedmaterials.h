#pragma once
// How a model goes on showing its materials when their files move.

#include "copyrename/modelmaterials.h"

// A moved material may take the name by which meshes know another one, since the document shows that one in its place.
// Skins that replaced the other by this name do so by its file from now on.
void NameFilesInSkins(CReferenceVisitor& visit, KeyValues3& document, const MaterialRemapSet& defaultRemaps,
                      const CUtlVector<MeshMaterial_t>& materials);

// Some meshes name moved materials anew: the document does for its own, and so does a scene that a model has as a break
// piece. What the document puts in the place of these materials by their names then holds for the new names, too.
void ReplaceRenamedMaterials(CReferenceVisitor& visit, KeyValues3& document, const MaterialRemapSet& defaultRemaps);

// When some of these materials move, gives all of them an entry in the document's default group, still with their old
// files: the document names them from then on, and the meshes can stay as they are.
void NameFileMeshMaterials(CReferenceVisitor& visit, KeyValues3& document, const CUtlVector<MeshMaterial_t>& materials);
