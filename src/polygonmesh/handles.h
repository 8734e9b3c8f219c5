#pragma once
// Handles name the elements of polygon meshes.
//
// A handle stays valid for as long as its element lives, whatever else is removed, and is recognised as stale after
// that. It is a plain number: copy it, store it, hash it. Each kind of element has a handle type of its own.

#include <cstddef>
#include <cstdint>
#include <functional>

template <class Kind> struct MeshHandle_t {
    static constexpr uint32_t kIndexMask = 0x3fffff; // as an index: no element
    static constexpr uint32_t kSerialStep = kIndexMask + 1;

    uint32_t id = kIndexMask; // the slot's index below, its serial above

    // Small and dense, the same for the element's whole life: arrays beside a mesh are indexed with it.
    constexpr uint32_t Index() const { return id & kIndexMask; }
    // False for the invalid handle only. Whether the element still lives is for its mesh to say.
    constexpr explicit operator bool() const { return id != kIndexMask; }
    constexpr bool operator==(const MeshHandle_t&) const = default;
};

using VertexHandle_t = MeshHandle_t<struct MeshVertexKind>;
// In CPolygonMeshData the corner of a face, which is also the half-edge that leaves its vertex along the face. In
// CPolygonMesh the half-edge that ends at its vertex; an edge is named by one of its two half-edges there.
using HalfEdgeHandle_t = MeshHandle_t<struct MeshHalfEdgeKind>;
using EdgeHandle_t = MeshHandle_t<struct MeshEdgeKind>; // of CPolygonMeshData only
using FaceHandle_t = MeshHandle_t<struct MeshFaceKind>;

template <class Kind> struct std::hash<MeshHandle_t<Kind>> {
    size_t operator()(MeshHandle_t<Kind> handle) const { return handle.id; }
};
