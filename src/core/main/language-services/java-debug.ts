/** Java programs are debugged through jdtls: the very process that serves the workspace's documents. */
import { isAbsolute, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { isBoundedText } from '#contracts/shared/lsp/protocol.ts';
import { JAVA_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { isSameFsPath } from '../platform/paths/comparable-path.ts';
import type { LanguageServerClient } from './client/client.ts';
import type { JavaDebugPorts } from './manager.ts';

export interface JavaMainClass {
  readonly mainClass: string;
  readonly projectName?: string;
}

/**
 * As resolved here, both lists hold absolute paths only, and at least one of them is not empty.
 */
export interface JavaDebugMetadata extends JavaMainClass {
  readonly classPaths: readonly string[];
  readonly modulePaths: readonly string[];
}

/** Debugging through the Java language server of a window. */
export interface JavaDebugging {
  /** Answers the port of the debug server, which runs until the signal aborts. */
  startServer(root: string, signal: AbortSignal): Promise<number>;
  /**
   * With `requested` the server is not asked for main classes, only for the paths of that one.
   * Otherwise `source` picks among those that it lists.
   */
  metadata(
    root: string,
    source: string | undefined,
    requested: JavaMainClass | undefined,
    signal?: AbortSignal,
  ): Promise<JavaDebugMetadata>;
}

/** Far beyond any project, and small enough for a launch's arguments. */
const LIMITS = {
  answerBytes: 1024 * 1024,
  mainClasses: 500,
  classChars: 1024,
  projectChars: 256,
  paths: 512,
  pathChars: 2048,
};

/**
 * Sends one command to the enabled jdtls of a workspace. `signal` cancels the request, while
 * `neededUntil` tells how long the client is needed, which may be well after the answer.
 */
export async function executeJavaDebugCommand(
  workspaceRoot: string,
  command: string,
  args: readonly unknown[],
  ports: JavaDebugPorts,
  signal?: AbortSignal,
  neededUntil?: AbortSignal,
): Promise<unknown> {
  signal?.throwIfAborted();
  if (!ports.isCurrent()) throw new Error('Language server manager is disposed');
  const config = ports.configs().find(({ id, enabled }) => id === JAVA_LANGUAGE_SERVER_ID && enabled);
  if (!config) throw new Error('Enable the Java (JDTLS) language provider to debug Java or Kotlin.');
  // Stands in for `neededUntil` when there is none: the need for the client then ends with this
  // call, whether it succeeds or fails.
  const answered = new AbortController();
  try {
    const client = await ports.client(config, resolve(workspaceRoot), neededUntil ?? answered.signal);
    // The await matters: without it, `finally` would end the need for the client while the request
    // is still running.
    return await requestOf(client, command, args, ports, signal);
  } finally {
    answered.abort();
  }
}

async function requestOf(
  client: LanguageServerClient,
  command: string,
  args: readonly unknown[],
  ports: JavaDebugPorts,
  signal?: AbortSignal,
): Promise<unknown> {
  // Run before the request and again when it settles, since the manager may be disposed or the
  // client closed in between.
  const assertServing = (): void => {
    signal?.throwIfAborted();
    if (!ports.isCurrent() || client.closed) throw new Error('Java language provider ended during debug preparation');
  };
  // This also throws for a signal that has aborted already, which would never call the listener
  // added below.
  assertServing();
  const { promise, cancel } = client.request('workspace/executeCommand', { command, arguments: [...args] });
  signal?.addEventListener('abort', cancel);
  try {
    // A throw in here replaces the outcome, so an abort or an ended server is reported as such,
    // and an answer that comes too late is not used.
    return await promise.finally(assertServing);
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}

/** Answers the port of the debug server, which runs inside jdtls and is needed until the signal aborts. */
export async function startJavaDebugServer(
  workspaceRoot: string,
  ports: JavaDebugPorts,
  signal?: AbortSignal,
): Promise<number> {
  // The signal is passed twice: it cancels the request, and it keeps the client needed after the
  // port is known. Without the second, the need for jdtls would end as soon as it had answered.
  const port = await executeJavaDebugCommand(workspaceRoot, 'vscode.java.startDebugSession', [], ports, signal, signal);
  if (typeof port === 'number' && Number.isInteger(port) && port >= 1 && port <= 65_535) return port;
  throw new Error('JDTLS returned an invalid Java debug server port');
}

/** The one main class of a source file, or of the project, with its paths. */
export async function resolveJavaDebugMetadata(
  root: string,
  source: string | undefined,
  request: (command: string, args: readonly unknown[]) => Promise<unknown>,
  requested?: JavaMainClass,
): Promise<JavaDebugMetadata> {
  // A requested class becomes a list of one and passes the same checks as those that the server
  // lists.
  const listed = requested ? [requested] : await request('vscode.java.resolveMainClass', [pathToFileURL(root).href]);
  if (!isBoundedList(listed, LIMITS.mainClasses)) throw noMainClass();
  const candidates = listed.filter(isCandidate);
  const matches = candidates.filter(
    ({ filePath }) => source && typeof filePath === 'string' && isSameFsPath(filePath, source),
  );
  // Exactly one must remain. With two candidates, a source that fits one of them decides; a source
  // that fits neither leaves both, and that is refused. A sole candidate is taken even if the
  // source does not fit it.
  const [chosen, another] = matches.length > 0 ? matches : candidates;
  if (!chosen || another) throw noMainClass();

  const { mainClass, projectName } = chosen;
  const answer = await request('vscode.java.resolveClasspath', [mainClass, projectName ?? '']);
  // Module paths come first in the answer, class paths second. An answer that is no list or is too
  // long leaves both undefined, which the next check refuses.
  const [modulePaths, classPaths] = isBoundedList(answer, 2) ? answer : [];
  if (!isPathList(modulePaths) || !isPathList(classPaths) || modulePaths.length + classPaths.length === 0)
    throw noMainClass();
  return { mainClass, ...(projectName ? { projectName } : {}), classPaths, modulePaths };
}

/** The ports are asked for at each use, since a restart replaces the window's manager. */
export function javaDebuggingThrough(ports: () => Promise<JavaDebugPorts>): JavaDebugging {
  return {
    startServer: async (root, signal) => await startJavaDebugServer(root, await ports(), signal),
    async metadata(root, source, requested, signal) {
      // Asked for once per resolution, so that both commands go to the same manager.
      const server = await ports();
      const request = (command: string, args: readonly unknown[]) =>
        executeJavaDebugCommand(root, command, args, server, signal);
      return await resolveJavaDebugMetadata(root, source, request, requested);
    },
  };
}

function noMainClass(): Error {
  return new Error(
    'Build the Java project and configure mainClass/classPaths in launch.json; JDTLS could not resolve one runnable main class.',
  );
}

function isBoundedList(value: unknown, maxLength: number): value is unknown[] {
  // The length is checked first, so a list with too many entries is never serialised for its size.
  return Array.isArray(value) && value.length <= maxLength && utf8Length(JSON.stringify(value)) <= LIMITS.answerBytes;
}

function isCandidate(value: unknown): value is { mainClass: string; projectName?: string | null; filePath?: unknown } {
  if (!isPlainRecord(value)) return false;
  const { mainClass, projectName } = value;
  // Control characters, spaces and backslashes are refused anywhere in the name, so `two words`
  // does not pass.
  const isClass = isBoundedText(mainClass, LIMITS.classChars) && /^[^\p{Cc} \\]+$/u.test(mainClass);
  // The loose comparison admits null as well as undefined, since a class may come without a
  // project.
  return isClass && (projectName == null || isBoundedText(projectName, LIMITS.projectChars));
}

/**
 * An empty list passes; the caller refuses only when both lists are empty.
 */
function isPathList(value: unknown): value is string[] {
  const isPath = (path: unknown): boolean =>
    isBoundedText(path, LIMITS.pathChars) && isAbsolute(path) && !path.includes('\0');
  return Array.isArray(value) && value.length <= LIMITS.paths && value.every(isPath);
}
