/** The task ledgers of plugins, and the tasks of the windows beside them, on the disk. */
import { statSync } from 'node:fs';
import {
  durableAgentTaskStoreIssue,
  NEUTRAL_TASK_STORE_OWNER,
} from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import type { AgentLedgerPublication, AgentLedgerRead } from '#contracts/shared/channels/agents/tasks.ts';
import type { DocumentRefusalCode } from '../../filesystem/durable/document-contract.ts';
import { isLargerThan } from '../../filesystem/durable/versioned-document-store.ts';
import { withCrossProcessFileLease } from '../../filesystem/durable/file-lease.ts';
import { preparePrivateDirectory } from '../../filesystem/private-directory.ts';
import { createLedgerDocument, readLedgerSnapshot, type LedgerDocument } from './documents.ts';
import { LedgerForeignWatch } from './foreign-watch.ts';
import { AGENT_LEDGER_MAX_BYTES } from './limits.ts';
import { isLedgerProjectKey, ledgerPlace, type LedgerPlace } from './places.ts';
import { storedContentReferences, type StoredContentReferences } from './stored-references.ts';

export interface AgentLedgerPorts {
  /** The key of the project that the running work belongs to. */
  readonly projectKey: () => string;
  /** The keys of all projects that are open in a window. */
  readonly projects: () => readonly string[];
  /** Tells the project's windows. */
  readonly changed?: (owner: string, digest: string, project: string) => void;
  /** The owner is about to cause a lasting effect. */
  readonly onDispatchedEffect?: (owner: string) => void;
}

const REFUSALS: Readonly<Partial<Record<DocumentRefusalCode, string>>> = {
  document_concurrent_owner: 'ledger_concurrent_owner',
  document_future_schema: 'ledger_future_schema',
  document_limit_exceeded: 'ledger_limit_exceeded',
};

function refused(code: string, digest: string | null): AgentLedgerPublication {
  return Object.freeze({ ok: false, code, digest });
}

/**
 * Every change replaces a ledger as a whole, and only where its writer knew what was stored. A damaged ledger, or one
 * that a newer version wrote, is read as it stands and never written over.
 */
export class AgentLedgerStore {
  readonly #directory: string;
  readonly #ports: AgentLedgerPorts;
  readonly #documents = new Map<string, LedgerDocument>();
  readonly #reads = new Map<string, { readonly identity: string; readonly read: AgentLedgerRead }>();
  /**
   * What this process first read, and then wrote or told its windows of. The host reads for itself too, so a later
   * read doesn't mean that any window has heard of the change.
   */
  readonly #known = new Map<string, string | null>();
  readonly #publishing = new Map<string, string>();
  readonly #queues = new Map<string, Promise<unknown>>();
  #watch: LedgerForeignWatch | null = null;

  constructor(directory: string, ports: AgentLedgerPorts) {
    this.#directory = directory;
    this.#ports = ports;
  }

  /** Without a project, the one that the running work belongs to. Throws for a name that is no owner's. */
  place(owner: string, project?: string): LedgerPlace {
    return ledgerPlace(this.#directory, owner, project ?? this.#ports.projectKey());
  }

  read(owner: string): AgentLedgerRead {
    return this.readPlace(this.place(owner));
  }

  readProject(owner: string, project: string): AgentLedgerRead {
    return this.readPlace(this.place(owner, project));
  }

  /** Answers from memory while the file stays as it is, so it may be asked at every step of a session. */
  readPlace(place: LedgerPlace, leaseHeld = false): AgentLedgerRead {
    this.#watch?.follow(place.owner);
    // Under a lease this is only a first look: the commit reads the file again.
    const identity = fileIdentity(place.file);
    const cached = this.#reads.get(place.key);
    if (identity !== null && cached?.identity === identity) return cached.read;
    const { store } = this.document(place);
    const { text, digest } = leaseHeld ? store.readUnderLease() : store.read();
    const read = Object.freeze({ text, digest });
    if (!this.#known.has(place.key)) this.#known.set(place.key, digest);
    if (identity !== null && fileIdentity(place.file) === identity) this.#reads.set(place.key, { identity, read });
    else this.#reads.delete(place.key);
    return read;
  }

  /** For the channels: no caller outside the host chooses a project. */
  publish(owner: string, expected: string | null, text: string): Promise<AgentLedgerPublication> {
    return this.publishProject(owner, undefined, expected, text);
  }

  /** `assertCurrent` throws once the caller's work is no longer wanted; then nothing is written. */
  async publishProject(
    owner: string,
    project: string | undefined,
    expected: string | null,
    text: string,
    assertCurrent?: () => void,
  ): Promise<AgentLedgerPublication> {
    const place = this.place(owner, project);
    return await this.#alone(place, () => this.publishNow(place, expected, text, assertCurrent));
  }

  /** Publishes what `next` makes of the stored ledger, which nobody else changes meanwhile. Null when it leaves that. */
  async changeProject(
    owner: string,
    project: string,
    next: (stored: AgentLedgerRead) => string | null,
    assertCurrent?: () => void,
  ): Promise<AgentLedgerPublication | null> {
    const place = this.place(owner, project);
    return await this.#alone(place, async () => {
      const stored = this.readPlace(place, true);
      const text = next(stored);
      return text === null ? null : await this.publishNow(place, stored.digest, text, assertCurrent);
    });
  }

