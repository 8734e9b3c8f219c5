/*
 * Checks barn lights, entity lights and light views against numbers that can be worked out by
 * hand, and against each other. Spot and EntityLight build the simple lights that many tests start
 * from and then change. Where no single number is expected, random rays or directions are drawn
 * from streams with fixed seeds, so a failure repeats. Several tests cross the modules: a camera
 * supplies a barn light's matrices, entity lights are converted into barn lights, and rays of
 * entity lights are looked up in their views.
 */
#include "maplights/barnlight_evaluation.h"
#include "maplights/barnlight_setup.h"
#include "maplights/entitylight.h"
#include "maplights/lightview.h"
#include "mathlib/geometry.h"
#include "mathlib/tests/near.h"
#include "morv0/keyvalues3.h"
#include "morv0/random.h"
#include "schemalib/serialize.h"

namespace {

// A light at the origin that faces +X through a window at x = 1 with a right angle between its sides.
BarnLightDesc_t Spot() {
    // The view's defaults supply the rest: no angles, 90 degrees, a square window and a far plane
    // at 100. At a distance d the frustum therefore reaches d to each side, which the expected
    // numbers below rely on.
    BarnLightDesc_t light;
    CLightView view;
    view.m_flZNear = 1;
    view.Update();
    light.m_mToClipSpace = view.m_ViewProjection;
    light.m_mFromClipSpace = view.m_InverseViewProjection;
    // The fourth component is the squared distance up to which the light keeps its full strength;
    // 0 stands for a light infinitely far away, whose first three components are a direction.
    light.m_vLightPosition = {0, 0, 0, 1};
    light.m_vInnerRadius = {0.5f, 0.5f};
    light.m_vColor = {1, 2, 3};
    return light;
}

// Only the keys are set here. A test that needs the cosines, the bounds or the limited range has
// to call FinalizeEntityLight itself.
EntityLightDesc_t EntityLight(EntityLightType_t type) {
    EntityLightDesc_t light;
    light.m_nType = type;
    light.m_vColor = {1, 1, 1};
    light.m_flQuadraticAttenuation = 1;
    return light;
}

} // namespace

// Saves a light with each kind of luminaire, loads it into a fresh one and compares the two. The
// member counts pin the saved format, so a new saved member means changing them here.
TEST(BarnLight, SavesWhatItsTypeHas) {
    struct Case {
        void (*set)(BarnLightDesc_t&);
        const char* type;
        int luminaireMembers;
    };
    const Case cases[] = {
        {[](BarnLightDesc_t&) {}, "PUNCTUAL", 0},
        {[](BarnLightDesc_t& light) { SetLuminaireQuad(light, 2, 3); }, "QUAD", 2},
        {[](BarnLightDesc_t& light) { SetLuminaireDisk(light, 2, 3); }, "DISK", 3},
        {[](BarnLightDesc_t& light) { SetLuminaireSphere(light, 2); }, "SPHERE", 2},
        {[](BarnLightDesc_t& light) { SetLuminaireTube(light, 2, 3, false); }, "TUBE", 4},
        {[](BarnLightDesc_t& light) { SetLuminaireTube(light, 2, 3, true); }, "TUBE_WITH_END_CAPS", 4},
    };
    for (const Case& c : cases) {
        BarnLightDesc_t light = Spot(), loaded;
        c.set(light);
        KeyValues3 value;
        ASSERT_TRUE(SaveObject(light, value));
        EXPECT_STREQ(value.GetMemberString("m_nLuminaireType"), c.type);
        const KeyValues3* luminaire = value.FindMember("m_Luminaire");
        EXPECT_EQ(luminaire ? luminaire->GetMemberCount() : 0, c.luminaireMembers);
        // A punctual light is saved without m_Luminaire, not with an empty one, hence one member
        // fewer.
        EXPECT_EQ(value.GetMemberCount(), luminaire ? 17 : 16);
        EXPECT_STREQ(value.GetMemberName(0), "m_mToClipSpace");
        ASSERT_TRUE(LoadObject(loaded, value));
        EXPECT_TRUE(loaded == light) << c.type;
        // Shows that the comparison looks at the members, so that the equality above proves
        // something.
        loaded.m_vNearPlane.w += 1;
        EXPECT_FALSE(loaded == light);
    }
}

