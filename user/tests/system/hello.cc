/* The least that a program can do: say that it runs, and what it was given. */
#include "abi/elf.h"
#include "check.h"
#include <string.h>
#include <unistd.h>

extern "C" void __start();
extern const elf32_header __executable_start; /* by the linker */

constexpr unsigned STACK_TOP = 0x7fff8000;
constexpr unsigned STACK_LIMIT = 32 << 20;

static const elf32_auxiliary *find(const elf32_auxiliary *vector, unsigned type)
{
    while (vector->a_type != type && vector->a_type != AT_NULL)
        vector++;
    CHECK(vector->a_type == type);
    return vector;
}

/* Behind the environment the kernel tells what it knows about the program. */
static void check_auxiliary_vector(const void *behind_environment)
{
    auto vector = static_cast<const elf32_auxiliary *>(behind_environment);
    const elf32_header *file = &__executable_start;

    CHECK(find(vector, AT_ENTRY)->a_v == unsigned(&__start));
    CHECK(find(vector, AT_PHDR)->a_v == unsigned(file) + file->e_phoff);
    CHECK(find(vector, AT_PHENT)->a_v == sizeof(elf32_segment));
    CHECK(find(vector, AT_PHNUM)->a_v == file->e_phnum);
    CHECK(find(vector, AT_PAGESZ)->a_v == 8192);
    CHECK(find(vector, AT_BASE)->a_v == 0);
    CHECK(find(vector, AT_RUID)->a_v == getuid());
    CHECK(find(vector, AT_STACKBASE)->a_v == STACK_TOP);
}

int main(int argc, char **argv, char **envp)
{
    char **end = envp;

    print("hello");
    for (int i = 0; i < argc; i++)
        print("argument ", i, ": ", argv[i]);
    CHECK(argv[argc] == nullptr);
    for (; *end; end++)
        print("environment: ", *end);
    check_auxiliary_vector(end + 1);
    CHECK(unsigned(&end) < STACK_TOP && unsigned(&end) > STACK_TOP - STACK_LIMIT);
    CHECK(strcmp(argv[0], "hello") == 0);
    return failed_checks != 0;
}
