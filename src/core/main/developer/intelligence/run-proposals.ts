/*
 * Collects a project's manifests under a digest, keeps the proposals made from them, and merges
 * the chosen ones into the launch and tasks files. The calls build on each other: manifests()
 * gives the digest, prepare() accepts proposals only while that digest still fits, and save()
 * writes only what prepare() has kept. In between, append() turns the old text of a file into the
 * new one without touching the disk. Since the project, the files or the signal can change during
 * each wait, current() is asked again after many of them, and a write compares the file with the
 * text it was built on.
 */
import { createHash } from 'node:crypto';
import { isUtf8 } from 'node:buffer';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { findNodeAtLocation, getNodeValue, parseTree, type ParseError } from 'jsonc-parser';
import type {
  RunManifest,
  RunManifestSet,
  RunProposalsAnswer,
} from '#contracts/shared/channels/agents/ide-intelligence.ts';
import {
  LAUNCH_FILE_RELATIVE_PATHS,
  MAX_RUN_CONFIGURATION_FILE_BYTES,
} from '#contracts/shared/developer/run-limits.ts';
import {
  MAX_TASKS_FILE_BYTES,
  TASKS_FILE_RELATIVE_PATH,
  TASKS_FILE_VERSION,
} from '#contracts/shared/developer/task-limits.ts';
import { isRunProposal, type RunProposal } from '#contracts/shared/intelligence/run-assistance.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import type { Authorize } from '../../filesystem/reads/read-control.ts';
import { insertLast } from './json-insertion.ts';
import { MAX_MANIFEST_BYTES, MAX_MANIFESTS, MAX_RUN_ENTRIES } from './limits.ts';
import { plainData } from './plain-data.ts';

export interface RunProposalsPorts {
  readonly root: string;
  /** Throws when the window shows another project. */
  readonly assertCurrent: () => void;
  /**
   * Both answer the path that is then used, or throw to refuse it.
   */
  readonly authorizeRead: Authorize;
  readonly authorizeWrite: Authorize;
  /** Files that may be manifests; others are passed over. */
  readonly manifests: (signal: AbortSignal) => AsyncIterable<RunManifest>;
}

type RunFileKind = 'launch' | 'tasks';

/**
 * Holds both texts in full, so a change can be undone by swapping them.
 */
interface RunFileChange {
  readonly file: string;
  readonly kind: RunFileKind;
  /** Null for a file that the project doesn't have. */
  readonly before: string | null;
  readonly after: string;
}

const KINDS = {
  launch: { version: '0.2.0', array: 'configurations', maxBytes: MAX_RUN_CONFIGURATION_FILE_BYTES },
  tasks: { version: TASKS_FILE_VERSION, array: 'tasks', maxBytes: MAX_TASKS_FILE_BYTES },
} as const;

export const MANIFEST_BUDGET = 'Run manifest budget exceeded';
/**
 * A name has to start at the beginning or after a "/": "docker/compose.yml" fits, "my-compose.yml"
 * doesn't. Only the project and solution files may have any name before their ending.
 */
const MANIFEST_FILES =
  /(?:^|\/)(?:package\.json|pyproject\.toml|go\.mod|[^/]*\.csproj|[^/]*\.sln|pom\.xml|build\.gradle(?:\.kts)?|Makefile|(?:docker-)?compose\.ya?ml)$/;

/** Whether a project says in this file how it is built and run. The path has "/" between its parts. */
export function isRunManifestPath(relative: string): boolean {
  return MANIFEST_FILES.test(relative);
}

/** Run configurations that an agent proposes for one project, from what it may read to what the person saves. */
export class RunProposals {
  readonly ports: RunProposalsPorts;
  /**
   * Null until a prepare succeeds, and again from the start of the next one. A save takes out what
   * it has written.
   */
  prepared: readonly RunProposal[] | null = null;
  disposed = false;

  constructor(ports: RunProposalsPorts) {
    this.ports = ports;
  }

  /**
   * Throws if work must not go on. Callers repeat it after waiting, because each of the three
   * conditions can change meanwhile.
   */
  current(signal?: AbortSignal): void {
    signal?.throwIfAborted();
    if (this.disposed) throw new Error('Run proposals disposed');
    this.ports.assertCurrent();
  }

  /** The text of a file of the project; null where there is none. */
  async read(relative: string, maxBytes: number): Promise<string | null> {
    try {
      const file = path.join(this.ports.root, relative);
      const { bytes } = await readAuthorizedFileBounded(file, this.ports.authorizeRead, maxBytes);
      // Written back, the letters of another encoding would be lost.
      if (!isUtf8(bytes)) throw new Error('Existing run configuration is malformed');
      return bytes.toString('utf8');
    } catch (error) {
      // Only a missing file counts as none. Any other failure goes on to the caller, or a file
      // that couldn't be read would be taken for absent and begun anew.
      if (isNotFound(error)) return null;
      throw error;
    }
  }

