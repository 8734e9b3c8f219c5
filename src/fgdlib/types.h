/*
 * Gives the value types their numbers, text names and text forms from a single macro table, and
 * describes a possibly nested type as a plain value. The table expands through whatever macro is
 * passed as ROW, so a new type needs one row, and its constant follows from that. The enum takes
 * just the first column; the name and the form are there for other expansions. CFGDVariableType
 * combines the numbers into an outer type, a chain of element types and one parameter text. Parse
 * fills it in, and AtDepth and Innermost read the chain without changing it.
 */
#pragma once
// The types that the keys of entities can have, with the names that game-data files give them.

#include "morv0/strings.h"
#include "morv0/text.h"

#include <cstdint>
#include <vector>

// ROW(constant, name, form) in the order of the numbers.
//
// Form is how the type's text goes on: Alone, WithParameter ("resource:kmdl") or OfElements ("array:string").
#define FGD_TYPES(ROW)                                                                                                 \
    ROW(ANGLE, "angle", Alone)                                                                                         \
    ROW(TARGET_DESTINATION, "target_destination", Alone)                                                               \
    ROW(TARGET_NAME_OR_CLASS, "target_name_or_class", Alone)                                                           \
    ROW(TARGET_SOURCE, "target_source", Alone)                                                                         \
    ROW(INTEGER, "integer", Alone)                                                                                     \
    ROW(STRING, "string", Alone)                                                                                       \
    ROW(STRING_INSTANCED, "string_instanced", Alone)                                                                   \
    ROW(CHOICES, "choices", Alone)                                                                                     \
    ROW(INTCHOICES, "intchoices", Alone)                                                                               \
    ROW(FLAGS, "flags", Alone)                                                                                         \
    ROW(COLOR255, "color255", Alone)                                                                                   \
    ROW(COLOR255ALPHA, "color255alpha", Alone)                                                                         \
    ROW(COLOR1, "color1", Alone)                                                                                       \
    ROW(COLOR_HDR, "color_hdr", Alone)                                                                                 \
    ROW(SOUND, "sound", Alone)                                                                                         \
    ROW(VECTOR, "vector", Alone)                                                                                       \
    ROW(NPCCLASS, "npcclass", Alone)                                                                                   \
    ROW(FILTERCLASS, "filterclass", Alone)                                                                             \
    ROW(FLOAT, "float", Alone)                                                                                         \
    ROW(SCENE, "scene", Alone)                                                                                         \
    ROW(SIDE, "side", Alone)                                                                                           \
    ROW(SIDELIST, "sidelist", Alone)                                                                                   \
    ROW(VECLINE, "vecline", Alone)                                                                                     \
    ROW(AXIS, "axis", Alone)                                                                                           \
    ROW(POINTENTITYCLASS, "pointentityclass", Alone)                                                                   \
    ROW(NODE_DEST, "node_dest", Alone)                                                                                 \
    ROW(SCRIPT, "script", Alone)                                                                                       \
    ROW(SCRIPTLIST, "scriptlist", Alone)                                                                               \
    ROW(INSTANCE_FILE, "instance_file", Alone)                                                                         \
    ROW(INSTANCE_VARIABLE, "instance_variable", Alone)                                                                 \
    ROW(INSTANCE_PARM, "instance_parm", Alone)                                                                         \
    ROW(BOOLEAN, "boolean", Alone)                                                                                     \
    ROW(NODE_ID, "node_id", Alone)                                                                                     \
    ROW(RESOURCE, "resource", WithParameter)                                                                           \
    ROW(RESOURCE_NAME, "resource_name", WithParameter)                                                                 \
    ROW(TAG_LIST, "tag_list", Alone)                                                                                   \
    ROW(TAG_LIST_DYNAMIC, "tag_list_dynamic", Alone)                                                                   \
    ROW(WORLD_POINT, "world_point", Alone)                                                                             \
    ROW(LOCAL_POINT, "local_point", Alone)                                                                             \
    ROW(LOCALAXIS, "localaxis", Alone)                                                                                 \
    ROW(NODE_ID_LIST, "node_id_List", Alone)                                                                           \
    ROW(GAMEUNITCLASS, "gameunitclass", Alone)                                                                         \
    ROW(GAMEITEMCLASS, "gameitemclass", Alone)                                                                         \
    ROW(SEQUENCE, "sequence", Alone)                                                                                   \
    ROW(BODYGROUPCHOICES, "bodygroupchoices", Alone)                                                                   \
    ROW(MODELSTATECHOICES, "modelstatechoices", Alone)                                                                 \
    ROW(LOD_LEVEL, "lod_level", Alone)                                                                                 \
    ROW(TEXT_BLOCK, "text_block", Alone)                                                                               \
    ROW(PARENT_ATTACHMENT, "parentAttachment", Alone)                                                                  \
    ROW(MATERIALGROUP, "materialgroup", Alone)                                                                         \
    ROW(SURFACE_PROPERTIES, "surface_properties", Alone)                                                               \
    ROW(KDATA_CHOICE, "kdata_choice", WithParameter)                                                                   \
    ROW(SUBCLASS_CHOICE, "subclass_choice", WithParameter)                                                             \
    ROW(MODEL_BONE, "model_bone", Alone)                                                                               \
    ROW(MODEL_ATTACHMENT, "model_attachment", Alone)                                                                   \
    ROW(PROPDATANAME, "propdataname", Alone)                                                                           \
    ROW(MODEL_BODYGROUP, "model_bodygroup", Alone)                                                                     \
    ROW(MODEL_BREAKPIECE, "model_breakpiece", Alone)                                                                   \
    ROW(MODEL_MORPHCHANNEL, "model_morphchannel", Alone)                                                               \
    ROW(MODEL_CLOTH_EFFECT, "model_cloth_effect", Alone)                                                               \
    ROW(MODEL_CLOTH_VERTEX_MAP, "model_cloth_vertex_map", Alone)                                                       \
    ROW(MODEL_CLOTH_NODE, "model_cloth_node", Alone)                                                                   \
    ROW(MODEL_RUNTIME_CLOTH_NODE, "model_runtime_cloth_node", Alone)                                                   \
    ROW(MODEL_PHYSICS_SHAPE, "model_physics_shape", Alone)                                                             \
    ROW(REMOVE_KEY, "remove_key", Alone)                                                                               \
    ROW(CURVE, "curve", Alone)                                                                                         \
    ROW(KV3, "kv3", WithParameter)                                                                                     \
    ROW(ARRAY, "array", OfElements)                                                                                    \
    ROW(STRUCT, "struct", WithParameter)                                                                               \
    ROW(PARTICLE_CFG, "particle_cfg", Alone)                                                                           \
    ROW(SUGGESTIONS, "suggestions", Alone)                                                                             \
    ROW(FLAGCHOICES, "flagchoices", Alone)                                                                             \
    ROW(STRINGMAP, "stringmap", OfElements)                                                                            \
    ROW(INTMAP, "intmap", OfElements)                                                                                  \
    ROW(POLYMORPHIC_CLASS, "polymorphic_class", WithParameter)                                                         \
    ROW(VECTOR2D, "vector2d", Alone)                                                                                   \
    ROW(VECTOR4D, "vector4d", Alone)                                                                                   \
    ROW(ORRELANE_IMAGE, "orrelane_image", Alone)                                                                       \
    ROW(ORRELANE_LAYOUT, "orrelane_layout", Alone)                                                                     \
    ROW(ORRELANE_STYLE, "orrelane_style", Alone)                                                                       \
    ROW(ORRELANE_VIDEO, "orrelane_video", Alone)                                                                       \
    ROW(ANIMGRAPH_ENUM, "animgraph_enum", Alone)                                                                       \
    ROW(ANIMGRAPH, "animgraph", Alone)                                                                                 \
    ROW(NPC_ABILITY_NAME, "npc_ability_name", Alone)

