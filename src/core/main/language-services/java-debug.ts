/** Java and Kotlin are debugged through the very jdtls that serves the workspace's documents. */
import { isAbsolute, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { JAVA_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import type { JavaDebugging, JavaDebugMetadata, JavaMainClass } from '../developer/debug/contract.ts';
import { isSameFsPath } from '../platform/paths/comparable-path.ts';
import {
  MAX_JAVA_ANSWER_BYTES,
  MAX_JAVA_MAIN_CLASS_CHARS,
  MAX_JAVA_MAIN_CLASSES,
  MAX_JAVA_PATH_CHARS,
  MAX_JAVA_PATHS,
  MAX_JAVA_PROJECT_NAME_CHARS,
} from './limits.ts';
import { DISPOSED } from './managed-documents.ts';
import type { JavaDebugPorts } from './manager.ts';

interface Candidate {
  readonly mainClass: string;
  readonly projectName?: string | null;
  readonly filePath?: unknown;
}

const HIGHEST_PORT = 65_535;

export async function executeJavaDebugCommand(
  workspaceRoot: string,
  command: string,
  args: readonly unknown[],
  ports: JavaDebugPorts,
  signal?: AbortSignal,
): Promise<unknown> {
  signal?.throwIfAborted();
  if (!ports.isCurrent()) throw new Error(DISPOSED);
  const config = ports.configs().find(({ id, enabled }) => id === JAVA_LANGUAGE_SERVER_ID && enabled);
  if (!config) throw new Error('Enable the Java (JDTLS) language provider to debug Java or Kotlin.');
  const client = await ports.client(config, resolve(workspaceRoot));
  const assertCurrent = (): void => {
    signal?.throwIfAborted();
    if (!ports.isCurrent() || client.closed) throw new Error('Java language provider ended during debug preparation');
  };
  assertCurrent();
  const { promise, cancel } = client.request('workspace/executeCommand', { command, arguments: [...args] });
  signal?.addEventListener('abort', cancel);
  try {
    return await promise.finally(assertCurrent);
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}

export async function startJavaDebugServer(root: string, ports: JavaDebugPorts, signal?: AbortSignal): Promise<number> {
  const port = await executeJavaDebugCommand(root, 'vscode.java.startDebugSession', [], ports, signal);
  if (typeof port === 'number' && Number.isInteger(port) && port >= 1 && port <= HIGHEST_PORT) return port;
  throw new Error('JDTLS returned an invalid Java debug server port');
}

function unresolved(): Error {
  return new Error(
    'Build the Java project and configure mainClass/classPaths in launch.json; JDTLS could not resolve one runnable main class.',
  );
}

function boundedList(value: unknown, maxItems: number): unknown[] {
  const isBounded =
    Array.isArray(value) && value.length <= maxItems && Buffer.byteLength(JSON.stringify(value)) <= MAX_JAVA_ANSWER_BYTES;
  if (!isBounded) throw unresolved();
  return value;
}

function isCandidate(value: unknown): value is Candidate {
  const { mainClass, projectName } = isPlainRecord(value) ? value : {};
  if (typeof mainClass !== 'string' || mainClass.length > MAX_JAVA_MAIN_CLASS_CHARS) return false;
  const isNamed = typeof projectName === 'string' && projectName.length <= MAX_JAVA_PROJECT_NAME_CHARS;
  return /^[^\p{Cc} \\]+$/u.test(mainClass) && (isNamed || projectName == null);
}

function isPathList(value: unknown): value is string[] {
  const isPath = (path: unknown): boolean =>
    typeof path === 'string' && path.length <= MAX_JAVA_PATH_CHARS && isAbsolute(path) && !path.includes('\0');
  return Array.isArray(value) && value.length <= MAX_JAVA_PATHS && value.every(isPath);
}

/** The one main class that is meant: the requested one, the source file's, or the project's only one. */
export async function resolveJavaDebugMetadata(
  root: string,
  source: string | undefined,
  request: (command: string, args: readonly unknown[]) => Promise<unknown>,
  requested?: JavaMainClass,
): Promise<JavaDebugMetadata> {
  const offered = requested ? [requested] : await request('vscode.java.resolveMainClass', [pathToFileURL(root).href]);
  const candidates = boundedList(offered, MAX_JAVA_MAIN_CLASSES).filter(isCandidate);
  const matches = candidates.filter(
    ({ filePath }) => source && typeof filePath === 'string' && isSameFsPath(resolve(filePath), resolve(source)),
  );
  const [selected, another] = matches.length > 0 ? matches : candidates;
  if (!selected || another) throw unresolved();
  const { mainClass, projectName } = selected;
  const answer = await request('vscode.java.resolveClasspath', [mainClass, projectName ?? '']);
  const [modulePaths, classPaths] = boundedList(answer, 2);
  if (!isPathList(modulePaths) || !isPathList(classPaths) || modulePaths.length + classPaths.length === 0)
    throw unresolved();
  return { mainClass, ...(projectName && { projectName }), classPaths, modulePaths };
}

/** The ports are asked for at every step, since a restart replaces the window's manager. */
export function javaDebuggingOver(ports: () => JavaDebugPorts): JavaDebugging {
  return {
    startServer: (root, signal) => startJavaDebugServer(root, ports(), signal),
    metadata(root, source, requested, signal) {
      const current = ports();
      const request = (command: string, args: readonly unknown[]) =>
        executeJavaDebugCommand(root, command, args, current, signal);
      return resolveJavaDebugMetadata(root, source, request, requested);
    },
  };
}
