// A large map: a square of connected areas, loaded from a file, and edited.

#include "morv0/buffer.h"
#include "morv0/logging.h"
#include "navmesh/editmesh.h"
#include "navmesh/navmesh.h"

#include <benchmark/benchmark.h>

// Writes a map of width x width square areas, 50 units a side: first the shared corners, then the
// polygons that index them, then the areas with their connections. Each of these lists has its
// count in front, and the order of the writes is the format.
static std::string MakeFile(int width) {
    CUtlBuffer buf;
    const auto put = [&](std::initializer_list<int> values) {
        for (int value : values) buf.PutInt(value);
    };
    put({int(0xFEEDFACE), 34, 0});
    buf.PutUnsignedChar(1);
    buf.PutUnsignedShort(0);
    buf.PutUnsignedChar(0);
    // A row of areas has one corner more than it has areas: width 30 gives 900 areas and 31 x 31 =
    // 961 corners.
    const int row = width + 1;
    buf.PutInt(row * row);
    for (int i = 0; i < row * row; ++i)
        for (float value : {50.0f * float(i % row), 50.0f * float(i / row), 0.0f}) buf.PutFloat(value);
    buf.PutInt(width * width);
    for (int i = 0; i < width * width; ++i) {
        // The first corner of an area, counting the extra corner that ends each row. With width
        // 30, area 31 is the second of the second row: 1 * 31 + 1 = 32, and its corners are 32,
        // 33, 64, 63.
        const int corner = i / width * row + i % width;
        buf.PutUnsignedChar(4);
        put({corner, corner + 1, corner + row + 1, corner + row});
    }
    put({0, width * width});
    for (int i = 0; i < width * width; ++i) {
        const int x = i % width, y = i / width;
        // Ids start at 1, while the polygon index written below starts at 0. Connections use ids,
        // hence the + 1 there.
        buf.PutInt(i + 1);
        buf.PutInt64(0);
        buf.PutUnsignedChar(0);
        put({i, 0});
        // In the order of the polygon's sides: side 0 runs from the first corner to the second, so
        // its neighbour is in the row before.
        const struct {
            bool exists;
            int area;
        } neighbours[] = {{y > 0, i - width}, {x < width - 1, i + 1}, {y < width - 1, i + width}, {x > 0, i - 1}};
        for (int side = 0; side < 4; ++side) {
            // A count of 0 or 1 comes first, so a side on the border of the map writes nothing
            // more. A connection names the neighbour's id and its side that touches this one: side
            // 1 meets side 3, and side 3 meets (3 + 2) % 4 = 1.
            buf.PutInt(neighbours[side].exists);
            if (neighbours[side].exists) put({neighbours[side].area + 1, (side + 2) % 4});
        }
        buf.PutUnsignedChar(0);
        put({0, 0, 0});
    }
    put({0, 0, 12}); // no ladders and links; the parameters
    for (int i = 0; i < 13 * 4 + 2 + 4 + 1; ++i) buf.PutUnsignedChar(0);
    return std::string(buf.View());
}

static void LoadFile(benchmark::State& state) {
    LoggingSystem_PushLoggingState();
    const std::string file = MakeFile(int(state.range(0)));
    CNavMesh mesh;
    for (auto _ : state)
        if (mesh.Load(file) != NAV_LOAD_OK) return state.SkipWithError("The file doesn't load");
    state.SetItemsProcessed(state.iterations() * mesh.GetAreas().Count());
    LoggingSystem_PopLoggingState();
}
// The argument is the width, so these are 900 and 90,000 areas.
BENCHMARK(LoadFile)->Arg(30)->Arg(300)->Unit(benchmark::kMillisecond);

// What happens after one area was moved.
static void ConnectMovedArea(benchmark::State& state) {
    const int width = int(state.range(0));
    NavEditMeshArrays_t arrays;
    // For each area the arrays get one id, one tag, four connections and four corners. They are
    // parallel, so an entry left out would shift those after it.
    for (int i = 0; i < width * width; ++i) {
        const float x = 50 * float(i % width), y = 50 * float(i / width);
        arrays.areasUniqueId.push_back(i + 1);
        arrays.areasTag.push_back(-1);
        arrays.areasConnections.insert(arrays.areasConnections.end(), 4, -1);
        // Neighbours don't share corners here, they only have equal positions, so connections have
        // to be found by geometry.
        for (const Vector& corner : {Vector(x, y, 0), {x + 50, y, 0}, {x + 50, y + 50, 0}, {x, y + 50, 0}})
            arrays.areasVertices.push_back(corner);
    }
    CNavEditMesh mesh;
    if (!mesh.ConstructFromArrays(arrays)) return state.SkipWithError("The arrays don't fit");
    int i = 0;
    for (auto _ : state) {
        // Goes through the areas in turn and starts again after the last. Their positions stay as
        // they were built; only the search for neighbours and the check are timed.
        const NavEditAreaHandle_t area = mesh.GetAreaHandle(i++ % mesh.GetAreaCount());
        mesh.ConnectAreaToGeometricNeighbors(area, 1);
        mesh.ValidateAreaConnections(area);
    }
}
BENCHMARK(ConnectMovedArea)->Arg(30)->Arg(100)->Unit(benchmark::kMicrosecond);
