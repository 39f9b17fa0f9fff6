/*
 * Builds the argument list for xdg-email from a Mail and starts the program with it.
 * HasMailProgram tells beforehand whether it can be found.
 */
#include "platform/base/mail.h"

#include <QStandardPaths>

#include "platform/base/path.h"
#include "platform/base/process.h"

constexpr const char* kMailProgram = "xdg-email";

bool HasMailProgram() {
    return !QStandardPaths::findExecutable(kMailProgram).isEmpty();
}

bool ComposeMail(const Mail& mail) {
    std::vector<std::string> arguments = {"--utf8"};
    // Option and value are separate arguments, so blanks in a value need no quotes. Empty values
    // are left out together with their option.
    const auto add = [&](const char* option, const std::string& value) {
        if (!value.empty()) arguments.insert(arguments.end(), {option, value});
    };
    add("--subject", mail.subject.String());
    add("--body", mail.text.String());
    for (const CString& address : mail.cc)
        add("--cc", address.String());
    for (const CString& address : mail.bcc)
        add("--bcc", address.String());
    for (const CString& path : mail.attachments)
        add("--attach", HostPath(path));
    // Recipients have no option of their own and come last. One bad address refuses the whole mail
    // before anything is started.
    for (const CString& address : mail.to) {
        // It would count as an option.
        if (address.String().starts_with('-')) return false;
        arguments.push_back(address.String());
    }
    return StartProgram(kMailProgram, arguments) == kProgramStarted;
}
