/*
 * Declares an element that spreads a random number of instances over a circle or a sphere and can
 * turn each one to face away from the middle. Evaluate settles the count and the plane and handles
 * the instances, while the virtual GeneratePositions supplies the positions, so a derived class
 * can change the arrangement alone. An override has to return at least count positions, as
 * Evaluate reads that many by index.
 */
#pragma once
// Evaluates its children at many places around its own.

#include "smartprops/element.h"

#include <vector>

// For each position the inherited group's Evaluate runs with the state's transform moved there, so
// all the children share one place.
class CSmartPropElement_PlaceInSphere : public CSmartPropElement_Group {
public:
    // A drawn count of 0 or less places nothing. m_flRandomness is read only for the regular
    // distribution. m_vPlaneUpDirection matters for spheres too when instances are aligned, as it
    // gives the axis for those that turn right round.
    FIELDS(CSmartPropElement_PlaceInSphere)
    FIELD(CSmartPropAttributeRadiusPlacementMode, m_PlacementMode, SmartPropRadiusPlacementMode_t::SPHERE,
          .help = "Specifies how the positions are computed based on the radius.")
    FIELD(CSmartPropAttributeDistributionMode, m_DistributionMode, SmartPropDistributionMode_t::RANDOM,
          .help = "Specifies the method to be used to distribute.")
    FIELD(CSmartPropAttributeFloat, m_flRandomness, {},
          .help = "0 to 1 value indicating the amout of random offset that should be applied to the reguluarly spaced "
                  "positions",
          .metadata = {{"MPropertySuppressExpr", "m_DistributionMode == RANDOM"}})
    FIELD(CSmartPropAttributeVector, m_vPlaneUpDirection, Vector(0, 0, 1),
          .help = "Vector up direction of the plane of the circle. This in the local space of the current element.",
          .metadata = {{"MPropertySuppressExpr", "m_PlacementMode == SPHERE"}})
    FIELD(CSmartPropAttributeInt, m_nCountMin, 1,
          .help = "Minimum number of instances of this object and its children to be placed.")
    FIELD(CSmartPropAttributeInt, m_nCountMax, 1,
          .help = "Maximum number of instances of this object and its children to be placed.")
    FIELD(CSmartPropAttributeFloat, m_flPositionRadiusInner, {},
          .help = "Inner radius from the placement position where the model can appear.")
    FIELD(CSmartPropAttributeFloat, m_flPositionRadiusOuter, {},
          .help = "Outer radius from the placement position where the model can appear.")
    FIELD(CSmartPropAttributeBool, m_bAlignOrientation, {},
          .help = "Align the initial orientation of each placed object based on it position on the sphere or circle.")
    FIELD(CSmartPropAttributeVector, m_vAlignDirection, Vector(0, 0, 1),
          .help = "Vector in the local space of the child element to be aligned with sphere or circle",
          .metadata = {{"MPropertyReadonlyExpr", "m_bAlignOrientation == false"}})
    END_FIELDS

    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override;

protected:
    // Around the element, in its own space. The rotation leads to the plane of circles.
    virtual std::vector<Vector> GeneratePositions(CSmartPropEvaluationContext& context, const Quaternion& plane,
                                                  int count) const;
};
