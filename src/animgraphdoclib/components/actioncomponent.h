/*
 * Declares a component that owns a list of actions and a name, and that compiles both into one
 * updater.
 */
#pragma once
// Runs actions in every update.

#include "animgraphdoclib/component.h"
#include "animgraphdoclib/components/actions.h"

class CActionComponent final : public CAnimGraphDoc_Component {
public:
    FIELDS(CActionComponent)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_Action>>, m_actions, {}, .label = "Actions", .published = "actions",
          .metadata = {{"MPropertyAutoExpandSelf"}}) // may hold null
    FIELD(CUtlString, m_sName, "Action Component", .label = "Name", .published = "name")
    END_FIELDS
    HOLDS_OBJECTS(CActionComponent)

    const CUtlString& GetName() const { return m_sName; }
    void SetName(const CUtlString& name) { m_sName = name; }
    CAnimGraphDoc_Action* AddAction(const char* className); // null for a class that isn't there
    // Null is accepted and changes nothing.
    void RemoveAction(CAnimGraphDoc_Action* action);
    std::vector<const Reflection::CTypeInfo*> GetActionTypes(bool includeDeprecated) const; // never those

    // Passes itself to the actions as their holder, which their messages name and from which a
    // toggle action learns which graph it belongs to.
    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
