#pragma once
// What map documents tell their listeners: CMapDoc::GetEventDispatcher.

#include "common/toolevents.h"

#include <span>

class CMapDoc;
class CMapNode;
class CMapRootElement;
class CMapSelectionSet;

// Hears what all documents tell, after their own listeners, and what is no single document's.
CToolEventDispatcher& GetMapEvents();
inline constexpr ToolEventID kMapRootElementDestroyed("EventMapRootElementDestroyed_t");     // the CMapRootElement
inline constexpr ToolEventID kShowGameObjectsOnlyChange("EventShowGameObjectsOnlyChange_t"); // the new value, a bool
inline constexpr ToolEventID kAssetFGDChanged("EventAssetFGDChanged_t"); // the std::span<AssetFGDEntry* const>
struct EventStatusBarPrompt_t {
    const char* text;
    uint32_t value;
};
inline constexpr ToolEventID kStatusBarPrompt("EventStatusBarPrompt_t"); // what was done without being asked for

// Loading. Prefabs that are loaded meanwhile report to the document that is loaded.
inline constexpr ToolEventID kMapLoadPushScope("EventMapLoadPushScope_t"); // the text, a const char*
inline constexpr ToolEventID kMapLoadPopScope("EventMapLoadPopScope_t");
enum MapLoadStage_t : int {
    MAPLOAD_BEGIN = 2,
    MAPLOAD_READ = 3,
    MAPLOAD_NODES = 4,
    MAPLOAD_TREE = 6,
    MAPLOAD_JOIN = 10, // the document
    MAPLOAD_GENERATE = 12,
    MAPLOAD_END = 13,
};
struct EventMapLoadProgress_t {
    MapLoadStage_t stage;
    float fraction;
};
inline constexpr ToolEventID kMapLoadProgress("EventMapLoadProgress_t");
void ReportMapLoadProgress(MapLoadStage_t stage, float fraction);          // nobody hears it unless a map is loaded
inline constexpr ToolEventID kDocumentLoaded("EventDocumentLoaded_t");     // the CMapDoc
inline constexpr ToolEventID kDocumentUnloaded("EventDocumentUnloaded_t"); // the CMapDoc

// The document
inline constexpr ToolEventID kMapDocumentModified("EventMapDocumentModified_t");
inline constexpr ToolEventID kMapFilenameChanged("EventMapFilenameChanged_t"); // a const char*
inline constexpr ToolEventID kAssetReferencesChanged("EventDocumentAssetReferencesChanged_t");

inline constexpr ToolEventID kActiveHistoryChanged("EventActiveHistoryChanged_t"); // the CHistory

// Nodes. Where nothing else is said, the event is the CMapNode.
inline constexpr ToolEventID kObjectAdded("EventObjectAddedToDocument_t");
inline constexpr ToolEventID kObjectRemoved("EventObjectRemovedFromDocument_t");
inline constexpr ToolEventID kMapNodeRenamed("EventMapNodeRenamed_t");
inline constexpr ToolEventID kMapNodeReparented("EventMapNodeReparented_t");
inline constexpr ToolEventID kMapNodeDescriptionChanged("EventMapNodeDescriptionChanged_t");
inline constexpr ToolEventID kMapNodeTransformCapabilitiesChanged("EventMapNodeTransformCapabilitiesChanged_t");
inline constexpr ToolEventID kMapNodeAttributeListChanged("EventMapNodeAttributeListChanged_t");
inline constexpr ToolEventID
    kCoreAttributeChange("EventPropertyEditorCoreAttributeChange_t"); // a property editor has moved something; no data
inline constexpr ToolEventID kHelperRemoved("EventHelperRemovedFromDocument_t");     // the CBaseHelper, which ends now
inline constexpr ToolEventID kInstanceTargetChanged("EventInstanceTargetChanged_t"); // the CMapInstance
struct EventRelayPlug_t {
    CMapNode* node;
    const char* plug;
};
inline constexpr ToolEventID kPlugAddedToNode("EventPlugAddedToNode_t");               // an EventRelayPlug_t
inline constexpr ToolEventID kPlugRemovedFromNode("EventPlugRemovedFromNode_t");       // the same
inline constexpr ToolEventID kPlugDescriptionChanged("EventPlugDescriptionChanged_t"); // the same
inline constexpr ToolEventID kMapTopologyChanged("EventMapTopologyChanged_t");
struct EventMapNodeAttributeValueChanged_t {
    CMapNode* node;
    const char* name;      // of the property
    bool othersDependOnIt; // views show all properties again
};
inline constexpr ToolEventID kMapNodeAttributeValueChanged("EventMapNodeAttributeValueChanged_t");
struct EventNodeVisibilityChange_t {
    std::span<CMapNode*const> becameVisible, becameHidden;
};
inline constexpr ToolEventID kNodeVisibilityChange("EventNodeVisibilityChange_t");
inline constexpr ToolEventID
    kRayTracingUpdated("EventRayTracingEnvironmentUpdated_t"); // rays hit other things; no data

// Saved selections. The event is the CMapSelectionSet.
inline constexpr ToolEventID kSelectionSetCreated("EventSelectionSetCreated_t");
inline constexpr ToolEventID kSelectionSetContentsChanged("EventSelectionSetContentsChanged_t");
inline constexpr ToolEventID kSelectionSetRenamed("EventSelectionSetRenamed_t");
inline constexpr ToolEventID kSelectionSetUndoRedo("EventSelectionSetUndoRedo_t"); // undo has changed it, or its place
struct EventSelectionSetReparented_t {
    CMapSelectionSet *set, *oldParent, *newParent; // null: none
};
inline constexpr ToolEventID kSelectionSetReparented("EventSelectionSetReparented_t");

// Variables of the map
struct EventMapVariableValueChanged_t {
    const char *name, *oldValue, *newValue;
};
inline constexpr ToolEventID kMapVariableValueChanged("EventMapVariableValueChanged_t");
inline constexpr ToolEventID kMapAllVariablesChanged("EventMapAllVariablesChanged_t"); // by undo; the CMapVariableSet
inline constexpr ToolEventID kMapVariablePostRemoved("EventMapVariablePostRemoved_t"); // its name, a const char*
inline constexpr ToolEventID kMapChoiceGroupChanged("EventMapChoiceGroupChanged_t");   // its name, a const char*
