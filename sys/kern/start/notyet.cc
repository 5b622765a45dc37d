/*
 * What finished code calls and nobody has built yet. Each function refuses honestly:
 * with an error number where its callers can live with one, with a panic that names it
 * where they cannot. This file only ever shrinks.
 */
#include "kern/start/assert.h"
