/*
 * Registers the look-at and movement settings with the schema library, and corrects speeds that
 * leave out their value.
 */
#include "modeldata/modelsettings.h"

#include "schemalib/serialize.h"

CLASS(ModelLookAtBone_t, void)
CLASS(ModelLookAtChain_t, void)
CLASS(ModelMovementSpeed_t, void, .load = CALL(ModelMovementSpeed_t::LoadSpeed))
CLASS(ModelMovementSettings_t, void)

void ModelMovementSpeed_t::LoadSpeed(CKV3TransferLoadContext& context) {
    // The field itself starts at 100, so an entry that gives no speed has to be set to 0 here.
    if (!context.CurrentObject()->FindMember("speed")) m_flSpeed = 0;
}
