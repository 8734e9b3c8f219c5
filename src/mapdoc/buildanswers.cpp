// What nodes say to the map's build unless their type says more.

#include "mapdoc/buildrecords.h"
#include "mapdoc/mapnode.h"
#include "polygonmesh/staticoverlay.h"

CUtlStringToken CMapNode::GetLightGroupToken() const { return {}; }
std::optional<BuilderMeshRecord_t> CMapNode::GetBuilderMesh(MapMeshPart, bool) const { return {}; }
std::vector<StaticOverlayInstance_t> CMapNode::GetStaticOverlays() { return {}; }
