/*
 * CLASS ties CManifestInstance to CMapEntity, to which it adds no fields.
 */
#include "mapdoc/entities/manifest.h"

CLASS(CManifestInstance, CMapEntity)
