/*
 * Property lists: trees of named values. Drivers keep the properties of devices in them, and
 * programs exchange them with the kernel as XML texts.
 *
 * Every object counts its references. What a function named `create` or `copy` returns
 * belongs to the caller, who gives it back with prop_object_release(); a container keeps a
 * reference of its own to each value. What a function named `get` returns is only borrowed
 * from the container.
 *
 * Functions take an object of any kind, so that what comes out of a container can be asked
 * without a cast. For null and for an object of another kind they answer null, false or 0.
 *
 * Everything here may sleep.
 */
#pragma once

#include "libprop/prop_accessors.h"
#include "libprop/prop_array.h"
#include "libprop/prop_bool.h"
#include "libprop/prop_data.h"
#include "libprop/prop_dictionary.h"
#include "libprop/prop_number.h"
#include "libprop/prop_object.h"
#include "libprop/prop_string.h"
