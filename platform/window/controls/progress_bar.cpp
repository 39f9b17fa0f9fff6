/*
 * Puts a QProgressBar behind CProgressCtrl. The native control keeps range, position and step in
 * its own members, and Show() carries them over to the Qt widget. Position changes from SetPos(),
 * StepIt() and SetRange32() all pass through SetPosition(), which limits them to the range first.
 * The functions of CProgressCtrl look the control up on every call; without one they change
 * nothing and answer 0.
 */
#include "platform/window/controls/progress_bar.h"

#include <QProgressBar>

#include "platform/window/controls/native_control.h"

namespace {

class NativeProgressBar : public NativeWindow {
public:
    NativeProgressBar(const CREATESTRUCT& create, QWidget* parent)
        : NativeWindow(new QProgressBar(parent), Kind::Control) {
        Widget().setTextVisible(false);
        Widget().setOrientation(create.style & PBS_VERTICAL ? Qt::Vertical : Qt::Horizontal);
        Show();
    }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CProgressCtrl>(); }

    void SetPosition(int position) {
        // The inner max keeps the upper bound of std::clamp from lying below the lower one. With a
        // reversed range the position becomes m_lower.
        m_position = std::clamp(position, m_lower, std::max(m_lower, m_upper));
        Show();
    }

    int m_lower = 0;
    int m_upper = 100;
    int m_position = 0;
    int m_step = 10;

private:
    QProgressBar& Widget() const { return static_cast<QProgressBar&>(*m_widget); }

    // Qt takes an empty range for work without an end.
    void Show() {
        if (m_upper > m_lower) {
            // The range goes first, since QProgressBar ignores a value outside the range it has.
            Widget().setRange(m_lower, m_upper);
            Widget().setValue(m_position);
        } else {
            Widget().setRange(0, 1);
            Widget().setValue(0);
        }
        // Long work tells many positions for each pixel that the bar grows by.
        const int filledPixels = CountFilledPixels();
        if (std::exchange(m_filledPixels, filledPixels) != filledPixels) m_widget->update();
    }

    // On a bar 200 pixels long with the range 0 to 1000, the positions 500 and 504 both give 100,
    // so Show() asks for no update between them. The product is taken in 64 bits, as length times
    // position can exceed an int.
    int CountFilledPixels() const {
        if (m_upper <= m_lower) return 0;
        const std::int64_t length = std::max(m_widget->width(), m_widget->height());
        const std::int64_t range = std::int64_t{m_upper} - m_lower;
        return static_cast<int>(length * (std::int64_t{m_position} - m_lower) / range);
    }

    int m_filledPixels = 0;
};

NativeProgressBar* Find(const CProgressCtrl* progressBar) {
    return FindControl<NativeProgressBar>(progressBar);
}

}  // namespace

std::unique_ptr<NativeWindow> MakeProgressBar(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeProgressBar>(create, parent);
}

bool CProgressCtrl::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("msctls_progress32", "", style, rect, parent, id);
}

void CProgressCtrl::SetRange32(int lower, int upper) {
    NativeProgressBar* native = Find(this);
    if (!native) return;
    native->m_lower = lower;
    native->m_upper = upper;
    // Sets the old position again to bring it into the new range: 80 becomes 50 when the range
    // shrinks to 0 to 50.
    native->SetPosition(native->m_position);
}

void CProgressCtrl::GetRange(int& lower, int& upper) const {
    const NativeProgressBar* native = Find(this);
    lower = native ? native->m_lower : 0;
    upper = native ? native->m_upper : 0;
}

int CProgressCtrl::GetPos() const {
    const NativeProgressBar* native = Find(this);
    return native ? native->m_position : 0;
}

int CProgressCtrl::SetPos(int position) {
    const int former = GetPos();
    if (NativeProgressBar* native = Find(this)) native->SetPosition(position);
    return former;
}

int CProgressCtrl::StepIt() {
    const int former = GetPos();
    NativeProgressBar* native = Find(this);
    if (!native) return former;
    // Past the end it begins anew.
    const int next = former + native->m_step;
    // From 95 in 0 to 100 a step of 10 gives 105, so the bar goes on at 0 + 105 - 100 = 5. Exactly
    // 100 does not wrap, so the full bar is seen.
    native->SetPosition(next > native->m_upper ? native->m_lower + next - native->m_upper : next);
    return former;
}
