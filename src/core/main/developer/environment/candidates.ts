/** Lists the executables that could run a project's code. Nothing is started here. */
import type { EnvironmentCandidateSource, RunToolchainLanguage } from '#contracts/shared/developer/environment.ts';
import { pathForPlatform } from '../../platform/paths/comparable-path.ts';
import { type Environment, environmentValue } from '../../platform/process/environment.ts';
import type { ListedCandidate } from './contract.ts';
import {
  MAX_PATH_CANDIDATES,
  MAX_PROJECT_VENV_SUBDIRECTORIES,
  MAX_RUN_TOOLCHAIN_CANDIDATES,
  MAX_VERSION_MANAGER_CANDIDATES,
} from './limits.ts';
import {
  boundedPathEntries,
  executableName,
  homeVariableLocations,
  managerRoots,
  type NodeVersionManager,
  standardLocations,
} from './locations.ts';
import { type EnvironmentProbeFs, realEnvironmentProbeFs } from './probe-fs.ts';
import { compareVersionsDesc } from './versions.ts';

/**
 * In order of preference: within one parent folder the environments are listed in this order.
 */
export const PYTHON_VENV_DIRECTORIES = ['.venv', 'venv', 'env', '.env'];

export interface ListingOptions {
  readonly workspaceRoot: string;
  /** The stored identity of the language's selection. */
  readonly explicitPath: string | null;
  readonly platform?: NodeJS.Platform | undefined;
  /**
   * Read for Go, Node and Python. The run toolchains take PATH from `env` instead.
   */
  readonly pathEnv?: string | undefined;
  readonly env?: Environment | undefined;
  readonly homeDir?: string | undefined;
  readonly bundledToolchain?: { readonly executablePath: string } | null | undefined;
  readonly fs?: EnvironmentProbeFs | undefined;
}

export interface NodeCandidate extends ListedCandidate {
  readonly manager: NodeVersionManager | null;
  readonly npmAvailable: boolean;
}

export interface PythonCandidate extends ListedCandidate {
  /** Relative to the workspace folder, with "/". Null for what is no virtual environment of the project. */
  readonly venvDirectory: string | null;
}

/** The first candidate of each identity. */
export function dedupeByRealPath<Candidate extends ListedCandidate>(
  candidates: readonly Candidate[],
  platform: NodeJS.Platform,
): Candidate[] {
  // Groups keep the order in which their first member came, so the order of a caller's list
  // decides which source wins. On Windows `C:\Go\go.exe` and `c:\go\GO.EXE` are one group;
  // elsewhere they would be two.
  const groups = Map.groupBy(candidates, ({ realPath }) => (platform === 'win32' ? realPath.toLowerCase() : realPath));
  return [...groups.values()].map(([first, second]) =>
    // A selection is stored as its real path, but a shim behind a link runs only by the name it was found under.
    first!.source === 'explicit' && second ? { ...first!, executablePath: second.executablePath } : first!,
  );
}

/**
 * What the four listings share. `at` answers with a list of one or none, so callers can spread or
 * flatten it without testing for a missing file.
 */
function finder({ platform = process.platform, fs = realEnvironmentProbeFs, explicitPath }: ListingOptions) {
  const path = pathForPlatform(platform);
  const at = (executablePath: string | null | undefined, source: EnvironmentCandidateSource): ListedCandidate[] => {
    // An empty path, a path that is no file and a path that cannot be resolved all end as null and
    // yield no candidate.
    const realPath = executablePath && fs.isFile(executablePath) ? fs.realpath(executablePath) : null;
    return executablePath && realPath !== null ? [{ source, executablePath, realPath }] : [];
  };
  const onPath = (pathEnv: string | undefined, names: readonly string[], source: EnvironmentCandidateSource) => {
    const found: ListedCandidate[] = [];
    for (const entry of boundedPathEntries(pathEnv, platform)) {
      // Checked between folders, not between names, so with two names the list can end one above
      // the limit.
      if (found.length >= MAX_PATH_CANDIDATES) break;
      found.push(...names.flatMap((name) => at(path.join(entry, executableName(name, platform)), source)));
    }
    return found;
  };
  return { platform, path, fs, at, onPath, explicit: at(explicitPath, 'explicit') };
}

export function listGoCandidates(options: ListingOptions): ListedCandidate[] {
  const { platform, at, onPath, explicit } = finder(options);
  const bundled = at(options.bundledToolchain?.executablePath, 'bundled');
  // The bundled Go comes last, so one that is also selected or on PATH is kept under that earlier
  // source.
  return dedupeByRealPath([...explicit, ...onPath(options.pathEnv, ['go'], 'system'), ...bundled], platform);
}

