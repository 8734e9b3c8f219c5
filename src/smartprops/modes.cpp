/*
 * Expands the lists of modes.h a second time, to supply what goes with the enumerations and
 * attribute classes declared there. The first half hands each enumeration and its list to
 * ENUM_ROWS, and the second half walks SMARTPROP_MODES to write one CLASS entry for each attribute
 * class. A mode added to an existing list therefore needs no edit here, whereas a new enumeration
 * needs its own ENUM_ROWS line. In the CLASS entries the enumeration's name is turned into text,
 * so the row of PickMode_t yields the editor string "SmartPropAttributeEditor(enum:PickMode_t)".
 */
#include "smartprops/modes.h"

// Each line must pair an enumeration with the same list that its ENUM line in modes.h uses, or the
// rows would describe other modes than the enumeration has. There are thirteen enumerations here
// but twelve CLASS entries below: ConfigurationHandleShape_t has no row in SMARTPROP_MODES.
ENUM_ROWS(SmartPropSpace_t, SMARTPROP_SPACES)
ENUM_ROWS(SmartPropDirection_t, SMARTPROP_DIRECTIONS)
ENUM_ROWS(SmartPropDistributionMode_t, SMARTPROP_DISTRIBUTION_MODES)
ENUM_ROWS(SmartPropRadiusPlacementMode_t, SMARTPROP_RADIUS_PLACEMENT_MODES)
ENUM_ROWS(SmartPropChoiceSelectionMode_t, SMARTPROP_CHOICE_SELECTION_MODES)
ENUM_ROWS(ScaleMode_t, SCALE_MODES)
ENUM_ROWS(PickMode_t, PICK_MODES)
ENUM_ROWS(SmartPropGridPlacementMode_t, SMARTPROP_GRID_PLACEMENT_MODES)
ENUM_ROWS(SmartPropGridOriginBasis_t, SMARTPROP_GRID_ORIGIN_BASES)
ENUM_ROWS(ConfigurationHandleShape_t, CONFIGURATION_HANDLE_SHAPES)
ENUM_ROWS(SmartPropPathPositions_t, SMARTPROP_PATH_POSITIONS)
ENUM_ROWS(TraceNoHitResult_t, TRACE_NO_HIT_RESULTS)
ENUM_ROWS(ApplyColorMode_t, APPLY_COLOR_MODES)

#define DEFINE_MODE_ATTRIBUTE(Enum, Attribute, ...)                                                                    \
    CLASS(Attribute,                                                                                                   \
          void,                                                                                                        \
          .metadata = {{"MPropertyCustomEditor", "SmartPropAttributeEditor(enum:" #Enum ")"}},                         \
          .copy = &CopyAttribute<Attribute>)
SMARTPROP_MODES(DEFINE_MODE_ATTRIBUTE)