  async #alone<Value>({ key, file }: LedgerPlace, work: () => Promise<Value>): Promise<Value> {
    const run = (): Promise<Value> => withCrossProcessFileLease(file, work);
    const previous = this.#queues.get(key);
    const done = previous ? previous.then(run, run) : run();
    this.#queues.set(key, done);
    try {
      return await done;
    } finally {
      if (this.#queues.get(key) === done) this.#queues.delete(key);
    }
  }

  /** For a caller that holds the file's lease. */
  async publishNow(
    place: LedgerPlace,
    expected: string | null,
    text: string,
    assertCurrent?: () => void,
  ): Promise<AgentLedgerPublication> {
    assertCurrent?.();
    const stored = this.readPlace(place, true);
    if (isLargerThan(text, AGENT_LEDGER_MAX_BYTES)) {
      return refused('ledger_limit_exceeded', stored.digest);
    }
    if (stored.digest !== expected) return refused('ledger_concurrent_owner', stored.digest);
    const issue = this.publishIssue(place, text);
    if (issue !== null) return refused(issue, stored.digest);
    if (place.owner !== NEUTRAL_TASK_STORE_OWNER) this.#ports.onDispatchedEffect?.(place.owner);
    // As a read of the written file gives it, or the watch would take this write for another process's.
    const written = text.toWellFormed();
    this.#publishing.set(place.key, written);
    try {
      const result = await this.document(place).store.commitUnderLease(expected, text, assertCurrent);
      if (!result.ok) return refused(REFUSALS[result.code] ?? 'ledger_schema_invalid', result.digest);
      const { digest } = result;
      const identity = fileIdentity(place.file);
      this.#known.set(place.key, digest);
      // Nobody else writes while the lease is held.
      if (identity !== null) this.#reads.set(place.key, { identity, read: Object.freeze({ text: written, digest }) });
      this.#watch?.wrote(place.owner, place.project, identity);
      if (this.#isCurrent(place)) this.#ports.changed?.(place.owner, result.digest, place.project);
      return result;
    } finally {
      this.#publishing.delete(place.key);
    }
  }

  /** Why a text may not take a ledger's place. The stored text was judged when it was read. */
  publishIssue(place: LedgerPlace, text: string): string | null {
    const check = this.document(place).check();
    return check ? check.issue(text) : durableAgentTaskStoreIssue(text);
  }

  document(place: LedgerPlace): LedgerDocument {
    const known = this.#documents.get(place.file);
    if (known) return known;
    const document = createLedgerDocument(place);
    this.#documents.set(place.file, document);
    return document;
  }

  /** Follows what other processes of the profile publish. Answers how to stop. */
  watchForeign(): () => void {
    preparePrivateDirectory(this.#directory);
    this.#watch?.dispose();
    const watch = new LedgerForeignWatch(this.#directory, {
      projects: () => this.#openProjects(),
      changed: (owner, project) => this.announceForeign(owner, project),
    });
    this.#watch = watch;
    return () => {
      watch.dispose();
      if (this.#watch === watch) this.#watch = null;
    };
  }

  /** Tells the windows of a ledger that another process has changed. False when it can't be read now. */
  announceForeign(owner: string, project: string): boolean {
    try {
      const { file, key } = this.place(owner, project);
      const { text, digest } = readLedgerSnapshot(file);
      if (text === null || digest === null) return false;
      if (text === this.#publishing.get(key) || digest === this.#known.get(key)) return true;
      this.#known.set(key, digest);
      this.#ports.changed?.(owner, digest, project);
      return true;
    } catch {
      return false;
    }
  }

  /** Which content all ledgers of all projects name, also of those not open now. */
  storedContentReferences(): Promise<readonly StoredContentReferences[]> {
    return storedContentReferences(this.#directory);
  }

  #openProjects(): readonly string[] {
    try {
      return [...new Set(this.#ports.projects())].filter(isLedgerProjectKey);
    } catch {
      return [];
    }
  }

  #isCurrent({ project }: LedgerPlace): boolean {
    return this.#openProjects().includes(project);
  }
}

/** Changes whenever the file is replaced or written; null without a file. */
function fileIdentity(file: string): string | null {
  const status = statSync(file, { bigint: true, throwIfNoEntry: false });
  return status ? [status.dev, status.ino, status.size, status.mtimeNs, status.ctimeNs].join() : null;
}
