#pragma once
// Handlers of files that need no rules of their own.

#include "copyrename/handler.h"

// A source image. It names no files, but others belong to it.
class CCopyRename_Bitmap final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor&) override;
};

// A plain source file that another file names. It is only copied or moved.
class CCopyRename_Additional final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    FileOp GetFileAction() const override;
    bool FixupReferences(CReferenceVisitor&) override;
};

// The root above several selected assets.
class CCopyRename_Placeholder final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor&) override;
};

// A file of a kind of which nothing is known.
class CCopyRename_Other final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor& visit) override;
};
