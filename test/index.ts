/**
 * Nothing is exported here; the empty export only makes TypeScript treat the file as a module.
 */
export {};
