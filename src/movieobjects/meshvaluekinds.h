#pragma once
// The kinds of values that streams of polygon meshes and attributes have in common.

#include "datamodel/valuetypes.h"
#include "polygonmesh/streamlayout.h"

// ROW(kind, type)
#define MESH_VALUE_KINDS(ROW)                                                                                          \
    ROW(Float, float) ROW(Vector2D, Vector2D) ROW(Vector, Vector) ROW(Vector4D, Vector4D) ROW(Int, int32_t)

template <class T> struct MeshValueKindOf;
#define MESH_VALUE_KIND(Kind, T)                                                                                       \
    template <> struct MeshValueKindOf<T> { static constexpr MeshValueKind value = MeshValueKind::Kind; };
MESH_VALUE_KINDS(MESH_VALUE_KIND)
#undef MESH_VALUE_KIND

// Calls `use` with std::type_identity of the values' type. Nothing for other kinds.
template <class Use> void WithMeshValueKind(uint8_t kind, Use&& use) {
    switch (MeshValueKind(kind)) {
#define MESH_VALUE_KIND(Kind, T)                                                                                       \
    case MeshValueKind::Kind: return use(std::type_identity<T>());
        MESH_VALUE_KINDS(MESH_VALUE_KIND)
#undef MESH_VALUE_KIND
    default: return;
    }
}

// The same for an attribute's array.
template <class Use> void WithMeshArrayType(DmAttributeType_t arrayType, Use&& use) {
#define MESH_VALUE_KIND(Kind, T)                                                                                       \
    if (arrayType == ArrayTypeOf(DmValueType<T>::type)) return use(std::type_identity<T>());
    MESH_VALUE_KINDS(MESH_VALUE_KIND)
#undef MESH_VALUE_KIND
}
