#pragma once
// What the map's build gets of nodes.

#include "mathlib/angles.h"
#include "mathlib/color.h"
#include "mathlib/matrix.h"
#include "mathlib/transform.h"
#include "morv0/buffer.h"
#include "morv0/keyvalues3.h"
#include "morv0/vector.h"

#include <array>
#include <memory>
#include <vector>

class CFGDClass;
class CMesh;
class IMapModelInstance;
class KeyValues;

// --- Any node -------------------------------------------------------------------------------------------

// What the game makes of the meshes that an entity has: of those below it, or of a cable's tube.
enum class MapEntityMeshes {
    None,          // there are none, or they are parts of the world
    PartsOfEntity, // as the leaves of a door
    DrawnAsWorld,  // only what one collides with is the entity's
};

struct MapBuildInfo_t {
    CUtlString layerName;            // that it and all below it are built into; "" for none
    CUtlString worldLayerName;       // the same, if the game switches it by its name
    bool mustExistAtRuntime = false; // it isn't baked into the map
    MapEntityMeshes entityMeshes = MapEntityMeshes::None;
    CUtlVector<CUtlString> meshMaterials{};
    CUtlVector<CUtlString> entityMaterials{}; // of the entity that has the mesh; none: those of the mesh
};

// --- Entities -------------------------------------------------------------------------------------------

struct MapBone_t {
    CUtlString name;
    CTransform transform; // in the model
    bool operator==(const MapBone_t&) const = default;
};

// Of an entity, or of a part of a smart prop, which the game sees as one.
struct MapEntityRecord_t {
    CUtlString className, model;
    Vector origin;
    QAngle angles;
    Vector scales;
    uint64_t modelState = 0; // the groups of meshes that the key "model_state" shows; 0: it has none
    KeyValues3 keyValues{KV3BasicType::Table};

    struct VertexStream {
        CUtlString name;
        CUtlVector<Vector4D> values; // one for each vertex
    };
    struct DrawCall {
        int mesh = 0, drawCall = 0;
        CUtlString material;
        std::vector<VertexStream> streams{};
    };
    std::vector<DrawCall> vertexData{};        // what was painted or baked
    std::vector<DrawCall> materialOverrides{}; // where another material than the model's is seen
    std::vector<MapBone_t> bones{};            // of entities that the user has posed
};
// Keys that repeat become one array.
KeyValues3 MakeRecordKeys(const KeyValues& keys);

struct MapModelRecord_t {
    IMapModelInstance* model;   // the node's
    const CFGDClass* gameClass; // null: the game's data have none
    CTransform transform;       // in the map
    Vector scales = {1, 1, 1};  // the node's own
};

// --- Meshes ---------------------------------------------------------------------------------------------

enum class MapPhysicsType_t : int { None, Default, ConvexSingle, ConvexMulti, Mesh };

// Of a mesh: how it is lit, drawn and collided with.
struct BuilderMeshRecord_t {
    CUtlBuffer mesh;                        // a document with a CDmeMesh; empty for what has `triangles`
    std::shared_ptr<const CMesh> triangles; // generated ones, with vertex data of their own
    Color renderColor{255, 255, 255, 255};
    float fadeMinDist = 0, fadeMaxDist = 0;
    int disableShadows = 0; // DisableShadows_t
    bool precomputeLightProbes = true, visExclude = false, disableMerging = false, renderWithDynamic = false;
    bool renderToCubemaps = true, emissiveLighting = true, bakeLighting = true;
    float emissiveLightingBoost = 1;
    MapPhysicsType_t collisionType = MapPhysicsType_t::None;
    float simplificationError = 0;
    CUtlString collisionGroup, interactsAs, interactsWith, surfaceProperty;
};

// --- Ground ---------------------------------------------------------------------------------------------

// Up to four kinds of grass on a square of 256 units, at 16 x 16 places, row by row from the least coordinates on.
struct TerrainGrassTileData_t {
    static constexpr int kSide = 16, kSamples = kSide * kSide;

    matrix3x4_t transform; // of its centre
    std::array<CUtlString, 4> materials;
    std::array<uint16_t, kSamples> heights{};      // half floats above the centre
    std::array<uint8_t, kSamples * 4> densities{}; // of each material
    std::array<uint8_t, kSamples * 3> skewBrightness{}, tints{};
};

// What tile grids say about fog, flow and grass, as images for the whole map.
struct GlobalMapImages_t {
    int width, height;
    std::vector<uint8_t> opacity;       // a byte for each place
    std::vector<uint8_t> flow, fogFlow; // four, the last one is 0
};

// --- Particles ------------------------------------------------------------------------------------------

// Lists of data that there are none of are empty.
struct ParticleSnapshot_t {
    CUtlVector<Vector> positions, normals, colors; // colours from 0 to 1
    CUtlVector<float> radii;
};

// --- Files beside the map -------------------------------------------------------------------------------

struct MapAuxiliaryFile_t {
    CUtlString name;
    CUtlBuffer data;
    bool isParticleSnapshot = false;
};
