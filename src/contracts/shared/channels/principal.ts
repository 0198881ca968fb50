import { type Check, text } from './checks.ts';

/**
 * Stands for one plugin in one window. The host issues it, the page passes it on unchanged, and only the host can tell
 * whose it is: a page never names a plugin by its id.
 */
export type PluginPrincipal = string;

const MAX_PRINCIPAL_LENGTH = 256;

/** Proves the form alone. A handler learns whose it is from `resolvePluginPrincipal`. */
export const pluginPrincipal: Check<PluginPrincipal> = text({ min: 1, max: MAX_PRINCIPAL_LENGTH });
