// What the next capture takes over from the picture that is shown: all settings, also those of an older
// picture, except that
// - a crop, with the size that it is scaled to, is for the back that has taken the picture,
// - the next picture lies as the last one of its back did, and upright after one of another back,
// - a film scan and a TIFF file hand on nothing, nor does a slide show, whose pictures nobody has chosen: the
//   camera's own settings come back.
#pragma once

class CPreviewWindow;

class CNextCapture {
public:
    // While the picture is still shown.
    explicit CNextCapture(CPreviewWindow& form);
    // Once it has been left. Makes the settings in use those of the next capture.
    void TakeOver() const;

private:
    CPreviewWindow& m_form;
    const bool m_isOfCamera;
    const bool m_isWhole;
    const bool m_isOfOtherBack;
    const bool m_isOfOtherModel;
};
