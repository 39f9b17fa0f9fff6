// What another program prints. A failure of it or of the shell fails the test.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

inline std::string OutputOf(const std::string& command) {
    std::FILE* const pipe = popen(command.c_str(), "r");
    std::string output;
    if (!pipe) {
        ADD_FAILURE() << command;
        return output;
    }
    for (int character; (character = std::fgetc(pipe)) != EOF;)
        output += static_cast<char>(character);
    EXPECT_EQ(pclose(pipe), 0) << command << "\n" << output;
    return output;
}