// A type without a name must survive saving as its number. Comparing such a light fails even with
// itself, as there is no known luminaire to compare.
TEST(BarnLight, UnknownTypesAreSavedAsNumbersAndEqualNothing) {
    BarnLightDesc_t light = Spot();
    light.m_nLuminaireType = LuminaireType_t(6);
    KeyValues3 value;
    ASSERT_TRUE(SaveObject(light, value));
    EXPECT_EQ(value.GetMemberInt("m_nLuminaireType"), 6);
    EXPECT_FALSE(light == light);
}

TEST(BarnLight, TheTypeAloneMakesALightPunctual) {
    BarnLightDesc_t light;
    SetLuminaireSphere(light, 2);
    // The 7s are a marker: they show whether SampleLuminaire wrote to the point.
    Vector point(7, 7, 7);
    EXPECT_TRUE(SampleLuminaire(light, point, nullptr, 0.5f, 0.5f));
    point = {7, 7, 7};
    // The sphere's data stays in m_Luminaire; only the type changes. Sampling must go by the type,
    // return false and leave the point alone.
    light.m_nLuminaireType = LuminaireType_t::PUNCTUAL;
    EXPECT_FALSE(SampleLuminaire(light, point, nullptr, 0.5f, 0.5f));
    EXPECT_EQ(point, Vector(7, 7, 7));
}

// The factor from colour to radiance is pi times the light's w over the area the luminaire shows,
// so larger sources get dimmer surfaces and the light as a whole keeps its brightness.
TEST(BarnLight, LuminairesKeepTheBrightness) {
    BarnLightDesc_t light;
    light.m_vLightPosition = {10, 0, 0, 4};
    light.m_qOrientation = AngleQuaternion({0, 90, 0});
    SetLuminaireSphere(light, 2);
    // A sphere of radius 2 shows a disk of 4 pi, and w is 4, so the factor is 4 pi / 4 pi = 1.
    EXPECT_FLOAT_EQ(light.m_flLightColorToRadiance, 1);
    SetLuminaireQuad(light, 1, 2);
    // The sizes are half extents: the quad measures 2 by 4, which is the area of 8.
    EXPECT_FLOAT_EQ(light.m_flLightColorToRadiance, 4 * 3.1415927f / 8);
    const auto& quad = std::get<LuminaireQuad_t>(light.m_Luminaire);
    // A yaw of 90 degrees turns the facing from +X to +Y and the right side to +X, so the corner 1
    // to the right and 2 up lies at 11, 0, 2.
    EXPECT_TRUE(Near(quad.m_vNormal, Vector{0, 1, 0}));
    EXPECT_TRUE(Near(quad.m_Positions[1], Vector{11, 0, 2}));
    light.m_vLightPosition.w = 0;
    SetLuminaireTube(light, 1, 1, true);
    // With w = 0 the factor is computed as for 1. The side has 2 pi * 2 = 4 pi and the two flat
    // caps have 2 pi, so the caps are a third. A quarter of the 6 pi is the average area shown,
    // 1.5 pi.
    EXPECT_FLOAT_EQ(light.m_flLightColorToRadiance, 1 / 1.5f);
    EXPECT_FLOAT_EQ(std::get<LuminaireTube_t>(light.m_Luminaire).m_flEndcapAreaPercentage, 1 / 3.0f);
}

