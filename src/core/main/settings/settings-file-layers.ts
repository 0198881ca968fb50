import { copyFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';
import type { SettingKey } from '#contracts/shared/settings/snapshot.ts';
import { SETTINGS_VERSION } from '#core/shared/settings/defaults.ts';
import { MAX_SETTINGS_FILE_BYTES } from '#core/shared/settings/limits.ts';
import type { SettingScope } from '#core/shared/settings/scopes.ts';
import { holdCrossProcessFilesSync } from '../filesystem/durable/file-lease.ts';
import { changedFileError, errorCode, fileError, isNotFound } from '../filesystem/file-errors.ts';
import { filterLayer, layOver, type SettingsLayer } from './layer-filter.ts';
import { SETTINGS_MTIME_GRANULARITY_MS } from './limits.ts';
import {
  parseSettingsText,
  serializeSettingsFile,
  settingsDocument,
  type SettingsRecord,
} from './settings-document.ts';

const WRITE_ATTEMPTS = 3;

interface CachedLayer {
  /** Time of the last change and size; empty right after a write of our own. */
  readonly signature: string;
  readonly scope: SettingScope;
  readonly layer: SettingsLayer;
  /** Kept while the file is so young that it may change again without a new time. */
  readonly text: string | null;
}

/** New values, or how they follow from those that the file has at the moment of writing. */
export type SettingsChange = SettingsRecord | ((layer: SettingsLayer) => SettingsRecord);

export interface SettingsWriteOptions {
  /** The new values are all that the file shall state, except for what this build can't use. */
  readonly replace?: boolean;
}

interface NextContent {
  /** The digest of the text that is stored now. */
  readonly digest: string | null;
  readonly record: SettingsRecord;
  /** Null when nothing changes. */
  readonly text: string | null;
}

/**
 * The one reader and writer of settings files. A damaged or unreadable file never empties the settings
 * of a running session: the values last read stay in force, and the file is not written over.
 */
export class SettingsFileLayers {
  readonly #folds: readonly PluginPackageFold[];
  readonly #cache = new Map<string, CachedLayer>();
  readonly #lastGood = new Map<string, SettingsLayer>();
  readonly #rejected = new Map<string, readonly SettingKey[] | null>();
  readonly #backedUp = new Set<string>();

  constructor(folds: readonly PluginPackageFold[] = []) {
    this.#folds = folds;
  }

  /** What counts of the file's content. Never fails. */
  read(file: string, scope: SettingScope): SettingsLayer {
    const status = this.#statusOf(file);
    if (status === 'absent') {
      this.#forget(file);
      return {};
    }
    if (status === 'unknown') return this.#lastGood.get(file) ?? {};
    const settled = status.changedAt < Date.now() - SETTINGS_MTIME_GRANULARITY_MS;
    const cached = this.#cache.get(file);
    if (settled && cached?.signature === status.signature && cached.scope === scope) {
      if (cached.text !== null) this.#cache.set(file, { ...cached, text: null });
      return cached.layer;
    }
    if (status.size > MAX_SETTINGS_FILE_BYTES) {
      const layer = this.#lastGood.get(file) ?? {};
      this.#cache.set(file, { signature: status.signature, scope, layer, text: null });
      this.#rejected.set(file, null);
      console.warn(
        `[settings] ${path.basename(file)} exceeds ${MAX_SETTINGS_FILE_BYTES} bytes; keeping last good values`,
      );
      return layer;
    }
    return this.#load(file, scope, status.signature, settled);
  }

  /** The keys of a file whose values the last read could not use; null when that was the whole file. */
  rejectedKeys(file: string): readonly SettingKey[] | null {
    const keys = this.#rejected.get(file);
    return keys === undefined ? [] : keys;
  }

  /** Throws what `write` would throw for this change, without writing. */
  assertWritable(file: string, scope: SettingScope, change: SettingsChange): void {
    this.#nextContent(file, scope, change, false);
  }

  /** Lays new values over the file. One value that can't be used refuses them all. */
  write(file: string, scope: SettingScope, change: SettingsChange, options: SettingsWriteOptions = {}): void {
    try {
      const lease = holdCrossProcessFilesSync([file]);
      try {
        this.#publish(file, scope, change, options.replace === true);
      } finally {
        lease.release();
      }
    } catch (error) {
      console.error('[settings] failed to persist settings:', error);
      throw error;
    }
  }

  #statusOf(file: string): 'absent' | 'unknown' | { signature: string; changedAt: number; size: number } {
    try {
      const { mtimeNs, mtimeMs, size } = statSync(file, { bigint: true });
      return { signature: `${mtimeNs}:${size}`, changedAt: Number(mtimeMs), size: Number(size) };
    } catch (error) {
      if (isNotFound(error)) return 'absent';
      console.warn(`[settings] could not stat ${path.basename(file)}; keeping the last good values:`, error);
      return 'unknown';
    }
  }

  #forget(file: string): void {
    this.#cache.delete(file);
    this.#lastGood.delete(file);
    this.#rejected.delete(file);
  }

  #load(file: string, scope: SettingScope, signature: string, settled: boolean): SettingsLayer {
    const { text } = settingsDocument(file).read();
    if (text === null) {
      this.#cache.delete(file);
      return this.#lastGood.get(file) ?? {};
    }
    const keptText = settled ? null : text;
    const cached = this.#cache.get(file);
    if (cached?.text === text && cached.scope === scope) {
      this.#cache.set(file, { ...cached, signature, text: keptText });
      return cached.layer;
    }
    try {
      const { layer, rejected } = filterLayer(parseSettingsText(text), scope, this.#folds);
      this.#rejected.set(file, rejected);
      this.#remember(file, { signature, scope, layer, text: keptText });
      return layer;
    } catch (error) {
      const lastGood = this.#lastGood.get(file);
      this.#cache.delete(file);
      this.#rejected.set(file, null);
      if (!lastGood) this.#backUpOnce(file, error);
      return lastGood ?? {};
    }
  }

  #remember(file: string, cached: CachedLayer): void {
    this.#cache.set(file, cached);
    this.#lastGood.set(file, cached.layer);
  }

  /** Keeps the bytes of a file that nobody can read before anyone repairs or removes it. */
  #backUpOnce(file: string, damage: unknown): void {
    if (this.#backedUp.has(file)) return;
    this.#backedUp.add(file);
    const name = path.basename(file);
    try {
      copyFileSync(file, `${file}.bak`);
      console.warn(`[settings] corrupt ${name} — defaults restored, backup at .bak:`, damage);
    } catch (error) {
      console.warn(`[settings] corrupt ${name} — defaults restored, but no backup could be made:`, damage, error);
    }
  }

  #accepted(scope: SettingScope, patch: SettingsRecord): SettingsLayer {
    const { layer, rejected } = filterLayer(patch, scope, this.#folds);
    if (rejected.length > 0 || Object.keys(layer).length < Object.keys(patch).length) {
      throw fileError('EINVAL', 'Invalid settings patch');
    }
    return layer;
  }

  #publish(file: string, scope: SettingScope, change: SettingsChange, replace: boolean): void {
    for (let attempt = 1; ; attempt += 1) {
      const { digest, record, text } = this.#nextContent(file, scope, change, replace);
      if (text === null) return;
      // An editor takes no lease: what it saved since the read must not be lost either.
      const document = settingsDocument(file, () => {
        if (settingsDocument(file).read().digest !== digest) throw changedFileError(file);
      });
      try {
        const result = document.publishSync(text);
        if (!result.ok) throw refusedDocument(file, result.code);
      } catch (error) {
        if (errorCode(error) === 'ESTALE' && attempt < WRITE_ATTEMPTS) continue;
        throw error;
      }
      const { layer, rejected } = filterLayer(record, scope, this.#folds);
      this.#rejected.set(file, rejected);
      this.#remember(file, { signature: '', scope, layer, text });
      return;
    }
  }

  #nextContent(file: string, scope: SettingScope, change: SettingsChange, replace: boolean): NextContent {
    const stored = settingsDocument(file).read();
    if (stored.status === 'future') throw refusedDocument(file, 'document_future_schema');
    if (stored.status === 'damaged') throw refusedDocument(file, 'document_unreadable');
    const raw = stored.value ?? {};
    const { layer } = filterLayer(raw, scope, this.#folds);
    const accepted = this.#accepted(scope, typeof change === 'function' ? change(layer) : change);
    const next = layOver(replace ? withoutKeys(raw, Object.keys(layer)) : raw, accepted, this.#folds);
    if (JSON.stringify(next) === JSON.stringify(raw)) return { digest: stored.digest, record: raw, text: null };
    const record = scope === 'machine' ? withVersionFirst(next) : next;
    return { digest: stored.digest, record, text: serializeSettingsFile(record) };
  }
}

function withoutKeys(record: SettingsRecord, keys: readonly string[]): SettingsRecord {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
}

function withVersionFirst({ version, ...rest }: SettingsRecord): SettingsRecord {
  return { version: typeof version === 'number' ? version : SETTINGS_VERSION, ...rest };
}

function refusedDocument(file: string, code: string): Error {
  return code === 'document_future_schema'
    ? fileError('ENEWERSETTINGS', t('ipcErrors.settingsNewer', { file }))
    : fileError('EINVAL', t('ipcErrors.settingsUnreadable', { file }), new Error(code));
}
