/** For each well-known adapter: how the application installs it and makes it runnable. */
import { chmod, stat } from 'node:fs/promises';
import type { InstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import { PORT_PLACEHOLDER } from '#core/shared/developer/default-debug-adapters.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { StartFacts, Variables } from '../../environment/contract.ts';
import { JAVA_DEBUG_COMMAND } from '../contract.ts';
import { developerToolDefinition, isPythonRuntimeCompatible } from './catalog.ts';
import {
  type DebugToolId,
  developerToolError,
  type InstalledTool,
  type ToolProgress,
} from '../../../language-services/packages/developer-tools.ts';
import { ensureDebugpyAdapterEnvironment } from './debugpy-environment.ts';
import { ensureDelveBinary } from './delve-build.ts';
import { type DeveloperToolManager, resolvePayloadEntry, toolPackageId } from './tool-manager.ts';

export interface ResolutionContext {
  readonly workspaceRoot?: string | undefined;
  readonly signal?: AbortSignal | undefined;
  /** Tells the window that asked for the start. */
  readonly report?: (payload: InstallProgress) => void;
}

/**
 * What to start, and from which installed tool it comes. Where the adapter takes a port, `args`
 * holds PORT_PLACEHOLDER instead of a number. `env` holds variables that the adapter needs to run,
 * such as debugpy's PYTHONPATH.
 */
export interface ManagedAdapterLaunch {
  readonly command: string;
  readonly args: readonly string[];
  readonly transport: 'stdio' | 'tcp';
  readonly version: string;
  readonly digest: string;
  readonly env?: Variables;
}

/**
 * Being a Record over all tool ids, it makes a new id a type error until a resolver for it is
 * added below.
 */
export type ManagedResolvers = Readonly<
  Record<DebugToolId, (context: ResolutionContext) => Promise<ManagedAdapterLaunch>>
>;

export interface ManagedResolverPorts {
  readonly platform?: NodeJS.Platform;
  readonly arch?: string;
  readonly stagingRoot: string;
  readonly resolvePython: (workspaceRoot: string | undefined) => Promise<StartFacts | null>;
  readonly bundledGo: () => string | null;
  readonly exec: ExecuteProcess;
  /** Runs the adapters that are scripts. */
  readonly nodeExecPath: string;
}

/**
 * js-debug and delve are told to listen here, so that their ports are not open to other machines.
 */
const LOOPBACK = '127.0.0.1';
/** A word, never a message: those can hold paths and addresses. */
const SAFE_DETAIL = /^[\w-]{1,64}$/;

export function progressPayload({ toolId, state, bytes, total, detail }: ToolProgress): InstallProgress {
  return {
    serverId: 'debug-adapter',
    packageId: toolPackageId(toolId),
    state: state === 'finishing' ? 'installing' : state,
    ...(bytes !== undefined && { bytes }),
    ...(total !== undefined && { total }),
    ...(detail !== undefined && SAFE_DETAIL.test(detail) && { detail }),
  };
}

/**
 * Serves the other adapters and the Java bundle too, not just js-debug. An entry that leads out of
 * the payload through a link makes it throw.
 */
export function resolveJsDebugEntry(payloadRoot: string, entry: string): string {
  return resolvePayloadEntry('js-debug', payloadRoot, entry);
}

function report(context: ResolutionContext, progress: ToolProgress): void {
  try {
    context.report?.(progressPayload(progress));
  } catch {
    // A start does not depend on anybody watching it.
  }
}

/** The work between an installation and a usable adapter. */
async function finishing<T>(
  context: ResolutionContext,
  toolId: DebugToolId,
  detail: 'staging' | 'building' | 'probing',
  run: () => T | Promise<T>,
): Promise<T> {
  // Sends "finishing" first and then exactly one of "ready" or "error", so a window is not left
  // with an open step.
  report(context, { toolId, state: 'finishing', detail });
  try {
    // Awaited inside the try, so that a rejected promise is reported just like a direct throw.
    const result = await run();
    report(context, { toolId, state: 'ready' });
    return result;
  } catch (error) {
    // A cancellation is told apart for the window only. The caller gets the same error object
    // either way.
    const isCancelled = errorCode(error) === 'VORN_DEVTOOL_CANCELLED';
    report(context, { toolId, state: 'error', detail: isCancelled ? 'cancelled' : 'finish-failed' });
    throw error;
  }
}

/**
 * Reports the failure but only returns the error. The caller has to throw it, which also lets
 * TypeScript rule out the missing value afterwards.
 */
function lacking(context: ResolutionContext, toolId: DebugToolId, detail: string, need: string): Error {
  report(context, { toolId, state: 'error', detail });
  return developerToolError('VORN_DEVTOOL_RUNTIME_INCOMPATIBLE', `Managed ${toolId} needs ${need}`);
}

/**
 * Returned for the caller to throw, so that the check on `recipe.kind` narrows the type of the
 * recipe after it.
 */
function wrongRecipe(toolId: DebugToolId, kind: string): Error {
  return developerToolError('VORN_DEVTOOL_CATALOG_INVALID', `${toolId} catalog entry is not a ${kind} tool`);
}

function launchOf(
  { version, digest }: InstalledTool,
  transport: ManagedAdapterLaunch['transport'],
  command: string,
  ...args: string[]
): ManagedAdapterLaunch {
  return { command, args, transport, version, digest };
}

export function createManagedResolvers(
  ports: ManagedResolverPorts,
  manager: () => Promise<DeveloperToolManager>,
): ManagedResolvers {
  const { platform = process.platform, arch, stagingRoot, exec, nodeExecPath } = ports;
  // Reads the catalog only when a resolver runs, so creating the resolvers loads nothing.
  const definitionOf = async (toolId: DebugToolId) => developerToolDefinition((await manager()).catalog, toolId);

  /** "ready" is left for when the adapter can really be used. */
  async function ensureInstalled(context: ResolutionContext, toolId: DebugToolId): Promise<InstalledTool> {
    // Because "ready" is swallowed here, a resolver has to send it itself or go through
    // finishing(). Otherwise the window would keep showing an installation.
    const forward = (progress: ToolProgress): void => {
      if (progress.state !== 'ready') report(context, progress);
    };
    return await (await manager()).ensure(toolId, forward, context.signal);
  }

  // For adapters that are a program of their own and need no build, only the right to be executed.
  async function native(context: ResolutionContext, toolId: DebugToolId, entry: string) {
    const tool = await ensureInstalled(context, toolId);
    const isWindows = platform === 'win32';
    // The installed tool's own entry goes before the usual one. On Windows "netcoredbg/netcoredbg"
    // becomes "netcoredbg/netcoredbg.exe".
    const program = resolveJsDebugEntry(tool.root, `${tool.entry ?? entry}${isWindows ? '.exe' : ''}`);
    // The application's own folder may be read-only, and is right as it is.
    if (!isWindows && ((await stat(program)).mode & 0o755) !== 0o755) await chmod(program, 0o755);
    // Comes after the change of mode, so a failure there is not preceded by a "ready".
    report(context, { toolId, state: 'ready' });
    return { tool, program };
  }

  return {
    async netcoredbg(context) {
      const { tool, program } = await native(context, 'netcoredbg', 'netcoredbg/netcoredbg');
      // The same argument by which a program of the person's is recognised as this adapter.
      return launchOf(tool, 'stdio', program, '--interpreter=vscode');
    },
    async codelldb(context) {
      const { tool, program } = await native(context, 'codelldb', 'extension/adapter/codelldb');
      return launchOf(tool, 'tcp', program, '--port', PORT_PLACEHOLDER);
    },
    async 'vscode-php-debug'(context) {
      const tool = await ensureInstalled(context, 'vscode-php-debug');
      const script = resolveJsDebugEntry(tool.root, 'extension/out/phpDebug.js');
      report(context, { toolId: 'vscode-php-debug', state: 'ready' });
      // The adapter is a script, so the command is the Node program and the script is its first
      // argument.
      return launchOf(tool, 'stdio', nodeExecPath, script);
    },
    async 'java-debug'(context) {
      const tool = await ensureInstalled(context, 'java-debug');
      report(context, { toolId: 'java-debug', state: 'ready' });
      // There is no program to start here: the Java language server loads the archive, and this
      // command is a constant that stands for that.
      return launchOf(tool, 'tcp', JAVA_DEBUG_COMMAND);
    },
    async 'js-debug'(context) {
      const tool = await ensureInstalled(context, 'js-debug');
      const { recipe } = await definitionOf('js-debug');
      // Checked after the installation, and needed before `recipe.entry` can be read.
      if (recipe.kind !== 'node-entry') throw wrongRecipe('js-debug', 'node-entry');
      const locate = (): string => resolveJsDebugEntry(tool.root, tool.entry ?? recipe.entry);
      // The one that ships names its entry, and nobody is to be told of an install.
      const script = tool.entry ? locate() : await finishing(context, 'js-debug', 'probing', locate);
      // The script takes the port and the host by position, so their order matters.
      return launchOf(tool, 'tcp', nodeExecPath, script, PORT_PLACEHOLDER, LOOPBACK);
    },
    async debugpy(context) {
      // The interpreter is looked up first, so that without one neither the catalog nor a download
      // is touched.
      const python = await ports.resolvePython(context.workspaceRoot);
      if (!python) throw lacking(context, 'debugpy', 'no-python-selected', 'a selected Python interpreter');
      const { runtime, recipe } = await definitionOf('debugpy');
      const minimum = runtime.kind === 'base-python' ? runtime.minVersion : 'compatible';
      // Still before the download: with a minimum of 3.8, Python 3.7.1 is turned down and nothing
      // is acquired.
      if (!isPythonRuntimeCompatible(python.version, minimum)) {
        throw lacking(context, 'debugpy', 'python-too-old', `Python ${minimum} or newer`);
      }
      if (recipe.kind !== 'wheel-env') throw wrongRecipe('debugpy', 'wheel-env');
      const tool = await ensureInstalled(context, 'debugpy');
      // The digest goes along with the folder, so that another wheel of the same version gets a
      // stage of its own.
      const wheel = { wheelRoot: tool.root, wheelDigest: tool.digest, toolVersion: tool.version, recipe };
      const { adapterRoot } = await finishing(context, 'debugpy', 'staging', () =>
        ensureDebugpyAdapterEnvironment({ ...wheel, stagingRoot, python, exec, signal: context.signal }),
      );
      // The interpreter starts by its own path, not by `realPath`, so a venv stays in force.
      // PYTHONPATH points to the stage, which is where "-m" finds the adapter module.
      return {
        ...launchOf(tool, 'stdio', python.executablePath, '-m', recipe.module),
        env: { PYTHONPATH: adapterRoot },
      };
    },
    async delve(context) {
      // Without Go the source could not be built, so this is settled before anything is
      // downloaded.
      const executablePath = ports.bundledGo();
      if (executablePath === null) throw lacking(context, 'delve', 'no-bundled-go', 'the bundled Go toolchain');
      const { recipe } = await definitionOf('delve');
      if (recipe.kind !== 'go-build') throw wrongRecipe('delve', 'go-build');
      const tool = await ensureInstalled(context, 'delve');
      // The digest names the source that the binary is built from, so an unchanged source need not
      // be built again.
      const source = { sourceRoot: tool.root, sourceDigest: tool.digest, toolVersion: tool.version, recipe };
      // The build runs under the signal of the start, and "ready" follows only when the binary is
      // there.
      const { binaryPath } = await finishing(context, 'delve', 'building', () =>
        ensureDelveBinary({
          ...source,
          go: { executablePath },
          stagingRoot,
          exec,
          platform,
          arch,
          signal: context.signal,
        }),
      );
      // The port is part of a longer argument here, so whatever fills it in must replace text
      // inside an argument, not a whole one.
      return launchOf(tool, 'tcp', binaryPath, 'dap', `--listen=${LOOPBACK}:${PORT_PLACEHOLDER}`);
    },
  };
}