TEST(BarnLight, Fades) {
    BarnLightDesc_t light = Spot();
    light.m_vLightPosition.w = 4;
    Vector toLight;
    // The fade is w over the squared distance, at most 1: 4 / 1 is cut to 1 here, and 4 / 16 gives
    // the 0.25 below.
    EXPECT_FLOAT_EQ(BarnLightAttenuation(light, &toLight, {}, {1, 0, 0}, false), 1);
    EXPECT_TRUE(Near(toLight, Vector{-1, 0, 0}));
    EXPECT_FLOAT_EQ(BarnLightAttenuation(light, nullptr, {}, {4, 0, 0}, false), 0.25f);
    // The fade is 2 - 0.125 * distance, limited to 0 to 1. At 12 that is 0.5, on top of the 4 /
    // 144 from the distance.
    light.m_vDistanceFade = {2, -0.125f}; // from 8 to 16
    EXPECT_FLOAT_EQ(BarnLightMaxDistance(light), 16);
    EXPECT_FLOAT_EQ(BarnLightAttenuation(light, nullptr, {}, {12, 0, 0}, false), 4 / 144.0f * 0.5f);
    light.m_vSkirt = {2, 0};
    // The skirt works on clip depth: 0.25 * 2 = 0.5, while the distance fades are still 1 this
    // close to the light.
    EXPECT_FLOAT_EQ(BarnLightAttenuation(light, nullptr, {0, 0, 0.25f}, {1, 0, 0}, false), 0.5f);

    for (float shape : {0.0f, 0.5f, 1.0f}) {
        light.m_flShape = shape;
        EXPECT_FLOAT_EQ(BarnLightWindowShape(light, {0, 0.4f}), 1);
        // The shapes take different curves between the inner radius of 0.5 and the edge, so only a
        // wide tolerance around the half fits all three. Inside and at the edge they agree
        // exactly.
        EXPECT_NEAR(BarnLightWindowShape(light, {0.75f, 0}), 0.5f, 0.3f);
        EXPECT_FLOAT_EQ(BarnLightWindowShape(light, {1, 0}), 0);
    }
    // Below the cosine of any angle, so without an angle fade no direction falls outside.
    EXPECT_FLOAT_EQ(BarnLightAngleFadeCosine(light), -1.1f);
}

TEST(BarnLight, Frustum) {
    const BarnLightDesc_t light = Spot();
    const AABB_t bounds = BarnLightBounds(light);
    // The box runs from the near plane at 1 to the far plane at 100, where the window is 100 wide
    // to each side.
    EXPECT_TRUE(bounds.IsEqualWithinTolerance({{1, -100, -100}, {100, 100, 100}}, 0.01f));
    EXPECT_TRUE(Near(BarnLightNearPlane(light.m_mFromClipSpace), Vector4D{1, 0, 0, 1}));
    EXPECT_TRUE(Near(BarnLightClipOriginToWorld(light), Vector{1, 0, 0}));
    // Right is -y, so the point is 2 right and 1 up at a distance of 2, giving 1 and 0.5. Its
    // depth is 100 / 99 * (1 - 1 / 2) = 0.50505.
    EXPECT_TRUE(Near(BarnLightWorldToClip(light.m_mToClipSpace, {2, -2, 1}), Vector{1, 0.5f, 0.50505f}));
    // Seen from the light, a square window of 90 degrees is one face of a cube, a sixth of the
    // full 4 pi.
    EXPECT_NEAR(BarnLightWindowSolidAngle(light.m_mFromClipSpace, light.m_vLightPosition, 1), 4 * M_PI / 6, 1e-4f);
    EXPECT_FALSE(IsBarnLightGlobal(light));
}

