#pragma once
// Documents that their own library reads and writes.

#include "copyrename/visitor.h"
#include "morv0/buffer.h"

class IReferenceDocument {
public:
    virtual ~IReferenceDocument() = default;

    virtual bool Load(const char* path, CUtlString* error) = 0;
    // Asks `visit` for every reference, and puts what it answers in its place. May add lines to the visitor's report.
    virtual bool VisitReferences(CReferenceVisitor& visit) = 0;
    virtual bool Save(CUtlBuffer& content, CUtlString* error) = 0;
};

using NewDocumentFn = std::unique_ptr<IReferenceDocument> (*)();
