/*
 * Expands the schema macro CLASS for each of the surface property structs.
 */
#include "modeldata/surfaceproperties.h"

CLASS(CPhysSurfacePropertiesPhysics, void)
CLASS(CPhysSurfacePropertiesAudio, void)
CLASS(CPhysSurfacePropertiesSoundNames, void)
CLASS(CPhysSurfaceProperties, void)
CLASS(CKPhysXSurfacePropertiesList, void)
