#pragma once
// Handles that a placed smart prop offers in the map: places to move, boxes to size and angles to turn.
//
// An evaluation makes a record for each. What a user drags is kept as a difference to the record, in the element's
// configuration (instancedata.h), and is applied by the next evaluation.

#include "smartprops/instancedata.h"

enum class SmartPropLocatorType_t : int32_t { LOCATOR = 1, SIZER, ROTATOR };

enum SmartPropLocatorFlags_t : uint32_t {
    // Of a LOCATOR
    LOCATOR_EDITABLE = 0x1,
    LOCATOR_ALLOW_TRANSLATION = 0x2,
    LOCATOR_ALLOW_ROTATION = 0x4,
    LOCATOR_ALLOW_SCALE = 0x8,
    // Of a SIZER; the bits for y and z follow those for x.
    SIZER_DISPLAY_MODEL = 0x1,
    SIZER_MIN_X = 0x10,
    SIZER_MAX_X = 0x80,
    // Of a ROTATOR
    ROTATOR_ANGLE = 0x400,
    ROTATOR_LIMITS = 0x800,
};

struct SmartPropLocator_t {
    SmartPropElementPath_t elementPath;
    CUtlString name; // in any letter case; unique within the element
    SmartPropLocatorType_t type = SmartPropLocatorType_t::LOCATOR;
    uint32_t flags = 0;
    float size = 1; // of what is displayed
    float snappingIncrement = 0;
    CTransform baseTransform;
    Vector extentsMin, extentsMax; // of a box; the range of an angle in x
    Vector limitsMin, limitsMax;   // for the extents, on each axis where the minimum is the smaller one
    float value = 0;

    // As the user left it. `config` is null for a locator that was never edited.
    CTransform GetTransform(const SmartPropLocatorConfig_t* config) const; // without the edits that the flags forbid
    void GetExtents(const SmartPropLocatorConfig_t* config, Vector& min, Vector& max) const;
    float GetValue(const SmartPropLocatorConfig_t* config) const {
        return value + (config ? config->m_flDeltaValue : 0);
    }
};

// What tells locators apart, for hash tables. It names texts that must stay.
struct SmartPropLocatorKey_t {
    const SmartPropElementPath_t& elementPath;
    const CUtlString& name;

    bool operator==(const SmartPropLocatorKey_t& other) const;
    struct Hash {
        size_t operator()(const SmartPropLocatorKey_t& key) const;
    };
};

// The user's edit of a locator, or null.
const SmartPropLocatorConfig_t* FindLocatorConfig(const CSmartPropElementConfigs& configs,
                                                  const SmartPropLocator_t& locator);
