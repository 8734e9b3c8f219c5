/*
 * Holds the ordered list of updates for map documents: the entry at index i takes a document from
 * version i + 1 to i + 2, so the 34 entries lead from version 1 to 35. Functions wrapped in
 * ForEachElement deal with one element, while the bare ones receive the root and decide for
 * themselves what to visit.
 */
#include "formatupdaters/map_steps.h"

#include "formatupdaters/editing.h"
#include "formatupdaters/steps.h"

static bool KeepAsItIs(CDmElement*) { return true; }

// Position stands for version, so a new step belongs at the end, with the size raised. Later steps
// also build on earlier ones: UpdateConnectionTargets reads the connectionsData that
// MoveConnectionsToNode writes.
constinit const std::array<DmUpdateStep_t, 34> g_MapSteps{
    KeepAsItIs, // from version 1 to 2
    RenameMapClass,
    ForEachElement<WeldBindState>,
    ForEachElement<RemoveUnusedHiddenNodes>,
    ForEachElement<TurnSolidIntoMesh>, // from 5 to 6
    ForEachElement<MoveSelectionSetsToRoot>,
    ForEachElement<ShiftBlendParameters>,
    ForEachElement<CleanUpNodeName>,
    ForEachElement<MoveConnectionsToNode>,
    ForEachElement<RenameLights>, // from 10 to 11
    ForEachElement<UpdateSkyMaterial>,
    ForEachElement<SplitLightColor>,
    ForEachElement<UpdateSpawnFlagsAndGrid>,
    ForEachElement<ConfigureTileGridCells>,
    ForEachElement<ReferToProxyTargetsById>, // from 15 to 16
    ForEachElement<EncodePaintedColors>,
    ForEachElement<CombineTileTransitions>,
    AddSpecularDirections,
    ForEachElement<RenameBoxExtents>,
    RemoveProxyInstances, // from 20 to 21
    MergeSkyAndSun,
    ForEachElement<NameVariableTypes>,
    ForEachElement<AddFogLighting>,
    ForEachElement<UpdateSnapshotFile>,
    ForEachElement<UpdateConnectionTargets>, // from 25 to 26
    ForEachElement<AddSecondaryLightColors>,
    UpdateMapUsage,
    ForEachElement<UpdateSimplificationError>,
    ForEachElement<TurnPathIntoEntity>,
    ForEachElement<UpdateMeshShadows>, // from 30 to 31
    ForEachElement<TurnPhysicsBoxFlagsIntoKeys>,
    ForEachElement<TurnPhysicsPropFlagsIntoKeys>,
    ForEachElement<TurnOtherKeysIntoFlags>,
    ForEachElement<NormalizeLowQualityKey>,
};