// The numbers follow from the order of the rows, counted from 0: ANGLE is 0, TARGET_DESTINATION is
// 1, and NPC_ABILITY_NAME, the last row, is 83. Moving a row therefore renumbers the types between
// its old place and its new one. The fixed underlying type keeps the size at 32 bits however many
// rows there are.
enum FGDType : int32_t {
    // No type lies outside the table, at -1, because 0 is a real type. A variable that is merely
    // zeroed thus holds FGD_ANGLE, so "no type" has to be set explicitly. Code that indexes
    // something by type must rule out -1 first.
    FGD_NONE = -1,
// The dots swallow the name and the form, which an enum has no use for: ROW(KV3, "kv3",
// WithParameter) becomes "FGD_KV3,". The comma belongs to the macro because the rows have none
// between them.
#define FGD_CONSTANT(constant, ...) FGD_##constant,
    // The first row continues from -1 and so gets 0. FGD_TYPE_COUNT must stay right behind the
    // expansion: it takes the next free number, which equals the number of rows, and the comma of
    // the last row needs something to follow it or at least the end of the list.
    FGD_TYPES(FGD_CONSTANT)
#undef FGD_CONSTANT
        FGD_TYPE_COUNT
};
// Pins the numbers at three points of the table, so that a row added or removed by accident stops
// the build. One more row above RESOURCE would make it 34 and fail the first check; one appended
// at the end would leave the first two alone and make the count 85. Two rows that trade places
// between these points pass unnoticed, so the order there needs care. A deliberate addition has to
// change the numbers here as well.
static_assert(FGD_RESOURCE == 33 && FGD_REMOVE_KEY == 64 && FGD_TYPE_COUNT == 84);

