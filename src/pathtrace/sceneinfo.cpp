/*
 * Collects a scene for a light baker in public members: bounds and materials of an environment,
 * lights with the boxes they reach, a picture of the sky, and cookies. ApplySkyAmbientBounce reads
 * the lights, the sky colours, the picture and its transform, then changes the picture and the
 * lower colour, so it belongs after all of them and is meant to run once. LoadLightCookies goes
 * through the lights added so far.
 */
#include "pathtrace/sceneinfo.h"

#include "bitmap/convertimage.h"
#include "compiledtexture.h"
#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "mathlib/kmatrix.h"
#include "morv0/logging.h"
#include "morv0/mathfn.h"
#include "pathtrace/imagelog.h"
#include "pathtrace/skytexture.h"

#include <cfloat>

// Needs both a position with w 0, which is a direction, and a box that spans the world on all
// three axes. A light with w 0 whose box ends at 5000 on one axis is not directional.
bool PathTraceLight_t::IsDirectional() const {
    constexpr float kWholeWorld = 16383;
    if (desc.m_vLightPosition.w != 0) return false;
    for (int axis = 0; axis < 3; ++axis)
        if (!(volumeMin[axis] <= -kWholeWorld && volumeMax[axis] >= kWholeWorld)) return false;
    return true;
}

void CPathTraceSceneInfoBase::SetRayTracingEnvironment(const RayTracingEnvironment* environment) {
    // The pointer alone is stored, so the environment has to outlive its use here. Null drops the
    // environment and the materials but leaves centre, diagonal and bounds as they were.
    m_pEnvironment = environment;
    m_Materials.RemoveAllMaterials();
    if (!environment) return;
    const Vector &mins = environment->m_vecMinBound, &maxs = environment->m_vecMaxBound;
    m_vSceneCenter = (mins + maxs) * 0.5f;
    m_flSceneDiagonal = (maxs - mins).Length();
    // True while the bounds are still empty, with the minimum above the maximum. Bounds that were
    // set by the caller or by an earlier environment stay, unlike the centre and the diagonal.
    if (!(m_vBoundsMax.x >= m_vBoundsMin.x)) m_vBoundsMin = mins, m_vBoundsMax = maxs;
    if (!g_pMaterialSystem2) Warning("Light is baked with black materials: this host has no material system\n");
    m_Materials.AddEnvironmentMaterials(*environment);
}

void CPathTraceSceneInfoBase::AddLight(const BarnLightDesc_t& light, uint8_t mode, uint8_t shadowIndex) {
    if (mode == 0) return;
    PathTraceLight_t record;
    record.desc = light;
    record.mode = mode;
    // The box starts inside out, so that the first corner replaces both ends.
    record.volumeMin = {FLT_MAX, FLT_MAX, FLT_MAX};
    record.volumeMax = -record.volumeMin;
    // The bits of `corner` choose the side on x, y and z: 5 is (1, -1, 1). The eight corners of
    // the clip space cube, brought into the world, span the box.
    for (int corner = 0; corner < 8; ++corner) {
        const Vector inClipSpace{corner & 1 ? 1.0f : -1.0f, corner & 2 ? 1.0f : -1.0f, corner & 4 ? 1.0f : -1.0f};
        const Vector inWorld = KMatrixTransformPointProjective(light.m_mFromClipSpace, inClipSpace);
        record.volumeMin = VectorMin(record.volumeMin, inWorld);
        record.volumeMax = VectorMax(record.volumeMax, inWorld);
    }
    // Lights that share an index are numbered in the order they are added: three with index 2 get
    // 0, 1 and 2. An index of 8 or more leaves both fields at PATHTRACE_NO_SHADOW_INDEX.
    if (shadowIndex < m_ShadowIndexCounts.size()) {
        record.shadowIndex = shadowIndex;
        record.shadowOrder = m_ShadowIndexCounts[shadowIndex]++;
    }
    m_Lights.push_back(std::move(record));
}

void CPathTraceSceneInfoBase::SetAmbientOcclusion(uint8_t mode, float value0, float value1, float value2,
                                                  uint8_t flag) {
    m_nAmbientOcclusionMode = mode;
    m_AmbientOcclusionValues = {value0, value1, value2};
    m_nAmbientOcclusionFlag = flag;
}

// --- Sky ---

bool CPathTraceSceneInfoBase::LoadSky(TextView name, float sunThreshold) {
    constexpr int kSizeLimit = 256;
    // Replaces the former picture even when loading fails, and with it any scaling or bounce
    // applied to that.
    m_Sky = LoadSkyTexture(name, sunThreshold, kSizeLimit);
    return m_Sky.has_value();
}

void CPathTraceSceneInfoBase::ScaleSkyColor(const Vector& scale) {
    if (!m_Sky) return;
    for (int channel = 0; channel < 3; ++channel)
        for (int y = 0; y < m_Sky->GetRows(); ++y)
            for (float& value : std::span(m_Sky->RowPointer<float>(channel, y), size_t(m_Sky->GetColumns())))
                value *= scale[channel];
}

