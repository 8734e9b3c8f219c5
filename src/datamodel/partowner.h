#pragma once

// An element with others that belong to it even while the document refers to them.
class IDmPartOwner {
public:
    // Somebody destroys the element, not just its file or what held it. Undo brings back what this destroys, too.
    virtual void DestroyParts() = 0;

protected:
    ~IDmPartOwner() = default;
};