  /** All of them or a failure: proposals must never be made from a part. */
  async manifests(signal: AbortSignal): Promise<RunManifestSet> {
    this.current(signal);
    const taken: RunManifest[] = [];
    let bytes = 0;
    for await (const { filePath, content } of this.ports.manifests(signal)) {
      this.current(signal);
      // The name pattern and the check below know only "/", while Windows separates with a
      // backslash.
      const relative = path.relative(this.ports.root, filePath).replaceAll('\\', '/');
      // A file on another Windows drive has no relative path and comes back absolute. A name such
      // as "..notes" lies inside and passes, since no "/" follows its dots.
      if (relative === '..' || relative.startsWith('../') || path.isAbsolute(relative)) {
        throw new Error('Manifest escaped project');
      }
      // Comes before the counting, so files that are no manifests use up none of the budget.
      if (!isRunManifestPath(relative)) continue;
      bytes += Buffer.byteLength(content);
      // The count is compared before the push, so exactly MAX_MANIFESTS fit; the bytes already
      // include this file and may equal their limit.
      if (taken.length === MAX_MANIFESTS || bytes > MAX_MANIFEST_BYTES) throw new Error(MANIFEST_BUDGET);
      taken.push({ filePath, content });
    }
    // The order in which files were found must not change the digest. It covers path and content,
    // so a renamed manifest counts as a change just as an edited one does.
    const manifests = taken.toSorted((one, other) => one.filePath.localeCompare(other.filePath));
    return { manifests, digest: createHash('sha256').update(JSON.stringify(manifests)).digest('hex') };
  }

  /** Keeps proposals for the person's choice, if the project is still the one that they were made for. */
  async prepare(digest: string, proposals: readonly RunProposal[], signal: AbortSignal): Promise<RunProposalsAnswer> {
    // Dropped before anything can fail, so that a stale or invalid answer leaves no older
    // proposals to save.
    this.prepared = null;
    const now = await this.manifests(signal);
    this.current(signal);
    if (now.digest !== digest) return { ok: false, reason: 'stale' };
    // An id must be unique because save looks proposals up by it and would find just the first of
    // two.
    const isSound =
      new Set(proposals.map(({ id }) => id)).size === proposals.length &&
      proposals.every((proposal) => isRunProposal(proposal) && plainData(proposal.configuration));
    if (!isSound) return { ok: false, reason: 'invalid' };
    // A copy, so that later changes to the caller's list don't alter what gets written.
    this.prepared = structuredClone(proposals);
    return { ok: true, proposals: this.prepared };
  }

  /** Answers the text of a run file with the proposals in it. Everything that the person wrote stays as it is. */
  append(text: string | null, kind: RunFileKind, proposals: readonly RunProposal[]): string {
    const { version, array, maxBytes } = KINDS[kind];
    // A new file starts as an empty skeleton and passes through the same checks as an existing
    // one.
    let edited = text ?? `${JSON.stringify({ version, [array]: [] }, null, 2)}\n`;
    // One line that begins with a tab is enough to indent the new entries with tabs; otherwise
    // they get two spaces.
    const indentation = /^\t/m.test(edited) ? '\t' : 2;
    // Parses again for each proposal, as every insertion moves the positions behind it. This also
    // lets the name check see entries added in earlier rounds.
    for (const { destination, name, configuration } of proposals) {
      const errors: ParseError[] = [];
      const tree = parseTree(edited, errors, { allowTrailingComma: true });
      const document: unknown = tree && getNodeValue(tree);
      // The parser goes on after mistakes and may still give a tree, so the list of errors has to
      // be looked at too.
      if (!tree || errors.length > 0 || !isRecord(document)) {
        throw new Error('Existing run configuration is malformed');
      }
      if (document['version'] !== version) throw new Error('Existing run configuration version is unsupported');
      // Compounds live in the launch file, beside the configurations but in a list of their own.
      // Names are compared within one list, so a compound may share its name with a configuration.
      const target = destination === 'compound' ? 'compounds' : array;
      const nameKey = target === 'tasks' ? 'label' : 'name';
      const entries = document[target] ?? [];
      // Refuses at the limit, since one more entry is about to be added. A member that holds
      // something other than a list is refused as well.
      if (!Array.isArray(entries) || entries.length >= MAX_RUN_ENTRIES) {
        throw new Error('Existing run entries exceed budget');
      }
      if (entries.some((entry) => isRecord(entry) && entry[nameKey] === name)) {
        throw new Error('Existing run entry with this name is preserved; choose a different name');
      }
      // Under a name of its own it could stand before an entry of the person's.
      const entry = { ...configuration, [nameKey]: name };
      // If the list exists the entry goes to its end; if not, the root object gets a new member
      // with a list of one.
      const list = findNodeAtLocation(tree, [target]);
      edited = list
        ? insertLast(edited, list, JSON.stringify(entry, null, indentation))
        : insertLast(edited, tree, `"${target}": ${JSON.stringify([entry], null, indentation)}`);
    }
    // Counts bytes, not characters, and only after the last insertion, so the result stays within
    // the limit under which it is read back.
    if (Buffer.byteLength(edited) > maxBytes) throw new Error('Run configuration exceeds budget');
    return edited;
  }

