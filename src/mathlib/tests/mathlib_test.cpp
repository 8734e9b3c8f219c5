/*
 * Checks several independent parts of the library: the choice of SIMD level, colour conversions,
 * frustum corners and planes, coordinates within a quad, and k-means clustering. Conversions are
 * mostly tested by going there and back. Out-of-range input is tested for what it leaves in the
 * result. The clustering starts from random choices, so its test seeds the shared generator and
 * allows several starts.
 */
#include "mathlib/mathlib.h"

#include "mathlib/color.h"
#include "mathlib/frustum.h"
#include "mathlib/kmeansclustering.h"
#include "mathlib/quad.h"
#include "morv0/commandline.h"
#include "morv0/platform.h"
#include "morv0/random.h"
#include "near.h"

TEST(MathLib, SimdLevel) {
    struct Case {
        CPUInformation processor;
        std::vector<std::string> arguments;
        int level;
    };
    const CPUInformation old{.sse = true, .sse2 = true}, recent{1, true, true, true, true, true, true};
    // Without an argument, the older processor gets the level passed as the last parameter, 42. An
    // argument overrides both the processor and that level, and -avx wins over -sse2 when both are
    // given.
    const Case cases[] = {
        {old, {}, 42},
        {recent, {}, 50},
        {recent, {"-sse2"}, 20},
        {old, {"-avx", "-sse2"}, 50},
        {recent, {"-sse4"}, 40},
    };
    for (const Case& c : cases) EXPECT_EQ(SimdLevel(c.processor, CCommandLine(c.arguments), 42), c.level);
}

TEST(Color, SrgbBothWays) {
    // The sRGB curve changes from a straight line to a power at 0.04045, so values on both sides
    // of the joint are tried.
    for (float c : {0.0f, 0.001f, 0.04045f, 0.0405f, 0.5f, 1.0f})
        EXPECT_NEAR(SrgbLinearToGamma(SrgbGammaToLinear(c)), c, 1e-5f);
    // NaN becomes 0, and values above 1 are treated as 1.
    EXPECT_EQ(SrgbGammaToLinear(NAN), 0);
    EXPECT_EQ(SrgbLinearToGamma(2), SrgbLinearToGamma(1));
    EXPECT_TRUE(Near(SrgbColorToLinear({255, 0, 255, 7}), Vector{1, 0, 1}));
}

TEST(Color, BrightLightFitsFourValues) {
    // Black keeps a fourth value of 43/255 rather than 0.
    EXPECT_TRUE(Near(LinearToRgbm({0, 0, 0}), Vector4D{0, 0, 0, 43 / 255.0f}));
    EXPECT_TRUE(Near(LinearToRgbm({36, 36, 36}), Vector4D{1, 1, 1, 1}));
    EXPECT_TRUE(Near(RgbmToLinear(LinearToRgbm({0.25f, 0.5f, 2})), Vector{0.25f, 0.5f, 2}));
    // 36 is the brightest value that fits, so 100 comes back as 36.
    EXPECT_TRUE(Near(RgbmToLinear(LinearToRgbm({100, 0, 0})), Vector{36, 0, 0}, 1e-3f));
}

TEST(Color, Hues) {
    struct Case {
        float hue;
        Vector rgb;
    };
    for (const Case& c : {Case{0, {1, 0, 0}},
                          Case{60, {1, 1, 0}},
                          Case{120, {0, 1, 0}},
                          Case{240, {0, 0, 1}},
                          Case{359.99997f, {1, 0, 0}},
                          Case{360, {1, 0, 0}},
                          Case{400, {7, 7, 7}},
                          Case{-20, {7, 7, 7}}}) {
        // An impossible colour as a marker: hues of 400 and -20 must leave it as it is, while 360
        // still counts as red.
        Vector rgb{7, 7, 7};
        HSVtoRGB({c.hue, 1, 1}, rgb);
        EXPECT_TRUE(Near(rgb, c.rgb)) << c.hue;
        // Just below 360 rounding could push a channel slightly under 0, which the tolerance above
        // would hide.
        EXPECT_GE(std::min({rgb.x, rgb.y, rgb.z}), 0) << c.hue;
    }
}

TEST(Frustum, CornersAndBack) {
    SimdFrustum_t frustum;
    // With a 90 degree width, half the width equals the distance, and aspect 2 halves that for the
    // height. This gives 10 by 5 at the near plane and 100 by 50 at the far one.
    BuildPerspectiveSimdFrustum(frustum, {}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, 10, 100, 90, 2);
    Vector corners[8];
    ASSERT_TRUE(SimdFrustumCorners(frustum, corners));
    EXPECT_TRUE(Near(corners[0], Vector{10, 10, -5}, 1e-3f));    // near left bottom
    EXPECT_TRUE(Near(corners[7], Vector{100, -100, 50}, 0.01f)); // far right top
    FrustumPlanes_t planes;
    SimdFrustumToPlanes(frustum, planes);
    for (const Plane_t& plane : planes.planes) EXPECT_GT(plane.DistanceTo({50, 0, 0}), 0);
    // At distance 50 the frustum ends at y = -50, so this point is outside the right plane only by
    // its y.
    EXPECT_LT(planes.planes[0].DistanceTo({50, -60, 0}), 0);
    EXPECT_FALSE(SimdFrustumCorners({}, corners));
}

