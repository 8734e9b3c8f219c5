/*
 * Enters CManifestInstance as a class, with CMapEntity as its base.
 */
#include "mapdoc/markers/manifest.h"

CLASS(CManifestInstance, CMapEntity)
