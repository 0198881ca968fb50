/** Admitted actions that the plugin which runs agents works on at the same time. */
export const MAX_LEASES = 64;
