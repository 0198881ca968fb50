/** What the well-known adapters need beyond what people write. A configuration's own values win. */
import { existsSync, readlinkSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { BROWSER_DEBUG_ADAPTER_ID, JS_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ResolvedDebugLaunch } from '../contract.ts';
import { INSPECTOR_ANSWER_MS } from '../limits.ts';
import { LOOPBACK } from '../protocol/loopback.ts';
import { askNodeInspector } from '../protocol/node-inspector.ts';
import { integerIn, recordIn } from '../protocol/untrusted.ts';
import { TEMPORARY_FOLDER_VARIABLES } from '../../../filesystem/temporary-folders.ts';
import { browserTargetOfType, isBrowserDebugTarget } from './browser-launch.ts';

/** Where a Node process listens once it is told to, unless it was started with another port. */
const INSPECTOR_PORT = 9229;

interface AdapterLaunch extends ResolvedDebugLaunch {
  /** The workspace root. */
  readonly cwd: string;
  readonly launchEnvironment: Environment;
}

export function isJsDebug(adapterId: string): boolean {
  return adapterId === JS_DEBUG_ADAPTER_ID || adapterId === BROWSER_DEBUG_ADAPTER_ID;
}

/** Node announces its inspector among the program's errors. */
export function withoutInspectorNotes(errorOutput: string): string {
  return errorOutput.replaceAll(/^(?:Debugger attached\.|Waiting for the debugger to disconnect\.\.\.)\r?\n/gm, '');
}

/** The configuration as its adapter gets it. For an attach to a Node process by id, it opens that process's inspector. */
export async function launchForAdapter(launch: AdapterLaunch, signal: AbortSignal): Promise<DebugLaunchConfiguration> {
  const { adapter, configuration, cwd } = launch;
  switch (adapter.id) {
    case JS_DEBUG_ADAPTER_ID:
      return forNode(launch, signal);
    case BROWSER_DEBUG_ADAPTER_ID:
      return forBrowser(configuration, cwd);
    case 'debugpy':
      // A child process would wait for a client of its own, and none comes.
      return { subProcess: false, ...configuration };
    case 'codelldb':
      return forLldb(configuration, cwd);
    case 'delve':
      return forDelve(configuration, cwd);
    default:
      return configuration;
  }
}

/** js-debug hangs up on any type but its own, and prints the configuration with its environment. */
async function forNode(
  { configuration, cwd, launchEnvironment }: AdapterLaunch,
  signal: AbortSignal,
): Promise<DebugLaunchConfiguration> {
  // Without the folder, breakpoints in the sources of compiled code never hit.
  const common = { __workspaceFolder: cwd, ...configuration, type: 'pwa-node' };
  if (configuration.request === 'launch') {
    // The program must not inherit the adapter's private folder, which goes with the session. Null removes a variable.
    const folders = TEMPORARY_FOLDER_VARIABLES.map((name) => [name, launchEnvironment[name] ?? null] as const);
    const env = { ...Object.fromEntries(folders), ...recordIn(configuration.env) };
    // Otherwise only `console` is heard, and not `process.stdout`.
    return { outputCapture: 'std', ...common, env };
  }
  // With its default, "localhost", the attach hangs.
  const attach = { address: LOOPBACK, port: INSPECTOR_PORT, ...common };
  if (configuration.processId !== undefined) await openInspector(configuration.processId, Number(attach.port), signal);
  return attach;
}

/** js-debug itself ignores `processId`. */
async function openInspector(processId: unknown, port: number, signal: AbortSignal): Promise<void> {
  const id = /^[1-9]\d*$/.test(String(processId)) ? Number(processId) : undefined;
  // The host's own inspector would give every program on the machine the host's rights.
  if (id === undefined || id === process.pid) throw new Error(t('debug.processUnreachable', { id: String(processId) }));
  // Then it could not listen there, and another program would be debugged in its place.
  const listening = await inspectedProcess(port);
  signal.throwIfAborted();
  if (listening !== undefined && listening !== id)
    throw new Error(t('debug.inspectorPortTaken', { id, port, other: listening }));
  try {
    (process as unknown as { _debugProcess(id: number): void })._debugProcess(id);
  } catch (cause) {
    throw new Error(t('debug.processUnreachable', { id }), { cause });
  }
}

/** The id of the Node process whose inspector listens on a port. */
async function inspectedProcess(port: number): Promise<number | undefined> {
  const request = { method: 'Runtime.evaluate', params: { expression: 'process.pid' } };
  const answer = await askNodeInspector(port, request, AbortSignal.timeout(INSPECTOR_ANSWER_MS));
  return integerIn(recordIn(recordIn(recordIn(answer).result).result).value);
}

/** With a relative `webRoot` the frames would have relative paths. */
function forBrowser(configuration: DebugLaunchConfiguration, root: string): DebugLaunchConfiguration {
  const { type, browser, webRoot } = configuration;
  const target = browserTargetOfType(type) ?? (isBrowserDebugTarget(browser) ? browser : 'chrome');
  return {
    __workspaceFolder: root,
    ...configuration,
    type: `pwa-${target}`,
    webRoot: resolve(root, typeof webRoot === 'string' ? webRoot : ''),
  };
}

function executableOf({ program, processId }: DebugLaunchConfiguration, root: string): string | null {
  if (typeof program === 'string') return resolve(root, program);
  try {
    return readlinkSync(`/proc/${Number(processId)}/exe`);
  } catch {
    return null;
  }
}

/** Cargo keeps its records beside what it builds, and above examples and tests. */
function isBuiltByCargo(executable: string | null): boolean {
  if (executable === null) return false;
  const folder = dirname(executable);
  return [folder, dirname(folder)].some((each) => existsSync(join(each, '.fingerprint')));
}

function forLldb(launch: DebugLaunchConfiguration, root: string): DebugLaunchConfiguration {
  const { processId, ...configuration } = launch;
  return {
    // Otherwise a vector shows its length in place of its elements.
    ...(isBuiltByCargo(executableOf(launch, root)) && { sourceLanguages: ['rust'] }),
    // Its name for the process to attach to is another.
    ...(processId !== undefined && { pid: Number(processId) }),
    ...(configuration as DebugLaunchConfiguration),
    // Otherwise the console takes every line for a command of the debugger's.
    _adapterSettings: { consoleMode: 'evaluate', ...recordIn(configuration['_adapterSettings']) },
  };
}

/** delve builds in its working directory, which must lie in the program's module. */
function forDelve(configuration: DebugLaunchConfiguration, root: string): DebugLaunchConfiguration {
  if (configuration.request !== 'launch' || typeof configuration.program !== 'string') return configuration;
  const written = resolve(root, configuration.program);
  // The file alone would lack what stands in the others of its package.
  const isActiveFile = recordIn(configuration.__vorn).generated === true && written.endsWith('.go');
  const program = isActiveFile ? dirname(written) : written;
  let folder = program;
  while (!existsSync(join(folder, 'go.mod')) && dirname(folder) !== folder) folder = dirname(folder);
  return { dlvCwd: existsSync(join(folder, 'go.mod')) ? folder : root, ...configuration, program };
}

/** A Python program that listens has an adapter of its own: answers its port, where the configuration names one. */
export function listeningDebugpyPort({ adapter, configuration }: ResolvedDebugLaunch): number | undefined {
  if (adapter.id !== 'debugpy' || configuration.request !== 'attach') return undefined;
  const { host = LOOPBACK, port } = recordIn(configuration.connect ?? configuration);
  if (port === undefined) return undefined;
  if (host !== LOOPBACK && host !== 'localhost') throw new Error(t('debug.attachLoopbackOnly'));
  return Number(port);
}
