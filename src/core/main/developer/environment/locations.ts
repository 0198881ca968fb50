/** Where toolchains are usually kept. Nothing here tests whether a program is there, but for the managed Go. */
import type { RunToolchainLanguage } from '#contracts/shared/developer/environment.ts';
import { pathForPlatform } from '../../platform/paths/comparable-path.ts';
import { type Environment, environmentValue } from '../../platform/process/environment.ts';
import { MAX_PATH_ENTRIES, MAX_VERSION_DIRECTORIES } from './limits.ts';
import { type EnvironmentProbeFs, realEnvironmentProbeFs } from './probe-fs.ts';
import { compareVersionsDesc } from './versions.ts';

export type NodeVersionManager = 'nvm' | 'fnm' | 'volta';

/**
 * One manager's store of Node versions. A program's path is versionsDir, the version's folder and
 * then nodeWithin, such as "~/.nvm/versions/node/v22.1.0/bin/node".
 */
export interface ManagerRoot {
  readonly manager: NodeVersionManager;
  readonly versionsDir: string;
  /** The executable's path segments inside one version's folder. */
  readonly nodeWithin: readonly string[];
}

interface Places {
  readonly env?: Environment | undefined;
  readonly homeDir?: string | undefined;
}

export function executableName(name: string, platform: NodeJS.Platform): string {
  return platform === 'win32' ? `${name}.exe` : name;
}

/** The absolute folders of a search path. A relative one would mean another folder in every project. */
export function boundedPathEntries(pathEnv: string | undefined, platform: NodeJS.Platform): string[] {
  const path = pathForPlatform(platform);
  // Blanks and quotes go before the test for absolute paths, and the limit counts what is left. On
  // Linux, "/a":b::/c gives "/a" and "/c".
  return (pathEnv ?? '')
    .split(path.delimiter)
    .map((piece) => piece.trim().replace(/^"/, '').replace(/"$/, ''))
    .filter((entry) => path.isAbsolute(entry))
    .slice(0, MAX_PATH_ENTRIES);
}

/** A variable that is present counts even when it is empty, which switches its manager off. */
export function managerRoots({ env = {}, homeDir }: Places, platform: NodeJS.Platform): ManagerRoot[] {
  const path = pathForPlatform(platform);
  // Hands a missing or empty base on as it is. So an empty NVM_DIR stays empty through both calls
  // instead of turning into a relative path, and root() then leaves the manager out.
  const below = (base: string | undefined, ...segments: string[]) => base && path.join(base, ...segments);
  const isWindows = platform === 'win32';
  // On Windows the nvm folder holds the versions directly, elsewhere they are below
  // "versions/node".
  const roots = isWindows
    ? {
        nvm: env['NVM_HOME'] ?? below(env['APPDATA'], 'nvm'),
        fnm: env['FNM_DIR'] ?? below(env['APPDATA'], 'fnm'),
        volta: env['VOLTA_HOME'] ?? below(env['LOCALAPPDATA'], 'Volta'),
      }
    : {
        nvm: below(env['NVM_DIR'] ?? below(homeDir, '.nvm'), 'versions', 'node'),
        fnm: env['FNM_DIR'] ?? below(homeDir, '.local', 'share', 'fnm'),
        volta: env['VOLTA_HOME'] ?? below(homeDir, '.volta'),
      };
  const node = isWindows ? ['node.exe'] : ['bin', 'node'];
  // Gives a list of one or none, so that the spreads below skip a manager without a folder.
  const root = (manager: NodeVersionManager, versionsDir: string | undefined, nodeWithin: string[]) =>
    versionsDir ? [{ manager, versionsDir, nodeWithin }] : [];
  // Each fnm version has one more folder inside, as in
  // "node-versions/v22.1.0/installation/bin/node".
  return [
    ...root('nvm', roots.nvm, node),
    ...root('fnm', below(roots.fnm, 'node-versions'), ['installation', ...node]),
    ...root('volta', below(roots.volta, 'tools', 'image', 'node'), node),
  ];
}

/**
 * Gives at most one path, and none for PHP or for a variable that is unset or relative. JAVA_HOME
 * "/opt/jdk" gives "/opt/jdk/bin/java", while DOTNET_ROOT "/opt/dotnet" gives
 * "/opt/dotnet/dotnet", as join drops the empty segment.
 */
