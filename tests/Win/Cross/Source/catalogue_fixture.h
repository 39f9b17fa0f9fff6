// For tests that need the program's texts, as the build has put them beside the test program.
#pragma once

#include <gtest/gtest.h>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/texts/message_factory_pc.h"
#include "platform/base/path.h"
#include "tests/support/engine/application_stand_in.h"

class CatalogueFixture : public testing::Test {
protected:
    CatalogueFixture() {
        ResetApplicationStandIn();
        CFileSpec::SetPathSeparator('\\');
        UseFolderOfTestProgram();
        CreateStreamFactory();
        SetLanguageFolder();
        CreateMessageFactory();
    }
    ~CatalogueFixture() override {
        DestroyMessageFactory();
        ReleaseStreamFactory();
        CFileSpec::SetPathSeparator(':');
        ResetApplicationStandIn();
    }

    static void UseFolderOfTestProgram() {
        SetFileSpecFromPath(GetApplicationStandIn().applicationFolder, GetPathFolder(GetModuleFileName()));
    }
};
