// Operations that give the user of a placed smart prop something to drag. What the user did is kept with the smart prop
// and applied here.

#include "smartprops/context.h"
#include "smartprops/frames.h"

// Turns what the user dragged on a placed smart prop into changes of the evaluation. Each Apply
// registers a handle through context.AddLocator and reads the user's edit of it with
// context.GetLocatorConfig. The result goes into the current transform, into variables, or into
// both. The rotator and the sizer describe their handle fully before they read its value, and
// write neither transform nor variables when they get no handle. Apply returns false on each path,
// so a manipulator doesn't stop its element.
#define MANIPULATOR(Class, name, description)                                                                          \
    CLASS(Class,                                                                                                       \
          CSmartPropTransformOperation,                                                                                \
          .label = name,                                                                                               \
          .help = description,                                                                                         \
          .metadata = {{"MKDataClassGroup", "Manipulators"}})

// Marks a named frame at the current transform or at an offset from it. Only a configurable
// locator feeds the user's edit back into the transform; a fixed one leaves the element where it
// was, apart from rounding.
struct CSmartPropOperation_CreateLocator : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_CreateLocator)
    FIELD(CUtlString, m_LocatorName, {}, .label = "Name",
          .help = "Name of the locator. This can be used to reference the locator in this element or its children. If "
                  "the locator is configurable, the locator will be identified by this name in Tolmer.",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Locator )"}})
    FIELD(CSmartPropAttributeVector, m_vOffset, {},
          .help = "Offset of the locator relative to the current transform. This allows the locator to be created at "
                  "an offset location without applying that offset to the current transform.")
    FIELD(CSmartPropAttributeFloat, m_flDisplayScale, 1, .help = "Scale to apply only to the locator model")
    FIELD(CSmartPropAttributeBool, m_bConfigurable, true,
          .help = "Controls whether or not the locator can be edited in a smart prop configuration. If enabled an "
                  "editable locator will appear when the smart prop is placed in Tolmer. Any changes to that locator "
                  "will modify the current transform.")
    FIELD(CSmartPropAttributeBool, m_bAllowTranslation, true, .group = "Configuration",
          .metadata = {{"MPropertyReadonlyExpr", "m_bConfigurable == false"}})
    FIELD(CSmartPropAttributeBool, m_bAllowRotation, true, .group = "Configuration",
          .metadata = {{"MPropertyReadonlyExpr", "m_bConfigurable == false"}})
    FIELD(CSmartPropAttributeBool, m_bAllowScale, {},
          .help = "Controls whether or not the configuration of the locator can include scale. If enabled scale can be "
                  "applied to the editable locator in Tolmer. If disabled the scale will not be editable and the "
                  "current scale will be used.",
          .group = "Configuration", .metadata = {{"MPropertyReadonlyExpr", "m_bConfigurable == false"}})
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override;
    // Gives the name without evaluating anything, which works because the name is a plain string
    // and not an attribute that needs a context.
    void GetLocatorNames(CUtlVector<CUtlString>& names) const override { names.push_back(m_LocatorName); }
};
MANIPULATOR(CSmartPropOperation_CreateLocator, "Create Locator",
            "Create a locator with the current transform. The locator may optionally be configurable, so that its "
            "transform can be modified in Tolmer.")

