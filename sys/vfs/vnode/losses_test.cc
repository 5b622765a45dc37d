/*
 * Checks who is told of lost data, and how often, with dummy files opened on a character device
 * that no node names. Writers, a reader and vn_take_loss() ask in turn, in a process and outside
 * one.
 */
#include "vfs/vnode/losses.h"

#include "abi/errno.h"
#include "dev/switch/number.h"
#include "kern/test/ktest.h"
#include "kern/test/processes.h"

/* An open file, for a scope. */
namespace
{
class open_file
{
public:
    open_file(vnode *vp, unsigned flags) : fp_(fgetdummy())
    {
        fp_->f_data = vp;
        fp_->f_flag = flags;
        vn_begin_to_hear(fp_);
    }
    ~open_file() { fputdummy(fp_); }
    open_file(const open_file &) = delete;
    open_file &operator=(const open_file &) = delete;

    int hear() { return vn_hear(fp_, 0); }

private:
    file *fp_;
};
} // namespace

static void lose(vnode *vp, int error)
{
    mutex_guard guard(*vp->v_interlock);
    vn_note_loss(vp, error);
}

static void use_file()
{
    vnode *vp;
    KREQUIRE(cdevvp(makedev(2, 2), &vp) == 0);
    open_file first(vp, FREAD | FWRITE), second(vp, FWRITE), reader(vp, FREAD);
    for (const int error : {EIO, ENOSPC}) {
        // Two losses before anybody asks are heard as one, with the later error.
        lose(vp, EINVAL);
        lose(vp, error);
        // A reader hears too, but does not mark the loss as told, so `next`, opened after it,
        // still starts behind.
        KCHECK_EQ(reader.hear(), error);
        open_file next(vp, FWRITE); /* nobody else who writes has heard */
        for (open_file *each : {&next, &first, &second}) {
            KCHECK_EQ(each->hear(), error);
            KCHECK_EQ(each->hear(), 0);
            KCHECK_EQ(open_file(vp, FWRITE).hear(), 0);
            KCHECK_EQ(vn_take_loss(vp), 0);
        }
    }
    lose(vp, EIO);
    KCHECK_EQ(vn_take_loss(vp), EIO);
    KCHECK_EQ(vn_take_loss(vp), 0);
    // vn_take_loss() settles it for later openers only; `first` has its own count.
    KCHECK_EQ(first.hear(), EIO);
    vrele(vp);
}

KTEST(everybody_hears_of_each_loss_once)
{
    run_process(use_file);
}

KTEST(what_the_system_closes_is_told_to_nobody)
{
    vnode *vp;
    KREQUIRE(cdevvp(makedev(2, 2), &vp) == 0);
    open_file left(vp, FWRITE);
    lose(vp, EIO);
    KCHECK_EQ(left.hear(), EIO);
    // The hearing above did not count as telling, so the error is still here.
    KCHECK_EQ(vn_take_loss(vp), EIO);
    vrele(vp);
}
