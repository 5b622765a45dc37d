/*
 * Creates the sysctl nodes that name a cipher's implementation; the node for crypto comes first,
 * because the group for the cipher takes it as its parent.
 */
#include "crypto/selected.h"

void crypto_create_selected(const char *cipher, sysctl_handler *handler)
{
    const sysctlnode *crypto;
    const sysctl_item selected[] = {
        {.number = CTL_CREATE, .name = "selected", .type = CTLTYPE_STRING, .handler = handler}};

    sysctl_create_group({.created = &crypto, .path = {CTL_KERN, CTL_CREATE}, .name = "crypto"});
    sysctl_create_group({.parent = &crypto, .path = {CTL_CREATE}, .name = cipher}, selected);
}

int crypto_report_selected(const sysctl_request *r, const sysctlnode *node, const char *name)
{
    return sysctl_report_text(r, node, name);
}
