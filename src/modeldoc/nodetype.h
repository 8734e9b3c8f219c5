#pragma once
// The types of model nodes, and how one is declared.
//
// A type is a row. One with members of its own has a class, too:
//
//     // finger.h
//     class CModelDocFinger : public CModelDocNode {
//         FIELDS(CModelDocFinger)
//         FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
//         FIELD(float, m_flLength, 2.5f, .key = "length", .label = "Length", .dirty = MODELDOC_TRANSFORM)
//         END_FIELDS
//     };
//
//     // finger.cpp
//     MODEL_NODE(Finger, CModelDocFinger, CModelDocNode, .parents = {"Hand"}, .icon = "finger")
//     PLAIN_MODEL_NODE(Hand, "Node", .kind = MODELDOC_SINGLETON, .parents = {"RootNode"})
//
// That is all: such nodes are saved, loaded, edited, copied and undone. nodetypes.inc names all types in their order;
// README.md says more.

#include "common/toolevents.h"
#include "schemalib/decl.h"

#include <span>

class CModelDocNode;

// Nodes are looked up by name among others of the same kind only. "Bone:pelvis" is a name with its kind.
enum ModelDocNames_t : int8_t {
    NAMES_OF_BASE = -2, // those of the base type
    NAMES_UNKNOWN = -1, // of types that this version doesn't know: never looked up
    NAMES_GENERAL = 0,
    NAMES_ANIM,
    NAMES_ANIM_PROXY,
    NAMES_BONE,
    NAMES_MORPH_CONTROL,
    NAMES_RENDER_MESH,
    NAMES_PHYSICS_SHAPE,
    NAMES_HITBOX_SET,
    NAMES_BODY_GROUP,
    NAMES_IK_CHAIN,
    NAMES_LOOK_AT_CHAIN,
    NAMES_ATTACHMENT,
    NAMES_WEIGHT_LIST,
    NAMES_SKELETAL_INPUT,
    NAMES_FEET,
    NAMES_CONFIGS,
    NAMES_CLOTH_NODE,
    NAMES_CLOTH_EFFECT,
    NAMES_CLOTH_VERTEX_MAP,
    NAMES_SCALE_SET,
    NAMES_MATERIAL_GROUP,
    NAMES_COUNT
};

enum ModelDocNodeKind_t : uint8_t {
    MODELDOC_ORDINARY,
    MODELDOC_SINGLETON, // every document has exactly one
    MODELDOC_ABSTRACT,  // only a base of others
};

// What the host's editor does with a type; only MODELDOC_ACCEPTS_ANY_CHILD means something here.
enum ModelDocTraits_t : uint8_t {
    MODELDOC_TRAIT_1 = 0x01,
    MODELDOC_TRAIT_2 = 0x02,
    MODELDOC_TRAIT_3 = 0x04,
    MODELDOC_TRAIT_4 = 0x08,
    MODELDOC_ACCEPTS_ANY_CHILD = 0x10,
    MODELDOC_TRAIT_6 = 0x20,
    MODELDOC_TRAIT_7 = 0x40,
};

// Kinds of names by which the members of other nodes refer to a node.
enum ModelDocReference_t : uint8_t {
    REFERENCE_NONE,
    REFERENCE_BONE = 1,
    REFERENCE_RENDER_MESH = 2,
    REFERENCE_ATTACHMENT = 3,
    REFERENCE_BODY_GROUP = 4,
    REFERENCE_PHYSICS_BODY = 5,
    REFERENCE_PHYSICS_BODY_2 = 6,
    REFERENCE_ANIMATION = 7,
    REFERENCE_POSE_PARAMETER = 8,
    REFERENCE_WEIGHT_LIST = 9,
    REFERENCE_IK_CHAIN = 10,
    REFERENCE_FOOT = 11,
    REFERENCE_PHYSICS_SHAPE = 13,
    REFERENCE_BREAK_PIECE = 14,
    REFERENCE_MATERIAL_GROUP = 15,
    REFERENCE_MORPH_CONTROL = 16,
    REFERENCE_CONFIG_PICK = 18,
    REFERENCE_WIND_EFFECT = 19,
    REFERENCE_CLOTH_NODE = 21,
    REFERENCE_CLOTH_NODE_2 = 22,
    REFERENCE_SCALE_SET = 24,
    REFERENCE_OF_BASE = 255, // that of the base type
};

// What a game switches on in the "ModelDoc" section of its gameinfo.gi.
enum ModelDocFeatures_t : uint32_t {
    FEATURE_ANIMGRAPH = 0x1,
    FEATURE_MODELCONFIG = 0x2,
    FEATURE_ECONITEMS = 0x4,
    FEATURE_EDITORCONFIG = 0x8,
    FEATURE_ACL = 0x10,
    FEATURE_GAMEPREVIEW = 0x20,
    FEATURE_ANIMGRAPH_CHECK = 0x40, // models with an animation graph hide what that replaces
    FEATURE_ANIMGRAPH_FORCE = 0x80, // all models do
    FEATURE_WIREFRAME_BACKFACES = 0x100,
    FEATURE_TREL = 0x200,
    FEATURE_DEFAULT_LOD_0 = 0x400,
};

