/*
 * Describes a fixed set of enumerations and classes in tables that are built in code. The
 * enumerator arrays are constants with static lifetime, and the enumeration records only point to
 * them. Each getter builds its table on its first call and then returns a span over the same
 * objects.
 */
#include "standin/hostschema.h"

namespace {

constexpr SchemaEnumerator_t kDisableShadows[] = {
    {"Enabled", 0, {}},
    {"No Shadows", 1, {}},
    {"Only Realtime Shadows", 2, {}},
    {"Only Baked Shadows", 3, {}},
};

// The values are not positions in the array: TRIANGLES comes fourth but is 5, since 3 and 4 have
// no entry. Look an enumerator up by its value, not by index.
constexpr SchemaEnumerator_t kPrimitives[] = {
    {"POINTS", 0, {}},
    {"LINES", 1, {}},
    {"LINE_STRIP", 2, {}},
    {"TRIANGLES", 5, {}},
    {"TRIANGLE_STRIP", 6, {}},
};

constexpr SchemaEnumerator_t kParameterTypes[] = {
    {"ANIMPARAM_NONE", 0, {}},
    {"ANIMPARAM_BOOL", 1, {}},
    {"ANIMPARAM_ENUM", 2, {}},
    {"ANIMPARAM_INT", 3, {}},
    {"ANIMPARAM_FLOAT", 4, {}},
    {"ANIMPARAM_VECTOR", 5, {}},
    {"ANIMPARAM_QUATERNION", 6, {}},
    {"ANIMPARAM_STRINGTOKEN", 7, {}},
};

constexpr SchemaEnumerator_t kButtons[] = {
    {"ANIMPARAM_BUTTON_NONE", 0, {}},
    {"ANIMPARAM_BUTTON_UP", 1, {}},
    {"ANIMPARAM_BUTTON_DOWN", 2, {}},
    {"ANIMPARAM_BUTTON_LEFT", 3, {}},
    {"ANIMPARAM_BUTTON_RIGHT", 4, {}},
    {"ANIMPARAM_BUTTON_A", 5, {}},
    {"ANIMPARAM_BUTTON_B", 6, {}},
    {"ANIMPARAM_BUTTON_X", 7, {}},
    {"ANIMPARAM_BUTTON_Y", 8, {}},
    {"ANIMPARAM_BUTTON_LEFT_SHOULDER", 9, {}},
    {"ANIMPARAM_BUTTON_RIGHT_SHOULDER", 10, {}},
};

constexpr SchemaEnumerator_t kNetworkSettings[] = {
    {"Auto", 0, {}},
    {"Always", 1, {}},
    {"Never", 2, {}},
};

constexpr SchemaEnumerator_t kFootSounds[] = {
    {"Left", 0, {}},
    {"Right", 1, {}},
    {"Custom", 2, {}},
};

constexpr SchemaEnumerator_t kPoseControls[] = {{"None", 0, {}}, {"Snap", 1, {}}, {"Blend", 2, {}}};

constexpr SchemaEnumerator_t kVrBoneSources[] = {{"Stream", 0, {}}, {"Grip", 1, {}}};

constexpr SchemaEnumerator_t kVrMotionRanges[] = {{"HoldingController", 0, {}}, {"EmptyHand", 1, {}}};

// Neither the name nor the enumerators are copied, so both must live as long as the record. String
// literals and the constant arrays above do.
CSchemaEnumInfo Enum(const char* name, uint8_t size, std::span<const SchemaEnumerator_t> enumerators) {
    CSchemaEnumInfo info;
    info.m_pName = name;
    info.m_nSize = size;
    info.m_Enumerators = enumerators;
    return info;
}

CSchemaClassInfo Class(const char* name, int size, int alignment) {
    CSchemaClassInfo info;
    info.m_pName = name;
    info.m_nSize = size;
    // The field holds one byte, so an alignment above 255 would be cut off; those passed below are
    // 0 and 4.
    info.m_nAlignment = uint8_t(alignment);
    return info;
}

} // namespace

std::span<CSchemaEnumInfo> GetHostEnums() {
    // A local static is built once, even when several threads make the first call. The span isn't
    // const: what one caller changes in a record, later callers see. DisableShadows_t and
    // AnimParamType_t have size 1, the others 4.
    static CSchemaEnumInfo enums[] = {
        Enum("DisableShadows_t", 1, kDisableShadows),
        Enum("RenderPrimitiveType_t", 4, kPrimitives),
        Enum("AnimParamType_t", 1, kParameterTypes),
        Enum("AnimParamButton_t", 4, kButtons),
        Enum("AnimParamNetworkSetting", 4, kNetworkSettings),
        Enum("FootstepLandedFootSoundType_t", 4, kFootSounds),
        Enum("AnimPoseControl", 4, kPoseControls),
        Enum("AnimVrBoneTransformSource_t", 4, kVrBoneSources),
        Enum("AnimVRHandMotionRange_t", 4, kVrMotionRanges),
    };
    return enums;
}

std::span<CSchemaClassInfo> GetHostClasses() {
    // Only their names and sizes matter to others. Those of physics data are never embedded, so theirs stay unknown.
    static CSchemaClassInfo classes[] = {
        Class("RnSphereDesc_t", 0, 0),
        Class("PhysFeModelDesc_t", 0, 0),
        Class("PackedAABB_t", 8, 4),
        Class("AABB_t", 24, 4),
    };
    // The span stays valid until the program ends, since the array is static.
    return classes;
}
