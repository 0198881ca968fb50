/** Whether the selected toolchain can run a framework at all. */
import path from 'node:path';
import type { EnvironmentBindingRef, EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import type { Authorize } from '../../../filesystem/reads/read-control.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { Variables } from '../../environment/contract.ts';
import { readProjectFile } from '../../run/project-file.ts';
import type { ResolveBinding } from '../contract.ts';
import { GO_TEST_PROBE_TIMEOUT_MS, MAX_TEST_PACKAGE_MANIFEST_BYTES, PYTEST_PROBE_TIMEOUT_MS } from '../limits.ts';
import { packageDirectories, projectFile } from './test-adapter-plan.ts';

/**
 * The resolvers return this as a value, so callers have to look at the kind before they use a
 * path.
 */
export interface UnavailableRunner {
  readonly kind: 'unavailable';
  readonly reason: 'invalid-binding' | 'binding-unavailable' | 'go-test-missing' | 'pytest-missing' | 'package-missing';
}

export interface ReadyRunner {
  readonly kind: 'ready';
  readonly executablePath: string;
  readonly version: string;
  readonly source?: string | undefined;
}

export interface JavaScriptRunner {
  readonly kind: 'ready';
  readonly entryPath: string;
  readonly nodeExecutablePath: string;
  readonly manifestDigest: string;
  readonly version: string;
}

interface Binding {
  readonly bindingRef: EnvironmentBindingRef;
  readonly resolveBinding: ResolveBinding;
  readonly workspaceRoot: string;
}

export interface ProbeOptions extends Binding {
  readonly exec: ExecuteProcess;
  readonly environment: Variables;
  readonly signal: AbortSignal;
  readonly bindingSource?: string;
}

/**
 * Where each package keeps the script that Node has to start, relative to the package's folder.
 * The keys also limit which package names can be asked for.
 */
const ENTRY_SCRIPTS = {
  vitest: 'vitest.mjs',
  jest: 'bin/jest.js',
  playwright: 'cli.js',
  '@playwright/test': 'cli.js',
};

/**
 * A path comes back as text and a failure as an object, which callers tell apart by typeof. The
 * language is compared before anything is resolved. Errors from resolving become a result, but
 * those of a later probe are not caught here.
 */
async function executableOf(options: Binding, language: EnvironmentLanguage): Promise<string | UnavailableRunner> {
  if (options.bindingRef.language !== language) return { kind: 'unavailable', reason: 'invalid-binding' };
  try {
    return (await options.resolveBinding(options.bindingRef)).executablePath;
  } catch {
    return { kind: 'unavailable', reason: 'binding-unavailable' };
  }
}

function probe(options: ProbeOptions, program: string, args: readonly string[], timeoutMs: number) {
  const { exec, workspaceRoot: cwd, environment: env, signal } = options;
  return exec(program, args, { cwd, env, signal, timeoutMs });
}

export async function resolveGoTestRunner(options: ProbeOptions): Promise<ReadyRunner | UnavailableRunner> {
  const executablePath = await executableOf(options, 'go');
  if (typeof executablePath !== 'string') return executablePath;
  const { code, stdout, stderr } = await probe(options, executablePath, ['version'], GO_TEST_PROBE_TIMEOUT_MS);
  // The text may come on either stream. "go version go1.22.3 linux/amd64" gives "1.22.3", and
  // "go1.23rc1" in that place gives "1.23", since the third number is optional and nothing has to
  // follow.
  const version = /go version go(\d+\.\d+(?:\.\d+)?)/.exec(`${stdout}\n${stderr}`)?.[1];
  if (code !== 0 || version === undefined) return { kind: 'unavailable', reason: 'go-test-missing' };
  return { kind: 'ready', executablePath, version, source: options.bindingSource };
}

export async function resolvePytestRunner(options: ProbeOptions): Promise<ReadyRunner | UnavailableRunner> {
  const executablePath = await executableOf(options, 'python');
  if (typeof executablePath !== 'string') return executablePath;
  // The import proves that this very interpreter has pytest, which a pytest command found
  // elsewhere would not.
  const question = ['-c', 'import pytest; print(pytest.__version__)'];
  const { code, stdout } = await probe(options, executablePath, question, PYTEST_PROBE_TIMEOUT_MS);
  const version = stdout.trim();
  // The whole output must be one version: "8.3.2" and "8.0.0rc1" pass, while a bare "8" or an
  // additional line of text counts as missing.
  if (code !== 0 || !/^\d+\.\d+[A-Za-z\d.+-]*$/.test(version)) return { kind: 'unavailable', reason: 'pytest-missing' };
  return { kind: 'ready', executablePath, version };
}

/** The folder of a package as Node would find it from a directory, but never outside the project. */
export function installedPackage(authorize: Authorize, root: string, directory: string, name: string): string | null {
  // The appended file name is there to be dropped again, so that the search begins in the
  // directory itself. From "packages/app" it goes to "packages" and then to the root, and the
  // nearest copy wins.
  for (const above of packageDirectories(path.posix.join(directory, 'package.json'))) {
    const found = projectFile(authorize, root, above, 'node_modules', name, 'package.json');
    // The folder comes from the canonical path, which for a linked package may differ from the
    // place searched.
    if (found !== null) return path.dirname(found);
  }
  return null;
}

export async function resolveProjectJavaScriptTestRunner(
  options: Binding & {
    readonly packageDir: string;
    readonly packageName: keyof typeof ENTRY_SCRIPTS;
    readonly authorize: Authorize;
  },
): Promise<JavaScriptRunner | UnavailableRunner> {
  const { workspaceRoot, packageDir, packageName, authorize } = options;
  const missing = { kind: 'unavailable', reason: 'package-missing' } as const;
  // The package is looked for before the binding is resolved, so a project lacking both is told
  // about the package. A folder without the expected script counts as missing too.
  const folder = installedPackage(authorize, workspaceRoot, packageDir, packageName);
  const entryPath = folder && projectFile(authorize, folder, ENTRY_SCRIPTS[packageName]);
  if (!folder || !entryPath) return missing;
  // Whatever keeps the manifest from being read, its size included, is reported as a missing
  // package.
  const manifest = await readProjectFile(path.join(folder, 'package.json'), authorize, MAX_TEST_PACKAGE_MANIFEST_BYTES);
  if (manifest.kind !== 'ok') return missing;
  const nodeExecutablePath = await executableOf(options, 'node');
  if (typeof nodeExecutablePath !== 'string') return nodeExecutablePath;
  // Takes the first version in the text without parsing the JSON. If there is none, the runner is
  // still ready with an empty version, and code that needs a number has to cope with that.
  const version = /"version"\s*:\s*"([^"]+)"/.exec(manifest.text)?.[1] ?? '';
  return { kind: 'ready', entryPath, nodeExecutablePath, manifestDigest: manifest.digest, version };
}
