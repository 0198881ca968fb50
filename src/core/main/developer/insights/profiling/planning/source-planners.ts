/** The profilers that start from a source file: Python, Go and Node. */
import type { ProfilePreset } from '#contracts/shared/developer/profiling/plans.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import {
  ARTIFACT_EXTENSION,
  artifactPath,
  outputDirectoryOf,
  outputFile,
  pathArgument,
  type PlanningFacts,
  presetOf,
  profileLabel,
  type ProfilingTarget,
  unavailable,
} from './plan-parts.ts';

/**
 * `.mts` and `.cts` are left out, so a loader is never used for them. Without a `g` flag the
 * shared expression keeps no state between calls.
 */
export const NEEDS_LOADER = /\.(?:tsx?|jsx)$/i;

export function planPySpy(facts: PlanningFacts, target: ProfilingTarget): ProfilePreset {
  const { pySpyExecutable, pythonExecutable } = facts;
  // The tool may stand beside the interpreter, and is found once that is chosen.
  if (!pythonExecutable) return unavailable('py-spy', 'runtime-not-selected');
  if (!pySpyExecutable) return unavailable('py-spy', 'tool-missing');
  const output = artifactPath(target, 'py-spy');
  if (!isWorkspaceRelativePath(target.path) || !/\.py$/i.test(target.path) || output === null) {
    return unavailable('py-spy', 'target-unsupported');
  }
  // The target has no `cwd` here, so the program runs in the workspace's root and the paths need
  // no rewriting.
  const record = ['record', '--format', 'speedscope', '--output', pathArgument(output)];
  const args = [...record, '--', pythonExecutable, pathArgument(target.path)];
  return presetOf('py-spy', profileLabel('py-spy', target.path), pySpyExecutable, args, target);
}

export function planGoPprof({ goExecutable }: PlanningFacts, target: ProfilingTarget): ProfilePreset {
  if (!goExecutable) return unavailable('go-pprof', 'runtime-not-selected');
  const { path, cwd } = target;
  const output = artifactPath(target, 'go-pprof');
  // An empty path is the package in the module's own folder and is allowed. `../unsupported`,
  // which stands for a file without a module, is refused here.
  if ((path !== '' && !isWorkspaceRelativePath(path)) || output === null) {
    return unavailable('go-pprof', 'target-unsupported');
  }
  // Left to itself, Go keeps the test binary in the module, over any file of that name.
  const binary = outputFile(target, '.test');
  const files = ['-cpuprofile', pathArgument(output, cwd), '-o', pathArgument(binary, cwd)];
  // The `./` makes Go take the package as a folder and not as an import path: `b` becomes `./b`.
  const args = ['test', '-run', '^$', '-bench', '.', ...files, path === '' ? '.' : `./${path}`];
  return presetOf('go-pprof', profileLabel('go pprof', path || '.'), goExecutable, args, target, {
    intermediatePaths: [binary],
  });
}

export function planNodeCpuProf(facts: PlanningFacts, target: ProfilingTarget): ProfilePreset {
  const { nodeExecutable, nodeLoader, nodeReadsTypeScript } = facts;
  if (!nodeExecutable) return unavailable('node-cpu-prof', 'runtime-not-selected');
  const { path, artifactStem } = target;
  const loader = NEEDS_LOADER.test(path) ? nodeLoader : null;
  // A Node that reads TypeScript takes `.ts`, `.mts` and `.cts` by itself, but `.tsx` and `.jsx`
  // still need a loader. A loader that was found for a `.ts` file is used even then.
  const runsByItself = nodeReadsTypeScript ? /\.[cm]?[jt]s$/i : /\.[cm]?js$/i;
  if (!isWorkspaceRelativePath(path) || !(loader || runsByItself.test(path))) {
    return unavailable('node-cpu-prof', 'target-unsupported');
  }
  // Node's options must stand before the script, or they would become the script's own arguments.
  // Folder and name are passed apart, and joined they must give the plan's `outputPath`.
  const args = [
    '--cpu-prof',
    '--cpu-prof-dir',
    pathArgument(outputDirectoryOf(target) || '.'),
    '--cpu-prof-name',
    artifactStem + ARTIFACT_EXTENSION['node-cpu-prof'],
    ...(loader ? [loader.flag, loader.path] : []),
    pathArgument(path),
  ];
  return presetOf('node-cpu-prof', profileLabel('node --cpu-prof', path), nodeExecutable, args, target);
}
