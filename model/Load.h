// The load of the model: every type is registered under its name, with its attributes.
#pragma once

/** Loads all modules. The library does so itself when a process loads it. */
void moxLoadModel();
