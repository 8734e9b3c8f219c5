#pragma once
// Chooses the level of detail that characters have on the server.

#include "animgraphdoclib/component.h"
#include "reflection/attributes.h"

class CLODComponent final : public CAnimGraphDoc_Component {
public:
    FIELDS(CLODComponent)
    FIELD(int32_t, m_nServerLOD, -1, .label = "Server LOD", .published = "nServerLOD") // -1: off
    END_FIELDS

    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    CUtlVector<Attribute::UI::Choice_t> GetServerLODChoices() const;
};
