/** Reading a manifest that no rule has passed yet. Nothing here fails, whatever it is given. */
import { isPlainRecord } from '../../shared/channels/checks.ts';
import { PLUGIN_MANIFEST_MAX_BYTES } from '../contracts/identity.ts';
import { ownRow } from '../contracts/own.ts';

export type PluginManifestRecord = Readonly<Record<string, unknown>>;

export const isPluginManifestRecord = isPlainRecord;

/** An own member of a plain record; nothing for any other value. */
export function manifestProperty(value: unknown, name: string): unknown {
  return isPlainRecord(value) ? ownRow(value, name) : undefined;
}

/** The entries of a list; none for any other value, or for more than a manifest has room for. */
export function manifestValues(value: unknown): readonly unknown[] {
  return Array.isArray(value) && value.length <= PLUGIN_MANIFEST_MAX_BYTES ? value : [];
}

/** What stands under one kind of "contributes". */
export function manifestContribution(manifest: unknown, kind: string): unknown {
  return manifestProperty(manifestProperty(manifest, 'contributes'), kind);
}

/** The rows of a list that are records. */
export function manifestRows(value: unknown): PluginManifestRecord[] {
  return manifestValues(value).filter(isPlainRecord);
}

/** The ids of the rows of a list, as far as they are texts. */
export function manifestIds(rows: unknown): Set<string> {
  return new Set(manifestRows(rows).flatMap(({ id }) => (typeof id === 'string' ? [id] : [])));
}