TEST(BarnLight, RaysStartOnTheLightAndStayInside) {
    CUniformRandomStreamImpl random(5);
    auto u = [&] { return random.RandomFloat(0, 1); };
    using Set = void (*)(BarnLightDesc_t&);
    // Each lambda is converted to Set by hand because they all have different types, and the list
    // needs a single one.
    for (Set set : {Set([](BarnLightDesc_t&) {}),
                    Set([](BarnLightDesc_t& light) { SetLuminaireQuad(light, 0.2f, 0.1f); }),
                    Set([](BarnLightDesc_t& light) { SetLuminaireDisk(light, 0.2f, 0.1f); }),
                    Set([](BarnLightDesc_t& light) { SetLuminaireSphere(light, 0.2f); }),
                    Set([](BarnLightDesc_t& light) { SetLuminaireTube(light, 0.1f, 0.3f, true); })}) {
        BarnLightDesc_t light = Spot();
        set(light);
        int rays = 0;
        for (int i = 0; i < 1000; ++i) {
            Vector origin, direction, point, normal;
            const float length = GenerateBarnLightRay(light, origin, direction, u(), u(), u(), u());
            // A length of 0 means that these random numbers gave no ray; the count at the end
            // makes sure that enough were left to test.
            if (length == 0) continue;
            ++rays;
            ASSERT_NEAR(direction.Length(), 1, 1e-4f);
            const Vector end = BarnLightWorldToClip(light.m_mToClipSpace, origin + length * direction);
            // A ray may end exactly on a side or on the far plane, so a little rounding is
            // allowed.
            ASSERT_LE(std::max({std::abs(end.x), std::abs(end.y), end.z}), 1.001f);
            if (!SampleLuminaire(light, point, &normal, u(), u())) continue;
            // The light is at the origin, so this is the distance from its middle. The tube
            // reaches farthest: the root of 0.3² + 0.1² is about 0.316.
            ASSERT_LT(point.Length(), 0.35f);
            ASSERT_NEAR(normal.Length(), 1, 1e-4f);
        }
        EXPECT_GT(rays, 300);
    }
    Vector point;
    EXPECT_FALSE(SampleLuminaire(Spot(), point, nullptr, 0, 0));
}

TEST(BarnLight, Windows) {
    const BarnWindow_t window{2, 3, 0};
    const KMatrix toClip = ComputeBarnToClipMatrix(window, 10, {});
    // A window without spread is a box: half sizes of 2 and 3, with depth running from 0 at the
    // window to 1 at 10 units. Its light is infinitely far behind it, so w is 0.
    EXPECT_TRUE(Near(BarnLightWorldToClip(toClip, {0, -2, 3}), Vector{1, 1, 0}));
    EXPECT_TRUE(Near(BarnLightWorldToClip(toClip, {10, 0, 0}), Vector{0, 0, 1}));
    EXPECT_TRUE(Near(ComputeBarnLightPosition(window, 10, {}), Vector4D{-1, 0, 0, 0}));
    const BarnWindow_t spreading{2, 3, 0.5f};
    // The light now stands 2 behind the window, and w is that distance squared. The half width of
    // 2 grows by 1 per unit, so at 10 it is 12, the edge tested next.
    EXPECT_TRUE(Near(ComputeBarnLightPosition(spreading, 10, {}), Vector4D{-2, 0, 0, 4}));
    EXPECT_TRUE(Near(BarnLightWorldToClip(ComputeBarnToClipMatrix(spreading, 10, {}), {10, -12, 0}), Vector{1, 0, 1}));
    EXPECT_TRUE(Near(ComputeBarnSkirt(0.5f, 0.25f, window, 10), Vector2D{2, 4}));
    // A skirt holds reciprocals, 1 / 0.5 and 1 / 0.25 above; sizes of 0 must give 0 and not
    // infinity.
    EXPECT_TRUE(Near(ComputeBarnSkirt(0, 0, window, 10), Vector2D{0, 0}));
    // Both results fit the square of (key + 1) / 2: 0.75² is 0.5625, and -1 gives 0.
    EXPECT_FLOAT_EQ(BarnShapeFromKey(0.5f), 0.5625f);
    EXPECT_FLOAT_EQ(BarnShapeFromKey(-1), 0);
    EXPECT_TRUE(Near(ComputeLuminaireExtent(200, 1, 0), Vector2D{1, std::tan(0.9f * kDegreesToHalfRadians)}));
    // w = 4 puts the light 2 behind the window, so a place 100 in front of it is 102 away.
    EXPECT_FLOAT_EQ(BarnIntensityScale({0, 0, 0, 4}, 100), 102 * 102 / 4.0f);
}

