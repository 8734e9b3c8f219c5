// Operations that remember the state of the evaluation, and copy parts of it into variables.

#include "smartprops/context.h"

// Keeps parts of the evaluation state for later steps and brings them back. One pair of operations
// saves and restores a state as a whole under a name; the others write a single value into a
// variable. Positions, directions and normals are in world space in m_State and are converted to
// the requested space on their way out. A save has to run before whatever uses its name. Only the
// restore can return true and so discard the element.
#define STATE_OPERATION(Class, name, description, ...)                                                                 \
    CLASS(Class,                                                                                                       \
          CSmartPropOperation,                                                                                         \
          .label = name,                                                                                               \
          .help = description,                                                                                         \
          .metadata = {{"MKDataClassGroup", "State"} __VA_OPT__(, ) __VA_ARGS__})
// Expands to a designated initialiser with the kind pasted into the string: "Variable:Float" gives
// "SmartPropItemNameEditor( Variable:Float )". It has to stand after .help, since C++ wants
// designators in the order of their declaration.
#define NAME_EDITOR(kind) .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( " kind " )"}}

// Stores the state under a fixed name. Apply uses the comma operator to make the call and then
// return false, so saving doesn't stop the element.
struct CSmartPropOperation_SaveState : CSmartPropOperation {
    FIELDS(CSmartPropOperation_SaveState)
    FIELD(CUtlString, m_StateName, {},
          .help = "Name to assign to the saved state, the save state can be restored later using this name.",
          NAME_EDITOR("SavedState"))
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override { return context.SaveState(m_StateName), false; }
    // Lists the name without an evaluation, which a plain string allows. The restoring side takes
    // its name from an attribute, which may need the context to give it.
    void GetSavedStateNames(CUtlVector<CUtlString>& names) const override { names.push_back(m_StateName); }
};
STATE_OPERATION(CSmartPropOperation_SaveState, "Save State",
                "Save the current state, allowing it to be restored at a later state.",
                {"MKDataNodeTintColor", 0xffffffbc})

struct CSmartPropOperation_RestoreState : CSmartPropOperation {
    FIELDS(CSmartPropOperation_RestoreState)
    FIELD(CSmartPropAttributeStateName, m_StateName, {}, .help = "Name of the previously saved state to restore",
          NAME_EDITOR("SavedState"))
    FIELD(CSmartPropAttributeBool, m_bDiscardIfUknown, {},
          .help = "If true, the parent element will be discarded there is no state with the specified name. If false, "
                  "and there is no state with the specified name then no changes are made.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // The restore comes first, so m_bDiscardIfUknown is read in the context as it is after the
        // restore.
        const bool isKnown = context.RestoreState(m_StateName.GetString(context));
        // Stops the element only if the name is unknown and the flag is set. With a known name the
        // flag makes no difference.
        return m_bDiscardIfUknown.GetBool(context) && !isKnown;
    }
};
STATE_OPERATION(CSmartPropOperation_RestoreState, "Restore State",
                "Replace the current state with a previously saved state.", {"MKDataNodeTintColor", 0xffffffbc})

struct CSmartPropOperation_SavePosition : CSmartPropOperation {
    FIELDS(CSmartPropOperation_SavePosition)
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of the saved position value.")
    FIELD(CUtlString, m_VariableName, {}, NAME_EDITOR("Variable:Vector3"))
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // The target space comes first, the source second. A point is converted with the origin of
        // the space as well as its rotation, so ELEMENT gives (0, 0, 0): the element's position
        // seen from itself.
        context.SetVariable(m_VariableName,
                            context.ConvertPoint(m_CoordinateSpace.GetEnumValue(context),
                                                 SmartPropSpace_t::WORLD,
                                                 context.m_State.transform.position));
        return false;
    }
};
STATE_OPERATION(CSmartPropOperation_SavePosition, "Save Current Position",
                "Save the current position to a specified variable in the requested coordinate space")

