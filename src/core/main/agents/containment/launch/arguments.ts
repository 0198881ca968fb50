/** What a contained program may be told: nothing of the host, and no way around its model channel. */
import { holdsSecret } from '#contracts/shared/boundary/scrub.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import type { ContainedLaunchRequest, ContainmentRefusal } from '../../../platform/containment/contract.ts';
import { isHostOwnedVariable } from './environment.ts';
import { denyLaunch } from './refusals.ts';
import { containedVirtualPaths } from './virtual-paths.ts';

const ENV_NAME_RE = /^[A-Za-z_]\w*$/;
const URL_RE = /[a-z][a-z\d+.-]*:\/\//i;
/** Absolute, by the rules of any platform. */
const PATH_RE = /^(?:[/\\]|[A-Za-z]:[/\\])/;

/**
 * Checks arguments, then variables, then the executable, and reports the first issue. The second
 * argument of the refusal differs by group.
 */
export function argumentsIssue(request: ContainedLaunchRequest): ContainmentRefusal | null {
  const { platform, argv, operationEnv, originWorkspaceRoot: origin } = request;
  const roots = Object.values({ ...containedVirtualPaths(platform) });
  for (const [index, token] of argv.entries()) {
    const issue = valueIssue(`argv[${index}]`, token, roots, origin);
    if (issue !== null) return denyLaunch(issue, 'gateway-channel');
  }
  for (const [name, value] of Object.entries(operationEnv)) {
    // The name comes first, so a variable owned by the host is refused whatever its value is.
    const issue = variableNameIssue(name) ?? valueIssue(`operation env ${name}`, value, roots, origin);
    if (issue !== null) return denyLaunch(issue, 'launch-environment');
  }
  const issue = executableIssue(request);
  return issue === null ? null : denyLaunch(issue, 'filesystem-view');
}

function variableNameIssue(name: string): string | null {
  if (!ENV_NAME_RE.test(name)) return `operation env ${name} is not a variable name`;
  return isHostOwnedVariable(name) ? `operation env ${name} is owned here` : null;
}

function executableIssue({ executable, enclosure, platform }: ContainedLaunchRequest): string | null {
  // Two dots are refused anywhere in the path, even within a name such as "a..b", so the
  // comparison with the roots below needs no resolving.
  if (!PATH_RE.test(executable) || executable.includes('..')) return 'the executable is not a canonical absolute path';
  const roots = [enclosure.workspaceRoot, ...enclosure.runtimeClosure];
  return roots.some((root) => isInsideFsPath(executable, root, platform))
    ? null
    : 'the executable is outside the read-only closure and the isolated root';
}

/**
 * Gives the first reason against a value, or null. The reasons name where the value stood but
 * never repeat it, so a credential doesn't end up in a message.
 */
export function valueIssue(what: string, value: string, roots: readonly string[], origin: string): string | null {
  if (URL_RE.test(value)) return `${what} carries an endpoint; the model channel is an inherited descriptor`;
  if (holdsSecret(value)) return `${what} looks like a credential; credentials stay in the host broker`;
  // Every string contains the empty one, so without the first test an empty origin would refuse
  // all values.
  if (origin !== '' && value.includes(origin)) return `${what} names the origin workspace`;
  if (!PATH_RE.test(value)) return null;
  // The value may be a list of paths, and all must lie under a virtual root: "/a:/b" is tested as
  // "/a" and "/b". A drive letter is split off as well, so "C:\x" is tested as "\x".
  const isContained = value
    .split(/[;:]/)
    .filter((part) => PATH_RE.test(part))
    .every((part) => roots.some((root) => isUnderVirtualRoot(part, root)));
  return isContained ? null : `${what} names a host path outside the enclosure`;
}

function isUnderVirtualRoot(part: string, root: string): boolean {
  // The form of the root, not the platform of the host, decides by which rules the two are
  // compared.
  return isInsideFsPath(part, root, root.startsWith('\\') ? 'win32' : 'linux');
}
