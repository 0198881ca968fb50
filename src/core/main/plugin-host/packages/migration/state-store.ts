/*
 * Keeps the schema state of plugins in one JSON file inside a given directory. Reads and changes
 * both go through a shared journal, which gets `parseSchemaStateFile` to turn the text into a
 * state and a serializer to turn the state back into text. A file that can't be read looks like an
 * empty state to `read`, so `writable` is what tells the two apart. The remaining helpers look up,
 * copy or split keyed entries and change nothing they are given.
 */
import path from 'node:path';
import {
  isPluginSchemaVersion,
  PLUGIN_SCHEMA_ABSENT,
  PLUGIN_SCHEMA_DOMAINS,
} from '#contracts/plugin-api/updates/migrations.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { SharedJournal } from '../../../filesystem/durable/shared-journal.ts';
import { isOwnEntry } from '../../../platform/paths/real-path.ts';
import type { PluginSchemaState, PluginSchemaStateStore } from './contract.ts';
import { MAX_STATE_BYTES } from './limits.ts';

export const PLUGIN_SCHEMA_STATE_FILENAME = 'plugin-schema-state.json';
const STATE_VERSION = 1;
const EMPTY: PluginSchemaState = Object.freeze({ rows: {}, pending: {}, retained: [] });

/** Keeps nothing in memory: a row that another instance wrote says that its data must not be migrated again. */
export function createPluginSchemaStateStore(directory: string): PluginSchemaStateStore {
  const journal = new SharedJournal<PluginSchemaState>({
    file: path.join(directory, PLUGIN_SCHEMA_STATE_FILENAME),
    maxBytes: MAX_STATE_BYTES,
    mode: 0o600,
    ensureDirectory: false,
    schema: { version: STATE_VERSION, parse: parseSchemaStateFile },
    empty: EMPTY,
    // The version is added only here. Parsing checks it and returns the three collections without
    // it.
    serialize: (state) => `${JSON.stringify({ schemaVersion: STATE_VERSION, ...state }, null, 2)}\n`,
  });
  // Null means that reading threw, which `EMPTY` alone could not express.
  const current = (): PluginSchemaState | null => {
    try {
      return journal.read();
    } catch {
      return null;
    }
  };
  return {
    // Reads the journal at each access, so the answer can change between two looks.
    get writable() {
      return current() !== null;
    },
    owns: (entry) => isOwnEntry(entry, directory),
    read: () => current() ?? EMPTY,
    update(mutate) {
      try {
        return journal.change(mutate);
      } catch (cause) {
        // One fixed code for whatever the change threw; the original error stays reachable as
        // `cause`.
        throw new Error('plugin_schema_state_unreadable', { cause });
      }
    },
  };
}

/** Entries that make no sense are left out. */
export function parseSchemaStateFile(text: string): PluginSchemaState | null {
  const { schemaVersion, rows, pending, retained } = membersOf(JSON.parse(text));
  if (schemaVersion !== STATE_VERSION) return null;
  // An entry needs its named string and a full tuple. A bad one drops out alone and its neighbours
  // stay.
  const sound = (entries: unknown, name: string, tuple: string) =>
    Object.fromEntries(
      Object.entries(membersOf(entries)).filter(
        ([, entry]) => typeof membersOf(entry)[name] === 'string' && isTuple(membersOf(entry)[tuple]),
      ),
    );
  return {
    rows: sound(rows, 'installationId', 'versions'),
    pending: sound(pending, 'opId', 'target'),
    retained: Array.isArray(retained) ? retained.filter((item) => typeof membersOf(item)['ref'] === 'string') : [],
  } as PluginSchemaState;
}

/** An id such as "constructor" names nothing that is inherited. */
export function entryOf<Entry>(entries: Readonly<Record<string, Entry>>, key: string): Entry | undefined {
  return Object.hasOwn(entries, key) ? entries[key] : undefined;
}

export function without<Entry>(entries: Readonly<Record<string, Entry>>, key: string): Record<string, Entry> {
  const { [key]: _removed, ...others } = entries;
  return others;
}

/** No plugin id holds an "@". */
export function pluginOfSubjectKey(key: string): string {
  // Takes what stands before the first "@": "a@b@c" gives "a", and a key without one comes back
  // whole.
  return key.split('@')[0]!;
}

/**
 * Each known domain needs an acceptable value; members outside those domains are not looked at.
 */
function isTuple(value: unknown): boolean {
  const versions = PLUGIN_SCHEMA_DOMAINS.map((domain) => membersOf(value)[domain]);
  return versions.every((version) => version === PLUGIN_SCHEMA_ABSENT || isPluginSchemaVersion(version));
}
