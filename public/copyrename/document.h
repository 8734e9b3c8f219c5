#pragma once
// Documents that only their own library can read and write. Each library names its function here when it is there;
// until then such files can be listed, but none of their references can change.

#include "copyrename/visitor.h"

class IReferenceDocument {
public:
    virtual ~IReferenceDocument() = default;

    virtual bool Load(const char* path, CUtlString* error) = 0;
    // Asks `visit` for every reference, and puts what it answers in its place. May add lines to the visitor's report.
    virtual bool VisitReferences(CReferenceVisitor& visit) = 0;
    virtual bool Save(const char* path, CUtlString* error) = 0;
};

using NewDocumentFn = std::unique_ptr<IReferenceDocument> (*)();
inline NewDocumentFn g_pNewMapDocument = nullptr;
inline NewDocumentFn g_pNewModelDocument = nullptr;
inline NewDocumentFn g_pNewAnimGraphDocument = nullptr; // graphs and sub-graphs
