/* Room for the symbols that a build step puts into the image. */
#include "kern/ksyms/ksyms.h"

alignas(16) constinit char db_symtab[SYMBOL_SPACE] = "|This is the symbol table!";
constinit const int db_symtabsize = SYMBOL_SPACE;
