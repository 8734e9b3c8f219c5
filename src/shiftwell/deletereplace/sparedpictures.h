#pragma once
// Materials also name pictures in blocks of their own, such as "Fallback", whose references follow no operation. Only
// the host's asset system knows of these.

#include "copyrename/handler.h"

// Answers one who names this picture or texture source there and would miss it after the operation, or "".
CUtlString FindReferrerKnownToHost(const CCopyRename_Base& file, FileOp operation);

// Says which pictures stay for that reason, though files that refer to them are moved or deleted by this request.
void ReportSparedPictures(const CopyRenameRequest_t& request, FileOp operation, CBufferString& report);
