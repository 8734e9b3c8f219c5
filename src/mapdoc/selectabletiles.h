#pragma once
// A grid whose cells can be selected by themselves, and so can the objects that stand on it.

class ISelectableTiles {
public:
    virtual bool HasTile(bool isObject, int index) const = 0;
    virtual void SetTileSelected(bool isObject, int index, bool selected) = 0;

protected:
    ~ISelectableTiles() = default;
};
