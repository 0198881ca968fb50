/** What the person's registries for agents have in common: one document for the machine, and one for each project. */
import { hash } from 'node:crypto';
import path from 'node:path';
import type { RegistryScope } from '#contracts/shared/agent-registries/names.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { hasExactKeys, hasOnlyDataMembers, isRecord } from '#contracts/shared/records/members.ts';
import { listOf, type Test } from '#contracts/shared/records/shapes.ts';
import type { DocumentResult, DocumentSnapshot } from '../../filesystem/durable/document-contract.ts';
import { VersionedDocumentStore } from '../../filesystem/durable/versioned-document-store.ts';
import { codedError } from '../../plugin-host/services/contract.ts';

export interface RegistryEntry {
  readonly id: string;
  readonly name: string;
}

/** One sort of registry. */
export interface RegistryKind<Entry extends RegistryEntry> {
  readonly folder: string;
  /** The code of the error about a project's registry where there is no project. */
  readonly projectRequired: string;
  readonly member: string;
  readonly policy: { readonly schema: number; readonly bytes: number };
  readonly maxEntries: number;
  readonly isEntry: Test<Entry>;
  /** A rule of the whole document. */
  readonly holds?: (entries: readonly Entry[]) => boolean;
}

export function registryFile(
  { folder, projectRequired }: Pick<RegistryKind<never>, 'folder' | 'projectRequired'>,
  dataDirectory: string,
  scope: RegistryScope,
  projectKey: string | null,
): string {
  if (scope === 'machine') return path.join(dataDirectory, folder, 'machine.json');
  if (projectKey === null) throw codedError(projectRequired, 'A project is required');
  return path.join(dataDirectory, folder, 'projects', hash('sha256', projectKey), 'registry.json');
}

const areUnique = (values: readonly string[]): boolean => new Set(values).size === values.length;

/** Null for a text that is no whole and sound document. */
export function parseRegistryDocument<Entry extends RegistryEntry>(
  text: string,
  { member, policy, maxEntries, isEntry, holds }: RegistryKind<Entry>,
): readonly Entry[] | null {
  if (utf8Length(text) > policy.bytes) return null;
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isRecord(document) || !hasOnlyDataMembers(document) || !hasExactKeys(document, ['schemaVersion', member])) {
    return null;
  }
  const entries = document[member];
  if (document['schemaVersion'] !== policy.schema || !listOf(isEntry, 0, maxEntries)(entries)) return null;
  const rows = entries as readonly Entry[];
  const isSound =
    areUnique(rows.map(({ id }) => id)) && areUnique(rows.map(({ name }) => name)) && (holds?.(rows) ?? true);
  return isSound ? rows : null;
}

/** One document. A damaged one, or one of a newer version, is never written over. */
export class RegistryStore<Entry extends RegistryEntry> {
  readonly #kind: RegistryKind<Entry>;
  readonly #store: VersionedDocumentStore<readonly Entry[]>;

  constructor(file: string, kind: RegistryKind<Entry>) {
    this.#kind = kind;
    this.#store = new VersionedDocumentStore({
      file,
      maxBytes: kind.policy.bytes,
      mode: 0o600,
      schema: { version: kind.policy.schema, parse: (text) => parseRegistryDocument(text, kind) },
    });
  }

  read(): DocumentSnapshot<readonly Entry[]> {
    return this.#store.read();
  }

  /** Only over the document with this digest; null expects that there is none. */
  replace(expected: string | null, entries: readonly Entry[], assertCurrent: () => void): Promise<DocumentResult> {
    const { member, policy } = this.#kind;
    return this.#store.commit(
      expected,
      JSON.stringify({ schemaVersion: policy.schema, [member]: entries }),
      assertCurrent,
    );
  }
}

/** The stores by their files, each made at its first use. */
export class RegistryStores<Entry extends RegistryEntry> {
  readonly #directory: string;
  readonly #kind: RegistryKind<Entry>;
  readonly #stores = new Map<string, RegistryStore<Entry>>();

  constructor(dataDirectory: string, kind: RegistryKind<Entry>) {
    this.#directory = dataDirectory;
    this.#kind = kind;
  }

  of(scope: RegistryScope, projectKey: string | null): RegistryStore<Entry> {
    const file = registryFile(this.#kind, this.#directory, scope, projectKey);
    const known = this.#stores.get(file) ?? new RegistryStore(file, this.#kind);
    this.#stores.set(file, known);
    return known;
  }

  clear(): void {
    this.#stores.clear();
  }
}

/** Puts an entry in the place of the one with its id, or last. */
export function withEntry<Entry extends RegistryEntry>(entries: readonly Entry[], entry: Entry): Entry[] {
  const at = entries.findIndex(({ id }) => id === entry.id);
  return at < 0 ? [...entries, entry] : entries.with(at, entry);
}
