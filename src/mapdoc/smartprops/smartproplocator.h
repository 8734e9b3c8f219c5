#pragma once
// What a user takes hold of to change a placed smart prop: a place, the sides of a box, or an angle.

#include "mapdoc/locators/locator.h"
#include "smartprops/locator.h"

class CMapSmartPropLocator : public CMapLocator {
public:
    CMapSmartPropLocator() { m_ScaleMode = ScaleMode::Uniform; }

    FIELDS(CMapSmartPropLocator)
    // What the definition says. Together, path and name are the key.
    FIELD(SmartPropElementPath_t, m_ElementPath)
    FIELD(CUtlString, m_LocatorName)
    FIELD(int32_t, m_nLocatorType) // SmartPropLocatorType_t
    FIELD(uint32_t, m_nLocatorFlags)
    // What the user changes. A range of angles has its ends in x.
    FIELD(Vector, m_vExtentsMin, {}, .key = "extentsMin", .label = "Minimum",
          .state = STATE(self.m_nLocatorFlags & BOX_HANDLES ? Editable : Hidden))
    FIELD(Vector, m_vExtentsMax, {}, .key = "extentsMax", .label = "Maximum",
          .state = STATE(self.m_nLocatorFlags & BOX_HANDLES ? Editable : Hidden))
    FIELD(float, m_flEditValue, 0, .key = "editValue", .label = "Value",
          .state = STATE(self.m_nLocatorFlags & ROTATOR_ANGLE ? Editable : Hidden))
    FIELD(float, m_flDisplayScale, 1, .key = "displayScale", .label = "Display Scale", .hidden = true)
    FIELD(float, m_flSnappingIncrement, 0, .key = "snapangle", .label = "Snap Angle", .hidden = true)
    END_FIELDS
    static constexpr uint32_t BOX_HANDLES = 0x3f0;

    void Reset(); // as the definition has it
    bool Allows(uint32_t flag) const { return m_nLocatorFlags & flag; }

    bool CanClone() const override { return false; } // copies of the smart prop make their own
    CUtlString GetDisplayName() const override;
    const char* GetDisplayModel() const override;
    float GetDisplayScale() const override { return m_flDisplayScale; }
    uint32_t GetHiddenFields() const override;
    void CreateHelpers() override;
};
