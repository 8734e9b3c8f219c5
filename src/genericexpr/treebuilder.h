#pragma once
// What the grammar's actions make a syntax tree with. Parts that an error left without a parent are destroyed with it.

#include "common/recognizer.h"
#include "genericexpr/syntaxtree.h"
#include "morv0/parse.h"

#include <unordered_map>

class TreeBuilder {
public:
    // Children may be null.
    template <class T, class... Arguments> T* Make(Arguments... arguments) {
        auto part = std::make_unique<T>(Own(arguments)...);
        T* made = part.get();
        m_Loose.emplace(made, std::move(part));
        return made;
    }
    CGenericExprPart* MakeBinary(GenericExprBinaryOp_t op, CGenericExprPart* left, CGenericExprPart* right) {
        return Make<CGenericExpr_Binary>(op, left, right);
    }
    void AddArgument(CGenericExpr_FunctionCall* call, CGenericExprPart* argument) {
        if (call) call->m_Arguments.push_back(Own(argument));
    }
    GenericExprPartPtr TakeRoot() { return Own(m_pRoot); }

    CGenericExprPart* m_pRoot = nullptr;

private:
    GenericExprPartPtr Own(CGenericExprPart* part) {
        auto loose = m_Loose.extract(part);
        return loose ? std::move(loose.mapped()) : nullptr;
    }
    template <class T>
    requires(!std::derived_from<std::remove_pointer_t<T>, CGenericExprPart>) T Own(T value) { return value; }

    std::unordered_map<CGenericExprPart*, GenericExprPartPtr> m_Loose;
};

template <class Context> TreeBuilder& Builder(Context* context) {
    return *static_cast<TreeBuilder*>(context->pParser->rec->state->userp);
}

// 0x is hexadecimal, a leading 0 octal, and the apostrophes of 1'000 don't count. What doesn't fit is the largest
// value.
int32_t IntegerLiteral(std::string_view text);
