// The load at start has a file to itself: a program that is linked without it can set the
// introspection switch and the reactor first, and then load the model itself.

#include "model/Load.h"

static bool const isLoaded = (moxLoadModel(), true);
