// The same module with byte texts.
#define KXX_ANSI
#include "wide.cpp"
