#pragma once

class CCopyRename_Base;
class KeyValues3;

// Lists the materials that come with the meshes of a model, which its own document need not name. The scene files that
// hold the meshes are loaded by now. Materials that the model replaces are left out.
void ListFileMeshMaterials(CCopyRename_Base& model, const KeyValues3& document);
