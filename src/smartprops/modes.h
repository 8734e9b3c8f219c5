/*
 * Keeps every set of modes as a list macro that applies a given ROW macro to each entry, so that
 * the enumeration and its descriptions come from one place. ENUM expands a list into an int32_t
 * enumeration right below it, and modes.cpp feeds the same list to ENUM_ROWS. SMARTPROP_MODES is a
 * list of the enumerations themselves, from which MODE_ATTRIBUTE takes the first two arguments to
 * declare attribute classes over CEvaluatedAttributeEnum. It has to follow the enumerations, since
 * they serve as template arguments there. ConfigurationHandleShape_t is absent from it and so gets
 * no attribute class here.
 */
#pragma once
// The modes that elements and operations of smart props choose between.
//
// Each has an attribute class for settings and a class for variables of a definition: see SMARTPROP_MODES. The value
// of such a variable is the name of the mode.

#include "smartprops/attribute.h"

// A row holds the enumerator, its number, the label and, optionally, a help text.
// SMARTPROP_DIRECTIONS and CONFIGURATION_HANDLE_SHAPES leave the help out, so a macro passed as
// ROW to all lists has to accept three arguments as well as four. Numbers are written out, so
// moving a row does not change its value, but inserting one must not reuse a number. The first
// argument is data too, because variables hold a mode by its name. Every line except the last
// needs its closing backslash, and a // comment inside the list would swallow the rows after it.
#define SMARTPROP_SPACES(ROW)                                                                                          \
    ROW(WORLD, 0, "World space", "World space transform, not relative to the specific smart prop object placement.")   \
    ROW(OBJECT,                                                                                                        \
        1,                                                                                                             \
        "Object space",                                                                                                \
        "Object space transform, relative to the object placement, but does not include the current element "          \
        "transform.")                                                                                                  \
    ROW(ELEMENT,                                                                                                       \
        2,                                                                                                             \
        "Element space",                                                                                               \
        "Element space transform, includes the transform of the current element, which is also relative to the "       \
        "object.")
// The list is passed by its bare name: a function-like macro without parentheses stays unexpanded
// until ENUM applies it to a row macro of its own. The enumerators have to stay scoped to their
// enumeration, because the lists reuse names: RANDOM occurs in the distribution, choice selection
// and pick modes, NONE in the scale modes and handle shapes, and CIRCLE in the radius placement
// modes and handle shapes. In each list the numbers run from 0 without gaps, here WORLD 0, OBJECT
// 1 and ELEMENT 2.
ENUM(SmartPropSpace_t, int32_t, SMARTPROP_SPACES)

#define SMARTPROP_DIRECTIONS(ROW)                                                                                      \
    ROW(FORWARD, 0, "Forward direction (+x)")                                                                          \
    ROW(LEFT, 1, "Left direction (+y)")                                                                                \
    ROW(UP, 2, "Up direction (+z)")
ENUM(SmartPropDirection_t, int32_t, SMARTPROP_DIRECTIONS)

#define SMARTPROP_DISTRIBUTION_MODES(ROW)                                                                              \
    ROW(RANDOM, 0, "Random", "Distribute the child elements randomly within the specified area or volume")             \
    ROW(REGULAR, 1, "Regular", "Distribute the child element evenly within the specified area of volume")
ENUM(SmartPropDistributionMode_t, int32_t, SMARTPROP_DISTRIBUTION_MODES)

#define SMARTPROP_RADIUS_PLACEMENT_MODES(ROW)                                                                          \
    ROW(SPHERE, 0, "Place in sphere", "Child elements will be placed within a sphere of the specified radius.")        \
    ROW(CIRCLE, 1, "Place in circle", "Child elements will be placed within a circle of the specified radius.")
ENUM(SmartPropRadiusPlacementMode_t, int32_t, SMARTPROP_RADIUS_PLACEMENT_MODES)

#define SMARTPROP_CHOICE_SELECTION_MODES(ROW)                                                                          \
    ROW(RANDOM,                                                                                                        \
        0,                                                                                                             \
        "Random",                                                                                                      \
        "Randomly pick a choice. If the choices have weights, the weights will be used to determine the probability "  \
        "of picking a given choice")                                                                                   \
    ROW(FIRST,                                                                                                         \
        1,                                                                                                             \
        "First",                                                                                                       \
        "Pick the first valid choice. Selection criteria may be added to a choice to determine if it is valid.")
ENUM(SmartPropChoiceSelectionMode_t, int32_t, SMARTPROP_CHOICE_SELECTION_MODES)

