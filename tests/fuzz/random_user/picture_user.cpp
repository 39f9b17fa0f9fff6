/*
 * Plays a user who changes a picture through the program's own windows and checks that preview,
 * form and saved file agree. Change picks a deed from kChanges, and Perform numbers it, carries it
 * out and waits for the picture. Take looks at the preview, saves, looks again and reads the file
 * back. Preview and file are both averaged into the same grid by ReadFields, which lets
 * ExpectAlike compare them field by field whatever their sizes in pixels.
 */
#include "tests/fuzz/random_user/picture_user.h"

#include <tiffio.h>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/tools/histogram/histogram_view.h"

// `otherwise` stands in only for a variable that isn't set; one that is set to nothing gives an
// empty string.
std::string GetVariable(const char* name, const char* otherwise) {
    const char* value = std::getenv(name);
    return value ? value : otherwise;
}

unsigned GetSeed() {
    // Without SEED the seed is 1, so plain runs start alike. Text that doesn't begin with a number
    // makes std::stoul throw.
    return static_cast<unsigned>(std::stoul(GetVariable("SEED", "1")));
}

namespace {

constexpr int kSamplesAcrossField = 24;

// `read` gets places as fractions of width and height and is asked 24 * 24 = 576 times for each
// field. The fields come out row by row, so field % kFields is the column and field / kFields the
// row.
Fields ReadFields(const std::function<Rgb(Fraction)>& read) {
    constexpr int samples = kSamplesAcrossField * kSamplesAcrossField;
    // The frame of the crop lies over the picture's edge.
    const auto locate = [](int field, int sample) {
        // All places lie between 0.02 and 0.98. As 1 is never reached, a fraction times the width
        // always gives a column inside the picture.
        return 0.02 + 0.96 * (field + (sample + 0.5) / kSamplesAcrossField) / kFields;
    };
    Fields fields;
    for (int field = 0; field < kFields * kFields; ++field) {
        // Holds sums until the division below; 576 * 255 = 146880 fits an int easily.
        Rgb mean{};
        for (int sample = 0; sample < samples; ++sample) {
            const Rgb colour = read({locate(field % kFields, sample % kSamplesAcrossField),
                                     locate(field / kFields, sample / kSamplesAcrossField)});
            std::ranges::transform(mean, colour, mean.begin(), std::plus());
        }
        for (int& sum : mean)
            sum /= samples;
        fields.push_back(mean);
    }
    return fields;
}

Fields ReadFields(const ImagePixels& file) {
    return ReadFields([&](Fraction place) {
        const int x = static_cast<int>(place.x * file.width), y = static_cast<int>(place.y * file.height);
        // Counts on three samples per pixel, which is why ReadInks and ReadLineArt convert to
        // that. With too few samples, at() throws.
        const std::uint8_t* pixel = &file.samples.at(3 * (std::size_t(y) * file.width + x));
        return Rgb{pixel[0], pixel[1], pixel[2]};
    });
}

// Turns the inks into screen colours with the profile embedded in the file, so that they can be
// compared with the preview. Expects 8 bits per ink with the four inks of a pixel side by side, as
// TYPE_CMYK_8 says.
ImagePixels ReadInks(TIFF* file) {
    ImagePixels picture;
    TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &picture.width);
    TIFFGetField(file, TIFFTAG_IMAGELENGTH, &picture.height);
    std::uint32_t size = 0;
    // Points into memory of the TIFF handle, so it isn't freed here and needs the file to be open.
    const void* profile = nullptr;
    if (!TIFFGetField(file, TIFFTAG_ICCPROFILE, &size, &profile))
        throw std::runtime_error("The inks have no profile.");
    using Handle = std::unique_ptr<void, std::function<void(void*)>>;
    // The handles are released in reverse order, the transform before the two profiles it was made
    // from.
    const Handle inks(cmsOpenProfileFromMem(profile, size), cmsCloseProfile);
    const Handle screen(cmsCreate_sRGBProfile(), cmsCloseProfile);
    const Handle transform(
        cmsCreateTransform(inks.get(), TYPE_CMYK_8, screen.get(), TYPE_RGB_8, INTENT_PERCEPTUAL, 0),
        cmsDeleteTransform);
    std::vector<std::uint8_t> line(TIFFScanlineSize(file));
    picture.samples.resize(std::size_t(3) * picture.width * picture.height);
    for (std::int32_t y = 0; y < picture.height; ++y) {
        // Rows are read from the top down, since compressed strips can't in general be entered in
        // the middle.
        TIFFReadScanline(file, line.data(), y);
        cmsDoTransform(transform.get(), line.data(), &picture.samples[std::size_t(3) * picture.width * y],
                       picture.width);
    }
    return picture;
}

