/*
 * Registers the motor types with the editor and compiles each into its runtime updater. The
 * concrete motors share MakeUpdater, which makes the updater and copies the settings; those with
 * anticipation parameters then resolve the IDs to handles. A motor of unknown type is kept as a
 * placeholder that reports an error and compiles to null, which the movement component must
 * accept.
 */
#include "animgraph/components/pathmotor.h"
#include "animgraph/components/playerinputmotor.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/components/movement.h"
#include "animgraphdoclib/embeddedfields.h"
#include "animgraphdoclib/unknownclasses.h"

static void ReflectMotor(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName({&CAnimGraphDoc_Motor::GetName, &CAnimGraphDoc_Motor::SetName}));
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
}
// Shared by the two motors that have these fields. Both must publish them under exactly these
// names, as the result of FindField is used unchecked. The motors differ in the filter flags they
// pass.
static void EditAnticipation(Reflection::CTypeInfo& type, uint32_t filterFlags) {
    type.FindField("anticipationPosParam")
        ->AddAttribute(Attribute::UI::AnimGraph::EditParameter(
            {.type = AnimParamType_t::ANIMPARAM_VECTOR, .filterFlags = filterFlags}));
    type.FindField("anticipationHeadingParam")
        ->AddAttribute(Attribute::UI::AnimGraph::EditParameter(
            {.type = AnimParamType_t::ANIMPARAM_FLOAT, .filterFlags = filterFlags}));
}
static void ReflectDampedPathMotor(Reflection::CTypeInfo& type) {
    GroupFields(type);
    EditAnticipation(type, 3);
}
static void ReflectPlayerInputMotor(Reflection::CTypeInfo& type) {
    EditAnticipation(type, 4);
    // The name is spelled as the header publishes it, so a change to one must be made to the
    // other. The refresh is needed because this switch decides whether the spring constant is
    // hidden.
    type.FindField("bUseAcceleraion")->AddAttribute(Attribute::UI::RefreshObjectOnChange());
    type.FindField("flSpringConstant")
        ->AddAttribute(Attribute::UI::Hidden(&CAnimGraphDoc_PlayerInputMotor::IsSpringHidden));
}

REFLECTED_CLASS(CAnimGraphDoc_Motor, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_Motor),
                .reflect = ReflectMotor)
REFLECTED_CLASS(CAnimGraphDoc_PathMotorBase, CAnimGraphDoc_Motor)
REFLECTED_CLASS(CAnimGraphDoc_PathMotor, CAnimGraphDoc_PathMotorBase, .label = "Path Motor")
REFLECTED_CLASS(CAnimGraphDoc_DampedPathMotor, CAnimGraphDoc_PathMotorBase, .label = "Damped Path Motor",
                .reflect = ReflectDampedPathMotor)
REFLECTED_CLASS(CAnimGraphDoc_PlayerInputMotor, CAnimGraphDoc_Motor, .label = "Player Input Motor",
                .reflect = ReflectPlayerInputMotor)

class CAnimGraphDoc_UnknownMotor final : public CAnimGraphDoc_Motor {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownMotor)
    CSmartPtr<CAnimMotorUpdaterBase> Compile(CAnimGraphDoc_CompileContext& context) const override {
        // The comma reports the error first and then returns null. The movement component keeps an
        // empty slot for this motor, so the indices of the others don't move.
        return context.Error(this, "This version doesn't know its type, so that it is left out"), nullptr;
    }
    // This class has no FIELD lines that name its parameters, so the IDs are gathered by the
    // helper for unknown classes.
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { CollectUnknownIDs(*this, used); }
};
UNKNOWN_CLASS(CAnimGraphDoc_UnknownMotor, CAnimGraphDoc_Motor)

// --- Compiling ------------------------------------------------------------------------------------------

template <class Updater> static CSmartPtr<Updater> MakeUpdater(const CAnimGraphDoc_Motor& motor) {
    CSmartPtr<Updater> updater(new Updater);
    CopySettings(motor, *updater);
    return updater;
}

CSmartPtr<CAnimMotorUpdaterBase> CAnimGraphDoc_PathMotor::Compile(CAnimGraphDoc_CompileContext&) const {
    // Copying the settings is enough here, as this motor has no parameters to resolve.
    return MakeUpdater<CPathAnimMotorUpdater>(*this);
}

CSmartPtr<CAnimMotorUpdaterBase> CAnimGraphDoc_DampedPathMotor::Compile(CAnimGraphDoc_CompileContext& context) const {
    for (AnimParamID id : {m_anticipationPosParam, m_anticipationHeadingParam}) {
        const CAnimParameterBase* parameter = context.FindParameter(id);
        // An ID without a parameter passes this check silently, as there is nothing to write to. A
        // parameter that the graph may not write is an error, but the motor is compiled all the
        // same, so both parameters get reported in one run.
        if (parameter && !parameter->m_bGraphWritable)
            context.Error(this, "Damped Motor cannot write to parameter %s", parameter->GetName().Get());
    }
    auto updater = MakeUpdater<CDampedPathAnimMotorUpdater>(*this);
    updater->m_hAnticipationPosParam = context.GetParamHandle(m_anticipationPosParam);
    updater->m_hAnticipationHeadingParam = context.GetParamHandle(m_anticipationHeadingParam);
    return updater;
}

CSmartPtr<CAnimMotorUpdaterBase> CAnimGraphDoc_PlayerInputMotor::Compile(CAnimGraphDoc_CompileContext& context) const {
    auto updater = MakeUpdater<CPlayerInputAnimMotorUpdater>(*this);
    // This must come after the settings are copied, or the empty list would replace it. With no
    // times given the updater gets the single sample 1; a list such as {0.5, 1.5} is left alone.
    if (m_sampleTimes.IsEmpty()) updater->m_sampleTimes = {1}; // it looks ahead in any case
    updater->m_hAnticipationPosParam = context.GetParamHandle(m_anticipationPosParam);
    updater->m_hAnticipationHeadingParam = context.GetParamHandle(m_anticipationHeadingParam);
    return updater;
}
