#pragma once
// The asset tool: the library beside the program, connected to the open host for as long as this object lives.

#include "shiftwell/ishiftwellsystem.h"

#include <memory>
#include <string>

class ToolModule {
public:
    // Null with the reason when the library can't be loaded or doesn't start.
    static std::unique_ptr<ToolModule> Load(std::string* error);
    ~ToolModule();

    IShiftwellSystem& System() { return *m_pSystem; }

private:
    explicit ToolModule(IShiftwellSystem* system) : m_pSystem(system) {}

    IShiftwellSystem* m_pSystem;
};