TEST(BarnLight, LightsToAllSides) {
    struct Case {
        float outerAngle, halfLength;
        int faces;
    };
    // Side faces of a cube begin 45 degrees from the front, so a cone of 30 needs one face. The
    // back face begins at about 125 degrees, so a cone of 100 needs five. A length makes the
    // narrow light need five as well.
    for (const Case& c : {Case{180, 0, 6}, Case{100, 0, 5}, Case{30, 0, 1}, Case{30, 5, 5}}) {
        OmniLight_t omni{.color = {1, 1, 1}, .range = 100, .outerAngle = c.outerAngle, .innerAngle = c.outerAngle};
        omni.halfLength = c.halfLength;
        BarnLightDesc_t lights[6];
        // Without an array the lights are only counted; the number must match that of the call
        // that fills them.
        EXPECT_EQ(BarnLightDescsForOmni(nullptr, omni, true), c.faces);
        ASSERT_EQ(BarnLightDescsForOmni(lights, omni, true), c.faces);
        // What the cone reaches lies in exactly one of the frustums.
        int seen = 0, inside = 0;
        CUniformRandomStreamImpl random(9);
        for (int i = 0; i < 1000; ++i) {
            const Vector direction = RandomUnitVector(random);
            // The omni light faces +X, so x is the cosine of the angle from its middle. Directions
            // outside the cone may be missed.
            if (direction.x < std::cos(c.outerAngle * kDegreesToRadians)) continue;
            ++inside;
            for (int j = 0; j < c.faces; ++j) {
                const Vector clip = BarnLightWorldToClip(lights[j].m_mToClipSpace, 5 * direction);
                seen += std::abs(clip.x) <= 1 && std::abs(clip.y) <= 1 && clip.z >= 0 && clip.z <= 1;
            }
        }
        // The cone of 30 degrees covers about 6.7 % of all directions, some 67 of the 1000, so 40
        // leaves room for chance.
        EXPECT_GT(inside, 40);
        EXPECT_EQ(seen, inside) << c.outerAngle;

        ASSERT_EQ(BarnLightDescsForOmni(lights, omni, false), 1);
        EXPECT_TRUE(lights[0].m_bLightInsideFrustum);
        // Inner and outer angle are equal here, so a plain 1 / difference of their cosines would
        // be infinite.
        EXPECT_TRUE(std::isfinite(lights[0].m_vAngleFade.y));
        EXPECT_NEAR(BarnLightMaxDistance(lights[0]), 100, 0.01f);
    }
}

TEST(BarnLight, FromEntityLights) {
    struct Case {
        EntityLightType_t type;
        bool cubeFaces;
        int count;
        Vector lit; // relative to the light
        float cone = 45;
    };
    // The light faces +Y. The place for the wide spot lights is about 73 degrees off that axis, so
    // a cone cut to 45 would miss it. The orthographic one is 200 off the axis, within half of the
    // default 512. Types without a light must give none.
    const Case cases[] = {
        {EntityLightType_t::Point, false, 1, {-10, 20, 30}},
        {EntityLightType_t::Point, true, 6, {10, 20, -30}},
        {EntityLightType_t::Directional, false, 1, {500, 600, 700}},
        {EntityLightType_t::Spot, false, 1, {0, 30, 5}},
        {EntityLightType_t::Spot, false, 1, {0, 30, 100}, 90},
        {EntityLightType_t::Spot, false, 1, {0, 30, 100}, 120},
        {EntityLightType_t::Orthographic, false, 1, {200, 30, -200}},
        {EntityLightType_t::None, false, 0, {}},
        {EntityLightType_t(5), false, 0, {}},
    };
    for (const Case& c : cases) {
        EntityLightDesc_t light = EntityLight(c.type);
        light.m_vPosition = {1000, 0, 0};
        light.m_vDirection = {0, 1, 0};
        light.m_flSourceSize = 2;
        light.m_flOuterConeAngle = c.cone;
        BarnLightDesc_t out[6];
        matrix3x4_t places[6];
        EXPECT_EQ(BarnLightDescsFromEntityLight(nullptr, nullptr, light, c.cubeFaces, 0), c.count);
        ASSERT_EQ(BarnLightDescsFromEntityLight(out, places, light, c.cubeFaces, 0), c.count);
        int seen = 0;
        for (int i = 0; i < c.count; ++i) {
            // The lights come out in their own space, with their place in a separate matrix; only
            // both together can be compared with places in the world.
            const BarnLightDesc_t placed = TransformBarnLightDesc(out[i], places[i]);
            const bool isDirectional = c.type == EntityLightType_t::Directional;
            const Vector clip =
                BarnLightWorldToClip(placed.m_mToClipSpace, c.lit + (isDirectional ? Vector() : light.m_vPosition));
            seen += std::abs(clip.x) <= 1 && std::abs(clip.y) <= 1 && clip.z >= 0 && clip.z <= 1;
            EXPECT_EQ(IsBarnLightGlobal(placed), isDirectional);
            // The source size of 2 has to arrive as a luminaire for each of the types.
            EXPECT_NE(placed.m_nLuminaireType, LuminaireType_t::PUNCTUAL);
        }
        // Even with six cube faces, just one frustum may contain the place.
        EXPECT_EQ(seen, c.count > 0) << int(c.type);
    }
}