bool CSmartPropOperation_CreateLocator::Apply(CSmartPropEvaluationContext& context) const {
    // A reference into the state, so each assignment below takes effect at once. AddLocator is
    // given no transform; the offset therefore goes into the state before that call and comes out
    // again at the end.
    CTransform& transform = context.m_State.transform;
    const Vector offset = m_vOffset.GetVector(context);
    // The way back at the end uses the frame as edited, not this one. Take an element at the
    // origin, unturned and at scale 1, with offset (10, 0, 0): the locator stands at (10, 0, 0),
    // and if the user turns it by 90 degrees about up, the element ends at (10, -10, 0).
    if (offset != Vector()) transform.position = transform.TransformPoint(offset);

    // Stays 0 for a fixed locator. The permissions are read only for an editable one, so they
    // can't make flags nonzero by themselves.
    uint32_t flags = 0;
    if (m_bConfigurable.GetBool(context)) {
        flags |= LOCATOR_EDITABLE;
        if (m_bAllowTranslation.GetBool(context)) flags |= LOCATOR_ALLOW_TRANSLATION;
        if (m_bAllowRotation.GetBool(context)) flags |= LOCATOR_ALLOW_ROTATION;
        if (m_bAllowScale.GetBool(context)) flags |= LOCATOR_ALLOW_SCALE;
    }
    SmartPropLocator_t* locator = context.AddLocator(SmartPropLocatorType_t::LOCATOR, m_LocatorName, flags);
    // Nonzero flags mean the locator is editable here. A fixed locator keeps the transform as it
    // is and also keeps the size it was created with, as m_flDisplayScale is not read for it.
    if (locator && flags) {
        // Replaces position, orientation and scale together, so operations that follow build on
        // the edited frame.
        transform = locator->GetTransform(&context.GetLocatorConfig(*locator));
        locator->size = m_flDisplayScale.GetFloat(context);
    }
    // So the user's edit turns the element about the locator.
    if (offset != Vector()) transform.position = transform.TransformPoint(-offset);
    return false;
}

// Lets the user turn one angle about an axis. The angle has two independent uses: it can turn the
// current transform, and it can be written to a variable for other parts of the smart prop to
// read.
struct CSmartPropOperation_CreateRotator : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_CreateRotator)
    FIELD(CUtlString, m_Name, {}, .label = "Name",
          .help = "Name used to identify the rotator. Must be unique within the parent element.")
    FIELD(CSmartPropAttributeVector, m_vRotationAxis, Vector(0, 0, 1),
          .help = "Axis around which the rotation will occur")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpace, SmartPropSpace_t::ELEMENT,
          .help = "Coordinate space the axis of rotation is specified in.")
    FIELD(CSmartPropAttributeFloat, m_flDisplayRadius, 16,
          .help = "Radius at which the rotator handle should be displayed.")
    FIELD(CSmartPropAttributeBool, m_bApplyToCurrentTrasnform, true,
          .help = "Should the rotation be applied to the current transform.")
    FIELD(CSmartPropAttributeFloat, m_flSnappingIncrement, {},
          .help = "Specifies the number of degrees the rotation should snap to. If set to 0, then the rotation "
                  "snapping will be controlled by the rotation snapping in Tolmer.")
    FIELD(
        CSmartPropAttributeBool, m_bEnforceLimits, {}, .label = "Enforce Limits",
        .help = "If enabled, the minimum and maximum rotation angles will be used to limit the range of the rotation.")
    FIELD(CSmartPropAttributeFloat, m_flMinAngle, {}, .label = "Minimum Angle",
          .help = "Specifies the minimum angle limit in degrees",
          .metadata = {{"MPropertyReadonlyExpr", "m_bEnforceLimits == false"}})
    FIELD(CSmartPropAttributeFloat, m_flMaxAngle, {},
          .metadata = {{"MPropertyReadonlyExpr", "m_bEnforceLimits == false"}})
    FIELD(CUtlString, m_OutputVariable, {},
          .help = "Specifies a float variable to which the rotation value should be output. The variable only receives "
                  "the rotation around the axis, the axis of rotation does not affect this output.",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override;
};
MANIPULATOR(
    CSmartPropOperation_CreateRotator, "Create Rotator",
    "Create a rotator that will be displayed at the current location, allowing the user to manipulate a rotation "
    "around an axis. The rotation value can be applied to the current transform as well as saved to a variable.")

