/** Workspace folders considered in one window: far more than a person opens side by side. */
export const MAX_WORKSPACE_ROOTS = 64;
