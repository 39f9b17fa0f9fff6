/*
 * Checks the commands behind undo and redo: one that puts a saved setup back into an image
 * description, and one that sends camera gains to the preview window. The gain command is given no
 * window, so the fixture hooks a fake one into the application and the tests read the gains that
 * arrive there. State is handed from a newer command to an older one, as a history would do it.
 */
#include "Win/Source/preview/undo/undo_command.h"

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/undo/camera_neutral_command.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(UndoCommand, RestoresTheSetupAsItWas) {
    CreateStreamFactory();
    CImageCorrection correction;
    CImageDescription description;
    description.SetCrop(1, 2, 3.5F, 4.25F);
    description.SetResolution(1234);
    const auto command = CUndoCommand::Create(UndoKind::Setup, &correction, &description, 17);
    ASSERT_NE(CUndoCommand::AsTyped(command.get(), UndoKind::Crop), nullptr);
    EXPECT_EQ(CUndoCommand::AsTyped(command.get(), UndoKind::CameraNeutral), nullptr);

    std::int32_t index = -1;
    // The description is spoilt before each round, so the second round shows that a restore does
    // not use up the snapshot.
    for (int round = 0; round < 2; ++round) {
        description.SetCrop(0, 0, 1, 1);
        description.SetResolution(72);
        EXPECT_TRUE(command->RestoreSnapshot(&correction, &description, index));
        EXPECT_EQ(description.GetCropBottom(), 4.25F);
        EXPECT_EQ(description.GetResolution(), 1234);
    }

    // A copy does not take the snapshot along. Its restore therefore fails, yet it still hands out
    // the index 17 that was given to Create.
    CChangedSetupCommand copy(static_cast<const CChangedSetupCommand&>(*command));
    index = -1;
    EXPECT_FALSE(copy.RestoreSnapshot(&correction, &description, index));
    EXPECT_EQ(index, 17);
}

// A preview window that measures the gains 2, 1, 3 at any point.
class CameraWindow : public CPreviewWindow {
public:
    CCameraPC* GetCamera() const override { return m_camera; }
    // A negative x means that the given gains are to be used as they are; from 0 upwards they are
    // replaced by the measured ones. The gains held until then go out through former: the first
    // call with x = 0.5 leaves 2, 1, 3 in the window and returns 1.5, 1, 1.25.
    NeutralizeResult SetCameraGain(double x, double, NeutralGains& gains, NeutralGains& former,
                                   bool) override {
        if (x >= 0) gains = {2, 1, 3};
        former = std::exchange(m_gains, gains);
        return NeutralizeResult::kNoChart;
    }

    CCameraPC* m_camera = nullptr;
    NeutralGains m_gains{1.5F, 1, 1.25F};
};

class CameraNeutralCommand : public testing::Test {
protected:
    CameraNeutralCommand() {
        CreateStreamFactory();
        m_app.SetMainFrame(&m_frame);
        m_frame.SetPreviewWindow(&m_window);
        m_window.m_camera = &m_camera;
    }

    CApp m_app;
    CMainFrame m_frame;
    CCameraPC m_camera{nullptr, nullptr, 0};
    CameraWindow m_window;
    user::Boxes m_boxes;
};

TEST_F(CameraNeutralCommand, NeutralizesAndGoesBackThroughTheOlderState) {
    const CImageCorrection correction;
    CImageDescription description;
    CCameraNeutralCommand older(&correction, &description, 5);
    CCameraNeutralCommand newer(&correction, &description, 5);
    EXPECT_FALSE(newer.DoIt()) << "no former gains";

    // The point lies inside the image, so the zero gains are replaced by measured ones. As the
    // window reports kNoChart although detectChart is set, the user gets a message, but the
    // command still succeeds.
    newer.SetState({.formerGains = {0, 0, 0}, .gains = {0, 0, 0}, .detectChart = true, .x = 0.5, .y = 0.25});
    EXPECT_TRUE(newer.DoIt());
    EXPECT_THAT(m_window.m_gains, ElementsAre(2, 1, 3));
    EXPECT_THAT(m_boxes.texts, ElementsAre(HasSubstr("click the gray patch next to the red one")));

    // The older command takes over both sets of gains without the point, because a point would
    // make the window measure again.
    NeutralizeState before = newer.GetState();
    before.x = before.y = -1;
    older.SetState(before);
    CImageCorrection restored;
    std::int32_t index = -1;
    EXPECT_TRUE(older.RestoreSnapshot(&restored, &description, index)) << "or the history stops here";
    EXPECT_TRUE(older.UndoIt());
    EXPECT_THAT(m_window.m_gains, ElementsAre(1.5F, 1, 1.25F));
    EXPECT_TRUE(newer.DoIt() && older.DoIt()) << "redone as far as the state before the change";
    EXPECT_THAT(m_window.m_gains, ElementsAre(1.5F, 1, 1.25F));
}

TEST_F(CameraNeutralCommand, GivenGainsApplyOnlyWhenEnabled) {
    CCameraNeutralCommand command(nullptr, nullptr, 5);
    // No point is given here. Had the window measured, it would hold 2, 1, 3 instead of the former
    // gains 4, 4, 4.
    command.SetState({.formerGains = {4, 4, 4}, .gains = {7, 8, 9}});
    EXPECT_TRUE(command.DoIt());
    EXPECT_THAT(m_window.m_gains, ElementsAre(4, 4, 4));
    command.SetEnabled(true);
    EXPECT_TRUE(command.DoIt());
    EXPECT_THAT(m_window.m_gains, ElementsAre(7, 8, 9));

    // Without a camera there is nothing to set the gains on, and the command has to say so by
    // failing.
    m_window.m_camera = nullptr;
    EXPECT_FALSE(command.UndoIt());
}

}  // namespace
