#pragma once
// The game's own scripts for animation graphs, which the host offers by name.

class CAnimVariant;
class CUtlString;
class IEnumAnimParameter;
struct CAnimParamHandle;
struct CGlobalSymbol;
struct Vector;

// For one run of a script, and the character that it runs for.
class ICPPScriptContext {
public:
    virtual float GetDeltaTime() = 0;
    virtual Vector GetWorldPosition() = 0;
    virtual float GetWorldYaw() = 0; // degrees
    virtual float RandomFloat(float min, float max) = 0;
    virtual bool IsTagActive(const CUtlString& name) = 0;
    virtual CAnimVariant GetParameterValue(CAnimParamHandle handle) = 0; // without a type when there is none
    virtual void SetParameterValue(CAnimParamHandle handle, const CAnimVariant& value) = 0;

protected:
    ~ICPPScriptContext() = default;
};

// What a script may ask while it is made, and no longer.
class ICPPScriptPostLoadContext {
public:
    virtual CAnimParamHandle GetParameterHandle(CGlobalSymbol name) = 0;             // invalid when there is none
    virtual const IEnumAnimParameter* GetEnumParameter(CAnimParamHandle handle) = 0; // null for all others

protected:
    ~ICPPScriptPostLoadContext() = default;
};

// One object serves all characters.
class ICPPScript {
public:
    virtual void Run(ICPPScriptContext& context) = 0;
    virtual void Release() = 0;

protected:
    ~ICPPScript() = default;
};

class IZephra2Host {
public:
    static constexpr const char* VERSION = "Zephra2Host001";

    virtual int GetCPPScriptCount() = 0;
    virtual const char* GetCPPScriptName(int index) = 0;
    virtual ICPPScript* CreateCPPScript(CGlobalSymbol name, ICPPScriptPostLoadContext& context) = 0; // may be null

protected:
    ~IZephra2Host() = default;
};

inline IZephra2Host* g_pZephra2Host = nullptr; // null: the host runs no game