TEST(BarnLight, InfinitelyFarLightsOnlyTurn) {
    BarnLightDesc_t light = Spot();
    light.m_vLightPosition = {1, 0, 0, 0};
    SetLuminaireDisk(light, 0.1f, 0.1f);
    matrix3x4_t move;
    AngleMatrixWithPosition({0, 90, 0}, {100, 200, 300}, move);
    const BarnLightDesc_t moved = TransformBarnLightDesc(light, move);
    // With w = 0 the position is a direction: the turn by 90 degrees takes +X to +Y, and the move
    // is left out. With w = 1 below, the move is added: 0, 1, 0 becomes 100, 201, 300.
    EXPECT_TRUE(Near(moved.m_vLightPosition, Vector4D{0, 1, 0, 0}));
    EXPECT_TRUE(Near(std::get<LuminaireDisk_t>(moved.m_Luminaire).m_vCenter, Vector{0, 1, 0}));
    light.m_vLightPosition.w = 1;
    EXPECT_TRUE(Near(TransformBarnLightDesc(light, move).m_vLightPosition, Vector4D{100, 201, 300, 1}));
}

TEST(EntityLight, AttenuationAndReach) {
    EntityLightDesc_t light = EntityLight(EntityLightType_t::Point);
    // A factor this small counts as no attenuation, so the light gets a constant one and its
    // colour stays.
    SetEntityLightAttenuation(light, 0.0005f, 0, 0);
    EXPECT_EQ(light.m_flConstantAttenuation, 1);
    EXPECT_EQ(light.m_vColor, Vector(1, 1, 1));
    SetEntityLightAttenuation(light, 1, 0, 0);
    // Quadratic attenuation divides by 100² at a distance of 100, so the colour is multiplied by
    // 10000 to make up for it.
    EXPECT_EQ(light.m_vColor, Vector(10000, 10000, 10000));

    for (float range : {1024.0f, 5.0f}) {
        EntityLightDesc_t fading = EntityLight(EntityLightType_t::Point);
        fading.m_flRange = range;
        FinalizeEntityLight(fading, 0.01f);
        // A colour of 1 falls to the threshold of 0.01 at a distance of 10. That shortens the
        // range of 1024 but must not lengthen the range of 5.
        EXPECT_NEAR(fading.m_flRange, std::min(range, 10.0f), 1e-4f);
        EXPECT_NEAR(fading.m_Bounds.m_vMaxBounds.z, fading.m_flRange, 1e-4f);
        EXPECT_EQ(fading.m_nFlags, 8u | 4u);
    }
    EntityLightDesc_t spot = EntityLight(EntityLightType_t::Spot);
    spot.m_flRange = 100;
    FinalizeEntityLight(spot, 0);
    // Inner and outer angle are both 45, so 1 / difference has no value and the scale falls back
    // to 1.
    EXPECT_EQ(spot.m_flConeScale, 1);
    // The tip is at x = 0 and the middle reaches 100; the rim at 45 degrees reaches 100 * sin 45 =
    // 70.71 to the sides.
    EXPECT_TRUE(spot.m_Bounds.IsEqualWithinTolerance({{0, -70.71f, -70.71f}, {100, 70.71f, 70.71f}}, 0.01f));
    EntityLightDesc_t sun = EntityLight(EntityLightType_t::Directional);
    FinalizeEntityLight(sun, 0);
    EXPECT_EQ(sun.m_Bounds, AABB_t({-16384, -16384, -16384}, {16384, 16384, 16384}));
    EntityLightDesc_t none;
    FinalizeEntityLight(none, 0);
    const Vector nowhere(FLT_MAX, FLT_MAX, FLT_MAX);
    EXPECT_EQ(none.m_Bounds, AABB_t(nowhere, nowhere));
}