  /** Writes the chosen ones into both files, or into none. */
  async save(ids: readonly string[], signal: AbortSignal): Promise<void> {
    this.current(signal);
    // An unknown id gives undefined, and one such id refuses the whole save. An id given twice
    // gets further, but fails in append at its own name.
    const chosen = ids.map((id) => this.prepared?.find((proposal) => proposal.id === id));
    if (chosen.length === 0 || chosen.some((proposal) => !proposal || proposal.errors.length > 0)) {
      throw new Error('Run proposals are not available');
    }
    // The groups keep the order in which they first appear, so the first id decides which file is
    // written first.
    const byFile = Map.groupBy(chosen as readonly RunProposal[], ({ destination }) =>
      destination === 'tasks' ? 'tasks' : 'launch',
    );
    // Both new texts are ready before the first write. A malformed or overfull file therefore
    // stops the save while neither has been touched.
    const changes: RunFileChange[] = [];
    for (const [kind, proposals] of byFile) {
      const { file, text } = kind === 'tasks' ? await this.#tasksFile() : await this.#launchFile();
      this.current(signal);
      changes.push({ file, kind, before: text, after: this.append(text, kind, proposals) });
    }
    const written: RunFileChange[] = [];
    try {
      for (const change of changes) {
        await this.#write(change, () => this.current(signal));
        written.push(change);
      }
    } catch (error) {
      // Holds the changes before the one that failed. Taking back reports its own failures without
      // throwing, so the caller gets the first error.
      for (const change of written) await this.#takeBack(change);
      throw error;
    }
    // What was not chosen stays available for another save.
    this.prepared = this.prepared?.filter(({ id }) => !ids.includes(id)) ?? null;
  }

  /**
   * Calls that are still running stop at their next check of current().
   */
  dispose(): void {
    this.disposed = true;
    this.prepared = null;
  }

  async #tasksFile(): Promise<{ file: string; text: string | null }> {
    return { file: TASKS_FILE_RELATIVE_PATH, text: await this.read(TASKS_FILE_RELATIVE_PATH, MAX_TASKS_FILE_BYTES) };
  }

  /** The one that the project has, of several the first that counts. */
  async #launchFile(): Promise<{ file: string; text: string | null }> {
    // The order of the paths decides when several exist. An empty file counts as existing, since
    // only null means absent.
    for (const file of LAUNCH_FILE_RELATIVE_PATHS) {
      const text = await this.read(file, MAX_RUN_CONFIGURATION_FILE_BYTES);
      if (text !== null) return { file, text };
    }
    // With none there, the first path is where a new file will be made.
    return { file: LAUNCH_FILE_RELATIVE_PATHS[0], text: null };
  }

  async #write(change: RunFileChange, assertCurrent: () => void): Promise<void> {
    const { root, authorizeWrite: authorize } = this.ports;
    const file = path.join(root, change.file);
    await mkdir(authorize(path.dirname(file)), { recursive: true });
    await atomicWriteTextFile(file, change.after, {
      authorize,
      // Refuses when the project is no longer current or the file differs from the text that the
      // new one was built on; otherwise an edit made meanwhile would be lost.
      verifyPublish: async () => {
        assertCurrent();
        await this.#assertUnchanged(change, change.before);
      },
    });
  }

  /** What somebody has changed since stays: it is theirs by now. */
  async #takeBack({ file, kind, before, after }: RunFileChange): Promise<void> {
    try {
      // Swapped, the change expects the text with the proposals and puts the old one back. Its
      // check of the project does nothing, because the undoing must go on even after an abort. The
      // await keeps a failure inside this try.
      if (before !== null) return await this.#write({ file, kind, before: after, after: before }, () => undefined);
      // The file was new, so undoing means removing it, but only while it holds exactly what was
      // written.
      await this.#assertUnchanged({ file, kind }, after);
      await rm(this.ports.authorizeWrite(path.join(this.ports.root, file)));
    } catch (error) {
      console.error(`[run] ${file} keeps proposals whose other part could not be written:`, error);
    }
  }

  /**
   * Null equals null here, so for a new file this demands that there still is none.
   */
  async #assertUnchanged({ file, kind }: Pick<RunFileChange, 'file' | 'kind'>, text: string | null): Promise<void> {
    if ((await this.read(file, KINDS[kind].maxBytes)) === text) return;
    throw new Error('The run configuration has changed meanwhile');
  }
}
