#pragma once
// Leads the references in marked files from some assets to those that replace them.

#include "shiftwell/assetrun.h"

// The replaced assets carry the name of the new one as m_sRemapTarget, and the files to change are marked as
// RemapReferences. The request brings the settings and receives the files. Without a parent no window is shown.
AssetRunResult_t RunReplace(const CUtlVector<CCopyRename_Base*>& replaced, CopyRenameRequest_t& request,
                            QWidget* parent);