// Follows random rays for 50 units, half of the views' far distance, and expects at least one of
// the light's cameras to see the place.
TEST(EntityLight, ViewsSeeWhatRaysReach) {
    CUniformRandomStreamImpl random(2);
    for (EntityLightType_t type :
         {EntityLightType_t::Point, EntityLightType_t::Spot, EntityLightType_t::Orthographic}) {
        EntityLightDesc_t light = EntityLight(type);
        light.m_vPosition = {5, 6, 7};
        FinalizeEntityLight(light, 0);
        CLightView views[6];
        const int count = EntityLightViews(light, 100, views);
        EXPECT_EQ(count, type == EntityLightType_t::Point ? 6 : 1);
        for (int i = 0; i < 200; ++i) {
            Vector origin, direction;
            ASSERT_TRUE(GenerateEntityLightRay(light,
                                               origin,
                                               direction,
                                               random.RandomFloat(0.001f, 0.999f),
                                               random.RandomFloat(0.001f, 0.999f),
                                               {},
                                               0));
            bool seen = false;
            for (int j = 0; j < count; ++j) {
                const Vector2D screen = views[j].WorldToScreen(origin + 50 * direction);
                // WorldToScreen also gives places behind a camera a position on the screen, so the
                // side is checked separately.
                const bool inFront = DotProduct(views[j].m_vForward, direction) > 0;
                seen |= inFront && std::abs(screen.x) <= 1 && std::abs(screen.y) <= 1;
            }
            ASSERT_TRUE(seen) << int(type);
        }
    }
    CLightView views[6];
    // A directional light has no place for a camera to stand, so it gets no views.
    EXPECT_EQ(EntityLightViews(EntityLight(EntityLightType_t::Directional), 0, views), 0);
}

TEST(EntityLight, ShadowTargets) {
    EntityLightDesc_t light = EntityLight(EntityLightType_t::Point);
    light.m_flSourceSize = 2;
    const Vector shaded{10, 0, 0};
    EXPECT_EQ(EntityLightShadowTarget(light, shaded, kNoJitter), Vector());
    // The middle of the random square is the middle of the source as the shaded point sees it, the
    // nearest place on the sphere.
    EXPECT_TRUE(Near(EntityLightShadowTarget(light, shaded, {0.5f, 0.5f}), Vector{2, 0, 0}));
    const Vector target = EntityLightShadowTarget(light, shaded, {0.9f, 0.2f});
    // Other numbers still land on the sphere, radius 2, and on the half that faces the shaded
    // point.
    EXPECT_NEAR(target.Length(), 2, 1e-4f);
    EXPECT_GT(target.x, 0);
    light.m_nType = EntityLightType_t::Orthographic;
    EXPECT_TRUE(Near(EntityLightShadowTarget(light, shaded, kNoJitter), Vector{0, 0, 0}));
    // The unit square is stretched to -1 to 1 first, so the middle of its left side lands on the
    // left end of the disk.
    EXPECT_TRUE(Near(SquareToConcentricDisc(0, 0.5f), Vector2D{-1, 0}));
}

