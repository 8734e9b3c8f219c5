/*
 * Collects errors and warnings per node, each text once; the Report functions format a message,
 * choose its node and pass it to the Add functions.
 */
#include "modeldoc/errorlist.h"

#include "morv0/text.h"

#include <algorithm>

static void Add(CUtlVector<ModelDocErrorEntry_t>& entries, const CModelDocNode* node, const char* text) {
    // The same text may appear for different nodes, but for one node only once, with case ignored.
    // Errors and warnings are compared separately.
    const bool isThere = std::ranges::any_of(entries, [&](const ModelDocErrorEntry_t& entry) {
        return entry.m_pNode == node && K_stricmp_fast(entry.m_Text, text) == 0;
    });
    if (!isThere) entries.push_back({node, text});
}

void CModelDocErrorList::AddError(const CModelDocNode* node, const char* text) { Add(m_Errors, node, text); }
void CModelDocErrorList::AddWarning(const CModelDocNode* node, const char* text) { Add(m_Warnings, node, text); }

// A given node wins. Without one the innermost context node, the last in the list, is used, and
// null remains if there is none.
const CModelDocNode* CModelDocErrorList::GetContextNode(const CModelDocNode* node) const {
    return node || m_ContextNodes.empty() ? node : m_ContextNodes.back();
}

void CModelDocErrorList::ReportError(const CModelDocNode* node, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    AddError(GetContextNode(node), FormatText(format, arguments).c_str());
    va_end(arguments);
}

void CModelDocErrorList::ReportWarning(const CModelDocNode* node, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    AddWarning(GetContextNode(node), FormatText(format, arguments).c_str());
    va_end(arguments);
}
