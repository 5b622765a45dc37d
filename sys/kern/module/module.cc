/* The lists of modules, and how built-in ones are registered, initialised and unloaded. */
#include "kern/hook/module.h"
#include "abi/errno.h"
#include "abi/module.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/module/module_impl.h"
#include "kern/sysctl/base.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"

// A registered module stands in one of these two lists, and loading and unloading move it between
// them. Only module_init_class keeps some in a third for a while.
constinit module_queue module_list;
constinit module_queue module_builtins;
constinit unsigned module_count = 0;
constinit unsigned module_gen = 1;
constinit bool module_verbose_on = false;
constinit bool module_autoload_on = false;
constinit bool module_autounload_unsafe = false;
constinit int module_autotime = 10;
constinit char module_base[64] = {};

static constinit specificdata_domain *module_specificdata_domain = nullptr;

// Stands for the kernel itself. It has no mi_modcmd, so its module must not enter the lists, where
// that function would be called.
static constinit const modinfo module_quarix_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = nullptr,
    .mi_name = "quarix",
    .mi_required = nullptr,
};
// Null until module_init has run, and module_kernel returns null as long.
static constinit module *module_quarix = nullptr;

struct module_callbacks {
    tailq_link<module_callbacks> modcb_list;
    void (*modcb_load)(module *);
    void (*modcb_unload)(module *);
};
static constinit tailq<module_callbacks, &module_callbacks::modcb_list> modcblist;

void module_error(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    printf("WARNING: module error: ");
    vprintf(format, arguments);
    printf("\n");
    va_end(arguments);
}

void module_print(const char *format, ...)
{
    if (!module_verbose_on)
        return;
    va_list arguments;
    va_start(arguments, format);
    printf("DEBUG: module: ");
    vprintf(format, arguments);
    printf("\n");
    va_end(arguments);
}

struct module *find_module(const module_queue &queue, const char *name)
{
    for (module &mod : queue)
        if (strcmp(mod.mod_info->mi_name, name) == 0)
            return &mod;
    return nullptr;
}

// Finds loaded modules only; one that is merely registered gives null. The lock must be held by
// the caller, since the module could be unloaded and removed once it is released.
struct module *module_lookup(const char *name)
{
    KASSERT(kernconfig_is_held());
    return find_module(module_list, name);
}

struct module *module_kernel()
{
    return module_quarix;
}

const char *module_name(const module *mod)
{
    return mod->mod_info->mi_name;
}

modsrc module_source(const module *mod)
{
    return mod->mod_source;
}

// A count above 0 makes module_do_unload answer EBUSY, so the module stays loaded until
// module_rele has taken the hold back.
void module_hold(module *mod)
{
    kernconfig_guard guard;
    mod->mod_refcnt++;
}

void module_rele(module *mod)
{
    kernconfig_guard guard;
    KASSERT(mod->mod_refcnt > 0);
    mod->mod_refcnt--;
}

// The smaller is taken from the larger, as an unsigned difference would wrap otherwise. 1000000000
// goes with 1000009999 but not with 1000010000.
bool module_compatible(std::uint32_t version, std::uint32_t other)
{
    return (version > other ? version - other : other - version) < 10000;
}

// Keeps the pointer to the modinfo, which therefore has to outlive the module. The specificdata
// domain must exist already.
static module *new_module(const modinfo *info)
{
    auto *mod = kmem_new<module>();
    mod->mod_info = info;
    mod->mod_source = MODULE_SOURCE_KERNEL;
    specificdata_init(module_specificdata_domain, &mod->mod_sdref);
    return mod;
}

// Registers a group of modules and, with init, starts them as well. A failure to start is a panic
// here, not an error for the caller.
int module_builtin_add(const modinfo *const *infos, std::size_t count, bool init)
{
    if (init)
        if (int error = kauth_authorize_system(kauth_cred_get(), KAUTH_SYSTEM_MODULE, 0, nullptr,
                                               reinterpret_cast<void *>(1)))
            return error;

    kernconfig_guard guard;
    // All names are checked before the first is added, so EEXIST leaves both lists as they were.
    for (std::size_t i = 0; i < count; i++)
        if (find_module(module_builtins, infos[i]->mi_name) ||
            find_module(module_list, infos[i]->mi_name))
            return EEXIST;
    for (std::size_t i = 0; i < count; i++)
        module_builtins.push_back(new_module(infos[i]));
    for (std::size_t i = 0; init && i < count; i++) {
        // Looked up afresh, because starting an earlier one may have moved this one: if the first
        // requires the second, the second is in module_list by now.
        module *mod = find_module(module_builtins, infos[i]->mi_name);
        if (!mod)
            continue; /* another one has required it */
        if (int error = module_do_builtin(mod, infos[i]->mi_name, nullptr, nullptr))
            panic("%s: builtin module \"%s\" init failed: %d", __func__, infos[i]->mi_name, error);
    }
    return 0;
}

