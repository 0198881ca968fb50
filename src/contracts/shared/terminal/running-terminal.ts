/** Selects, in a workbench page, the terminals whose program runs and so takes keys that are otherwise kept from it. */
export const RUNNING_TERMINAL = '.terminal-pane.running .xterm';
