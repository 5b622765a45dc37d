# The cross-compiler of the kernel and the user programs.
set(CMAKE_SYSTEM_NAME Generic)
set(CMAKE_SYSTEM_PROCESSOR mips)
set(CMAKE_C_COMPILER mips-linux-gnu-gcc)
set(CMAKE_CXX_COMPILER mips-linux-gnu-g++)
set(CMAKE_ASM_COMPILER mips-linux-gnu-gcc)
set(CMAKE_TRY_COMPILE_TARGET_TYPE STATIC_LIBRARY)
# What somebody has set for programs of this machine is not for another processor.
foreach(flags CFLAGS CXXFLAGS ASMFLAGS LDFLAGS)
    unset(ENV{${flags}})
endforeach()

# What both are compiled with.
set(machine_options -EB -march=mips32r2 -msoft-float -mno-abicalls -fno-pic -G0 -ffreestanding)
