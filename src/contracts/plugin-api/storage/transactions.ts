/** A storage transaction publishes a plugin's files, settings and secrets together, or none of them. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isPluginSettingValue, MAX_PLUGIN_CONFIG_KEYS } from '../../shared/settings/plugin-values.ts';
import { isPluginConfigKey } from '../contracts/identity.ts';
import { oneOf } from '../workers/argument-primitives/shapes.ts';

const KIB = 1024;
const MIB = 1024 * KIB;

export const PLUGIN_STORAGE_TX_LIMITS = Object.freeze({
  perApplication: 32,
  /** Across all windows. */
  perInstallation: 4,
  perSession: 1,
  /** A person may be asked about an import meanwhile. */
  deadlineMs: 5 * 60_000,
  /** One file travels in one message. */
  maxFileBytes: 256 * KIB,
  /** A commit holds the host while it writes. */
  maxTxBytes: 4 * MIB,
  maxTouchedPaths: 256,
  maxListEntries: 2048,
  /** Every begin and commit walks them all. */
  maxNamespaceEntries: 10_000,
  maxNamespaceBytes: 256 * MIB,
  maxSteps: 10_000,
  maxPathBytes: 512,
  /** The longest name that file systems take. */
  maxSegmentBytes: 255,
});
export const PLUGIN_STORAGE_TX_MAX_CONFIG_KEYS = MAX_PLUGIN_CONFIG_KEYS;
/** Also of one direct apply. */
export const PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES = 16;

export const PLUGIN_STORAGE_TX_CODES = Object.freeze([
  'invalid_storage_tx_ref',
  'private_data_revision_conflict',
  'storage_quota_exceeded',
  'storage_transaction_busy',
  'storage_update_barrier',
] as const);
export type PluginStorageTxCode = (typeof PLUGIN_STORAGE_TX_CODES)[number];

/** Its text begins with its code, for those who get the text alone. */
export class PluginStorageTxError extends Error {
  override readonly name = 'PluginStorageTxError';
  readonly code: PluginStorageTxCode;

  constructor(code: PluginStorageTxCode, message: string) {
    super(`${code}: ${message}`);
    this.code = code;
  }
}

export function pluginStorageTxError(code: PluginStorageTxCode, message: string): PluginStorageTxError {
  return new PluginStorageTxError(code, message);
}

export interface PluginStorageEntry {
  readonly name: string;
  readonly kind: 'file' | 'directory';
}

/** How many of each a commit published. */
export interface PluginStorageCommit {
  readonly files: number;
  readonly settings: number;
  readonly secrets: number;
}

/** What some file system can't hold or reads as something else. It covers "." and "..". */
const UNFIT_SEGMENT = /[\u0000-\u001f\u007f\\:*?"<>|]|[. ]$|^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;

/** Relative to the plugin's private directory, with "/" between its segments. */
export function isPluginStorageTxPath(value: unknown): value is string {
  const { maxPathBytes, maxSegmentBytes } = PLUGIN_STORAGE_TX_LIMITS;
  if (typeof value !== 'string' || value.length > maxPathBytes || !value.isWellFormed()) return false;
  const fits = (segment: string): boolean =>
    segment !== '' && utf8Length(segment) <= maxSegmentBytes && !UNFIT_SEGMENT.test(segment);
  return utf8Length(value) <= maxPathBytes && value.split('/').every(fits);
}

export function isPluginStorageTxDirectory(value: unknown): value is string {
  return value === '' || value === '.' || isPluginStorageTxPath(value);
}

export function pluginStorageTxTextBytes(text: string): number {
  return utf8Length(text);
}

export const isPluginStorageTxSettingKey = isPluginConfigKey;
export const isPluginStorageTxSettingValue = isPluginSettingValue;
export const isPluginStorageTxSettingScope = oneOf('project', 'machine');