TEST(Quad, InverseBilinear) {
    struct Quad {
        Vector a, b, c, d;
    };
    // Parallel sides can reduce the quadratic equation for a coordinate to a linear one, and the
    // upright quads have no area when seen from above, so the shapes cover both.
    const Quad quads[] = {
        {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}},      // square
        {{0, 0, 0}, {10, 0, 0}, {8, 10, 0}, {1, 10, 0}},       // trapezoid
        {{0, 0, 0}, {0, 10, 2}, {0, 11, 14}, {0, -3, 9}},      // any, standing
        {{5, 0, 0}, {5, 10, 0}, {15, 6, 0}, {15, 1, 0}},       // trapezoid, the other way
        {{0, 0, 0}, {64, 0, 0}, {63.5f, 0, 264}, {0, 0, 256}}, // as in a road that bends a little
    };
    for (const Quad& q : quads) {
        for (const Vector2D& uv : {Vector2D{0.5f, 0.5f}, Vector2D{0.1f, 0.7f}, Vector2D{0.9f, 0.2f}}) {
            // The forward mapping: x goes along a-b and d-c, then y goes between these two points.
            // The inverse has to recover both.
            const Vector p = VectorLerp(VectorLerp(q.a, q.b, uv.x), VectorLerp(q.d, q.c, uv.x), uv.y);
            Vector2D found;
            EXPECT_EQ(InverseBilinear(q.a, q.b, q.c, q.d, p, found), 1);
            EXPECT_TRUE(Near(found, uv, 1e-4f)) << &q - quads;
        }
        Vector2D outside;
        // Twice the side a-b is x = 2, which lies outside the quad.
        EXPECT_EQ(InverseBilinear(q.a, q.b, q.c, q.d, q.a + 2 * (q.b - q.a), outside), 0) << &q - quads;
    }
    Vector2D corner;
    BilinearInterpolate2D({0, 0}, {1, 0}, {3, 3}, {0, 1}, {1, 1}, corner);
    EXPECT_EQ(corner, Vector2D(3, 3));
}

namespace {

struct Points {
    std::vector<float> values;
    CUtlVector<KMeansVector_t> views;
    explicit Points(std::vector<float> xy) : values(std::move(xy)) {
        // Takes two numbers per vector, so the list needs an even count. The views get addresses
        // within values, which therefore isn't resized after this.
        for (size_t i = 0; i < values.size(); i += 2) views.push_back({&values[i], 2, 1});
    }
};

} // namespace

TEST(KMeans, FindsGroups) {
    RandomSeed(1);
    std::vector<float> xy;
    for (int i = 0; i < 300; ++i) {
        // The index modulo 3 tells the group: centres at x = 0, 100 and 200, with at most about 1
        // of scatter.
        xy.push_back(float(i % 3) * 100 + RandomFloat(-1, 1));
        xy.push_back(RandomFloat(-1, 1));
    }
    const Points points(xy);
    // Lloyd's iteration may end with two groups in one cluster; among some starts one finds all three.
    bool found = false;
    for (int start = 0; start < 20 && !found; ++start) {
        CKMeansClustering clustering;
        clustering.m_nMaxIterations = 100;
        clustering.Run(3, points.views);
        size_t members = 0;
        found = true;
        for (const KMeansCluster_t& cluster : clustering.m_Clusters) {
            members += cluster.m_Members.size();
            // A cluster may hold only one group. As all 300 members are counted below, three such
            // clusters mean one for each group.
            for (int member : cluster.m_Members) found &= member % 3 == cluster.m_Members[0] % 3;
        }
        ASSERT_EQ(members, 300u);
    }
    EXPECT_TRUE(found);
}

TEST(KMeans, OddCounts) {
    // Three vectors, of which the last two are equal.
    const Points points({1, 2, 3, 4, 3, 4});
    for (int wanted : {0, 2, 3, 10}) {
        CKMeansClustering clustering;
        clustering.m_nMaxIterations = 10;
        clustering.Run(wanted, points.views);
        ASSERT_EQ(clustering.m_Clusters.Count(), std::min(wanted, 3));
        // With at least as many clusters as vectors, each vector gets its own, even a duplicate,
        // so cluster 1 holds just vector 1.
        if (wanted < 3) continue;
        EXPECT_EQ(clustering.m_Clusters[1].m_Members, CUtlVector<int>{1});
        EXPECT_EQ(clustering.m_Clusters[1].m_Centroid, (CUtlVector<float>{3, 4}));
    }
    // Equal vectors all go to one cluster.
    const Points equal({1, 1, 1, 1, 1, 1, 5, 5});
    CKMeansClustering endless;
    // No iteration limit is set here, so the run must end by itself; three clusters remain
    // although there are only two different vectors.
    endless.Run(3, equal.views);
    EXPECT_EQ(endless.m_Clusters.Count(), 3);

    CKMeansClustering none;
    none.Run(3, {});
    EXPECT_TRUE(none.m_Clusters.IsEmpty());
}