TEST(LightView, DepthRunsFromNearToFar) {
    const CLightView view;
    // Distance, depth and reversed depth. The last is 10 / distance, so it is 0.1 at the far plane
    // and would reach 0 only at infinity.
    for (const auto& [x, depth, reversed] : {std::array{10.0f, 0.0f, 1.0f}, std::array{100.0f, 1.0f, 0.1f}}) {
        Vector clip;
        KMatrixTransformPointProjective(view.m_ViewProjection, {x, 0, 0}, clip);
        EXPECT_TRUE(Near(clip, Vector{0, 0, depth}));
        KMatrixTransformPointProjective(view.m_ReversedViewProjection, {x, 0, 0}, clip);
        EXPECT_TRUE(Near(clip, Vector{0, 0, reversed}));
    }
    // Checks the limit for an infinite far plane: a factor of -1 times the near distance, where a
    // plain division would give NaN.
    EXPECT_TRUE(Near(PerspectiveFromWindow(3, INFINITY, 90, 1, {})[2][3], -3.0f));

    CLightView ortho;
    ortho.m_flFov = CLightView::kOrthographic;
    ortho.m_flOrthoWidth = ortho.m_flOrthoHeight = 2;
    ortho.m_flZNear = 0, ortho.m_flZFar = 1;
    ortho.Update();
    // A size of 2 already spans -1 to 1, so x and y stay as they are; z only changes its sign,
    // because view z points back.
    EXPECT_TRUE(Near(ortho.m_Projection, KMatrix{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1, 0}, {0, 0, 0, 1}}}));
}

// Sets up one camera from angles, from the axes these gave and from its finished matrices, then
// compares matrices, frustum planes and rays. SetFromMatrices has to find the 70 degrees again by
// itself.
TEST(LightView, AllWaysToSetOneUpAgree) {
    CLightView view, fromAxes, fromMatrices;
    view.m_vOrigin = {1, 2, 3};
    view.m_angAngles = {10, 20, 30};
    view.m_flFov = 70;
    view.Update();
    fromAxes.SetupPerspective(view.m_vOrigin, 10, 100, 70, 1, view.m_vForward, view.m_vLeft, view.m_vUp);
    fromMatrices.SetFromMatrices(view.m_WorldToView, view.m_Projection);
    for (const CLightView* other : {&fromAxes, &fromMatrices}) {
        EXPECT_TRUE(Near(other->m_ViewProjection, view.m_ViewProjection, 1e-4f));
        EXPECT_TRUE(Near(other->m_vOrigin, view.m_vOrigin));
        EXPECT_NEAR(other->m_flFov, 70, 0.01f);
        // All but the near plane, which a view from angles puts elsewhere.
        FrustumPlanes_t expected, planes;
        SimdFrustumToPlanes(view.m_Frustum, expected);
        SimdFrustumToPlanes(other->m_Frustum, planes);
        for (int i : {0, 1, 2, 3, 5}) EXPECT_TRUE(Near(planes.planes[i], expected.planes[i], 0.01f)) << i;

        const Vector point = view.m_vOrigin + 40 * view.m_vForward + 10 * view.m_vLeft;
        Vector origin, direction;
        other->ScreenToRay(other->WorldToScreen(point), origin, direction);
        // The cross product with a direction of length 1 is the distance of the point from the
        // ray, so the way to the screen and back must lead through the point.
        EXPECT_NEAR(CrossProduct(point - origin, direction).Length(), 0, 1e-3f);
    }
    fromMatrices.SetFromMatrices({}, KMatrix{{{0.5f, 0, 0, 0}, {0, 0.25f, 0, 0}, {0, 0, -0.01f, 0}, {0, 0, 0, 1}}});
    // The edges of this projection are parallel, so it must be recognised as orthographic. Clip y
    // is 0.25 * y, so -1 to 1 spans 2 / 0.25 = 8.
    EXPECT_EQ(fromMatrices.m_flFov, CLightView::kOrthographic);
    EXPECT_NEAR(fromMatrices.m_flOrthoHeight, 8, 1e-4f);
}
