// These tests start like those of the shell.
#include "tests/Win/Source/shell/main.cpp"
