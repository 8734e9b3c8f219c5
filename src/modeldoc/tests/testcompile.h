#pragma once
// A host that compiles models, for tests of what nodes make of themselves.

#include "modeldoc/compile.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/tests/testdocument.h"

#include <map>

// The files are documents that the test has made.
class TestCompile final : public IModelDocMeshFileLoader {
public:
    std::map<std::string, const CModelDoc*> files;
    CModelDocErrorList errors;
    ModelDocCompileExpansion out{.m_pModelPath = "models/props/crate.kmdl", .m_pErrors = &errors};
    int openFiles = 0;

    int Load(const char* path, uint32_t, IModelDocErrorHandler*, int) override {
        const auto found = files.find(path);
        if (found == files.end()) return -1;
        ++openFiles;
        return int(std::distance(files.begin(), found));
    }
    const CModelDoc* GetDocument(int source) override { return std::next(files.begin(), source)->second; }
    void Release(int) override { --openFiles; }

    std::string FirstError() const { return errors.m_Errors.empty() ? "" : errors.m_Errors[0].m_Text; }
};
