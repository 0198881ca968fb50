import type { Messages } from '../catalogue.ts';
import { manifest } from './plugin-errors/manifest.ts';
import { locales } from './plugin-errors/locales.ts';

/** Why a plugin package is refused. Each family of rules keeps its texts in a file of the folder beside this one. */
export const pluginErrors = {
  // The manifest as a whole
  ...manifest,
  // What a plugin puts into the workbench
  ...locales,
} satisfies Messages;
