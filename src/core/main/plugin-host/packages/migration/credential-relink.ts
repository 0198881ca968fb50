/** Older plugins named a credential by a file's path. Such an item loses the path, and asks the person to link anew. */
import { lstatSync, mkdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { numberOf, parseJsonKeepingNumbers } from '#contracts/shared/json/kept-numbers.ts';
import type { LegacyCredentialPathRow as Row } from '#core/shared/plugin-api/native/legacy-credential-paths.ts';
import { atomicWriteTextFileSync } from '../../../filesystem/durable/atomic-write.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import type { PluginSchemaStateStore } from './contract.ts';
import { LEGACY_CREDENTIAL_CATALOG_LIMITS as LIMITS, PLUGIN_MIGRATION_ROLLBACK_WINDOW_MS } from './limits.ts';

const REFUSED = Object.freeze({ ok: false } as const);

export interface RelinkOptions {
  /** One catalog that can't be read fails the whole call, before anything is written. */
  readonly strict?: boolean;
  /** Where the old texts go. */
  readonly retainDir?: string;
  /**
   * Called once before the copies are made, and only if there is something to retain. If it
   * throws, no file has been touched yet.
   */
  readonly beforeRetain?: () => void;
}

/** `text` is null when no item changed. */
export function relinkLegacyCredentialCatalog(
  { field, relink }: Row,
  text: unknown,
): typeof REFUSED | { readonly ok: true; readonly text: string | null; readonly relinked: number } {
  // A text has never more UTF-16 units than UTF-8 bytes, so one that fits the byte limit on disk
  // passes here too.
  const catalog = typeof text === 'string' && text.length <= LIMITS.bytes ? parsed(text) : null;
  if (!isRecord(catalog) || !Number.isInteger(numberOf(catalog['schemaVersion']))) return REFUSED;
  const stored = catalog['items'];
  if (!Array.isArray(stored) || stored.length > LIMITS.items) return REFUSED;
  const items = stored.map((item: unknown) => {
    // An item without a path goes back as the same object, and the count below relies on that
    // identity.
    if (!isRecord(item) || typeof item[field] !== 'string' || item[field] === '') return item;
    const { [field]: _path, ...others } = item;
    // With the field "keyFile", {"name":"a","keyFile":"/id","note":""} becomes
    // {"name":"a","note":"","key":"relink-required"}. The marker also replaces an older value
    // under its key.
    return { ...others, [relink.key]: relink.value };
  });
  const relinked = items.filter((item, index) => item !== stored[index]).length;
  return { ok: true, text: relinked === 0 ? null : `${JSON.stringify({ ...catalog, items }, null, 2)}\n`, relinked };
}

/**
 * First all new texts are worked out in memory, then the old ones are copied aside, and only then
 * are the catalogs replaced. A failure while copying therefore leaves each catalog as it was.
 */
export function relinkLegacyCredentialPaths(
  pluginId: string,
  directory: string,
  { strict, retainDir, beforeRetain }: RelinkOptions,
  rows: readonly Row[],
): typeof REFUSED | { readonly ok: true; readonly relinked: number; readonly files: readonly string[] } {
  // By name: two rows may be about one catalog, and the second must go on from the first one's text.
  const planned = new Map<string, { readonly old: string; readonly text: string }>();
  let relinked = 0;
  for (const [row, name] of catalogsOf(pluginId, rows)) {
    const text = planned.get(name)?.text ?? readCatalog(path.join(directory, name));
    // A missing catalog is skipped even in strict mode. An unreadable one is null, which goes on
    // and is refused below.
    if (text === undefined) continue;
    const result = relinkLegacyCredentialCatalog(row, text);
    if (!result.ok && strict) return REFUSED;
    if (!result.ok || result.text === null) continue;
    // When a second row changes the same catalog, `old` stays the text from the disk, so the
    // retained copy never holds a half-relinked one.
    planned.set(name, { old: planned.get(name)?.old ?? text!, text: result.text });
    relinked += result.relinked;
  }
  if (retainDir !== undefined && planned.size > 0) {
    beforeRetain?.();
    mkdirSync(retainDir, { recursive: true, mode: 0o700 });
    for (const [name, { old }] of planned) {
      rmSync(path.join(retainDir, name), { force: true });
      atomicWriteTextFileSync(path.join(retainDir, name), old, { mode: 0o400 });
    }
  }
  // Each file is replaced by itself, so a failure here can leave some catalogs relinked and others
  // not. Another pass finds the remaining paths.
  for (const [name, { text }] of planned) atomicWriteTextFileSync(path.join(directory, name), text);
  return { ok: true, relinked, files: [...planned.keys()] };
}

/** Changes whenever one of the plugin's catalogs does. */
export function credentialCatalogSignature(pluginId: string, directory: string, rows: readonly Row[]): string {
  const parts = catalogsOf(pluginId, rows).map(([, name]) => {
    try {
      const { size, mtimeMs, ino } = lstatSync(path.join(directory, name));
      return [name, size, mtimeMs, ino].join(':');
    } catch {
      // A catalog that can't be examined gets a fixed mark, so its later appearance changes the
      // signature.
      return `${name}:-`;
    }
  });
  return parts.join('|');
}

/** At most once for each change of the catalogs. After a failure the next admission tries again. */
export function relinkSchemaCredentialPaths(input: {
  readonly pluginId: string;
  readonly subjectKey: string;
  readonly dataDir: string;
  readonly rows: readonly Row[];
  readonly now: () => number;
  readonly store: Pick<PluginSchemaStateStore, 'update'>;
  /** Signatures by subject key. */
  readonly relinkSettled: Map<string, string>;
}): void {
  const { pluginId, subjectKey, dataDir, rows, store, relinkSettled } = input;
  const signature = (): string => credentialCatalogSignature(pluginId, dataDir, rows);
  if (catalogsOf(pluginId, rows).length === 0 || relinkSettled.get(subjectKey) === signature()) return;
  const now = input.now();
  // The copies lie beside the data directory, not in it: for the plugin "notes" at time 0 the
  // folder is ".notes.credential-relink-0".
  const retainDir = path.join(path.dirname(dataDir), `.${pluginId}.credential-relink-${now}`);
  const item = {
    pluginId,
    kind: 'directory',
    ref: retainDir,
    until: now + PLUGIN_MIGRATION_ROLLBACK_WINDOW_MS,
  } as const;
  // The entry is added to the state that `update` hands over, which keeps whatever else was
  // recorded there.
  const beforeRetain = (): void => void store.update((state) => ({ ...state, retained: [...state.retained, item] }));
  try {
    relinkLegacyCredentialPaths(pluginId, dataDir, { retainDir, beforeRetain }, rows);
    // Taken again after the writes, because they change the catalogs' size, time or inode. The
    // earlier signature would no longer match and would cause a needless pass.
    relinkSettled.set(subjectKey, signature());
  } catch (error) {
    // The error ends here, so a failed relink does not stop the caller.
    console.error(`[plugins] the credential paths of ${pluginId} were not relinked:`, error);
  }
}

function catalogsOf(pluginId: string, rows: readonly Row[]): (readonly [Row, string])[] {
  return rows
    .filter((row) => row.packageId === pluginId)
    .flatMap((row) => row.catalogs.map((name) => [row, name] as const));
}

/** Undefined when it is missing, null when it can't be read. */
function readCatalog(file: string): string | null | undefined {
  try {
    return readRegularFileBoundedSync(file, LIMITS.bytes).toString('utf8');
  } catch (error) {
    return isNotFound(error) ? undefined : null;
  }
}

function parsed(text: string): unknown {
  try {
    // JSON.parse would round 9007199254740993 to 9007199254740992, and the rewritten catalog would
    // then carry the wrong number.
    return parseJsonKeepingNumbers(text);
  } catch {
    return null;
  }
}