bool CSmartPropOperation_CreateRotator::Apply(CSmartPropEvaluationContext& context) const {
    // The flag only says that the limits are in force; the limit values themselves are stored
    // below in either case.
    const uint32_t flags = ROTATOR_ANGLE | (m_bEnforceLimits.GetBool(context) ? uint32_t(ROTATOR_LIMITS) : 0);
    SmartPropLocator_t* locator = context.AddLocator(SmartPropLocatorType_t::ROTATOR, m_Name, flags);
    // Leaves the output variable with the value it had before.
    if (!locator) return false;

    const Vector up(0, 0, 1);
    Vector axis = VectorNormalized(m_vRotationAxis.GetVector(context));
    // An axis of no length gives no direction to build a basis from, so up takes its place.
    if (axis == Vector()) axis = up;
    const SmartPropSpace_t space = m_CoordinateSpace.GetEnumValue(context);
    // ConvertDirection takes the target space first and the source space second.
    const Vector forward = context.ConvertDirection(SmartPropSpace_t::WORLD, space, axis);
    // The perpendicular is chosen in the axis's own space and then converted like the axis. The
    // handle's zero position thus turns along with that space instead of staying fixed in the
    // world.
    const Vector side = context.ConvertDirection(SmartPropSpace_t::WORLD, space, MakePerpendicular(up, axis));
    // The handle's forward is the rotation axis and side serves as its up. Up cross forward gives
    // left, as z cross x gives y; with the operands swapped the basis would be mirrored.
    locator->baseTransform =
        TransformFromBasis(forward, CrossProduct(side, forward), side, context.m_State.transform.position);

    const float minAngle = m_flMinAngle.GetFloat(context), maxAngle = m_flMaxAngle.GetFloat(context);
    // The two angles may come in either order: a minimum of 90 and a maximum of -45 are stored as
    // -45 to 90.
    locator->extentsMin.x = std::min(minAngle, maxAngle);
    locator->extentsMax.x = std::max(minAngle, maxAngle);
    locator->snappingIncrement = m_flSnappingIncrement.GetFloat(context);
    locator->size = m_flDisplayRadius.GetFloat(context);

    // Limits and snapping are the editor's business: the angle is taken as it was stored.
    const float angle = locator->GetValue(&context.GetLocatorConfig(*locator));
    // False for an angle of 0, where there is nothing to turn, and also for a NaN, which would
    // otherwise spoil the orientation for all that follows.
    if (std::abs(angle) > 0 && m_bApplyToCurrentTrasnform.GetBool(context)) {
        // ApplyLocally works in the element's own frame, so the axis has to be expressed there,
        // whatever space it was given in. The empty position and the scale of 1 make this a pure
        // turn.
        const Vector localAxis = context.ConvertDirection(SmartPropSpace_t::ELEMENT, space, axis);
        context.ApplyLocally({{}, 1, AxisAngleQuaternion(angle, localAxis)});
    }
    // Written even when the angle is 0 or the turn is not applied, so the variable doesn't keep an
    // older value.
    context.SetVariable(m_OutputVariable, angle);
    return false;
}

