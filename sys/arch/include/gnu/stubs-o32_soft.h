/* The C library has no soft-float variant of this file, and its headers ask for one. */
