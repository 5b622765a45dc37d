/*
 * Programs in files that this test writes itself, word by word: one that needs an interpreter, and
 * both of them with every field damaged in turn. Whatever is in a file, running it ends in an error
 * or with the end of the process.
 */
#include "abi/elf.h"
#include "abi/syscall.h"
#include "settings.h"
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

extern const char interpreter_code[], interpreter_end[], program_code[], program_end[];

/*
 * The interpreter begins with the argument count in a0. It looks for where it was loaded (7 in the
 * auxiliary vector) and ends with 0 if that is true, its data came along, and the program's entry
 * (9) is where it should be.
 */
asm(R"(
    .pushsection .rodata
    .set    push
    .set    noreorder
    .globl  interpreter_code, interpreter_end, program_code, program_end
interpreter_code:
    bal     1f
    nop
1:  lw      $t0, 0($a0)
    sll     $t0, $t0, 2
    addu    $a0, $a0, $t0
    addiu   $a0, $a0, 8
2:  lw      $t0, 0($a0)
    bnez    $t0, 2b
    addiu   $a0, $a0, 4
3:  lw      $t0, 0($a0)
    lw      $t1, 4($a0)
    beqz    $t0, 4f
    addiu   $a0, $a0, 8
    xori    $t2, $t0, 7
    movz    $t3, $t1, $t2
    xori    $t2, $t0, 9
    b       3b
    movz    $t4, $t1, $t2
4:  subu    $a0, $ra, $t3           # where the code begins in the file, and two instructions
    addiu   $a0, $a0, -0x108
    lui     $t0, 0x400
    ori     $t0, $t0, 0x100
    xor     $t4, $t4, $t0
    or      $a0, $a0, $t4
    lui     $t0, 2
    addu    $t0, $t0, $t3
    lw      $t1, 0x204($t0)         # data, and zeroes behind it
    xori    $t1, $t1, 0x1234
    or      $a0, $a0, $t1
    lw      $t1, 0x4000($t0)
    or      $a0, $a0, $t1
    sltu    $a0, $zero, $a0
    li      $v0, 1
    syscall
interpreter_end:
program_code:
    li      $a0, 7
    li      $v0, 1
    syscall
program_end:
    .set    pop
    .popsection
)");

static constexpr unsigned TEXT_OFFSET = 0x100, DATA_OFFSET = 0x2200;
static constexpr vaddr_t PROGRAM = 0x4000000;

struct program_file {
    elf32_header eh;
    elf32_segment segments[5];
    elf32_note note;
    char name[8];
    std::uint32_t version;
    char interpreter[16];
};
static_assert(sizeof(program_file) <= TEXT_OFFSET);

static char image[DATA_OFFSET + 8];

static program_file &header()
{
    return *reinterpret_cast<program_file *>(image);
}

/* Text at the start, data in the second page of the file, and more zeroes than a page. */
static void build(std::uint16_t type, vaddr_t base, const char *code, const char *end)
{
    memset(image, 0, sizeof(image));
    header() = {
        .eh = {.e_ident = {0x7f, 'E', 'L', 'F', ELFCLASS32, 2, 1},
               .e_type = type,
               .e_machine = EM_MIPS,
               .e_version = 1,
               .e_entry = base + TEXT_OFFSET,
               .e_phoff = offsetof(program_file, segments),
               .e_flags = 0x70001000,
               .e_ehsize = sizeof(elf32_header),
               .e_phentsize = sizeof(elf32_segment),
               .e_phnum = 5},
        .segments = {{PT_NOTE, offsetof(program_file, note), 0, 0, 24, 24, PF_R, 4},
                     {0, offsetof(program_file, interpreter), 0, 0, 9, 9, PF_R, 1},
                     {PT_PHDR, 52, base + 52, base + 52, 160, 160, PF_R, 4},
                     {PT_LOAD, 0, base, base, 0x200, 0x200, PF_R | PF_X, 0x2000},
                     {PT_LOAD, DATA_OFFSET, base + 0x20200, base + 0x20200, 8, 0x8000, PF_R | PF_W,
                      0x2000}},
        .note = {7, 4, 1},
        .name = "Quarix",
        .version = 1000000000,
        .interpreter = "/tmp/int",
    };
    memcpy(image + TEXT_OFFSET, code, end - code);
    image[DATA_OFFSET + 6] = 0x12;
    image[DATA_OFFSET + 7] = 0x34;
}

static void build_program()
{
    build(ET_EXEC, PROGRAM, program_code, program_end);
}

static void build_program_with_interpreter()
{
    build_program();
    header().segments[1].p_type = PT_INTERP;
}

static void build_interpreter()
{
    build(ET_DYN, 0, interpreter_code, interpreter_end);
}

static void write_image(const char *path)
{
    const int fd = open(path, O_CREAT | O_RDWR | O_TRUNC, 0755);
    if (fd < 0 || write(fd, image, sizeof(image)) != sizeof(image) || close(fd) != 0)
        check_failed(path, __FILE_NAME__, __LINE__);
}

