/**
 * Makes this a module, though it exports nothing and does nothing.
 */
export {};
