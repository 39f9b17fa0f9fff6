// A modal sheet of labelled values, for libraries that the program loads. Such a library cannot link
// platform/window: it would bring a second message queue and event filter. This sheet keeps no state beyond
// its run and takes its look from the running program.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

// A field edits a variable that it does not own.
struct SheetField {
    struct Check {
        bool* value;
    };
    struct Integer {
        std::int32_t* value;
        std::int32_t lowest;
        std::int32_t highest;
    };
    struct Decimal {
        float* value;
        double lowest;
        double highest;
    };
    struct Choice {
        std::int32_t* index;
        std::vector<std::string> items;
    };

    std::string label;
    std::variant<Check, Integer, Decimal, Choice> kind;
};

struct SheetPage {
    std::string title;
    std::vector<SheetField> fields;
};

// True for OK. Only then do the variables change.
bool RunValueSheet(const std::string& title, const std::vector<SheetPage>& pages);
// A text with an OK button.
void ShowSheetNote(const std::string& title, const std::string& text);