/* The status of its end; minus an error: it did not begin. */
static int run(const char *path)
{
    int status = 0;
    const pid_t child = started(fork());

    if (child == 0) {
        static constexpr const char *arguments[] = {"program", "x", nullptr};
        /* It may run in circles. */
        constexpr itimerval limit = {{}, {0, 50000}};
        setitimer(ITIMER_REAL, &limit, nullptr);
        execve(path, arguments, arguments + 1);
        _exit(100 + errno);
    }
    CHECK(waitpid(child, &status, 0) == child);
    return WIFEXITED(status) && WEXITSTATUS(status) >= 100 ? 100 - WEXITSTATUS(status) : status;
}

/* Each word of the headers in turn gets values that are likely to be wrong. */
static void damage(const char *path, void (*build_good)())
{
    constexpr unsigned words = offsetof(program_file, interpreter) / 4;
    int ended = 0, refused = 0;

    for (unsigned word = 0; word < words; word++) {
        for (unsigned kind = 0; kind < 12; kind++) {
            build_good();
            auto &field = reinterpret_cast<std::uint32_t *>(image)[word];
            const std::uint32_t old = field;
            const std::uint32_t values[] = {0,          1,          0x7fffffff,  0x80000000,
                                            0xffffffff, 0xffffe001, old + 1,     old ^ 0x2000,
                                            old << 16,  0x7fff0000, old + 0x800, 0x7ffffe00};
            field = values[kind];
            if (field == old)
                continue;
            write_image(path);
            (run("/tmp/program") < 0 ? refused : ended)++;
        }
    }
    CHECK(refused > 100 && ended > 100);
    build_good();
    write_image(path);
}

/* The system's own interpreter stands back for one that is made for the program's convention. */
static void prefer_convention()
{
    static constexpr char usual[] = "/libexec/ld.elf_so", better[] = "/libexec/ld.elf_so-o32";
    constexpr unsigned place = DATA_OFFSET - sizeof(usual);

    build_program_with_interpreter();
    memcpy(image + place, usual, sizeof(usual));
    header().segments[1].p_offset = place;
    header().segments[1].p_filesz = sizeof(usual);
    write_image("/tmp/program");
    mkdir("/libexec", 0755);
    build_interpreter();
    write_image(usual);
    CHECK(run("/tmp/program") == 0);
    write_image(better);
    build_program(); /* which is no interpreter */
    write_image(usual);
    CHECK(run("/tmp/program") == 0);
    CHECK(unlink(better) == 0);
    CHECK(run("/tmp/program") == -ENOEXEC);
    CHECK(unlink(usual) == 0 && rmdir("/libexec") == 0);
}

/* What the console shows of a file does nothing to its terminal. */
static void be_named_with_controls()
{
    build_program();
    memcpy(header().name, "\33[2J\r\n", 7);
    write_image("/tmp/program");
    CHECK(run("/tmp/program") == -ENOEXEC);
    CHECK(times_logged("Unknown elf note") > 0 && times_logged("\33") == 0);
}

/* Nor does an odd file hide that somebody leaves another's program without standard output. */
static void start_without_output()
{
    constexpr char warning[] = "with fd 1 closed";
    const int told = times_logged(warning), output = dup(1);
    CHECK(chown("/tmp/program", 1, 1) == 0 && chmod("/tmp/program", 04755) == 0 && close(1) == 0);
    const int status = run("/tmp/program");
    CHECK(dup2(output, 1) == 1 && close(output) == 0 && status == 7 << 8);
    CHECK(times_logged(warning) == told + 1 && unlink("/tmp/program") == 0);
}

/* Nor does an interpreter that only its owner may read get into a core file of somebody else. */
static void hide_interpreter()
{
    build_interpreter();
    image[TEXT_OFFSET] = char(0xff); /* which is no instruction */
    write_image("/tmp/int");
    for (const int mode : {0755, 0711}) {
        CHECK(chmod("/tmp/int", mode) == 0);
        const pid_t child = started(fork());
        if (child == 0)
            _exit(chdir("/tmp") == 0 && setuid(100) == 0 ? run("/tmp/program") : 1);
        int status = 0;
        CHECK(waitpid(child, &status, 0) == child);
        CHECK(WEXITSTATUS(status) == (mode == 0755 ? SIGILL | 0x80 : int{SIGILL}));
    }
    CHECK(unlink("/tmp/program.core") == 0);
}

int main()
{
    be_named_with_controls();
    build_program();
    write_image("/tmp/program");
    CHECK(run("/tmp/program") == 7 << 8);
    start_without_output();
    damage("/tmp/program", build_program);

    build_program_with_interpreter();
    write_image("/tmp/program");
    CHECK(run("/tmp/program") == -ENOENT);
    build_interpreter();
    write_image("/tmp/int");
    CHECK(run("/tmp/program") == 0);
    hide_interpreter();
    damage("/tmp/int", build_interpreter);
    damage("/tmp/program", build_program_with_interpreter);

    /* A program that names itself is no interpreter. */
    build_program_with_interpreter();
    write_image("/tmp/int");
    CHECK(run("/tmp/program") == -ENOEXEC);
    prefer_convention();
    CHECK(unlink("/tmp/int") == 0 && unlink("/tmp/program") == 0);
    /* Many files had odd notes and sizes, but nobody floods the console with them. */
    const int complaints = times_logged("Unknown elf note") + times_logged("check_exec: rejecting");
    CHECK(complaints > 0 && complaints < 10);
    return failed_checks != 0;
}
