#pragma once

#include "copyrename/handlermap.h"

// A file that belongs to another one and takes its name from it: a mip image, a slice of a volume, a text file.
class CCopyRename_Linked final : public CCopyRename_Base {
public:
    CCopyRename_Linked(const HandlerOrigin_t& origin, const CCopyRename_HandlerMap::LinkedFile_t& file)
        : CCopyRename_Base(origin), m_File(file) {}

    CUtlString GetLinkedFileName(const char* ownerName) const override;
    bool FixupReferences(CReferenceVisitor&) override;

    const CCopyRename_HandlerMap::LinkedFile_t m_File;
};
