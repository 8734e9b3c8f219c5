#pragma once
// The bodies of CHalfEdgeMesh, for sources that use it with data types of their own.

#include "polygonmesh/impl/adding.h"
#include "polygonmesh/impl/merging.h"
#include "polygonmesh/impl/removing.h"
#include "polygonmesh/impl/searches.h"
#include "polygonmesh/impl/wholemesh.h"