ImagePixels ReadLineArt(const CString& path) {
    CRasterImage image;
    if (!image.Load(path)) throw std::runtime_error(image.GetLastError());
    ImagePixels picture = image.GetPixels();
    std::vector<std::uint8_t> samples;
    // Repeats the first sample of each pixel three times, because ReadFields steps by three.
    for (std::size_t at = 0; at < picture.samples.size(); at += picture.channels)
        samples.insert(samples.end(), 3, picture.samples[at]);
    picture.samples = std::move(samples);
    return picture;
}
}  // namespace

// ---- Changes

void PictureUser::DrawCrop() {
    // If Roll(30) gives 10, pick(0.05) is 0.15 of the picture and pick(0.6) is 0.7. The drag runs
    // from the upper left towards the lower right.
    const auto pick = [this](double from) { return from + 0.01 * Roll(30); };
    const auto draw = [&] {
        m_user->Drag(View(), ToView({pick(0.05), pick(0.05)}), ToView({pick(0.6), pick(0.6)}));
    };
    draw();
    // Dragging a corner of the last crop can leave little more of it than its frame.
    constexpr int smallest = 24;
    const CSize size = View().GetCropTracker()->GetRect().Size();
    if (std::min(size.cx, size.cy) >= smallest) return;
    // With the remnant gone, the second drag can't catch one of its corners again. A drag may also
    // have left no crop at all, and then there is nothing to deselect.
    if (View().HasCrop()) Choose("Edit > Deselect");
    draw();
}

void PictureUser::ChooseSetup() {
    const CSetupComboBox& combo = Form().GetControls().setupCombo;
    // Rolls again until it hits an item that can be selected, so the list must contain at least
    // one.
    int item = 0;
    do
        item = Roll(combo.GetCount());
    while (!combo.IsSelectableItem(item));
    Select(FormItem::kSetupCombo, combo.GetLBText(item).String());
}

void PictureUser::ChooseMode() {
    // Select looks for these texts in the combo box, so they have to match its items.
    constexpr const char* modes[] = {"RGB", "RGB 16 bit", "Grayscale", "Grayscale 16 bit", "Lineart", "CMYK"};
    Select(FormItem::kModeCombo, Pick(modes));
}

// Line art has none.
void PictureUser::SwitchSoftProof() {
    if (m_user->CanChoose("Soft Proof")) Choose("Soft Proof");
}

void PictureUser::ChooseResolution() {
    constexpr const char* resolutions[] = {"200", "300", "400"};
    Select(FormItem::kResolution, Pick(resolutions));
}

void PictureUser::MoveSlider() {
    constexpr UINT sliders[] = {1015, 1017, 1018, 1019};
    CWnd& window = Open("Gradations");
    m_user->Drag(m_user->Control(window, Pick(sliders)), {74, 10}, {40 + Roll(70), 10});
}

void PictureUser::BendCurve() {
    CWnd& window = Open("Gradations");
    m_user->Drag(m_user->Control(window, 1001), {70, 78}, {50 + Roll(40), 60 + Roll(40)});
}

