// What the random users share who change a picture with the program's controls, and compare what they see
// with what is saved.
#pragma once

#include <functional>
#include <random>

#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "tests/support/program/studio.h"

// Of the environment.
std::string GetVariable(const char* name, const char* otherwise);
unsigned GetSeed();

// Pictures are compared by the mean colours of so many fields in each direction.
constexpr int kFields = 8;
using Fields = std::vector<Rgb>;

struct Picture {
    Fields shown;
    Fields saved;
    CSize size;
    std::string form;
    // In centimetres.
    std::array<double, 2> printed{};
};
class PictureUser : public Studio {
protected:
    // Any change of the picture that is shown.
    void Change();

    // ---- Single changes
    void DrawCrop();
    void Turn() { Press(*m_user, FormItem::kRotateRight); }
    void Mirror() { Press(*m_user, FormItem::kMirror); }
    void MoveSlider();

    // ---- What they are made of

    int Roll(int sides) { return static_cast<int>(m_random() % static_cast<unsigned>(sides)); }
    template <class Item, std::size_t count>
    const Item& Pick(const Item (&list)[count]) {
        return list[Roll(count)];
    }
    void Perform(const char* name, const std::function<void()>& act);

    void Choose(const char* command);
    void Select(UINT combo, const std::string& item);
    // A tool window, which its command would close again.
    CWnd& Open(const std::string& title);

    // ---- Looking

    Picture Look();
    // A part of the view.
    Fields Look(const CRect& place);
    void ReadFile(const std::string& name, Picture& picture) const;
    // Saves the picture as well, which must not change it.
    Picture Take() { return Take("picture" + std::to_string(++m_files) + ".tif"); }
    Picture Take(const std::string& name);
    static int GetTolerance();

    void ExpectSame(const std::string& when, const Picture& picture, const Picture& before);
    void ExpectAlike(const std::string& what, const Fields& fields, const Fields& expected, int tolerance);

    User* m_user = nullptr;
    std::mt19937 m_random;
    int m_steps = 0;
    int m_files = 0;

private:
    struct Deed {
        const char* name;
        void (PictureUser::*act)();
    };
    static const Deed kChanges[];

    void CorrectAutomatically() { Press(*m_user, FormItem::kAutoCorrections); }
    void ChooseSetup();
    void ChooseMode();
    void SwitchSoftProof();
    void ChooseResolution();
    void BendCurve();
    void MoveLevels();
    void ChangeSaturation();
    void Sharpen();
    void RepairDustOrFilterNoise();
    void SwitchCorrections();
    void PressSwitch(const char* title, UINT panel);

    ImagePixels LoadAnyKind(const std::string& name) const;
};
