#pragma once
#include <string_view>

#include "records/formatreader.h"

// Numbers in the fields of a record. Output rounds the exact value, halves to even; what does not fit is shown as
// asterisks. Input gives the nearest number of the type.

void putInteger(char* field, int width, int digits, long long value);
void putFixed(char* field, int width, int digits, int scale, double value);
void putExponent(char* field, const Edit& e, int scale, double value);
void putGeneral(char* field, const Edit& e, int scale, double value);

// In free form every digit is shown that tells a number from its neighbours: 25 columns for a double, 16 for a float.
void putFree(char* field, double value);
void putFree(char* field, float value);

// False when the text is no such number, or one that the type can't hold. Blanks inside a number are passed over, or
// are zeros where the format says BZ. A blank text is 0. Integers reach as far below 0 as above it: many mean something
// else with the other sign, and so whoever reads one can turn it.
bool getInteger(std::string_view field, bool blankZero, int& value);
// `digits` stand behind the point of a number that is written without one; a number without an exponent is divided by
// 10 to the power `scale`.
template <class T>
bool getReal(std::string_view field, int digits, int scale, bool blankZero, T& value);
