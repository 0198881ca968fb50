/** ESLint's server and Ruff from the project itself, so that its own version checks it. Anything doubtful is skipped. */
import { dirname, isAbsolute, join } from 'node:path';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { ESLINT_LANGUAGE_SERVER_ID, RUFF_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import type { LanguageServerLaunch, ProjectPythonExecutable } from '../contract.ts';
import { ESLINT_SERVER_PACKAGE_JSON_LIMIT, MAX_RUFF_VERSION_CHARS, RUFF_PROBE_TIMEOUT_MS } from '../limits.ts';
import { memberOf } from '../member-of.ts';
import { readJsonRecord, realDirectory, realFile } from './existing-paths.ts';
import { ESLINT_SERVER_ENTRY, ESLINT_SERVER_PACKAGE, MANAGED_ESLINT_SERVER_VERSION } from './product-servers.ts';
import { isolateEslintLaunch, overlaid } from './runtime.ts';

export interface ProjectTools {
  readonly projectPythonExecutable: ProjectPythonExecutable;
  readonly executeProcess: ExecuteProcess;
  /**
   * Decides only the file name of Ruff; the running platform is the default.
   */
  readonly platform?: NodeJS.Platform;
}

/**
 * Anchored at both ends, so a prerelease such as "4.10.1-beta.1" does not match and is refused.
 */
const PLAIN_VERSION = /^(\d+)\.(\d+)\.(\d+)$/;
const RUFF_VERSION = /\bruff (\d+)\.(\d+)\.(\d+)/;
/** From here on "ruff server" needs no preview switch. */
const RUFF_NATIVE_SERVER_MINIMUM = [0, 5, 3];

/**
 * Parts become numbers because as text "10" would sort before "9". No match gives undefined.
 */
function numbersOf(pattern: RegExp, text: string): number[] | undefined {
  return pattern.exec(text)?.slice(1).map(Number);
}

function isAtLeast(version: readonly number[], minimum: readonly number[]): boolean {
  // The first part that differs decides: 0.6.0 against 0.5.3 gives 0, 1, -3, so the 1 makes it
  // newer. Equal versions have no difference and count as 0, which passes. Both lists need the
  // same length.
  return (version.map((part, index) => part - minimum[index]!).find((difference) => difference !== 0) ?? 0) >= 0;
}

/** The same major version as the product's own copy, and no older. */
export function compatibleEslintServerVersion(version: string): boolean {
  const candidate = numbersOf(PLAIN_VERSION, version);
  // Against 4.10.0, version 4.10.1 passes, 4.9.9 is too old and 5.0.0 has another major. If the
  // managed version were not three plain numbers, every candidate would be refused.
  const managed = numbersOf(PLAIN_VERSION, MANAGED_ESLINT_SERVER_VERSION);
  return (
    candidate !== undefined && managed !== undefined && candidate[0] === managed[0] && isAtLeast(candidate, managed)
  );
}

export function compatibleRuffVersion(output: string): boolean {
  // Output is cut before the search, so a version that stands beyond the limit counts as none.
  const version = numbersOf(RUFF_VERSION, output.slice(0, MAX_RUFF_VERSION_CHARS));
  return version !== undefined && isAtLeast(version, RUFF_NATIVE_SERVER_MINIMUM);
}

/**
 * Judges the package by its files alone and starts no process. Undefined lets the resolver go on
 * to its other sources.
 */
export function resolveProjectEslintLaunch(
  config: LanguageServerConfig,
  workspaceRoot: string,
  environment: Environment,
): LanguageServerLaunch | undefined {
  const root = config.id === ESLINT_LANGUAGE_SERVER_ID ? realDirectory(workspaceRoot) : null;
  if (root === null) return undefined;
  const folder = realDirectory(join(root, 'node_modules', ESLINT_SERVER_PACKAGE));
  if (folder === null || !isInsideFsPath(folder, root)) return undefined;
  const { name, version, bin } = readJsonRecord(join(folder, 'package.json'), ESLINT_SERVER_PACKAGE_JSON_LIMIT) ?? {};
  // The command below is built from the constant, not from `bin`, so the package must declare
  // exactly that path for this server.
  if (name !== ESLINT_SERVER_PACKAGE || memberOf(bin, config.id) !== ESLINT_SERVER_ENTRY) return undefined;
  if (typeof version !== 'string' || !compatibleEslintServerVersion(version)) return undefined;
  const command = realFile(join(folder, ESLINT_SERVER_ENTRY));
  if (command === null || !isInsideFsPath(command, root)) return undefined;
  const env = overlaid(environment, config.env);
  // Isolation comes after the config's variables are laid on, so a PATH or NODE_PATH set there is
  // emptied too.
  return isolateEslintLaunch({ source: 'project-local', kind: 'script', command, args: [...config.args], env });
}

/** Only from beside the selected interpreter, and only when that environment lies inside the project. */
export async function resolveProjectRuffLaunch(
  config: LanguageServerConfig,
  workspaceRoot: string,
  { projectPythonExecutable, executeProcess, platform = process.platform }: ProjectTools,
  environment: Environment,
): Promise<LanguageServerLaunch | undefined> {
  // Other servers get null here, so the resolver can call this for any product server.
  const python = config.id === RUFF_LANGUAGE_SERVER_ID ? projectPythonExecutable(workspaceRoot) : null;
  // A relative path would be looked up from the application's working directory, not from the
  // workspace.
  if (python === null || !isAbsolute(python)) return undefined;
  // For "/ws/.venv/bin/python" this looks for "/ws/.venv/bin/ruff".
  const command = realFile(join(dirname(python), platform === 'win32' ? 'ruff.exe' : 'ruff'));
  const cwd = realDirectory(workspaceRoot);
  // Must stay ahead of the probe, which runs the file.
  if (command === null || cwd === null || !isInsideFsPath(command, cwd)) return undefined;
  const env = overlaid(environment, config.env);
  // The probe gets the same environment as the later launch, so both run under the same variables.
  const options = { cwd, env, timeoutMs: RUFF_PROBE_TIMEOUT_MS, nativeExecutable: true };
  const { code, stdout, stderr } = await executeProcess(command, ['--version'], options);
  // The version may come on either stream. "ruff 0.5.2" differs from the minimum by 0, 0, -1 and
  // is refused.
  if (code !== 0 || !compatibleRuffVersion(`${stdout}\n${stderr}`)) return undefined;
  return { source: 'project-local', kind: 'custom', command, args: [...config.args], env };
}
