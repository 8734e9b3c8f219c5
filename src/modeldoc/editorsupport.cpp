#include "modeldoc/editorsupport.h"

#include "morv0/fatal.h"
#include "morv0/kv3text.h"

KeyValues3 HelperParameters(const char* text) {
    KeyValues3 parameters;
    CUtlString error;
    if (!LoadKV3Text_NoHeader(&parameters, &error, text))
        Plat_FatalErrorFunc("Parameters of a helper can't be read: %s", error.Get());
    return parameters;
}

CUtlVector<CModelDocNode::Button_t> GetListButtons() {
    return {
        {"Clear", "Remove all values from the list", "tools/images/modeldoc_editor/delete_node.png", LIST_BUTTON_CLEAR},
        {"Populate",
         "Clears and populates the list from the current model",
         "tools/images/modeldoc_editor/wizard_sm.png",
         LIST_BUTTON_POPULATE}};
}
