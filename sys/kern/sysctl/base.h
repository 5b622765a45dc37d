/* What the machine and the system are called. */
#pragma once

#include <cstddef>

extern "C" {
extern const char machine[];
extern const char machine_arch[];

extern char hostname[256];
extern std::size_t hostnamelen; /* always its length: nobody has to measure it */
extern char domainname[256];
extern std::size_t domainnamelen;
extern int hostid;
}