// With fini the module is unloaded first, which puts it back among the built-in ones, where it is
// then found. Without fini a module still loaded gives ENOENT.
int module_builtin_remove(const modinfo *info, bool fini)
{
    if (fini)
        if (int error = kauth_authorize_system(kauth_cred_get(), KAUTH_SYSTEM_MODULE, 0,
                                               reinterpret_cast<void *>(1)))
            return error;
    kernconfig_guard guard;
    if (fini)
        if (int error = module_do_unload(info->mi_name, true))
            return error;
    module *mod = find_module(module_builtins, info->mi_name);
    if (!mod) {
        KASSERT(!fini);
        return ENOENT;
    }
    // Unlinked before it is freed, with its specific data released in between, while the module
    // still exists.
    module_builtins.remove(mod);
    specificdata_fini(module_specificdata_domain, &mod->mod_sdref);
    kmem_delete(mod);
    return 0;
}

/* The next of the names between the commas; false at the end, and at an empty one. */
static bool next_required(const char **list, char (&name)[MAXMODNAME])
{
    // The list pointer rests on the comma or the end where the last name stopped. From "a,b" the
    // first call takes "a" and leaves ",b", the second skips the comma and takes "b", the third
    // finds nothing. In "a,,b" the walk ends after "a".
    const char *p = *list;
    if (!p)
        return false;
    if (*p == ',')
        p++;
    std::size_t length = 0;
    // A name that is too long is cut to MAXMODNAME - 1 characters, but the walk goes on to the
    // comma, so the rest is not taken for another name.
    for (; *p != '\0' && *p != ','; p++)
        if (length < MAXMODNAME - 1)
            name[length++] = *p;
    name[length] = '\0';
    *list = p;
    return length > 0;
}

// Uses the same walk as load_required, so the array made from this count has a place for each name
// met there.
static unsigned count_required(const modinfo *info)
{
    char name[MAXMODNAME];
    unsigned count = 0;
    for (const char *list = info->mi_required; next_required(&list, name);)
        count++;
    return count;
}

static void free_required(module *mod)
{
    // The size is counted again from mi_required, as mod_nrequired may be smaller: if the second
    // of two requirements failed, it is 1 while the array has 2 places.
    if (mod->mod_required)
        kmem_free_array(mod->mod_required, count_required(mod->mod_info));
    // module_do_builtin asserts that both are clear when the module is loaded again.
    mod->mod_required = nullptr;
    mod->mod_nrequired = 0;
}

// Starts the required modules in the order of their names, each with its own requirements first,
// since module_do_builtin comes back here for them.
static int load_required(module *mod) REQUIRES(kernconfig)
{
    const modinfo *info = mod->mod_info;
    const unsigned count = count_required(info);
    if (count == 0)
        return 0;
    mod->mod_required = kmem_zalloc_array<module *>(count);
    char name[MAXMODNAME];
    for (const char *list = info->mi_required; next_required(&list, name);) {
        module *required;
        if (int error = module_do_builtin(mod, name, &required, nullptr)) {
            module_error("built-in module %s prerequisite %s failed, error %d", info->mi_name, name,
                         error);
            // The caller frees the array. Requirements already started stay loaded; their counts
            // need no correction, because enqueue_module raises them only after everything has
            // succeeded.
            return error;
        }
        mod->mod_required[mod->mod_nrequired++] = required;
    }
    return 0;
}

static void enqueue_module(module *mod) REQUIRES(kernconfig)
{
    // Requirements were queued earlier, so they stand behind the modules that need them.
    module_list.push_front(mod);
    for (unsigned i = 0; i < mod->mod_nrequired; i++)
        mod->mod_required[i]->mod_refcnt++;
    module_count++;
    module_gen++;
    // Observers run with the configuration lock held and find the module in the list already.
    for (module_callbacks &callbacks : modcblist)
        callbacks.modcb_load(mod);
}