export function homeVariableLocations(
  { env = {}, language }: Places & { readonly language: RunToolchainLanguage },
  platform: NodeJS.Platform,
): string[] {
  if (language === 'php') return [];
  const path = pathForPlatform(platform);
  const home = environmentValue(env, language === 'java' ? 'JAVA_HOME' : 'DOTNET_ROOT', platform);
  if (home === undefined || !path.isAbsolute(home)) return [];
  return [path.join(home, language === 'java' ? 'bin' : '', executableName(language, platform))];
}

/** Where installers put a run toolchain. */
export function standardLocations(
  { env = {}, homeDir, language }: Places & { readonly language: RunToolchainLanguage },
  platform: NodeJS.Platform,
  fs: EnvironmentProbeFs,
): string[] {
  const path = pathForPlatform(platform);
  // Unlike its namesake in managerRoots this answers a list, so a missing base vanishes when it is
  // spread.
  const below = (base: string | undefined, ...segments: string[]) => (base ? [path.join(base, ...segments)] : []);
  // Turns each base into the program folders of its highest versions. The numeric order puts
  // "jdk-21" before "jdk-9", which plain text order would reverse. The limit holds for each base,
  // not for all together, and a file system that can't list gives none.
  const kits = (bases: readonly string[], within: string): string[] =>
    bases.flatMap((base) =>
      (fs.listDirectories?.(base) ?? [])
        .toSorted((left, right) => right.localeCompare(left, 'en', { numeric: true }))
        .slice(0, MAX_VERSION_DIRECTORIES)
        .map((name) => path.join(base, name, within)),
    );
  const programs = environmentValue(env, 'ProgramFiles', platform);
  const folders = (): string[] => {
    if (platform === 'win32') {
      if (language === 'dotnet') return [...below(programs, 'dotnet'), ...below(homeDir, '.dotnet')];
      if (language === 'php') return [...below(programs, 'PHP'), String.raw`C:\php`];
      const vendors = ['Java', 'Eclipse Adoptium', 'Microsoft'].flatMap((vendor) => below(programs, vendor));
      return kits(vendors, 'bin');
    }
    if (language === 'php') return ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin'];
    if (language === 'dotnet') {
      return ['/usr/local/share/dotnet', '/usr/share/dotnet', '/usr/lib/dotnet', ...below(homeDir, '.dotnet')];
    }
    // Only Java is left at this point. On macOS each kit is a bundle with its home inside, so
    // "jdk-21.jdk" gives "jdk-21.jdk/Contents/Home/bin".
    return platform === 'darwin'
      ? kits(['/Library/Java/JavaVirtualMachines'], 'Contents/Home/bin')
      : kits(['/usr/lib/jvm'], 'bin');
  };
  return folders().map((folder) => path.join(folder, executableName(language, platform)));
}

/** The Go that comes inside the newest complete gopls package of the managed store, or null. */
export function locateBundledGoExecutable(
  managedRoot: string,
  target: string,
  platform: NodeJS.Platform = process.platform,
  fs: EnvironmentProbeFs = realEnvironmentProbeFs,
): string | null {
  const path = pathForPlatform(platform);
  const versions = path.join(managedRoot, 'packages', 'gopls');
  const go = path.join('go', 'runtime', 'bin', executableName('go', platform));
  // The versions are sorted and cut before any file is tested, which bounds the disk access to the
  // newest few. An installation without its ".complete.json" is passed over, whatever else it
  // contains.
  const places = (fs.listDirectories?.(versions) ?? [])
    .toSorted(compareVersionsDesc)
    .slice(0, MAX_VERSION_DIRECTORIES)
    .map((version) => path.join(versions, version, target))
    .filter((installation) => fs.isFile(path.join(installation, '.complete.json')))
    .flatMap((installation) => [
      path.join(installation, 'payload', target, go),
      path.join(installation, 'payload', go),
    ]);
  // The list runs by version and, within one, has the place below the target's folder first. An
  // older version is therefore used only when the newer complete ones have Go in neither place.
  return places.find((place) => fs.isFile(place)) ?? null;
}
