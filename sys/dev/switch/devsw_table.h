/* The drivers of this kernel by major number, and the majors that belong to names. */
#pragma once

#include "dev/switch/devsw.h"
#include <array>

inline constexpr int SYS_CDEVSWS = 366;
inline constexpr int SYS_BDEVSWS = 209;
inline constexpr int MAXDEVSW = 512;

struct devsw_conv {
    const char *d_name; /* null: a row that is free */
    int d_bmajor;       /* -1: none */
    int d_cmajor;
};

extern std::array<const cdevsw *, SYS_CDEVSWS> cdevsw0;
extern std::array<const bdevsw *, SYS_BDEVSWS> bdevsw0;
extern devsw_conv devsw_conv0[];
extern const int sys_devsw_convs;

/* All rows that there are now. They are never taken away. */
int devsw_conversions();
devsw_conv devsw_conversion(int index);
