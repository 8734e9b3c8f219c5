#pragma once
// What the running game tells the tools.

class IToolService {
public:
    static constexpr const char* VERSION = "ToolService_001";

    // The class that an entity of this class is really made of; null for an unknown one.
    virtual const char* GetLinkedEntityClass(const char* className) = 0;

protected:
    ~IToolService() = default;
};