#define SCALE_MODES(ROW)                                                                                               \
    ROW(NONE, 0, "No scaling", "Do not allow selected elements to be scaled, the parts may not fit the line exactly")  \
    ROW(SCALE_END_TO_FIT,                                                                                              \
        1,                                                                                                             \
        "Scale last",                                                                                                  \
        "Apply scale to the last element in order to fit the line. Only proceed to scale additional elements if the "  \
        "scale range of the last element is not sufficient.")                                                          \
    ROW(SCALE_EQUALLY,                                                                                                 \
        2,                                                                                                             \
        "Scale equally",                                                                                               \
        "Attempt to apply the same amount of scale to all of the elements placed on the line while still respecting "  \
        "their size constraints.")                                                                                     \
    ROW(SCALE_MAXIMIZE,                                                                                                \
        3,                                                                                                             \
        "Maximize scale",                                                                                              \
        "Each element will be scaled to is maximum allowable size that will still fit on the line.")
ENUM(ScaleMode_t, int32_t, SCALE_MODES)

#define PICK_MODES(ROW)                                                                                                \
    ROW(LARGEST_FIRST,                                                                                                 \
        0,                                                                                                             \
        "Largest fitting",                                                                                             \
        "Pick the largest child element that will fit in the remaining length of the line, repeat this process until " \
        "the line is full or no child will fit in the remaining length.")                                              \
    ROW(RANDOM,                                                                                                        \
        1,                                                                                                             \
        "Random fitting",                                                                                              \
        "Pick a random choice from the child elements that will fit within the remaining length, repeat this process " \
        "until the line is full or no child will fit in the remaining length.")                                        \
    ROW(ALL_IN_ORDER,                                                                                                  \
        2,                                                                                                             \
        "Place all in order",                                                                                          \
        "Place all of the child elements in the order they are specified even if they do not fit the line or do not "  \
        "fill the line. NOTE: end cap settings are ignored in this mode.")
ENUM(PickMode_t, int32_t, PICK_MODES)

#define SMARTPROP_GRID_PLACEMENT_MODES(ROW)                                                                            \
    ROW(SEGMENT, 0, "Array", "Generate the grid by placing N x N children.")                                           \
    ROW(FILL,                                                                                                          \
        1,                                                                                                             \
        "Fill",                                                                                                        \
        "Fill the area based on the largest bounds of child elements as specified in their selection criteria.")
ENUM(SmartPropGridPlacementMode_t, int32_t, SMARTPROP_GRID_PLACEMENT_MODES)

#define SMARTPROP_GRID_ORIGIN_BASES(ROW)                                                                               \
    ROW(CENTER, 0, "Center", "Lay out child elements with their origin at the center of each grid cell.")              \
    ROW(CORNER, 1, "Corner", "Lay out child elements with their origin at the corner of each grid cell.")
ENUM(SmartPropGridOriginBasis_t, int32_t, SMARTPROP_GRID_ORIGIN_BASES)

#define CONFIGURATION_HANDLE_SHAPES(ROW)                                                                               \
    ROW(NONE, 0, "None")                                                                                               \
    ROW(SQUARE, 1, "Square")                                                                                           \
    ROW(CIRCLE, 2, "Circle")                                                                                           \
    ROW(DIAMOND, 3, "Diamond")
ENUM(ConfigurationHandleShape_t, int32_t, CONFIGURATION_HANDLE_SHAPES)

#define SMARTPROP_PATH_POSITIONS(ROW)                                                                                  \
    ROW(ALL, 0, "All positions", "Place at all positions along the path")                                              \
    ROW(NTH, 1, "Every N positions", "Place at every Nth position along the path, skipping over the other positions")  \
    ROW(START_AND_END, 2, "Only at start and end", "Only place at the start or end of the path")                       \
    ROW(CONTROL_POINTS,                                                                                                \
        3,                                                                                                             \
        "Path control points",                                                                                         \
        "Place at path control points instead of every point along the path, when this is selected the path spacing "  \
        "no longer applies")
ENUM(SmartPropPathPositions_t, int32_t, SMARTPROP_PATH_POSITIONS)

#define TRACE_NO_HIT_RESULTS(ROW)                                                                                      \
    ROW(NOTHING,                                                                                                       \
        0,                                                                                                             \
        "Do nothing",                                                                                                  \
        "If no surface it hit, don't update the transform at all, act as if the trace was not performed.")             \
    ROW(DISCARD,                                                                                                       \
        1,                                                                                                             \
        "Stop evaluation",                                                                                             \
        "If no surface is hit stop evaluation of the current element, no following modifiers will be evaluated and "   \
        "the current transform will not be modified.")                                                                 \
    ROW(MOVE_TO_START,                                                                                                 \
        2,                                                                                                             \
        "Move to start",                                                                                               \
        "If no surface is hit move the current transform to the start of the trace.")                                  \
    ROW(MOVE_TO_END, 3, "Move to end", "If no surface is hit move the current transform to the end of the trace.")
ENUM(TraceNoHitResult_t, int32_t, TRACE_NO_HIT_RESULTS)

