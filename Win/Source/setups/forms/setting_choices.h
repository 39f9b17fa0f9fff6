// What the sheets and the comparison call the values of settings.
#pragma once

#include "Win/Source/setups/forms/field_page.h"

class CFileSpec;

Choices GetFilmTypeChoices();
Choices GetOutputModeChoices();
Choices GetEndPointChoices();
// The pixels over which the color pickers average.
Choices GetPickerSizeChoices();
// "2", "2+", "2++", "2.8", ... by the places in a camera back's table.
Choices GetApertureChoices();

// Profiles are found by their names alone.
CFileSpec MakeProfileSpec(const std::string& name);
