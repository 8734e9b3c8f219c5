#pragma once
// Runs other programs.

#include "morv0/strings.h"
#include "morv0/vector.h"

class IProcessUtils {
public:
    static constexpr const char* VERSION = "KProcessUtils002";

    // Runs the program `arguments[0]`, a path of this machine, waits for its end and answers its exit code; -1 when it
    // can't be started. Everything that it prints on its standard output is put into `output`, which may be null. No
    // shell reads the arguments. Our tools learn where the workspace is from the variable SHIFTWELL_WORKSPACE of their
    // environment, which holds what IFileSystem::GetWorkspaceFolder says. `timeoutSeconds` 0 waits for ever; a program
    // that takes longer is ended, and the answer is -1.
    virtual int Run(const CUtlVector<CUtlString>& arguments, CUtlString* output, int timeoutSeconds = 0) = 0;

protected:
    ~IProcessUtils() = default;
};
