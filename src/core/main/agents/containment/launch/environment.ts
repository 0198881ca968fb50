import type { ContainedLaunchRequest, ContainedView } from '../../../platform/containment/contract.ts';
import { containedVirtualPaths } from './virtual-paths.ts';

const HOST_OWNED_ENV: ReadonlySet<string> = new Set([
  'SYSTEMROOT',
  'WINDIR',
  'TEMP',
  'TMP',
  'USERPROFILE',
  'LANG',
  'LC_ALL',
  'TMPDIR',
  'HOME',
  'XDG_RUNTIME_DIR',
  'GCONV_PATH',
  'GLIBC_TUNABLES',
  'LOCPATH',
]);

/** The tools that build the sandbox start with these variables too, outside it: none may load code into them. */
const STEERS_THE_WRAPPER = /^(?:LD|DYLD|DBUS|SYSTEMD)_/;

export function isHostOwnedVariable(name: string): boolean {
  const upper = name.toUpperCase();
  return HOST_OWNED_ENV.has(upper) || STEERS_THE_WRAPPER.test(upper);
}

/** The whole environment of a contained program. Nothing else of the host's reaches it, not even a search path. */
export function containedLaunchEnvironment(
  { platform, operationEnv }: Pick<ContainedLaunchRequest, 'platform' | 'operationEnv'>,
  parentEnv: NodeJS.ProcessEnv = process.env,
  paths: ContainedView = containedVirtualPaths(platform),
): Readonly<Record<string, string>> {
  const { home, temp } = paths;
  const own =
    platform === 'win32'
      ? { ...systemFolders(parentEnv), TEMP: temp, TMP: temp, USERPROFILE: home }
      : { LANG: 'C.UTF-8', LC_ALL: 'C.UTF-8', TMPDIR: temp };
  return Object.freeze({ ...own, HOME: home, ...operationEnv });
}

function systemFolders(parentEnv: NodeJS.ProcessEnv): Record<string, string> {
  return Object.fromEntries(
    ['SystemRoot', 'windir'].flatMap((name) => {
      const value = parentEnv[name];
      return value ? [[name, value]] : [];
    }),
  );
}
