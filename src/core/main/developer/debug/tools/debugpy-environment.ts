/** A private copy of debugpy for each interpreter, so that nothing is installed into the person's own. */
import { createHash } from 'node:crypto';
import { copyFile, mkdir, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { StartFacts } from '../../environment/contract.ts';
import {
  developerToolError,
  throwIfCancelled,
  type WheelRecipe,
} from '../../../language-services/packages/developer-tools.ts';
import { STAGE_PROBE_TIMEOUT_MS } from './limits.ts';
import { buildStage, exists, markerWith, writeMarker } from './stage.ts';

export interface DebugpyEnvironmentOptions {
  readonly wheelRoot: string;
  /**
   * This isn't computed from the files here. It is written into the stage's marker and compared
   * with it later, so it must belong to the contents of `wheelRoot`.
   */
  readonly wheelDigest: string;
  readonly toolVersion: string;
  readonly recipe: WheelRecipe;
  readonly stagingRoot: string;
  readonly python: StartFacts;
  readonly exec: ExecuteProcess;
  readonly signal?: AbortSignal | undefined;
  readonly probeTimeoutMs?: number;
}

/**
 * What tells one stage from another. The marker records these values, and the caller gets them
 * back beside the path.
 */
interface StageInputs {
  readonly toolVersion: string;
  readonly wheelDigest: string;
  readonly baseIdentity: string;
}

const CANCELLED = 'Debugpy staging was cancelled';
/**
 * Takes the stage folder, the module to import and the top-level package. The stage goes to the
 * front of the import path, and the version is printed only after the module has loaded.
 */
const PROBE_SCRIPT =
  'import sys; sys.path.insert(0, sys.argv[1]); import importlib; importlib.import_module(sys.argv[2]); ' +
  'print(importlib.import_module(sys.argv[3]).__version__)';

/**
 * For a module `debugpy.adapter` this is `debugpy`, the folder to copy and the package that is
 * asked for its version.
 */
const topLevelPackageOf = ({ module }: WheelRecipe): string => module.split('.')[0]!;

/** `adapterRoot` is for the adapter's `PYTHONPATH`. */
export async function ensureDebugpyAdapterEnvironment(
  options: DebugpyEnvironmentOptions,
): Promise<StageInputs & { readonly adapterRoot: string }> {
  const { wheelRoot, wheelDigest, toolVersion, recipe, stagingRoot, python, signal } = options;
  const name = topLevelPackageOf(recipe);
  const source = path.join(wheelRoot, name);
  // A path that can't be read is treated like a missing package.
  if (!(await stat(source).catch(() => null))?.isDirectory()) {
    throw developerToolError(
      'VORN_DEVTOOL_INSTALL_FAILED',
      `Wheel payload does not contain the cataloged ${name} package`,
    );
  }
  // The version is part of the hash, so an interpreter upgraded in place at the same path gets a
  // new stage. The zero character keeps path and version from running into each other.
  const baseIdentity = createHash('sha256').update(`${python.realPath}\0${python.version}`).digest('hex').slice(0, 24);
  const adapterRoot = path.join(stagingRoot, 'debugpy', toolVersion, baseIdentity);
  const inputs = { toolVersion, wheelDigest, baseIdentity };
  // The folder's path contains neither the wheel's digest nor the module, so the marker must hold
  // both: a stage made from another wheel is then found invalid instead of being reused.
  const expected = { ...inputs, module: recipe.module };
  const isValid = (candidate: string): Promise<boolean> => isExpectedStage(candidate, expected, name);

  // A stage that is already there is still probed on each call, because the interpreter may have
  // stopped working since. A failed probe goes to the caller and doesn't start a rebuild.
  if (await isValid(adapterRoot)) await probeDebugpyStage(options, adapterRoot);
  else {
    throwIfCancelled(signal, CANCELLED);
    await buildStage({ destination: adapterRoot, isValid }, 'Debugpy staging failed', async (staging) => {
      await copyTree(source, path.join(staging, name), signal);
      // `pythonVersion` is recorded but isn't among the expected values; `baseIdentity` already
      // depends on it.
      await writeMarker(staging, { tool: 'debugpy', ...expected, pythonVersion: python.version });
      // The probe runs on the staging folder, so a copy that won't load makes the build fail
      // before this callback completes.
      await probeDebugpyStage(options, staging);
    });
  }
  return { adapterRoot, ...inputs };
}

async function isExpectedStage(
  candidate: string,
  expected: StageInputs & { readonly module: string },
  topLevelPackage: string,
): Promise<boolean> {
  // Both the marker and the package folder must be there, since a marker alone doesn't show that
  // the package still is.
  const marker = await markerWith(candidate, { tool: 'debugpy', ...expected });
  return typeof marker?.['pythonVersion'] === 'string' && (await exists(path.join(candidate, topLevelPackage)));
}

/** Without the site folders, only the candidate can satisfy the imports. */
async function probeDebugpyStage(options: DebugpyEnvironmentOptions, candidate: string): Promise<void> {
  const { exec, python, recipe, toolVersion, signal, probeTimeoutMs = STAGE_PROBE_TIMEOUT_MS } = options;
  throwIfCancelled(signal, CANCELLED);
  const args = ['-S', '-c', PROBE_SCRIPT, candidate, recipe.module, topLevelPackageOf(recipe)];
  const control = { cwd: candidate, timeoutMs: probeTimeoutMs, ...(signal && { signal }) };
  const { code, stdout } = await exec(python.executablePath, args, control);
  // Cancellation is looked at before the exit code; otherwise a probe stopped by the person would
  // be reported as an incompatible Python.
  throwIfCancelled(signal, CANCELLED);
  if (code !== 0) {
    throw developerToolError(
      'VORN_DEVTOOL_RUNTIME_INCOMPATIBLE',
      'The selected Python cannot load the staged debugpy adapter',
    );
  }
  // Only the first word of the output counts, and it must equal the pinned version exactly. Empty
  // output is a mismatch too.
  if (stdout.trim().split(/\s/)[0] !== toolVersion) {
    throw developerToolError(
      'VORN_DEVTOOL_DIGEST_MISMATCH',
      'Staged debugpy reports a different version than the catalog pin',
    );
  }
}

/** Folders and regular files only: a link could lead anywhere. */
async function copyTree(source: string, destination: string, signal: AbortSignal | undefined): Promise<void> {
  throwIfCancelled(signal, CANCELLED);
  await mkdir(destination, { recursive: true });
  // With `withFileTypes`, a link is neither a directory nor a file, so it is left out of the copy
  // without an error.
  for (const entry of await readdir(source, { withFileTypes: true })) {
    throwIfCancelled(signal, CANCELLED);
    const from = path.join(source, entry.name);
    const to = path.join(destination, entry.name);
    if (entry.isDirectory()) await copyTree(from, to, signal);
    else if (entry.isFile()) await copyFile(from, to);
  }
}
