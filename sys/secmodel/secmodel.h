/*
 * Security models: named policies that listen to authorisation requests.
 *
 * The registry knows which are loaded. As long as there is one, a request that no listener
 * decides is refused. Models ask each other questions by name.
 */
#pragma once

struct prop_dictionary;
struct secmodel;

/* 0 or an error number; ENOENT for a question that it does not know. */
using secmodel_eval_t = int(const char *question, void *argument, void *result);
using secmodel_setinfo_t = int(void *);

extern "C" {
void secmodel_init();

/* Models that want credentials copied at fork, by "copy-cred-on-fork" in their behaviour. */
extern unsigned secmodel_copy_cred_on_fork;

/* EEXIST; then the model is null. Identifier and name are not copied. */
int secmodel_register(secmodel **, const char *identifier, const char *name,
                      prop_dictionary *behaviour, secmodel_eval_t *, secmodel_setinfo_t *);
int secmodel_deregister(secmodel *); /* EFAULT, ENOENT */

/*
 * Positive errors are the registry's: EINVAL for an unknown model, ENOENT for one that answers
 * nothing, EFAULT without a result. The model's own come back negated.
 */
int secmodel_eval(const char *identifier, const char *question, void *argument, void *result);
int secmodel_setinfo(const char *identifier, void *);
unsigned secmodel_nsecmodels();
}
