#pragma once

#include "modeldoc/modeldoc.h"

// While it exists, the document records and announces nothing. For work that fills it.
class CModelDoc::QuietScope {
public:
    explicit QuietScope(CModelDoc& document) : m_Document(document), m_nFormerFlags(document.m_nStateFlags) {
        ++document.m_nEventSuspension;
        document.m_nStateFlags |= NO_HELPERS | NO_CHANGES | NO_NODE_EVENTS;
    }
    ~QuietScope() {
        --m_Document.m_nEventSuspension;
        m_Document.m_nStateFlags = m_nFormerFlags;
    }
    QuietScope(const QuietScope&) = delete;

private:
    CModelDoc& m_Document;
    const uint32_t m_nFormerFlags;
};