void PictureUser::MoveLevels() {
    constexpr UINT channels[] = {1033, 1005, 1006, 1007};
    constexpr LevelMark marks[] = {LevelMark::Shadow, LevelMark::Highlight};
    CWnd& window = Open("Histogram");
    // The cast to a reference throws std::bad_cast if the control isn't a histogram.
    auto& view = dynamic_cast<CHistogramView&>(m_user->Control(window, Pick(channels)));
    // The mark's place is asked of the view each time, since earlier drags may have moved it. The
    // offset puts the mouse inside the mark rather than on its corner.
    const CPoint from = view.GetMarkRect(Pick(marks)).TopLeft() + CSize(7, 5);
    // A roll of 0 moves the mark 30 pixels to the left, 45 moves it 15 to the right.
    m_user->Drag(view, from, from + CSize(Roll(60) - 30, 0));
}

void PictureUser::ChangeSaturation() {
    CWnd& window = Open("Color Correction");
    m_user->Drag(m_user->Control(window, 1083), {100, 10}, {50 + Roll(100), 10});
}

void PictureUser::Sharpen() {
    constexpr UINT amount = 1063;
    // Goes in steps of 20; a roll of 5 enters 100.
    m_user->Enter(m_user->Control(Open("Texture"), amount), std::to_string(20 * Roll(12)));
}

void PictureUser::RepairDustOrFilterNoise() {
    constexpr UINT dust = 1724, noise = 1729;
    CWnd& window = Open("Texture");
    // Whether the dust field is enabled decides which of the two amounts can be entered.
    const bool isFilm = window.GetDlgItem(dust)->IsWindowEnabled();
    m_user->Enter(m_user->Control(window, isFilm ? dust : noise), std::to_string(Roll(50)));
    // The amount alone has no effect while dust repair is off, and SwitchCorrections may have
    // turned it off through the same panel.
    if (isFilm && !GetImageCorrection()->GetApplyDust()) PressSwitch("Texture", 2042);
}

void PictureUser::SwitchCorrections() {
    constexpr std::pair<const char*, UINT> panels[] = {{"Gradations", 2040},       {"Gradations", 2041},
                                                       {"Histogram", 2040},        {"Texture", 2040},
                                                       {"Color Correction", 2040}, {"Texture", 2042}};
    // Some windows have several panels, hence pairs of title and panel instead of titles alone.
    const auto [title, panel] = Pick(panels);
    PressSwitch(title, panel);
}

void PictureUser::PressSwitch(const char* title, UINT panel) {
    constexpr UINT button = 2031;
    // The button has the same number in every panel, so it has to be looked up within its panel
    // and not in the window.
    CWnd& control = m_user->Control(m_user->Control(Open(title), panel), button);
    if (control.IsWindowEnabled()) m_user->Click(control);
}

// Change picks from this table alone, so a new deed needs an entry here. The names appear only in
// the log.
const PictureUser::Deed PictureUser::kChanges[] = {
    {"draw a crop", &PictureUser::DrawCrop},
    {"turn", &PictureUser::Turn},
    {"mirror", &PictureUser::Mirror},
    {"correct automatically", &PictureUser::CorrectAutomatically},
    {"choose a setup", &PictureUser::ChooseSetup},
    {"choose a mode", &PictureUser::ChooseMode},
    {"choose a resolution", &PictureUser::ChooseResolution},
    {"move a slider", &PictureUser::MoveSlider},
    {"bend a curve", &PictureUser::BendCurve},
    {"move the levels", &PictureUser::MoveLevels},
    {"change the saturation", &PictureUser::ChangeSaturation},
    {"switch the soft proof", &PictureUser::SwitchSoftProof},
    {"sharpen", &PictureUser::Sharpen},
    {"repair dust or filter noise", &PictureUser::RepairDustOrFilterNoise},
    {"switch corrections on or off", &PictureUser::SwitchCorrections},
};

void PictureUser::Change() {
    const Deed& deed = Pick(kChanges);
    Perform(deed.name, [&] { (this->*deed.act)(); });
}

