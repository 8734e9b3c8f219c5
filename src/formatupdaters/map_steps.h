#pragma once
// The steps that bring map documents up to date; map_steps.cpp has their order.

#include "datamodel/element.h"

// --- The structure of the document: map_structure.cpp. These look at one element at a time. ---

void WeldBindState(CDmElement& mesh); // corners of a mesh that are nearly the same become one
void RemoveUnusedHiddenNodes(CDmElement& visibilityManager);
void TurnSolidIntoMesh(CDmElement& solid);
void MoveSelectionSetsToRoot(CDmElement& root);
void ShiftBlendParameters(CDmElement& stream); // the first component of painted blends is no longer used
void CleanUpNodeName(CDmElement& node);
void MoveConnectionsToNode(CDmElement& node);
void ReferToProxyTargetsById(CDmElement& proxy);
void ConfigureTileGridCells(CDmElement& grid);
void EncodePaintedColors(CDmElement& element); // from linear values to sRGB
void CombineTileTransitions(CDmElement& grid);
void NameVariableTypes(CDmElement& variables);
void UpdateConnectionTargets(CDmElement& node);
void UpdateSimplificationError(CDmElement& mesh);
void UpdateMeshShadows(CDmElement& mesh);

// These need the document as a whole.
bool RenameMapClass(CDmElement* root);
bool RemoveProxyInstances(CDmElement* root);
bool UpdateMapUsage(CDmElement* root);

// --- The keys of entities: map_entities.cpp ---

void RenameLights(CDmElement& node);
void UpdateSkyMaterial(CDmElement& node);
void SplitLightColor(CDmElement& node);
void UpdateSpawnFlagsAndGrid(CDmElement& element);
void RenameBoxExtents(CDmElement& node);
void AddFogLighting(CDmElement& node);
void UpdateSnapshotFile(CDmElement& node);
void AddSecondaryLightColors(CDmElement& node);
void TurnPathIntoEntity(CDmElement& node);
void TurnPhysicsBoxFlagsIntoKeys(CDmElement& node);
void TurnPhysicsPropFlagsIntoKeys(CDmElement& node);
void TurnOtherKeysIntoFlags(CDmElement& node);
void NormalizeLowQualityKey(CDmElement& node);

bool AddSpecularDirections(CDmElement* root);
bool MergeSkyAndSun(CDmElement* root);
