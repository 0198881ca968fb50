/*
 * Takes findings out of the diagnostics store in small cooperative slices and hands back a
 * detached copy that fits the plugin worker limits. The reader notes the store's version, runs one
 * attempt as steps, and begins again when the version has moved. An attempt first turns down
 * oversized input by its counts, then gathers, validates and copies, so a value that is too large
 * fails before it is gathered.
 */
import { PLUGIN_WORKER_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { pluginWorkerValueValidationSteps } from '#contracts/plugin-api/workers/values.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { DiagnosticsStore } from './diagnostics-store.ts';
import type { FileView } from './file-entry.ts';
import { LANGUAGE_SLICE_STEPS } from './limits.ts';

export interface SnapshotControl {
  readonly signal?: AbortSignal | undefined;
  readonly signals?: readonly AbortSignal[] | undefined;
  /** Throws when the reader no longer wants the answer. */
  readonly current?: (() => void) | undefined;
}

type Problems = readonly FileView[] | readonly LspDiagnostic[];

const TOO_LARGE = 'problem_snapshot_too_large';

/**
 * A copy of all files' findings, or of one file's, that may be handed to a plugin. It is never older than the store: a
 * change on the way starts it over.
 */
export function readProblemSnapshot(
  store: DiagnosticsStore,
  path?: undefined,
  control?: SnapshotControl,
): Promise<readonly FileView[]>;
export function readProblemSnapshot(
  store: DiagnosticsStore,
  path: string,
  control?: SnapshotControl,
): Promise<readonly LspDiagnostic[]>;
export async function readProblemSnapshot(
  store: DiagnosticsStore,
  path?: string,
  { signal, signals = [], current }: SnapshotControl = {},
): Promise<Problems> {
  // Without any signal this is a signal that never aborts, so the check below needs no special
  // case.
  const aborted = AbortSignal.any(signal ? [signal, ...signals] : [...signals]);
  const assertWanted = (): void => {
    aborted.throwIfAborted();
    current?.();
  };
  for (;;) {
    assertWanted();
    const { version } = store;
    // Staleness answers false and ends only this attempt; an unwanted read throws and so leaves
    // the loop for good.
    const isFresh = (): boolean => {
      assertWanted();
      return store.version === version;
    };
    const task = new CooperativeTask(LANGUAGE_SLICE_STEPS, MessageChannel);
    const problems = await runSteps(attemptSteps(store, path), task, isFresh);
    // Asked once more because the store may change between the last step and this line. An empty
    // list is truthy and counts as an answer.
    if (problems && isFresh()) return problems;
  }
}

function* attemptSteps(store: DiagnosticsStore, path: string | undefined): Steps<Problems | undefined> {
  const { arrayLength, valueItems } = PLUGIN_WORKER_LIMITS;
  if ((path === undefined ? store.fileCount : store.fileSizeExact(path)) > arrayLength) throw new Error(TOO_LARGE);
  let total = 0;
  for (const { size } of path === undefined ? store.fileMetadata() : []) {
    total += size;
    if (size > arrayLength || total > valueItems) throw new Error(TOO_LARGE);
    yield;
  }
  const source =
    path === undefined
      ? (yield* store.snapshotSteps())?.files
      : ((yield* store.fileSnapshotSteps(path))?.diagnostics ?? []);
  // Only the read of all files can end here, and the caller then tries again; for one path a
  // missing view has already become an empty list.
  if (!source) return undefined;
  if (!(yield* pluginWorkerValueValidationSteps(source) as Steps<boolean>)) {
    throw new Error('problem_snapshot_exceeds_wire_limits');
  }
  return (yield* copySteps(source)) as Problems;
}

/** Of a value that was found plain and shallow enough. */
function* copySteps(value: unknown): Steps<unknown> {
  // The recursion has no depth check of its own and relies on the validation that ran before it.
  // Arrays pass through the same entries, whose index keys are dropped at the end.
  if (typeof value !== 'object' || value === null) return value;
  const members: [string, unknown][] = [];
  for (const [key, member] of Object.entries(value)) {
    members.push([key, yield* copySteps(member)]);
    yield;
  }
  return Array.isArray(value) ? members.map(([, member]) => member) : Object.fromEntries(members);
}
