#pragma once

// The module's IShiftwellSystem, always the same object.
void* GetShiftwellSystemInstance();