void PictureUser::Perform(const char* name, const std::function<void()>& act) {
    // Logged before the deed, so that the last line names the step in which a run stopped.
    // ExpectAlike puts the same number into the names of the pictures it saves.
    std::fprintf(stderr, "%d: %s\n", ++m_steps, name);
    act();
    // The next deed or look would otherwise meet a preview that is still being computed.
    WaitForPicture(*m_user);
}

void PictureUser::Choose(const char* command) {
    m_user->Choose(command);
    WaitForPicture(*m_user);
}

void PictureUser::Select(UINT combo, const std::string& item) {
    std::fprintf(stderr, "   %s\n", item.c_str());
    m_user->Select(m_user->Control(Form(), combo), item);
    WaitForPicture(*m_user);
}

// The command would hide one that is open. Some name their folder after the title.
CWnd& PictureUser::Open(const std::string& title) {
    for (CWnd* window : CWnd::GetTopLevelWindows()) {
        const std::string text = window->GetWindowText().String();
        // The " - " keeps out windows whose title merely begins with the same word.
        if (window->IsWindowVisible() && (text == title || text.starts_with(title + " - "))) return *window;
    }
    m_user->Choose(title);
    return m_user->WaitForWindow(title);
}

// ---- Looking

Fields PictureUser::Look(const CRect& place) {
    // A single snapshot serves all samples, so they show the same moment.
    const auto screen = m_user->TakeSnapshot(View());
    // `place` is measured from the corner of the whole image, the snapshot from that of the
    // visible view. With the left edge at 300 and 120 scrolled away, reading begins at 180.
    const CPoint scrolled = View().GetScrollPosition();
    return ReadFields([&](Fraction point) {
        const COLORREF colour = screen({place.left - scrolled.x + int(point.x * place.Width()),
                                        place.top - scrolled.y + int(point.y * place.Height())});
        return Rgb{GetRValue(colour), GetGValue(colour), GetBValue(colour)};
    });
}

Picture PictureUser::Look() {
    const CRect whole(CPoint(), View().GetImageRect().Size());
    Picture picture;
    // A crop limits the look to its rectangle, because the saved file, with which Take compares
    // this, holds just that part.
    picture.shown = Look(View().HasCrop() ? View().GetCropTracker()->GetRect() : whole);
    const auto read = [](UINT item) { return Form().GetDlgItemText(item).String(); };
    for (const UINT item :
         {FormItem::kTypeCombo, FormItem::kModeCombo, FormItem::kZoom, FormItem::kResolution})
        picture.form += read(item) + " | ";
    // std::stod reads the number at the front and ignores what follows it, but throws if there is
    // none.
    picture.printed = {std::stod(read(FormItem::kWidth)), std::stod(read(FormItem::kHeight))};
    return picture;
}

// Brings every kind of file to three samples per pixel. Inks and line art take their own ways; the
// rest goes through Load.
ImagePixels PictureUser::LoadAnyKind(const std::string& name) const {
    // Holds for the whole process, not just for this file.
    TIFFSetWarningHandler(nullptr);
    const std::unique_ptr<TIFF, void (*)(TIFF*)> file(TIFFOpen(HostInHome(name).c_str(), "r"), TIFFClose);
    if (!file) throw std::runtime_error("Lost: " + name);
    // A file without one of these tags leaves its variable at 0, which leads to neither special
    // way.
    std::uint16_t kind = 0, bits = 0;
    TIFFGetField(file.get(), TIFFTAG_PHOTOMETRIC, &kind);
    TIFFGetField(file.get(), TIFFTAG_BITSPERSAMPLE, &bits);
    // The file must stay open during this call, as ReadInks reads both profile and rows from it.
    if (kind == PHOTOMETRIC_SEPARATED) return ReadInks(file.get());
    return bits == 1 ? ReadLineArt(InHome(name)) : Load(name);
}

