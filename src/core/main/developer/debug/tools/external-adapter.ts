/** Proves that a program of the person's is the well-known adapter that its record names. */
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { BROWSER_DEBUG_ADAPTER_ID, PORT_PLACEHOLDER } from '#core/shared/developer/default-debug-adapters.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import {
  DEBUG_TOOL_IDS,
  type DebugToolId,
  throwIfCancelled,
} from '../../../language-services/packages/developer-tools.ts';
import { executableIdentity, probeOutput, resolveExecutableIdentity, sameExecutable } from './executables.ts';

/**
 * Both the lookup on the search path and the probe process use the environment that `env` returns,
 * so they see the same variables.
 */
export interface ProbePorts {
  readonly exec: ExecuteProcess;
  /** For lookups and probes; the host's own without it. */
  readonly env?: () => Environment;
}

/**
 * What a configuration must declare and what its program must print to count as the tool. Without
 * `accepts`, any arguments will do. Group 1 of `version` must capture the version number, because
 * adapterVersion reads that group.
 */
interface KnownAdapter {
  readonly transport: ConfiguredDebugAdapter['transport'];
  readonly accepts?: (args: readonly string[]) => boolean;
  /** "--version" unless given. */
  readonly probe?: readonly string[];
  readonly version: RegExp;
}

/**
 * Prints one line such as "debugpy:1.8.0:adapter=1". "%d" turns the boolean into 1 or 0 and the
 * pattern below demands 1, so a debugpy without its adapter module does not count.
 */
const DEBUGPY_PROBE =
  'import sys, debugpy, importlib.util; sys.stdout.write("debugpy:%s:adapter=%d" % ' +
  '(debugpy.__version__, importlib.util.find_spec("debugpy.adapter") is not None))';

const mentions = (args: readonly string[], text: string): boolean => args.some((argument) => argument.includes(text));

const KNOWN_ADAPTERS: Readonly<Record<DebugToolId, KnownAdapter>> = {
  debugpy: {
    transport: 'stdio',
    accepts: (args) => mentions(args, 'debugpy.adapter'),
    probe: ['-c', DEBUGPY_PROBE],
    version: /^debugpy:(v?\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?):adapter=1$/m,
  },
  delve: {
    transport: 'tcp',
    accepts: (args) => args.includes('dap') && mentions(args, PORT_PLACEHOLDER),
    probe: ['version'],
    version: /Delve Debugger[\s\S]{0,512}?\bVersion:\s*(v?\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?)/i,
  },
  'js-debug': {
    transport: 'tcp',
    accepts: (args) => mentions(args, PORT_PLACEHOLDER),
    version: /(?:js-debug|vscode-js-debug)[^\r\n\d]{0,64}(v?\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?)/i,
  },
  codelldb: {
    transport: 'tcp',
    accepts: (args) => args.includes('--port') && args.includes(PORT_PLACEHOLDER),
    version: /\bcodelldb\b[^\r\n\d]{0,64}(\d+\.\d+\.\d+)/i,
  },
  netcoredbg: {
    transport: 'stdio',
    accepts: (args) => args.includes('--interpreter=vscode'),
    version: /(?:\bnetcoredbg\b|NET Core debugger)[^\r\n\d]{0,64}(\d+\.\d+\.\d+(?:-\d+)?)/i,
  },
  'vscode-php-debug': {
    transport: 'stdio',
    version: /(?:vscode-php-debug|php-debug-adapter)[^\r\n\d]{0,64}(\d+\.\d+\.\d+)/i,
  },
  'java-debug': { transport: 'tcp', version: /\bjava-debug(?:-adapter)?[^\r\n\d]{0,64}(\d+\.\d+\.\d+)/i },
};

/** Nothing for an adapter of the person's own, which starts as it is. */
export function toolOf({ id }: Pick<ConfiguredDebugAdapter, 'id'>): DebugToolId | undefined {
  // The browser adapter has an id of its own but runs on js-debug, so both share one entry in
  // KNOWN_ADAPTERS.
  return id === BROWSER_DEBUG_ADAPTER_ID ? 'js-debug' : DEBUG_TOOL_IDS.find((toolId) => toolId === id);
}

export function declaresExpectedAdapter(adapter: ConfiguredDebugAdapter): boolean {
  const toolId = toolOf(adapter);
  const known = toolId && KNOWN_ADAPTERS[toolId];
  // For an unknown id `known` is undefined, which equals no transport, so the result is false
  // before `known.accepts` is read.
  return known?.transport === adapter.transport && (known.accepts?.(adapter.args) ?? true);
}

export function adapterVersion(toolId: DebugToolId, output: string): string | undefined {
  // Some patterns let a "v" into the captured group, and it is dropped here: "Version: v1.20.2"
  // after "Delve Debugger" gives "1.20.2". Output without a match gives undefined.
  return KNOWN_ADAPTERS[toolId].version.exec(output.trim())?.[1]?.replace(/^v/i, '');
}

/** Null for a program that is missing, fails, is another, or was replaced while it answered. */
export async function verifyExternalAdapter(
  adapter: ConfiguredDebugAdapter,
  ports: ProbePorts,
  platform: NodeJS.Platform,
  signal?: AbortSignal,
): Promise<{ readonly command: string; readonly version: string } | null> {
  throwIfCancelled(signal);
  const toolId = toolOf(adapter);
  // The declaration is compared first, so an adapter with another transport or other arguments is
  // turned down without starting a process.
  if (!toolId || !declaresExpectedAdapter(adapter)) return null;
  const env = ports.env?.() ?? process.env;
  // The identity is taken before the probe, because the last line needs it to notice a program
  // that changed meanwhile.
  const found = resolveExecutableIdentity(adapter.command, env, platform);
  if (!found) return null;
  // Probes the path that was found, not the configured command, so the program that answers is the
  // one whose identity was taken.
  const output = await probeOutput(ports.exec, found.path, KNOWN_ADAPTERS[toolId].probe ?? ['--version'], env, signal);
  const version = output && adapterVersion(toolId, output.whole);
  // The resolved path becomes the command, so the later start does not depend on another search.
  return version && sameExecutable(found, executableIdentity(found.path)) ? { command: found.path, version } : null;
}
