import { PLUGIN_WORKER_METHOD_POLICY } from '#contracts/plugin-api/workers/methods/table.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { DiagnosticsStore } from '../../../model/diagnostics/diagnostics-store.ts';
import { presentMembers } from '../../api/facades/contract.ts';
import type { PluginBrokerHost } from '../broker/broker-host.ts';

const SLICE_STEPS = 2000;

export interface ProblemsReadControl {
  readonly signal: AbortSignal | undefined;
  /** Throws when the answer is no longer wanted. */
  current(): void;
}

export interface ProblemsReader {
  all(control: ProblemsReadControl): Promise<{ readonly path: string; readonly diagnostics: readonly object[] }[]>;
  for(path: string, control: ProblemsReadControl): Promise<object[]>;
}

async function drive<Result>(steps: Steps<Result>, control: ProblemsReadControl): Promise<Result> {
  const task = new CooperativeTask(SLICE_STEPS, MessageChannel);
  try {
    control.current();
    for (let step = steps.next(); ; step = steps.next()) {
      if (step.done) return step.value;
      const pause = task.checkpoint();
      if (!pause) continue;
      await pause;
      control.current();
    }
  } finally {
    task.close();
  }
}

/** Without what a language server keeps in a problem for itself. */
function* copies(diagnostics: readonly LspDiagnostic[]): Steps<object[]> {
  const copied: object[] = [];
  for (const diagnostic of diagnostics) {
    copied.push(presentMembers(diagnostic, ['range', 'severity', 'code', 'source', 'message']));
    yield;
  }
  return copied;
}

/** Reads the window's problems in slices, so that many of them hold up no key. */
export function createProblemsReader(store: Pick<DiagnosticsStore, 'snapshotSteps' | 'recordsFor'>): ProblemsReader {
  function* all(): Steps<Awaited<ReturnType<ProblemsReader['all']>>> {
    const files = [];
    for (const { filePath, diagnostics } of (yield* store.snapshotSteps())?.files ?? []) {
      files.push({ path: filePath, diagnostics: yield* copies(diagnostics) });
    }
    return files;
  }
  return {
    all: (control) => drive(all(), control),
    for: (path, control) => drive(copies(store.recordsFor(path).flatMap(({ diagnostics }) => diagnostics)), control),
  };
}

export function readWorkerProblems(
  { problemsReader, scopes, pluginId }: PluginBrokerHost,
  invocation: string | undefined,
  signal: AbortSignal | undefined,
  path?: string,
): Promise<unknown> {
  if (!problemsReader) throw new Error(`Plugin ${pluginId} may not publish diagnostics`);
  const control = {
    signal,
    current() {
      signal?.throwIfAborted();
      scopes.assertCallable(
        invocation,
        PLUGIN_WORKER_METHOD_POLICY[path === undefined ? 'problems.all' : 'problems.for'],
      );
    },
  };
  return path === undefined ? problemsReader.all(control) : problemsReader.for(path, control);
}
