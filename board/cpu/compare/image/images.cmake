# Bare-metal images for the board and for qemu alike: NAME.elf, and NAME.bin as flat bytes.
find_program(MIPS_CXX mips-linux-gnu-g++ REQUIRED)
find_program(MIPS_OBJCOPY mips-linux-gnu-objcopy REQUIRED)

set(image_sources ${CMAKE_CURRENT_LIST_DIR})
set(bare_images ${CMAKE_CURRENT_BINARY_DIR}/images)
file(MAKE_DIRECTORY ${bare_images})

foreach(name exercise loops)
    add_custom_command(
        OUTPUT ${bare_images}/${name}.elf ${bare_images}/${name}.bin
        COMMAND ${MIPS_CXX} -std=gnu++20 -O2 -Wall -Wextra -Werror -EB -march=mips32r2
                -msoft-float -mno-abicalls -fno-pic -G0 -ffreestanding -fno-exceptions -fno-rtti
                -nostdlib -static -no-pie -Wl,--build-id=none -T ${image_sources}/image.ld
                ${image_sources}/start.S ${image_sources}/${name}.cc
                -o ${bare_images}/${name}.elf
        COMMAND ${MIPS_OBJCOPY} -O binary ${bare_images}/${name}.elf ${bare_images}/${name}.bin
        DEPENDS ${image_sources}/start.S ${image_sources}/${name}.cc ${image_sources}/console.h
                ${image_sources}/image.ld
        VERBATIM)
    list(APPEND bare_image_files ${bare_images}/${name}.bin)
endforeach()
add_custom_target(bare_images ALL DEPENDS ${bare_image_files})