// Starts a registered module after all that it requires, or just hands back one that is loaded.
// The properties go to the named module alone; its requirements get null. MODULE_FLAG_MUST_FORCE
// is not looked at here, so a requirement comes without force.
int module_do_builtin(const module *parent, const char *name, module **result,
                      prop_dictionary *properties)
{
    KASSERT(kernconfig_is_held());
    module *mod = find_module(module_builtins, name);
    if (module *loaded = find_module(module_list, name)) {
        KASSERT_TEXT(mod == nullptr, "mod == NULL");
        if (result)
            *result = loaded;
        return 0;
    }
    // The parent is needed for this message only; callers that have found the module themselves
    // pass the module itself.
    if (!mod) {
        module_error("built-in module %s can't find builtin dependency `%s'",
                     parent->mod_info->mi_name, name);
        return ENOENT;
    }
    // Requirements must not form a ring: if A needs B and B needs A, A is asked for again while
    // its array exists, and trips over this.
    KASSERT_TEXT(mod->mod_required == nullptr, "mod->mod_required == NULL");
    KASSERT(mod->mod_nrequired == 0);

    int error = load_required(mod);
    if (error == 0) {
        error = mod->mod_info->mi_modcmd(MODULE_CMD_INIT, properties);
        if (error)
            module_error("built-in module %s failed its MODULE_CMD_INIT, error %d", name, error);
    }
    // The module has not left module_builtins yet, so after a failure it can be tried again.
    if (error) {
        free_required(mod);
        return error;
    }
    module_builtins.remove(mod);
    enqueue_module(mod);
    if (result)
        *result = mod;
    return 0;
}

/* The first that is to be initialised now. */
static module *next_of_class(modclass wanted) REQUIRES(kernconfig)
{
    for (module &mod : module_builtins)
        if (wanted == MODULE_CLASS_ANY || mod.mod_info->mi_class == wanted)
            return &mod;
    return nullptr;
}

// Starts the registered modules of one class, or of all with MODULE_CLASS_ANY. Failures do not
// stop the others and are not reported to the caller.
void module_init_class(modclass wanted)
{
    module_queue failed;
    kernconfig_guard guard;
    // The search begins anew each time, since starting one module may take several off the list.
    while (module *mod = next_of_class(wanted)) {
        if ((mod->mod_flags & MODULE_FLAG_MUST_FORCE) ||
            module_do_builtin(mod, mod->mod_info->mi_name, nullptr, nullptr) != 0) {
            // Set aside, or next_of_class would find it again and the loop would not end. While it
            // is aside, a module that requires it fails with ENOENT.
            module_builtins.remove(mod);
            failed.push_back(mod);
        }
    }
    module_builtins.splice_back(failed);
}

// Touches only modules not loaded at this moment. From then on module_do_load refuses them without
// MODCTL_LOAD_FORCE.
void module_builtin_require_force()
{
    kernconfig_guard guard;
    for (module &mod : module_builtins)
        mod.mod_flags |= MODULE_FLAG_MUST_FORCE;
}

int module_unload(const char *name)
{
    if (int error = kauth_authorize_system(kauth_cred_get(), KAUTH_SYSTEM_MODULE, 0,
                                           KAUTH_ARG(MODCTL_UNLOAD)))
        return error;
    kernconfig_guard guard;
    // Passing true marks the module, so that after an unload on request it comes back by name only
    // with force.
    return module_do_unload(name, true);
}

// Zero if the module may go. The null check has to be first, as the others read the module; a
// security model is refused even when unused.
static int may_unload(const module *mod, const char *name)
{
    if (!mod) {
        module_error("module `%s' not found", name);
        return ENOENT;
    }
    if (mod->mod_refcnt != 0) {
        module_print("module `%s' busy (%d refs)", name, int(mod->mod_refcnt));
        return EBUSY;
    }
    if (mod->mod_info->mi_class == MODULE_CLASS_SECMODEL) {
        module_print("cannot unload built-in secmodel module `%s'", name);
        return EPERM;
    }
    return 0;
}

int module_do_unload(const char *name, bool require_force)
{
    KASSERT(kernconfig_is_held());
    module_print("unload requested for '%s' (%s)", name, require_force ? "TRUE" : "FALSE");
    module *mod = find_module(module_list, name);
    if (int error = may_unload(mod, name))
        return error;
    // The module may still refuse here. Nothing has been changed up to this point, so the error
    // can simply be returned.
    if (int error = mod->mod_info->mi_modcmd(MODULE_CMD_FINI, nullptr)) {
        module_print("could not unload module `%s' error=%d", name, error);
        return error;
    }
    for (module_callbacks &callbacks : modcblist)
        callbacks.modcb_unload(mod);

    module_count--;
    module_list.remove(mod);
    // Must come before free_required, which drops the array. Once "test_top" has gone,
    // "test_middle" falls from 1 to 0 and may be unloaded too.
    for (unsigned i = 0; i < mod->mod_nrequired; i++)
        mod->mod_required[i]->mod_refcnt--;
    module_print("unloaded module `%s'", name);
    free_required(mod);
    if (require_force)
        mod->mod_flags |= MODULE_FLAG_MUST_FORCE;
    // Back to the registered ones, not freed: module_builtin_remove does that.
    module_builtins.push_back(mod);
    module_gen++;
    return 0;
}