// Takes a bare type number, so it can't tell about elements or a parameter: for "array:string" the
// number is ARRAY alone. The table's names aren't always the constants in lower case, as
// "node_id_List" and "parentAttachment" show, so take them from the table rather than deriving
// them.
const char* GetFGDTypeName(FGDType type); // "" for none

// A type with what it is made of: "array:resource:kmdl" is an ARRAY with the element type RESOURCE and the parameter
// "kmdl".
struct CFGDVariableType {
    // The outermost type, such as ARRAY for "array:string". It needs this initialiser because a
    // zero would mean ANGLE.
    FGDType type = FGD_NONE;
    // The types inside the outermost one, from the outside in, without that one itself. It is
    // empty for a type that has no elements and holds one entry, STRING, for "array:string". An
    // array of arrays of strings has ARRAY as its type and ARRAY, STRING here.
    std::vector<FGDType> elements;
    // There is a single parameter for the whole chain, since a type with elements goes on with
    // another type and not with a parameter of its own. It belongs to whatever Innermost returns
    // and stays empty for a type such as "integer".
    CUtlString parameter; // of the innermost type: a class's name, a file extension

    // False, with no type at all, for a text that is none. Names are compared without regard to case.
    bool Parse(TextView text);

    // The type itself, and then what its elements are.
    FGDType AtDepth(int depth) const {
        // Depth 0 is the outermost type, which isn't part of the list, so the entries of the list
        // begin at depth 1.
        if (depth == 0) return type;
        // Depth n is entry n - 1, and a depth past the end gives FGD_NONE. For
        // "array:resource:kmdl" depth 1 is RESOURCE and depth 2 is FGD_NONE, as the parameter
        // isn't a level. The size is cast so that both sides are signed. The depth mustn't be
        // negative: -1 would pass this test and index before the start of the list.
        return depth <= int(elements.size()) ? elements[depth - 1] : FGD_NONE;
    }
    // Gives the type that actual values have once all containers are opened: RESOURCE for
    // "array:resource:kmdl", and INTEGER for a plain "integer", which has no elements and answers
    // with its own type. For an object that hasn't been filled in it is FGD_NONE.
    FGDType Innermost() const { return elements.empty() ? type : elements.back(); }
    // Compares the three members in turn, so two types are equal only with the same outer type,
    // the same chain and the same parameter: "resource:kmdl" differs from "resource" with any
    // other parameter. A member added later joins the comparison by itself.
    bool operator==(const CFGDVariableType&) const = default;
};