// When a loaded model is made, nodes are asked for what they stand for: those of the first stage first, and in each
// stage in the order of the document.
enum ModelDocStage_t : uint8_t {
    MODELDOC_STAGE_OF_BASE, // that of the base type
    MODELDOC_WITH_PREFABS,
    MODELDOC_WITH_BREAK_PIECES, // what is below these isn't part of the model
    MODELDOC_WITH_SKELETON_FILES,
    MODELDOC_WITH_MESH_FILES,
    MODELDOC_WITH_BONES, // which may hang on those of files
    // Some animations are made of parts of files.
    MODELDOC_WITH_GESTURES,
    MODELDOC_WITH_POSTURES,
    MODELDOC_WITH_TURNS,
    MODELDOC_WITH_BLENDS,
    MODELDOC_WITH_ANIMATION_FILES,
    MODELDOC_WITH_PHYSICS_FILES,
    MODELDOC_WITH_CLOTH_FILES,
    MODELDOC_WITH_MODIFIERS, // of the whole model
    MODELDOC_WITH_ANIMATION_FRAMES,
    MODELDOC_WITH_THE_REST, // types that don't say anything
    MODELDOC_NOT_LOADED,    // never: loaded models have no use for them, or know them as they are
};

struct ModelDocNodeTypeInfo_t {
    // What a row says. Name the ones you need, in this order.
    const char* name = nullptr; // in documents, where that isn't the row's name
    ModelDocNodeKind_t kind = MODELDOC_ORDINARY;
    ModelDocNames_t names = NAMES_OF_BASE;
    ModelDocReference_t reference = REFERENCE_OF_BASE; // others refer to its nodes by name, as this kind
    uint32_t features = 0;               // the game needs one of them, or of those of the base type; 0: always there
    const char* parents[8] = {};         // types that its nodes may stand under, beside those of the base type
    const char* excludedParents[6] = {}; // not these of the base type
    const char* icon = "";               // "bone" is tools/images/modeldoc_editor/outliner_icon_bone.png
    const char* description = "";
    uint8_t traits = 0;
    uint8_t forcedTraits = 0;          // with FEATURE_ANIMGRAPH_FORCE only
    const char* replacements[4] = {};  // groups of types that an editor turns into one another
    const char* secondParents[4] = {}; // for the editor
    ModelDocStage_t expands = MODELDOC_STAGE_OF_BASE;

    // What the macros add.
    const ClassInfo* classInfo = nullptr; // of its nodes; null in the row of a type without a class
    const char* baseName = nullptr;       // null: that of the class's base

    // What the registry works out.
    const ModelDocNodeTypeInfo_t* base = nullptr;
    CUtlStringToken token = {};
    CModelDocNode* defaults = nullptr; // a node that nobody changes; null for abstract types

    ToolClassID GetClassID() const { return ToolClassID(name); }
    CUtlString GetIconPath() const;
    bool IsA(CUtlStringToken type) const { return token == type || (base && base->IsA(type)); }
};

// The name of a type as an argument: a text or a ToolClassID.
struct ModelDocClassID : ToolClassID {
    constexpr ModelDocClassID(const char* name) : ToolClassID(name) {}
    constexpr ModelDocClassID(const ToolClassID& id) : ToolClassID(id) {}
};

// --- Declaring types ------------------------------------------------------------------------------------

// A type with a class. `Type` is its name in documents with '_' for blanks; the name itself is then said with .name.
#define MODEL_NODE(Type, Class, Base, ...)                                                                             \
    static constexpr ModelDocNodeTypeInfo_t modelNodeRow_##Type{__VA_ARGS__};                                          \
    CLASS(Class, Base, .name = modelNodeRow_##Type.name ? modelNodeRow_##Type.name : #Type)                            \
    MODEL_NODE_TYPE(Type, &Class::s_classInfo, nullptr)

// A type whose nodes have nothing beyond those of the base type, which is given by its name in documents.
#define PLAIN_MODEL_NODE(Type, BaseType, ...)                                                                          \
    static constexpr ModelDocNodeTypeInfo_t modelNodeRow_##Type{__VA_ARGS__};                                          \
    MODEL_NODE_TYPE(Type, nullptr, BaseType)

#define MODEL_NODE_TYPE(Type, info, base)                                                                              \
    extern const ModelDocNodeTypeInfo_t modelNode_##Type;                                                              \
    constinit const ModelDocNodeTypeInfo_t modelNode_##Type =                                                          \
        CompleteModelNodeRow(modelNodeRow_##Type, #Type, info, base);

constexpr ModelDocNodeTypeInfo_t CompleteModelNodeRow(ModelDocNodeTypeInfo_t row, const char* name,
                                                      const ClassInfo* classInfo, const char* baseName) {
    if (!row.name) row.name = name;
    row.classInfo = classInfo;
    row.baseName = baseName;
    return row;
}

// --- The library ----------------------------------------------------------------------------------------

// Once, before any document or node is made. Reads the game's configuration from the host.
void InitModelDocLib();
bool IsModelDocLibInitialized();
bool IsModelDocFeatureEnabled(uint32_t features); // any of them

// The types that this game has, in their order. They never change.
std::span<const ModelDocNodeTypeInfo_t* const> GetModelDocNodeTypes();
const ModelDocNodeTypeInfo_t* FindModelDocNodeType(const ModelDocClassID& type); // null when there is none
// With the defaults of its type and outside every document; null when there is no such type, or it is abstract.
CModelDocNode* CreateNodeOfClass(const ModelDocClassID& type);

// Appends the types that a node may stand under; folders don't count.
void CollectAllowedParents(const ModelDocNodeTypeInfo_t& child, std::vector<ModelDocClassID>& parents);
bool IsAllowedParent(const ModelDocNodeTypeInfo_t& parent, const ModelDocNodeTypeInfo_t& child);
