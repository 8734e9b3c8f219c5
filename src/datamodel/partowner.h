#pragma once

// An element with others that belong to it even while the document refers to them.
class IDmPartOwner {
public:
    // The element is destroyed, and not just its file unloaded. While undo keeps it, it hides them itself.
    virtual void DestroyParts() = 0;

protected:
    ~IDmPartOwner() = default;
};
