#pragma once
// Trees of maps as files of the data model, for the file manager.

#include "datamodel/datamodel.h"
#include "mapdoc/mapfilemanager.h"

// Elements can only be made then.
void BeginEditing();

// Null, after a warning, when that fails.
CMapRootElement* ReadTree(const std::string& path, MapEncoding& encoding);
// Nothing: the file can't be read, or is no document.
std::optional<MapEncoding> FindEncoding(const std::string& path);
// Through memory, so that the copy is what one gets who loads the file.
CMapRootElement* CopyTree(IMapFileReference& reference, CMapRootElement& root, const std::string& path);

void OwnFile(DmFileId_t file, CMapRootElement& root);
// Other tools leave a file alone that the data model has under its own name. Its trees may all be copies by now, with
// names of their own.
void KeepFileKnown(const std::string& path);
