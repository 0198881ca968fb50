/** Other tools' configuration files: which formats are edited, within what bounds, and how an entry names its owner. */
import { PLUGIN_ID_MAX_LENGTH, isPluginId } from '../contracts/identity.ts';
import { oneOf, textLike } from '../workers/argument-primitives/shapes.ts';

/** "json" may have comments. A task names a format by its place in this list, so the order never changes. */
export const PLUGIN_CONFIG_TARGET_FORMATS = Object.freeze([
  'json',
  'toml',
  'yaml',
  'dotenv-compose',
  'markdown',
] as const);
export type PluginConfigTargetFormat = (typeof PLUGIN_CONFIG_TARGET_FORMATS)[number];
export const isPluginConfigTargetFormat = oneOf(...PLUGIN_CONFIG_TARGET_FORMATS);

export const PLUGIN_CONFIG_CST_LIMITS = Object.freeze({
  /** The whole text travels to a process of its own and back. */
  bytes: 1024 * 1024,
  entries: 65_536,
  /** Nesting, and the segments of an entry's path. */
  depth: 64,
  /** Of a text that is written, in UTF-16 units. */
  valueLength: 16_384,
  /** Of a path that is edited. Its number travels in one byte. */
  pathSegments: 32,
});

/** The line above an owned entry is a comment with this word, a colon and the plugin's id. */
export const PLUGIN_CONFIG_CST_OWNER_MARK = 'vorn-owner';

export const isPluginConfigOwner = isPluginId;
export const MAX_PLUGIN_CONFIG_OWNER_LENGTH = PLUGIN_ID_MAX_LENGTH;

export const MAX_PLUGIN_CONFIG_SEGMENT_LENGTH = 128;
/** What every format takes as a key without quotes. */
export const isPluginConfigPathSegment = textLike(/^[A-Za-z0-9_-]+$/, MAX_PLUGIN_CONFIG_SEGMENT_LENGTH);

export const PLUGIN_CONFIG_CST_OPERATIONS = Object.freeze([
  'upsert-owned-if-absent',
  'replace-owned',
  'remove-owned',
] as const);
export type PluginConfigCstOperation = (typeof PLUGIN_CONFIG_CST_OPERATIONS)[number];
export const isPluginConfigCstOperation = oneOf(...PLUGIN_CONFIG_CST_OPERATIONS);
