#include "modeldoc/compile.h"

#include "modeldoc/errorlist.h"

CModelDocErrorList& ModelDocCompileExpansion::GetErrors() {
    thread_local CModelDocErrorList unread;
    return m_pErrors ? *m_pErrors : unread = {};
}

ModelDocCompileStatus_t CModelDocNode::PrepareCompile(IModelDocCompileContext&, ModelDocCompileExpansion&) {
    return MODELDOC_COMPILE_NOTHING;
}

ModelDocCompileStatus_t CModelDocNode::GenerateData(IModelDocCompileContext&, ModelDocCompileExpansion&) {
    return MODELDOC_COMPILE_NOTHING;
}