// Offers up to six draggable sides, a minimum and a maximum for each axis. The output variable
// names decide which sides exist, and the transform is left alone: the sizes have an effect only
// through those variables.
struct CSmartPropOperation_CreateSizer : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_CreateSizer)
    FIELD(CUtlString, m_Name, {}, .label = "Name",
          .help = "Name used to identify the sizer. Must be unique within the paraent element.")
    FIELD(CSmartPropAttributeBool, m_bDisplayModel, {}, .label = "Display Model",
          .help = "If enabled a model will be displayed at the position of the sizer that can be used to select the "
                  "sizer in Tolmer.")
    FIELD(CSmartPropAttributeFloat, m_flInitialMinX, {}, .group = "X-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flInitialMaxX, {}, .group = "X-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flConstraintMinX, {}, .group = "X-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flConstraintMaxX, {}, .group = "X-Axis Size")
    FIELD(CUtlString, m_OutputVariableMinX, {}, .group = "X-Axis Size",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    FIELD(CUtlString, m_OutputVariableMaxX, {}, .group = "X-Axis Size",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    FIELD(CSmartPropAttributeFloat, m_flInitialMinY, {}, .group = "Y-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flInitialMaxY, {}, .group = "Y-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flConstraintMinY, {}, .group = "Y-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flConstraintMaxY, {}, .group = "Y-Axis Size")
    FIELD(CUtlString, m_OutputVariableMinY, {}, .group = "Y-Axis Size",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    FIELD(CUtlString, m_OutputVariableMaxY, {}, .group = "Y-Axis Size",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    FIELD(CSmartPropAttributeFloat, m_flInitialMinZ, {}, .group = "Z-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flInitialMaxZ, {}, .group = "Z-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flConstraintMinZ, {}, .group = "Z-Axis Size")
    FIELD(CSmartPropAttributeFloat, m_flConstraintMaxZ, {}, .group = "Z-Axis Size")
    FIELD(CUtlString, m_OutputVariableMinZ, {}, .group = "Z-Axis Size",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    FIELD(CUtlString, m_OutputVariableMaxZ, {}, .group = "Z-Axis Size",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override;
};
MANIPULATOR(CSmartPropOperation_CreateSizer, "Create Sizer",
            "Create a sizer that will be displayed at the current location, allowing the user to manipulate the "
            "specified set of size values.")

bool CSmartPropOperation_CreateSizer::Apply(CSmartPropEvaluationContext& context) const {
    // Both arrays are in X, Y, Z order, because the index also serves as the shift for the flags
    // and as the component of the vectors below.
    const CUtlString* const minOutputs[] = {&m_OutputVariableMinX, &m_OutputVariableMinY, &m_OutputVariableMinZ};
    const CUtlString* const maxOutputs[] = {&m_OutputVariableMaxX, &m_OutputVariableMaxY, &m_OutputVariableMaxZ};
    uint32_t flags = 0;
    for (int axis = 0; axis < 3; ++axis) {
        // Relies on the X, Y and Z flags being neighbouring bits, for the minimum and for the
        // maximum. With axis 2, SIZER_MIN_X << 2 has to be the Z bit. Renumbering these flags
        // would switch on the wrong sides.
        if (!minOutputs[axis]->IsEmpty()) flags |= SIZER_MIN_X << axis;
        if (!maxOutputs[axis]->IsEmpty()) flags |= SIZER_MAX_X << axis;
    }
    // With no variable to receive a size, a handle would have no effect. This test has to come
    // before SIZER_DISPLAY_MODEL is added, which would make flags nonzero by itself.
    if (!flags) return false;
    if (m_bDisplayModel.GetBool(context)) flags |= SIZER_DISPLAY_MODEL;
    SmartPropLocator_t* locator = context.AddLocator(SmartPropLocatorType_t::SIZER, m_Name, flags);
    if (!locator) return false;

    // Reads one attribute per axis in a fixed order, z, y, x. Separate statements are needed for
    // that: C++ doesn't fix the order in which function arguments are evaluated, and it matters as
    // soon as reading an attribute changes the shared context, for example by a random draw.
    auto read =
        [&](const CSmartPropAttributeFloat& x, const CSmartPropAttributeFloat& y, const CSmartPropAttributeFloat& z) {
            Vector size;
            size.z = z.GetFloat(context); // first
            size.y = y.GetFloat(context);
            size.x = x.GetFloat(context);
            return size;
        };
    // Starting sizes go into the extents and constraints into the limits, for all three axes, even
    // those without a handle. They must be in place before GetExtents is asked for the result.
    locator->extentsMin = read(m_flInitialMinX, m_flInitialMinY, m_flInitialMinZ);
    locator->extentsMax = read(m_flInitialMaxX, m_flInitialMaxY, m_flInitialMaxZ);
    locator->limitsMin = read(m_flConstraintMinX, m_flConstraintMinY, m_flConstraintMinZ);
    locator->limitsMax = read(m_flConstraintMaxX, m_flConstraintMaxY, m_flConstraintMaxZ);

    Vector min, max;
    locator->GetExtents(&context.GetLocatorConfig(*locator), min, max);
    // Goes through all six sides. One without an output passes an empty name, so SetVariable has
    // to accept that.
    for (int axis = 0; axis < 3; ++axis) {
        context.SetVariable(*minOutputs[axis], min[axis]);
        context.SetVariable(*maxOutputs[axis], max[axis]);
    }
    return false;
}
