#pragma once
// Collects what goes wrong in a model document, each message with the node that it is about.

#include "morv0/logging.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

class CModelDocNode;

inline LoggingChannelID_t GetModelDocLog() { return LoggingSystem_RegisterLoggingChannel("ModelDoc"); }

class IModelDocErrorHandler {
public:
    virtual bool HasErrors() const = 0; // warnings don't count
    virtual void AddError(const CModelDocNode* node, const char* text) = 0;
    virtual void AddWarning(const CModelDocNode* node, const char* text) = 0;

protected:
    ~IModelDocErrorHandler() = default;
};

struct ModelDocErrorEntry_t {
    const CModelDocNode* m_pNode; // may be null
    CUtlString m_Text;
};

// The same message about the same node is kept once; letter case doesn't count.
class CModelDocErrorList final : public IModelDocErrorHandler {
public:
    bool HasErrors() const override { return !m_Errors.empty(); }
    void AddError(const CModelDocNode* node, const char* text) override;
    void AddWarning(const CModelDocNode* node, const char* text) override;

    // Without a node the message is about the last of the context's.
    [[gnu::format(printf, 3, 4)]] void ReportError(const CModelDocNode* node, const char* format, ...);
    [[gnu::format(printf, 3, 4)]] void ReportWarning(const CModelDocNode* node, const char* format, ...);
    const CModelDocNode* GetContextNode(const CModelDocNode* node) const;

    CUtlVector<const CModelDocNode*> m_ContextNodes;
    CUtlVector<ModelDocErrorEntry_t> m_Errors, m_Warnings;
};
