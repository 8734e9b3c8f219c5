/*
 * Combines the locators that an evaluation made with the user's edits. The edit is looked up by
 * element path and then by name, and passed to the locator, which adds the difference to its own
 * values; a null edit leaves them as they are. Keys identify a locator by the same path and name.
 */
#include "smartprops/locator.h"

#include "morv0/hash.h"
#include "morv0/text.h"

CTransform SmartPropLocator_t::GetTransform(const SmartPropLocatorConfig_t* config) const {
    if (!config) return baseTransform;
    CTransform delta = config->m_DeltaTransform;
    // A forbidden part of the edit is only ignored here and stays in the configuration.
    if (!(flags & LOCATOR_ALLOW_TRANSLATION)) delta.position = {};
    if (!(flags & LOCATOR_ALLOW_ROTATION)) delta.orientation = {};
    if (!(flags & LOCATOR_ALLOW_SCALE)) delta.scale = 1;
    return ConcatCTransforms(baseTransform, delta);
}

void SmartPropLocator_t::GetExtents(const SmartPropLocatorConfig_t* config, Vector& min, Vector& max) const {
    min = extentsMin + (config ? config->m_vDeltaMin : Vector());
    max = extentsMax + (config ? config->m_vDeltaMax : Vector());
    for (int axis = 0; axis < 3; ++axis) {
        const float lower = limitsMin[axis], upper = limitsMax[axis];
        // Equal or reversed limits mean that the axis has none. With limits 0 and 64, a maximum of
        // 50 edited by 30 gives 80 and ends up as 64.
        if (!(lower < upper)) continue;
        for (Vector* corner : {&min, &max}) {
            float& value = (*corner)[axis];
            value = value >= lower ? std::min(value, upper) : lower; // also for what is no number
        }
    }
}

const SmartPropLocatorConfig_t* FindLocatorConfig(const CSmartPropElementConfigs& configs,
                                                  const SmartPropLocator_t& locator) {
    const SmartPropElementConfig_t* element = configs.Find(locator.elementPath);
    return element ? element->FindLocatorConfig(locator.name) : nullptr;
}

bool SmartPropLocatorKey_t::operator==(const SmartPropLocatorKey_t& other) const {
    return elementPath == other.elementPath && K_stricmp_fast(name, other.name) == 0;
}

size_t SmartPropLocatorKey_t::Hash::operator()(const SmartPropLocatorKey_t& key) const {
    // Names that differ in letter case are equal keys, so they must also have equal hashes.
    return MurmurHash2LowerCase(key.name) + SmartPropElementPathHash()(key.elementPath);
}