// The new observer is told of the modules already loaded too. The lock covers both steps, so a
// module loaded meanwhile is neither missed nor told twice.
module_callbacks *module_register_callbacks(void (*load)(module *), void (*unload)(module *))
{
    auto *callbacks = kmem_new<module_callbacks>();
    callbacks->modcb_load = load;
    callbacks->modcb_unload = unload;
    kernconfig_guard guard;
    modcblist.push_back(callbacks);
    // From the last to the first, which is the order of loading, as new modules are put in front.
    for (module *mod = module_list.last(); mod; mod = module_list.prev(mod))
        load(mod);
    return callbacks;
}

void module_unregister_callbacks(module_callbacks *callbacks)
{
    {
        // Unload is called for modules that in fact stay loaded, to balance the load calls the
        // observer has had.
        kernconfig_guard guard;
        for (module &mod : module_list)
            callbacks->modcb_unload(&mod);
        modcblist.remove(callbacks);
    }
    // Freed only after it has left the list, so no later load or unload can reach it.
    kmem_delete(callbacks);
}

// Keys belong to the domain made in module_init and cannot be created before that.
int module_specific_key_create(specificdata_key_t *key, specificdata_dtor_t destructor)
{
    return specificdata_key_create(module_specificdata_domain, key, destructor);
}

void module_specific_key_delete(specificdata_key_t key)
{
    specificdata_key_delete(module_specificdata_domain, key);
}

void *module_getspecific(module *mod, specificdata_key_t key)
{
    return specificdata_getspecific(module_specificdata_domain, &mod->mod_sdref, key);
}

void module_setspecific(module *mod, specificdata_key_t key, void *data)
{
    specificdata_setspecific(module_specificdata_domain, &mod->mod_sdref, key, data);
}

/* All modules are built in: none has memory of its own that an address could lie in. */
void module_whatis(std::uintptr_t, void (*)(const char *, ...)) {}

void module_print_list(void (*print)(const char *, ...)) SYSTEM_STANDS_STILL
{
    print("%16s %16s %8s %8s\n", "NAME", "TEXT/DATA", "SIZE", "SOURCE");
    for (const module &mod : module_list)
        print("%16s %16lx %8ld %8s\n", mod.mod_info->mi_name, 0ul, 0l, "builtin");
}

/* Loading on demand is anybody's right, once it is allowed at all. */
static int module_listener_cb(kauth_cred *, std::uint64_t action, void *, void *, void *,
                              void *autoload, void *)
{
    // Other requests are deferred, which leaves the decision to other listeners.
    return action == KAUTH_SYSTEM_MODULE && autoload ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

static constexpr sysctl_item module_switch(const char *name, bool *value)
{
    return {.number = CTL_CREATE,
            .name = name,
            .type = CTLTYPE_BOOL,
            .flags = CTLFLAG_READWRITE,
            .data = value};
}

static void create_module_nodes()
{
    static constexpr sysctl_item items[] = {
        module_switch("autoload", &module_autoload_on),
        module_switch("autounload_unsafe", &module_autounload_unsafe),
        module_switch("verbose", &module_verbose_on),
        {.number = CTL_CREATE,
         .name = "path",
         .type = CTLTYPE_STRING,
         .data = module_base,
         .size = sizeof(module_base)},
        sysctl_number<0>(CTL_CREATE, "autotime", &module_autotime),
    };

    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "module"}, items);
}

void module_init()
{
    // A MODULE_VERSION of 1000000000 gives 10 and 0, so the path ends in "10.0/modules".
    snprintf(module_base, sizeof(module_base), "/stand/%s/%d.%d/modules", machine,
             int(MODULE_VERSION / 100000000), int(MODULE_VERSION / 1000000 % 100));
    kauth_listen_scope("org.quarix.kauth.system", module_listener_cb, nullptr);
    // Has to precede the loop and module_quarix, because new_module uses the domain.
    module_specificdata_domain = specificdata_domain_create();
    // Registered one by one, so a name that is refused does not keep out the rest. Nothing is
    // started yet; module_init_class does that.
    for (const modinfo *const &info : builtin_modules)
        if (int error = module_builtin_add(&info, 1, false))
            module_error("builtin %s failed: %d\n", info->mi_name, error);
    create_module_nodes();
    module_quarix = new_module(&module_quarix_modinfo);
    // The kernel's own module starts out with one reference.
    module_quarix->mod_refcnt = 1;
}
