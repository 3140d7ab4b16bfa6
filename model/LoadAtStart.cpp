// Loads the model when a process loads the library. This has a file to itself, so that a program
// that is linked without it can set the introspection switch and the reactor before the load.

#include "model/Load.h"

static bool const isLoaded = (moxLoadModel(), true);
