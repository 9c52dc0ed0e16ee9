// Ownership of process groups: a started worker becomes the leader of a group of its own, an anchor
// keeps that group's id from being given out again, and a group that has ended can be proven gone.
// Nothing here ends a worker.
#pragma once

#include "groups/anchor_preflight.hpp"
#include "groups/group_capture.hpp"
#include "groups/group_proof.hpp"
#include "groups/owned_group.hpp"
#include "groups/process_table.hpp"
#include "groups/reaped_group.hpp"
#include "groups/starting.hpp"
