/*
 * Declares the movement component and the motors it owns. A motor holds its settings and compiles
 * itself; the component compiles its motors in order, marks the default one by index, and adds
 * handles for its output parameters. The parameters are tied to the owner: SetOwner creates them
 * and stores their IDs in the component, from where removing and compiling read them.
 */
#pragma once
// How a character moves: its speeds, where it faces, and the motors that drive it. The component tells the graph by
// parameters, which come and go with it.

#include "animgraph/movement/movement.h"
#include "animgraphdoclib/component.h"

// --- Motors ---------------------------------------------------------------------------------------------

class CAnimGraphDoc_Motor : public CAnimGraphDoc_Object {
public:
    // The published names are what reflection code looks fields up by, so they can't be changed on
    // their own.
    FIELDS(CAnimGraphDoc_Motor)
    FIELD(CUtlString, m_name, "Unnamed Motor", .label = "Name", .published = "name",
          .metadata = {{"MPropertySortPriority", 100}})
    FIELD(bool, m_bDefault, false, .label = "Default", .published = "isDefault")
    END_FIELDS

    const CUtlString& GetName() const { return m_name; }
    // Used with GetName by the ObjectName attribute, through which the editor reads and changes
    // the name.
    void SetName(const CUtlString& name) { m_name = name; }
    // May return null, as a motor of unknown type does. Callers have to keep a place for it where
    // indices matter.
    virtual CSmartPtr<CAnimMotorUpdaterBase> Compile(CAnimGraphDoc_CompileContext& context) const = 0;
};

// Holds the setting that both path motors share, so that it is declared and published once.
class CAnimGraphDoc_PathMotorBase : public CAnimGraphDoc_Motor {
public:
    FIELDS(CAnimGraphDoc_PathMotorBase)
    FIELD(bool, m_bLockToPath, true, .label = "Lock to Path", .published = "bLockToPath")
    END_FIELDS
};

class CAnimGraphDoc_PathMotor final : public CAnimGraphDoc_PathMotorBase {
public:
    FIELDS(CAnimGraphDoc_PathMotor)
    END_FIELDS
    CSmartPtr<CAnimMotorUpdaterBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};

// A path motor that also reports its anticipation by way of two parameters. Both are optional, but
// one that is set must be writable by the graph, or Compile reports an error.
class CAnimGraphDoc_DampedPathMotor final : public CAnimGraphDoc_PathMotorBase {
public:
    FIELDS(CAnimGraphDoc_DampedPathMotor)
    FIELD(float, m_flAnticipationTime, 1, .label = "Anticipation Time", .published = "flAnticipationTime")
    FIELD(float, m_flMinSpeedScale, 0.25f, .label = "Minimum Speed Percentage", .max = 1,
          .published = "flMinSpeedScale")
    FIELD(AnimParamID, m_anticipationPosParam, {}, .label = "Anticipation Position Parameter",
          .published = "anticipationPosParam")
    FIELD(AnimParamID, m_anticipationHeadingParam, {}, .label = "Anticipation Heading Parameter",
          .published = "anticipationHeadingParam")
    FIELD(float, m_flSpringConstant, 10, .label = "Spring Constant", .group = "Arrival Damping",
          .published = "flSpringConstant", .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(float, m_flMinSpringTension, 1, .label = "Min Tension", .group = "Arrival Damping",
          .published = "flMinSpringTension", .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(float, m_flMaxSpringTension, 100, .label = "Max Tension", .group = "Arrival Damping",
          .published = "flMaxSpringTension", .metadata = {{"MPropertyAutoExpandSelf"}})
    END_FIELDS
    CSmartPtr<CAnimMotorUpdaterBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};

// Unlike the path motors, this one derives directly from the motor base and so has no lock to a
// path. An empty list of sample times is allowed; Compile replaces it with a single sample.
class CAnimGraphDoc_PlayerInputMotor final : public CAnimGraphDoc_Motor {
public:
    // The published name of the acceleration switch differs in spelling from its member. The
    // reflection code looks it up in that form, so the two must be changed together.
    FIELDS(CAnimGraphDoc_PlayerInputMotor)
    FIELD(CUtlVector<float>, m_sampleTimes, {}, .label = "Sample Times", .published = "sampleTimes")
    FIELD(bool, m_bUseAcceleration, false, .label = "Use Acceleration", .published = "bUseAcceleraion")
    FIELD(float, m_flSpringConstant, 10, .label = "Spring Constant", .published = "flSpringConstant")
    FIELD(float, m_flAnticipationDistance, 0, .label = "Anticipation Distance", .published = "flAnticipationDistance")
    FIELD(AnimParamID, m_anticipationPosParam, {}, .label = "Anticipation Position Parameter",
          .published = "anticipationPosParam")
    FIELD(AnimParamID, m_anticipationHeadingParam, {}, .label = "Anticipation Heading Parameter",
          .published = "anticipationHeadingParam")
    END_FIELDS
    CSmartPtr<CAnimMotorUpdaterBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
    // The spring constant is shown only while acceleration is in use, so it is hidden on a new
    // motor. Its value is still there and is kept for when the switch is turned on.
    bool IsSpringHidden() const { return !m_bUseAcceleration; }
};

// --- The component --------------------------------------------------------------------------------------

class CMovementComponent final : public CAnimGraphDoc_Component {
public:
    // The component owns its motors through the list, while the parameters belong to the graph and
    // are held here by ID. The ID array has one entry for each MovementParam and is filled when
    // the parameters are created.
    FIELDS(CMovementComponent)
    FIELD(CUtlVector<CMovementMode>, m_moveModes, {}, .label = "Movement Modes", .published = "moveModes",
          .metadata = {{"MPropertyAutoExpandSelf"}}) // without any, the model has them
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_Motor>>, m_motors, {}, .label = "Motors", .published = "Motors",
          .metadata = {{"MPropertyAutoExpandSelf"}}) // may hold null
    FIELD(bool, m_bNetworkPath, true, .label = "Network Path", .published = "networkpath")
    FIELD(FacingMode, m_eDefaultFacingMode, {}, .label = "Default Mode", .group = "Facing",
          .published = "defaultFacingMode")
    FIELD(CAnimInputDamping, m_facingDamping, {}, .label = "Damping", .group = "Facing", .published = "facingDamping")
    FIELD(bool, m_bNetworkFacing, true, .label = "Network Facing", .group = "Facing", .published = "networkFacing")
    FIELD(AnimParamID[int(MovementParam::Count)], m_paramIDs)
    END_FIELDS
    HOLDS_OBJECTS(CMovementComponent)

    // The parameter that the component writes, wherever there is one.
    static AnimParamID GetOutputParamID(MovementParam param);

    // The first motor becomes the default one. Null for a class that isn't there.
    CAnimGraphDoc_Motor* AddMotor(const char* className);
    // Does nothing for null. Otherwise the motor is destroyed along with its entry in the list.
    void RemoveMotor(CAnimGraphDoc_Motor* motor);
    std::vector<const Reflection::CTypeInfo*> GetMotorTypes(bool includeDeprecated) const;

    // Handles the null entries that the motor list may hold, and takes the movement modes from the
    // model if the component has none.
    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    // Does nothing without a graph. It also removes outputs under names that are no longer used.
    void CreateOutputParameters() override;
    void RemoveOutputParameters() override;
    // Creates the output parameters as well, so a component is ready to compile once it has an
    // owner with a graph.
    void SetOwner(CAnimGraphDoc_DocumentContext* owner) override;
};
