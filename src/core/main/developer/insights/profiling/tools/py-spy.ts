/** Finds the person's py-spy. It is never installed for them. */
import { access, constants, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { pathForPlatform } from '../../../../platform/paths/comparable-path.ts';
import { resolveProcessExecutable } from '../../../../platform/process/tools/executable.ts';
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';
import type { ProfilingFactPorts, ProfilingFacts, VerifiedPySpy } from '../contract.ts';
import { MAX_PROBE_TEXT_CHARS, TOOL_PROBE_TIMEOUT_MS } from '../limits.ts';

/**
 * Everything is optional: the platform and search path default to those of this process, and
 * lookup can be replaced to search without the real path.
 */
export interface PySpySearch {
  readonly configuredExecutable?: string | null;
  readonly pythonExecutable?: string | null;
  readonly platform?: NodeJS.Platform;
  readonly lookup?: (name: string, pathValue: string) => Promise<string | null>;
  readonly pathValue?: string;
  readonly signal?: AbortSignal | undefined;
}

/**
 * The whole line must fit: "py-spy 0.4.2" yields 0.4.2, while "py-spy 0.4" yields nothing.
 */
const VERSION_LINE = /^\s*py-spy\s+v?(\d+\.\d+\.\d+(?:[-+][a-z\d.-]+)?)\s*$/i;

/** The real path of a file that the person may run, or null. Fails only when it is cancelled. */
export async function verifiedExecutable(candidate: string, signal?: AbortSignal): Promise<string | null> {
  signal?.throwIfAborted();
  if (!path.isAbsolute(candidate)) return null;
  try {
    const real = await realpath(candidate);
    signal?.throwIfAborted();
    await access(real, constants.X_OK);
    // Folders usually carry the execute permission too, so the access check alone would let them
    // through.
    const isFile = (await stat(real)).isFile();
    signal?.throwIfAborted();
    return isFile ? real : null;
  } catch {
    // The catch also receives the cancellations thrown inside the try. Without this line they
    // would come back as null, as if the file were unusable.
    signal?.throwIfAborted();
    return null;
  }
}

/**
 * Runs the candidate, unlike discovery, and returns the version along with the real path. Null
 * means that the file cannot be run, exits with an error or prints no version line.
 */
export async function verifyPySpyExecutable(
  candidate: string,
  exec: ExecuteProcess,
  { signal }: { readonly signal?: AbortSignal | undefined } = {},
): Promise<VerifiedPySpy | null> {
  const executablePath = await verifiedExecutable(candidate, signal);
  if (executablePath === null) return null;
  const probe = await exec(executablePath, ['--version'], {
    timeoutMs: TOOL_PROBE_TIMEOUT_MS,
    ...(signal && { signal }),
  });
  // A run that was cancelled may still return a result, which must not be taken for a verdict on
  // the file.
  signal?.throwIfAborted();
  if (probe.code !== 0) return null;
  const lines = `${probe.stdout}\n${probe.stderr}`.slice(0, MAX_PROBE_TEXT_CHARS).split('\n');
  // Lines that do not match vanish in flatMap, so this takes the first version line from either
  // stream, standard output first.
  const [version] = lines.flatMap((line) => VERSION_LINE.exec(line)?.[1] ?? []);
  return version === undefined ? null : { executablePath, version };
}

/**
 * The lookup sees only the given PATH and none of the process's other variables.
 */
function lookUpOnPath(name: string, pathValue: string): Promise<string | null> {
  return resolveProcessExecutable(name, { cwd: path.sep, env: { PATH: pathValue } });
}

/** The chosen one, else the one beside the selected Python, else the one on the search path. Runs none of them. */
export async function discoverPySpyExecutable(search: PySpySearch): Promise<string | null> {
  const { configuredExecutable, pythonExecutable: python, platform = process.platform, signal } = search;
  const { lookup = lookUpOnPath, pathValue = process.env['PATH'] ?? '' } = search;
  const paths = pathForPlatform(platform);
  const name = platform === 'win32' ? 'py-spy.exe' : 'py-spy';
  // With /venv/bin/python selected, this is /venv/bin/py-spy. A bare "python" names no folder, so
  // it adds no candidate.
  const besidePython = python && paths.isAbsolute(python) ? paths.join(paths.dirname(python), name) : null;
  // A configured file that fails the check does not end the search; the next candidate gets its
  // turn.
  for (const candidate of [configuredExecutable, besidePython]) {
    const verified = candidate && (await verifiedExecutable(candidate, signal));
    if (verified) return verified;
  }
  // A failed lookup counts as not found. The catch hides a cancellation as well, hence the check
  // right after it.
  const found = await lookup(name, pathValue).catch(() => null);
  signal?.throwIfAborted();
  return found === null ? null : verifiedExecutable(found, signal);
}

/** What a workspace has to profile with, found anew at each call. */
export async function currentProfilingFacts(
  ports: ProfilingFactPorts,
  workspaceRoot: string,
  signal?: AbortSignal,
): Promise<ProfilingFacts> {
  const base = await ports.profilingFacts(workspaceRoot, signal);
  signal?.throwIfAborted();
  // The current selection wins over the path that the base facts carry.
  const configuredExecutable = ports.selectedPySpyExecutable?.() ?? base.pySpyExecutable;
  // The built-in search runs only when the port is absent. A port that resolves to null has
  // answered, and nothing else is tried.
  const found = await (ports.discoverPySpy?.({ ...base, pySpyExecutable: configuredExecutable }, signal) ??
    discoverPySpyExecutable({ configuredExecutable, pythonExecutable: base.pythonExecutable, signal }));
  signal?.throwIfAborted();
  // With no verifying port, the path is handed on as it was found.
  if (found === null || !ports.verifyPySpy) return { ...base, pySpyExecutable: found };
  const verified = await ports.verifyPySpy(found, signal);
  signal?.throwIfAborted();
  // A file that fails verification clears the path, so the value from base does not survive.
  return { ...base, pySpyExecutable: verified?.executablePath ?? null };
}