// The light of the sky on level ground.
static Vector GetLightFromAbove(const FloatBitMap_t& sky, const matrix3x4_t& skyToWorld) {
    constexpr int kSamples = 512; // in each of two directions, denser where light counts more
    constexpr float kTurn = 6.28318531f, kPi = 3.14159265f;
    double sum[3] = {};
    for (int i = 0; i < kSamples; ++i) {
        // Points spread evenly over a disc and lifted onto the half sphere above it are as dense
        // as the cosine to the vertical, which is how level ground weighs light. The plain mean is
        // therefore the answer: a sky of 1 everywhere gives 1. The first ring has u = 1/1024, so r
        // = 0.03125 and up = 0.9995.
        const float u = (float(i) + 0.5f) / kSamples, r = std::sqrt(u), up = std::sqrt(1 - u);
        for (int j = 0; j < kSamples; ++j) {
            float sine, cosine;
            K_sincosf(kTurn * (float(j) + 0.5f) / kSamples, &sine, &cosine);
            const Vector inSky = skyToWorld.InverseRotateVector({r * cosine, r * sine, up});
            // The reverse of GetSkyDirection: the angle becomes a turn from 0 to 1, and columns
            // run against it.
            float turn = K_atan2f(inSky.y, inSky.x) / kTurn;
            if (turn < 0) turn += 1;
            // Both places stay between 0.5 and the size less 0.5, within the picture. The clamp
            // keeps a z that rounding took past 1 from making the arc cosine NaN.
            const float x = float(sky.GetColumns() - 1) * (1 - turn) + 0.5f;
            const float y = float(sky.GetRows() - 1) * K_acosf(std::clamp(inSky.z, -1.0f, 1.0f)) / kPi + 0.5f;
            for (int channel = 0; channel < 3; ++channel)
                sum[channel] += sky.SampleFloatAttrBilinear(x, y, channel, true);
        }
    }
    constexpr double kShare = 1.0 / (kSamples * kSamples);
    return {float(sum[0] * kShare), float(sum[1] * kShare), float(sum[2] * kShare)};
}

void CPathTraceSceneInfoBase::ApplySkyAmbientBounce(const Vector4D& bounce) {
    const float fraction = bounce.w;
    // Written so that NaN leaves too, besides zero and negative fractions.
    if (!(fraction > 0)) return;
    Vector light = m_vSkyColorUpper;
    // For a directional light the position is the direction towards it, so z is the cosine on
    // level ground. One below the horizon adds nothing.
    for (const PathTraceLight_t& record : m_Lights)
        if ((record.mode & PATHTRACE_BOUNCE) && record.IsDirectional())
            light += record.desc.m_vColor * std::max(0.0f, record.desc.m_vLightPosition.z);
    if (m_Sky) {
        // Has to come before the loop below, which darkens the picture that is measured here.
        light += GetLightFromAbove(*m_Sky, m_SkyTransform);
        const int width = m_Sky->GetColumns(), height = m_Sky->GetRows();
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                if (m_SkyTransform.RotateVector(GetSkyDirection(x, y, width, height)).z <= 0)
                    for (int channel = 0; channel < 3; ++channel)
                        m_Sky->RowPointer<float>(channel, y)[x] *= std::max(1 - fraction, 0.0f);
    }
    // The picture's lower half was just dimmed; the light from the ground goes into this colour
    // instead. With fraction 0.25, a lower colour of 0.4, a ground of 0.5 and light of 2, it is
    // 0.4 * 0.75 + 0.5 * 2 * 0.25 = 0.55.
    m_vSkyColorLower = m_vSkyColorLower * (1 - fraction) + bounce.XYZ() * light * fraction;
}

// --- Cookies ---

void CPathTraceSceneInfoBase::LoadLightCookies() {
    for (const PathTraceLight_t& light : m_Lights) {
        const int32_t cookie = light.desc.m_nCookie;
        // -1 means no cookie. Lights that share a number share one bitmap, but a cookie that
        // failed isn't noted and is tried again for the next light.
        if (cookie == -1 || m_Cookies.contains(cookie)) continue;
        if (!g_pSceneSystem) {
            Warning("Lights are baked without their cookies: this host has no scene system\n");
            return;
        }
        const ResourceBinding_t* texture = g_pSceneSystem->GetLightCookieTexture(cookie);
        if (!texture) continue;
        const std::string fileName = GetCompiledFileName(texture);
        const auto source = ReadCompiledTexture(texture);
        // Empty without a source; the test below then stops before it touches the source.
        std::vector<uint8_t> pixels(source ? size_t(source->width) * source->height * 4 : 0);
        if (!source || !ImageLoader::ConvertImage(source->GetFace(0).data(),
                                                  source->format,
                                                  pixels.data(),
                                                  IMAGE_FORMAT_RGBA8888,
                                                  source->width,
                                                  source->height)) {
            Warning("The light cookie %s can't be loaded\n", fileName.c_str());
            continue;
        }
        FloatBitMap_t bitmap(source->width, source->height, 1, FloatBitMap_t::ALL_CHANNELS);
        bitmap.LoadFromBuffer(pixels.data(), pixels.size(), IMAGE_FORMAT_RGBA8888, 2);
        if (LoggingSystem_IsChannelEnabled(LOG_GENERAL, LogSeverity::Message)) {
            // Has to live until Msg returns, as listeners fetch the picture during the call. The
            // channel is checked first to spare building a picture that nobody gets.
            const ImageLogAttachment attachment(BuildImageLogAttachment({}, bitmap, 1));
            Msg("CPathTraceSceneInfoBase - Loaded light cookie %s\n", fileName.c_str());
        }
        m_Cookies.emplace(cookie, std::move(bitmap));
    }
}
