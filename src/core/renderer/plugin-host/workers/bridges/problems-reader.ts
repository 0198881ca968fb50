/*
 * Gives a plugin the problems of the whole window or of one file, cut down to a fixed set of
 * members. `readWorkerProblems` builds a control from the call's signal and its scope and passes
 * it to the reader, which hands it to the snapshot. That control lets a long read end when its
 * call is no longer valid.
 */
import { PLUGIN_WORKER_METHOD_POLICY } from '#contracts/plugin-api/workers/methods/table.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import type { DiagnosticsStore } from '../../../model/diagnostics/diagnostics-store.ts';
import { readProblemSnapshot } from '../../../model/diagnostics/problem-snapshot.ts';
import { presentMembers } from '../../api/facades/contract.ts';
import type { PluginBrokerHost } from '../broker/broker-host.ts';

export interface ProblemsReadControl {
  readonly signal: AbortSignal | undefined;
  /** Throws when the answer is no longer wanted. */
  current(): void;
}

export interface ProblemsReader {
  all(control: ProblemsReadControl): Promise<{ readonly path: string; readonly diagnostics: readonly object[] }[]>;
  for(path: string, control: ProblemsReadControl): Promise<object[]>;
}

/** Without what a language server keeps in a problem for itself. */
const publicPart = (diagnostic: LspDiagnostic): object =>
  presentMembers(diagnostic, ['range', 'severity', 'code', 'source', 'message']);

/** Reads the window's problems in slices, so that many of them hold up no key. */
export function createProblemsReader(store: DiagnosticsStore): ProblemsReader {
  return {
    // Without a path the snapshot comes by file, so the members are cut down inside each file's
    // list.
    async all(control) {
      const files = await readProblemSnapshot(store, undefined, control);
      return files.map(({ filePath, diagnostics }) => ({ path: filePath, diagnostics: diagnostics.map(publicPart) }));
    },
    for: async (path, control) => (await readProblemSnapshot(store, path, control)).map(publicPart),
  };
}

export function readWorkerProblems(
  { problemsReader, scopes, pluginId }: PluginBrokerHost,
  invocation: string | undefined,
  signal: AbortSignal | undefined,
  path?: string,
): Promise<unknown> {
  // Thrown at once and not as a rejected promise, as this function is not async.
  if (!problemsReader) throw new Error(`Plugin ${pluginId} may not publish diagnostics`);
  const control = {
    signal,
    // Tests the abort first, then whether the invocation may still call this method. The policy
    // follows `path`, just as the choice of reader below does.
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
