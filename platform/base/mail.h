// Hands a mail to the desktop's mail program, where the user sees it and sends it.
#pragma once

#include <vector>

#include "platform/base/string.h"

struct Mail {
    std::vector<CString> to;
    std::vector<CString> cc;
    std::vector<CString> bcc;
    CString subject;
    CString text;
    std::vector<CString> attachments;  // paths
};

bool HasMailProgram();
// True when the mail program was started; whether the user then sends the mail is not known.
bool ComposeMail(const Mail& mail);
