import path from 'node:path';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { SharedJournal } from '../../../filesystem/durable/shared-journal.ts';
import { MAX_HOST_SERVICE_EFFECTS_BYTES } from '../limits.ts';
import { HOST_SERVICE_EFFECTS_VERSION, isStoredRecord, type HostServiceEffectRecord } from './effect-record.ts';

export type HostServiceEffects = readonly HostServiceEffectRecord[];

/** Both throw when the file can't be read, and `change` also when it can't be written. */
export interface HostServiceEffectStore {
  read(): HostServiceEffects;
  /** Runs `decide` on the newest records while nobody else changes them. Answering the same list writes nothing. */
  change(decide: (records: HostServiceEffects) => HostServiceEffects): void;
}

interface StoredRecord {
  readonly text: string;
  readonly bytes: number;
}

/** Records never change, and a full journal is written three times for each effect. */
const written = new WeakMap<HostServiceEffectRecord, StoredRecord>();

/** The record as it stands in the file. */
function storedRecord(record: HostServiceEffectRecord): StoredRecord {
  let stored = written.get(record);
  if (!stored) {
    const text = `    ${JSON.stringify(record, null, 2).replaceAll('\n', '\n    ')}`;
    stored = { text, bytes: Buffer.byteLength(text) };
    written.set(record, stored);
  }
  return stored;
}

export function storedEffectBytes(records: HostServiceEffects): number {
  return records.reduce((sum, record) => sum + storedRecord(record).bytes, 0);
}

function documentOf(records: HostServiceEffects): string {
  const rows = records.map((record) => storedRecord(record).text).join(',\n');
  const list = rows === '' ? '[]' : `[\n${rows}\n  ]`;
  return `{\n  "schemaVersion": ${HOST_SERVICE_EFFECTS_VERSION},\n  "records": ${list}\n}\n`;
}

export function createPluginHostServiceEffectJournalStore(directory: string): HostServiceEffectStore {
  // Each write reads the file first and its own text last. What this process wrote needs no parsing.
  let known: { readonly text: string; readonly records: HostServiceEffects } | undefined;
  const journal = new SharedJournal<HostServiceEffects>({
    file: path.join(directory, 'plugin-host-service-effects.json'),
    mode: 0o600,
    maxBytes: MAX_HOST_SERVICE_EFFECTS_BYTES,
    empty: [],
    schema: {
      version: HOST_SERVICE_EFFECTS_VERSION,
      storedVersion(text) {
        if (text === known?.text) return HOST_SERVICE_EFFECTS_VERSION;
        const { schemaVersion } = membersOf(JSON.parse(text));
        return typeof schemaVersion === 'number' ? schemaVersion : null;
      },
      parse(text) {
        if (text === known?.text) return known.records;
        const { schemaVersion, records } = membersOf(JSON.parse(text));
        if (schemaVersion !== HOST_SERVICE_EFFECTS_VERSION || !Array.isArray(records)) return null;
        known = { text, records: freezeTree(records.filter(isStoredRecord)) };
        return known.records;
      },
    },
    serialize(records) {
      known = { text: documentOf(records), records };
      return known.text;
    },
  });
  return { read: () => journal.read(), change: (decide) => void journal.change(decide) };
}

/** For a host that keeps no files. */
export function createEffectMemory(): HostServiceEffectStore {
  let records: HostServiceEffects = [];
  return {
    read: () => records,
    change(decide) {
      records = decide(records);
    },
  };
}
