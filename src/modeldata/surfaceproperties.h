/*
 * Declares a tree of plain data: a list owns surface properties, and each of those embeds one
 * group for physics, one for sound names and one for sound parameters. Fields carry a default and
 * a key, which is often spelled differently from the member. The two hashes are the only fields
 * without a key of their own.
 */
#pragma once
// How surfaces behave in physics and what they sound like. Models name them, or keep a hash of the name.

#include "schemalib/decl.h"

// Everything defaults to 0 except the thickness, which is 0.1.
struct CPhysSurfacePropertiesPhysics {
    FIELDS(CPhysSurfacePropertiesPhysics)
    FIELD(float, m_friction, 0, .key = "friction")
    FIELD(float, m_elasticity, 0, .key = "elasticity")
    FIELD(float, m_density, 0, .key = "density")
    FIELD(float, m_thickness, 0.1f, .key = "thickness")
    FIELD(float, m_softContactFrequency, 0, .key = "softcontactfrequency")
    FIELD(float, m_softContactDampingRatio, 0, .key = "softcontactdampingratio")
    FIELD(float, m_wheelDrag, 0, .key = "wheeldrag")
    END_FIELDS
};

// Some keys share little with their members: m_hardVelocityThreshold has "audioHardMinVelocity"
// and m_roughThreshold has "scrapeRoughThreshold". Renaming a member therefore must not touch its
// key.
struct CPhysSurfacePropertiesAudio {
    FIELDS(CPhysSurfacePropertiesAudio)
    FIELD(float, m_reflectivity, 0, .key = "audioreflectivity")
    FIELD(float, m_hardnessFactor, 0, .key = "audiohardnessfactor")
    FIELD(float, m_roughnessFactor, 0, .key = "audioroughnessfactor")
    FIELD(float, m_roughThreshold, 0, .key = "scrapeRoughThreshold")
    FIELD(float, m_hardThreshold, 0, .key = "impactHardThreshold")
    FIELD(float, m_hardVelocityThreshold, 0, .key = "audioHardMinVelocity")
    FIELD(float, m_flStaticImpactVolume, 0, .key = "staticImpactVolume")
    FIELD(float, m_flOcclusionFactor, 0, .key = "occlusionFactor")
    END_FIELDS
};

struct CPhysSurfacePropertiesSoundNames {
    FIELDS(CPhysSurfacePropertiesSoundNames)
    FIELD(CUtlString, m_impactSoft, {}, .key = "impactsoft")
    FIELD(CUtlString, m_impactHard, {}, .key = "impacthard")
    FIELD(CUtlString, m_scrapeSmooth, {}, .key = "scrapesmooth")
    FIELD(CUtlString, m_scrapeRough, {}, .key = "scraperough")
    FIELD(CUtlString, m_bulletImpact, {}, .key = "bulletimpact")
    FIELD(CUtlString, m_rolling, {}, .key = "rolling")
    FIELD(CUtlString, m_break, {}, .key = "break")
    FIELD(CUtlString, m_strain, {}, .key = "strain")
    END_FIELDS
};

// The groups are held by value, so a surface property always has all three, with their defaults
// where nothing was set.
struct CPhysSurfaceProperties {
    FIELDS(CPhysSurfaceProperties)
    FIELD(CUtlString, m_name, {}, .key = "surfacePropertyName")
    FIELD(uint32_t, m_nameHash)
    FIELD(uint32_t, m_baseNameHash) // of the surface property that this one is based on
    FIELD(bool, m_bHidden, false, .key = "hidden")
    FIELD(CUtlString, m_description, {}, .key = "description")
    FIELD(CPhysSurfacePropertiesPhysics, m_physics, {}, .key = "physics")
    FIELD(CPhysSurfacePropertiesSoundNames, m_audioSounds, {}, .key = "audiosounds")
    FIELD(CPhysSurfacePropertiesAudio, m_audioParams, {}, .key = "audioparams")
    END_FIELDS
};

// The list holds pointers, so a surface property keeps its address when the list grows, and goes
// away with its entry.
struct CKPhysXSurfacePropertiesList {
    FIELDS(CKPhysXSurfacePropertiesList)
    FIELD(CUtlVector<std::unique_ptr<CPhysSurfaceProperties>>, m_surfacePropertiesList, {},
          .key = "SurfacePropertiesList")
    END_FIELDS
};