export function listNodeCandidates(options: ListingOptions): NodeCandidate[] {
  const { platform, path, fs, at, onPath, explicit } = finder(options);
  const unmanaged = [...explicit, ...onPath(options.pathEnv, ['node'], 'path')];
  // Sorted before it is cut, so the limit drops the oldest versions. A probe without
  // `listDirectories` finds no managed versions.
  const managed = managerRoots(options, platform).flatMap(({ manager, versionsDir, nodeWithin }) =>
    (fs.listDirectories?.(versionsDir) ?? [])
      .toSorted(compareVersionsDesc)
      .slice(0, MAX_VERSION_MANAGER_CANDIDATES)
      .flatMap((version) => at(path.join(versionsDir, version, ...nodeWithin), 'version-manager'))
      .map((candidate) => ({ ...candidate, manager })),
  );
  const launchers = platform === 'win32' ? ['npm.cmd', 'npm.exe'] : ['npm'];
  // Unmanaged entries go first, so a managed Node that is also selected or on PATH is kept with a
  // null manager. npm is looked for after the merge, because merging can change `executablePath`,
  // and the launcher has to lie beside the path that will be started.
  return dedupeByRealPath([...unmanaged.map((each) => ({ ...each, manager: null })), ...managed], platform).map(
    (candidate) => ({
      ...candidate,
      npmAvailable: launchers.some((name) => fs.isFile(path.join(path.dirname(candidate.executablePath), name))),
    }),
  );
}

export function listPythonCandidates(options: ListingOptions): PythonCandidate[] {
  const { platform, path, fs, at, onPath, explicit } = finder(options);
  const { workspaceRoot } = options;
  const interpreters = platform === 'win32' ? [String.raw`Scripts\python.exe`] : ['bin/python', 'bin/python3'];
  /** One identity for a virtual environment, by whichever of its names the interpreter was met. */
  const venvAt = (folder: string, source: EnvironmentCandidateSource): ListedCandidate[] => {
    // The first name that exists speaks for the environment, so `bin/python` and `bin/python3` of
    // one folder never give two candidates. If `/p/a/.venv/bin/python` links to
    // `/usr/bin/python3`, its identity is still `/p/a/.venv/bin/python`, which keeps it apart from
    // `/p/b/.venv`.
    for (const interpreter of interpreters) {
      const [found] = at(path.join(folder, interpreter), source);
      const realFolder = found && fs.realpath(folder);
      if (found && realFolder) return [{ ...found, realPath: path.join(realFolder, interpreter) }];
    }
    return [];
  };
  // Only one level below the workspace is searched. Sorting first makes the limit cut the same
  // folders each time, whatever order the disk lists them in.
  const subdirectories = (fs.listDirectories?.(workspaceRoot) ?? [])
    .toSorted((left, right) => left.localeCompare(right))
    .slice(0, MAX_PROJECT_VENV_SUBDIRECTORIES);
  // The empty parent is the workspace folder itself. With one subdirectory `a` the order is
  // `.venv`, `venv`, `env`, `.env`, `a/.venv` and so on, always written with "/".
  const venvs = ['', ...subdirectories.map((name) => `${name}/`)]
    .flatMap((parent) => PYTHON_VENV_DIRECTORIES.map((name) => parent + name))
    .flatMap((venvDirectory) =>
      venvAt(path.join(workspaceRoot, venvDirectory), 'project-venv').map((each) => ({ ...each, venvDirectory })),
    );
  // A selected project environment is stored by its identity, which equals one in `venvs`. It is
  // dropped here because `at` resolves it through its link: without a `pyvenv.cfg` it would be
  // listed a second time under the base interpreter's identity.
  const others = [...explicit, ...onPath(options.pathEnv, ['python3', 'python'], 'path')]
    .filter(({ executablePath }) => !venvs.some(({ realPath }) => realPath === executablePath))
    .map((candidate) => {
      const folder = path.dirname(path.dirname(candidate.executablePath));
      // A virtual environment outside the searched folders is known by the `pyvenv.cfg` two levels
      // above its interpreter. It gets an environment's identity too, or it would merge with the
      // Python it links to.
      const [venv] = fs.isFile(path.join(folder, 'pyvenv.cfg')) ? venvAt(folder, candidate.source) : [];
      return { ...(venv ?? candidate), venvDirectory: null };
    });
  return dedupeByRealPath<PythonCandidate>([...venvs, ...others], platform);
}

export function listRunToolchainCandidates(
  options: ListingOptions & { readonly language: RunToolchainLanguage },
): ListedCandidate[] {
  const { platform, path, fs, at, onPath, explicit } = finder(options);
  // The order sets the priority: the selection, the home variables, PATH, then the usual places.
  // Relative paths are filtered out, since what they mean depends on the current directory.
  const listed = [
    ...explicit,
    ...homeVariableLocations(options, platform).flatMap((place) => at(place, 'system')),
    ...onPath(environmentValue(options.env ?? {}, 'PATH', platform), [options.language], 'path'),
    ...standardLocations(options, platform, fs).flatMap((place) => at(place, 'system')),
  ].filter(({ executablePath }) => path.isAbsolute(executablePath));
  // Duplicates go before the cut, so they use up no places, and the selection stands first and is
  // cut last.
  return dedupeByRealPath(listed, platform).slice(0, MAX_RUN_TOOLCHAIN_CANDIDATES);
}
