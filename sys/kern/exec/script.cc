/*
 * Scripts: files that begin with "#!" and the name of the program that is to run them, maybe with
 * one argument. That program is started instead, with the script's name in front of the caller's
 * arguments. It cannot be a script itself.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/exec/exec_image.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "uvm/uio.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include <string_view>
#include <utility>

// The line with its "#!" and its newline has to fit in here, which leaves at most 1025 bytes for
// the interpreter and its argument.
static constexpr std::size_t SCRIPT_HEADER_SIZE = 1028;

static int exec_script_makecmds(lwp *, exec_image *);

constinit const execsw exec_script_execsw = {
    .es_hdrsz = SCRIPT_HEADER_SIZE,
    .es_makecmds = exec_script_makecmds,
    .es_prio = EXECSW_PRIO_ANY,
    .es_setup_stack = exec_setup_stack,
};

static bool is_blank(char c)
{
    return c == ' ' || c == '\t';
}

static std::string_view skip_blanks(std::string_view text)
{
    while (!text.empty() && is_blank(text[0]))
        text.remove_prefix(1);
    return text;
}

/* Empty when it names no interpreter. */
static std::string_view interpreter_line(const exec_image *epp)
{
    const char *header = static_cast<const char *>(epp->ep_hdr);
    // A short file fills only a part of the header, and nothing behind that part may be taken for
    // its text.
    const std::size_t size = min(epp->ep_hdrvalid, SCRIPT_HEADER_SIZE);

    if (size < 2 || header[0] != '#' || header[1] != '!')
        return {};
    // Without a newline in reach the line is refused, not cut short. In "#! /bin/sh -e" the
    // newline is at 13: the view has 11 bytes, and 10 once the blank is gone.
    for (std::size_t end = 2; end < size; end++)
        if (header[end] == '\n')
            return skip_blanks({header + 2, end - 2});
    return {};
}

// The line is a view into the header, which the search for the interpreter may overwrite, so its
// parts need memory of their own.
static char *copy_text(std::string_view text)
{
    return kmem_strndup(text.data(), text.size(), KM_SLEEP);
}

static void free_prefix_args(exec_prefix_args *prefix)
{
    for (char *&argument : prefix->fa_args)
        kmem_strfree(std::exchange(argument, nullptr));
}

static int check_interpreter(lwp *l, exec_image *epp, const char *path) REQUIRES_SHARED(exec_lock)
{
    pathbuf *pb;
    std::size_t offset;

    if (int error = exec_makepathbuf(l, path, UIO_SYSSPACE, &pb, &offset))
        return error;
    epp->ep_kname = epp->ep_resolvedname;
    int error = exec_find_program(l, epp, pb);
    if (error == 0)
        error = exec_describe_program(l, epp);
    pathbuf_destroy(pb);
    return error;
}

static int exec_script_makecmds(lwp *l, exec_image *epp) REQUIRES_SHARED(exec_lock)
{
    const std::string_view line = interpreter_line(epp);

    // A line of nothing but blanks is empty too. The flag is set below before the interpreter is
    // examined, so an interpreter that is itself a script ends here.
    if (line.empty() || epp->ep_flags & EXEC_INDIRECT)
        return ENOEXEC;
    if (epp->ep_resolvedname[0] == '\0')
        return ENOENT; /* the interpreter could not find it */
    std::size_t end = 0;
    // Only the first blank divides: "/usr/bin/awk -f x" gives end = 12 and the single argument "-f
    // x", with its inner blank.
    while (end < line.size() && !is_blank(line[end]))
        end++;
    const std::string_view argument = skip_blanks({line.data() + end, line.size() - end});

    exec_prefix_args prefix = {};
    char **next = prefix.fa_args;
    *next++ = copy_text({line.data(), end});
    if (!argument.empty())
        *next++ = copy_text(argument);
    *next = kmem_strndup(epp->ep_resolvedname, MAXPATHLEN, KM_SLEEP);

    /* From here on the image is the interpreter's. */
    vnode *script = std::exchange(epp->ep_vp, nullptr);
    epp->ep_flags |= EXEC_INDIRECT;
    const int error = check_interpreter(l, epp, prefix.fa_args[0]);
    // Set after a failure too, as the header may no longer be the script's by then.
    epp->ep_flags |= EXEC_HEADER_CLOBBERED;
    vn_close(script, FREAD, cred_of(l));
    if (error) {
        free_prefix_args(&prefix);
        return error;
    }
    // The image owns the strings from here on; until now a failure had to free them.
    epp->ep_prefix_args = prefix;
    // The script's name stands for the caller's argv[0]: "./s a" with "#!/bin/sh -e" becomes
    // "/bin/sh -e ./s a".
    epp->ep_flags |= EXEC_SKIP_ARGV0;
    return 0;
}