// Fills in only `saved` and `size`; what Look has stored stays.
void PictureUser::ReadFile(const std::string& name, Picture& picture) const {
    const ImagePixels file = LoadAnyKind(name);
    picture.saved = ReadFields(file);
    picture.size = {file.width, file.height};
}

// The look before the save shows whether saving itself disturbs preview or form. At that point
// neither Picture holds fields of a file, so ExpectSame leaves the files out. Only then is the
// file read and held against the preview.
Picture PictureUser::Take(const std::string& name) {
    const Picture before = Look();
    SaveAs(*m_user, name);
    Picture picture = Look();
    ExpectSame("after the save", picture, before);
    ReadFile(name, picture);
    ExpectAlike("file and preview", picture.saved, picture.shown, GetTolerance());
    return picture;
}

int PictureUser::GetTolerance() {
    // The 255 for CMYK without soft proof is the largest difference two levels can have, so that
    // comparison can't fail.
    const OutputMode mode = GetImageCorrection()->GetMode();
    // Only a soft proof shows what the inks can't, and this one's deep colours are a little stronger.
    if (mode == kModeCMYK) return Form().IsSoftProofOn() ? 30 : 255;
    // A level near the threshold can fall on either side of it. A file can begin a pixel of the preview's
    // scan further, which shows most where the crop reaches onto the dark holder.
    return mode == kModeLineArt ? 90 : 24;
}

void PictureUser::ExpectSame(const std::string& when, const Picture& picture, const Picture& before) {
    // The crop can be drawn a pixel further.
    ExpectAlike("preview " + when, picture.shown, before.shown, 8);
    // Compared as text, so a different zoom, type, mode or resolution is reported as well.
    EXPECT_EQ(picture.form, before.form) << "Broken: form " << when;
    // The last digit can be rounded the other way.
    for (const int side : {0, 1})
        EXPECT_NEAR(picture.printed[side], before.printed[side], 0.011) << "Broken: print size " << when;
    // Pictures that come straight from Look have no file to compare.
    if (picture.saved.empty() || before.saved.empty()) return;
    // Two files may differ far less than two previews, 3 levels instead of 8.
    ExpectAlike("file " + when, picture.saved, before.saved, 3);
    EXPECT_NEAR(picture.size.cx, before.size.cx, 1) << "Broken: width " << when;
    EXPECT_NEAR(picture.size.cy, before.size.cy, 1) << "Broken: height " << when;
}

// A steep tone curve pulls fine details apart, and they may fill a few fields. It also lifts the noise of the
// opaque holder, which is another one in each scan.
void PictureUser::ExpectAlike(const std::string& what, const Fields& fields, const Fields& expected,
                              int tolerance) {
    // Levels below 30 are raised to 30 before comparing: 5 and 28 count as equal, 10 and 40 differ
    // by 10. Four fields may differ by any amount.
    constexpr int detailedFields = 4, noise = 30;
    std::vector<std::pair<int, std::size_t>> differences;
    for (std::size_t field = 0; field < fields.size(); ++field) {
        int largest = 0;
        for (int colour = 0; colour < 3; ++colour)
            largest = std::max(largest, std::abs(std::max(fields[field][colour], noise) -
                                                 std::max(expected[field][colour], noise)));
        differences.emplace_back(largest, field);
    }
    // With the largest first, index 4 is the fifth largest difference. Differences of 90, 80, 60,
    // 40 and 20 pass a tolerance of 24, because 20 is the one that counts. The grid must therefore
    // have more than four fields.
    std::ranges::sort(differences, std::greater());
    const auto [difference, field] = differences[detailedFields];
    EXPECT_LE(difference, tolerance) << "Broken: " << what << " at column " << field % kFields << ", row "
                                     << field / kFields << ": " << testing::PrintToString(fields[field])
                                     << " for " << testing::PrintToString(expected[field]);
    // EXPECT_LE lets the test go on, so the picture is saved here, before later steps change it.
    if (difference > tolerance) m_user->SavePicture("broken" + std::to_string(m_steps));
}