struct CSmartPropOperation_SaveDirection : CSmartPropOperation {
    FIELDS(CSmartPropOperation_SaveDirection)
    FIELD(CSmartPropAttributeDirection, m_DirectionVector, SmartPropDirection_t::FORWARD,
          .help = "Specifies which direction vector to save.")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of the saved position value.")
    FIELD(CUtlString, m_VariableName, {}, NAME_EDITOR("Variable:Vector3"))
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        Vector direction;
        // This orientation is relative to the world, so the axis taken from it is a world
        // direction. That is why WORLD is the source space in the conversion below.
        const Quaternion& orientation = context.m_State.transform.orientation;
        switch (m_DirectionVector.GetEnumValue(context)) {
        case SmartPropDirection_t::FORWARD: direction = QuaternionForward(orientation); break;
        case SmartPropDirection_t::LEFT: direction = QuaternionLeft(orientation); break;
        case SmartPropDirection_t::UP: direction = QuaternionUp(orientation); break;
        }
        // Converted as a direction, so where the element stands has no influence. In ELEMENT space
        // the result is the same for any orientation, as the axis is measured against itself; the
        // default, WORLD, is what shows how the element is turned.
        context.SetVariable(
            m_VariableName,
            context.ConvertDirection(m_CoordinateSpace.GetEnumValue(context), SmartPropSpace_t::WORLD, direction));
        return false;
    }
};
STATE_OPERATION(CSmartPropOperation_SaveDirection, "Save Direction Vector",
                "Save the specified direction vector to a specified variable, in the requested coordinate space")

struct CSmartPropOperation_SaveScale : CSmartPropOperation {
    FIELDS(CSmartPropOperation_SaveScale)
    FIELD(CUtlString, m_VariableName, {}, NAME_EDITOR("Variable:Float"))
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // A single number covers all axes, so unlike the other values there is no space to choose.
        return context.SetVariable(m_VariableName, context.m_State.transform.scale), false;
    }
};
STATE_OPERATION(CSmartPropOperation_SaveScale, "Save Current Scale",
                "Save the current scale factor to a specified variable.")

struct CSmartPropOperation_SaveSurfaceNormal : CSmartPropOperation {
    FIELDS(CSmartPropOperation_SaveSurfaceNormal)
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of the saved position value.")
    FIELD(CUtlString, m_VariableName, {}, NAME_EDITOR("Variable:Vector3"))
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Saves the normal that the state holds now. A trace that hits replaces it, while one that
        // misses leaves the earlier normal, which is then what gets saved here.
        context.SetVariable(m_VariableName,
                            context.ConvertDirection(m_CoordinateSpace.GetEnumValue(context),
                                                     SmartPropSpace_t::WORLD,
                                                     context.m_State.surfaceNormal));
        return false;
    }
};
STATE_OPERATION(CSmartPropOperation_SaveSurfaceNormal, "Save Current Surface Normal",
                "Save the current surface normal to a specified variable in the requested coordinate space")

struct CSmartPropOperation_SetVariable : CSmartPropOperation {
    FIELDS(CSmartPropOperation_SetVariable)
    FIELD(CSmartPropAttributeVariableValue, m_VariableValue)
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Returns before the value is evaluated, so without a target the evaluation has no side
        // effects either.
        if (m_VariableValue.m_TargetName.IsEmpty()) return false;
        // The value is worked out completely before it is stored, so one that refers to its own
        // target still sees the old content. KeyValues3 carries it because its type is not fixed
        // here, unlike the floats and vectors saved above.
        KeyValues3 value;
        m_VariableValue.EvaluateToKV3(context, value);
        return context.SetVariableValue(m_VariableValue.m_TargetName, value), false;
    }
};
STATE_OPERATION(CSmartPropOperation_SetVariable, "Set Variable", "Set the value of a variable.",
                {"MKDataOutlinerNameExpr", "m_VariableValue.m_TargetName"})