#define APPLY_COLOR_MODES(ROW)                                                                                         \
    ROW(MULTIPLY_OBJECT,                                                                                               \
        0,                                                                                                             \
        "Mulitply object tint",                                                                                        \
        "Multiply with the object level color tint and replace the current color value.")                              \
    ROW(MULTIPLY_CURRENT, 1, "Multiply current tint", "Multiply with the current color tint value.")                   \
    ROW(REPLACE,                                                                                                       \
        2,                                                                                                             \
        "Replace tint",                                                                                                \
        "Replace the current color tint value completely, overwriting any object level tint.")
ENUM(ApplyColorMode_t, int32_t, APPLY_COLOR_MODES)

// The enumeration, its attribute class, its variable class, and what editors call such a variable.
#define SMARTPROP_MODES(ROW)                                                                                           \
    ROW(SmartPropSpace_t,                                                                                              \
        CSmartPropAttributeCoordinateSpace,                                                                            \
        CSmartPropVariable_CoordinateSpace,                                                                            \
        "Coordinate Space",                                                                                            \
        "Specifies a coordinate space in which a point or vector value is defined.")                                   \
    ROW(SmartPropDirection_t,                                                                                          \
        CSmartPropAttributeDirection,                                                                                  \
        CSmartPropVariable_DirectionVector,                                                                            \
        "Direction Vector",                                                                                            \
        "Specifies a basis direction vector ( Forward, Left, or UP).")                                                 \
    ROW(SmartPropDistributionMode_t,                                                                                   \
        CSmartPropAttributeDistributionMode,                                                                           \
        CSmartPropVariable_DistributionMode,                                                                           \
        "Distribution Mode",                                                                                           \
        "Specifies a distribution mode used to determine how certain elements distribute instances of their children " \
        "within a space.")                                                                                             \
    ROW(SmartPropRadiusPlacementMode_t,                                                                                \
        CSmartPropAttributeRadiusPlacementMode,                                                                        \
        CSmartPropVariable_RadiusPlacementMode,                                                                        \
        "Placement Shape",                                                                                             \
        "Specifies the shape (circle, or sphere) to use with elements that place children within a radius.")           \
    ROW(SmartPropChoiceSelectionMode_t,                                                                                \
        CSmartPropAttributeChoiceSelectionMode,                                                                        \
        CSmartPropVariable_ChoiceSelectionMode,                                                                        \
        "Selection Mode",                                                                                              \
        "Specifies the method by which a child element is selected from a list.")                                      \
    ROW(ScaleMode_t,                                                                                                   \
        CSmartPropAttributeScaleMode,                                                                                  \
        CSmartPropVariable_ScaleMode,                                                                                  \
        "Fit on Line Scale Mode",                                                                                      \
        "Specifies how a fit on line element will scale generate scale values for the objects it places.")             \
    ROW(PickMode_t,                                                                                                    \
        CSmartPropAttributePickMode,                                                                                   \
        CSmartPropVariable_PickMode,                                                                                   \
        "Fit on Line Pick Mode",                                                                                       \
        "Specifies how a fit on line element will pick which child elements it will place.")                           \
    ROW(SmartPropGridPlacementMode_t,                                                                                  \
        CSmartPropAttributeGridPlacementMode,                                                                          \
        CSmartPropVariable_GridPlacementMode,                                                                          \
        "Grid Placement",                                                                                              \
        "Specifies how to place elements within a grid.")                                                              \
    ROW(SmartPropGridOriginBasis_t,                                                                                    \
        CSmartPropAttributeGridOriginMode,                                                                             \
        CSmartPropVariable_GridOriginMode,                                                                             \
        "Grid Origin",                                                                                                 \
        "Specifies where the origin of a child element is placed realative to each grid cell.")                        \
    ROW(SmartPropPathPositions_t,                                                                                      \
        CSmartPropAttributePathPositions,                                                                              \
        CSmartPropVariable_PathPositions,                                                                              \
        "Path Positions",                                                                                              \
        "Specifies the set of positions that are valid for path placement.")                                           \
    ROW(TraceNoHitResult_t,                                                                                            \
        CSmartPropAttributeTraceNoHit,                                                                                 \
        CSmartPropVariable_TraceNoHit,                                                                                 \
        "Trace Miss Behavior",                                                                                         \
        "Specified what to do when a trace does not hit a surface.")                                                   \
    ROW(ApplyColorMode_t,                                                                                              \
        CSmartPropAttributeApplyColorMode,                                                                             \
        CSmartPropVariable_ApplyColorMode,                                                                             \
        "Tint Mode",                                                                                                   \
        "Specifies how a color tint value is to be applied with respect to the existing color tint")

#define MODE_ATTRIBUTE(Enum, Attribute, ...) ATTRIBUTE_CLASS(Attribute, CEvaluatedAttributeEnum<Enum>)
SMARTPROP_MODES(MODE_ATTRIBUTE)
#undef MODE_ATTRIBUTE
