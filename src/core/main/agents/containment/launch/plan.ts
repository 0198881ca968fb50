/** Decides whether a program may run in a sandbox, and how exactly it is started. It starts nothing itself. */
import { argumentsIssue } from './arguments.ts';
import { BACKEND_HELD, enforcementOf } from '../../../platform/containment/concerns.ts';
import type {
  ContainedLaunchPlan,
  ContainedLaunchRequest,
  ContainedStdio,
  ContainmentAttestation,
  ContainmentBackend,
  ContainmentProfile,
  ContainmentRefusal,
  LaunchAuthority,
} from '../../../platform/containment/contract.ts';
import { containedLaunchEnvironment } from './environment.ts';
import { containedResourceLimits } from '../../../platform/containment/limits.ts';
import { containmentAdmissionIssue, containmentProfileDigest } from './profile.ts';
import { containmentUnavailable, denyLaunch } from './refusals.ts';
import { containedVirtualPaths } from './virtual-paths.ts';

/**
 * Words for a refusal only: attestationIssue looks here when there is no backend, and a platform
 * without an entry gets a general phrase instead.
 */
const MISSING_PRIMITIVES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'the system sandbox tool',
  linux: 'systemd user scopes, bubblewrap and control groups',
  win32: 'job objects and restricted tokens',
};

/** The first free descriptor after standard input, output and error. */
const FIRST_EXTRA_FD = 3;

/** Throws the backend's own error when it can't wrap the command. */
export function planContainedLaunch(
  profile: ContainmentProfile,
  authority: LaunchAuthority,
  request: ContainedLaunchRequest,
  backend: ContainmentBackend | null,
): ContainedLaunchPlan | ContainmentRefusal {
  // The launch itself is judged before the machine, so a launch that asks for too much is denied
  // even where no backend exists, and no backend is asked about it.
  const denial = launchDenial(profile, authority, request);
  if (denial !== null) return denial;
  const { platform, osBuild, enclosure, executable, argv, deadlineMs } = request;
  const attestation = backend?.attest(osBuild) ?? null;
  const issue = attestationIssue(profile, request, backend, attestation);
  // A null backend has given an issue by now. The two null tests also let the compiler take both
  // values as present in the lines below.
  if (issue !== null || backend === null || attestation === null) return containmentUnavailable(issue ?? '');
  const proven = new Set(attestation.proves);
  // One missing concern is enough to refuse. If the backend must hold a, b and c and its
  // attestation proves a and c, then b is left, and the refusal names it both in its text and in
  // its concerns.
  const unproven = BACKEND_HELD.filter((concern) => !proven.has(concern));
  if (unproven.length > 0) {
    return containmentUnavailable(`declared and not enforced on ${platform}: ${unproven.join(', ')}`, unproven);
  }
  // The backend gets a copy of the arguments, so whatever it does to that list leaves the request
  // as it was.
  const { file, argv: wrapped } = backend.enclose({ file: executable, argv: [...argv] }, enclosure);
  // A backend may name its own inner paths. One without a view method, or whose view is null, gets
  // the fixed names of the platform.
  const view = backend.view?.(enclosure) ?? containedVirtualPaths(platform);
  // `cwd` is the workspace as the program sees it, `hostCwd` the same folder outside. Freezing
  // reaches one level only, which is why the command and its argument list are frozen on their
  // own.
  return Object.freeze({
    ok: true,
    backendId: profile.backendId,
    profileDigest: containmentProfileDigest(profile),
    cwd: view.workspace,
    hostCwd: enclosure.workspaceRoot,
    env: containedLaunchEnvironment(request, process.env, view),
    stdio: descriptorTable(authority, request),
    limits: containedResourceLimits(deadlineMs),
    enclosure,
    command: Object.freeze({ file, argv: Object.freeze([...wrapped]) }),
    enforcement: enforcementOf(proven),
  });
}

/**
 * Runs from the profile's own consistency to the channel, the arguments and the workspace view,
 * and answers with the first failure. The gateway check relies on the admission check before it,
 * which has ruled out an empty network mode.
 */
function launchDenial(
  profile: ContainmentProfile,
  authority: LaunchAuthority,
  request: ContainedLaunchRequest,
): ContainmentRefusal | null {
  const admission = containmentAdmissionIssue(profile, authority);
  if (admission !== null) return denyLaunch(`containment admission: ${admission}`);
  const gateway = gatewayIssue(profile, request);
  if (gateway !== null) return denyLaunch(gateway, 'gateway-channel');
  const denial = argumentsIssue(request);
  if (denial !== null) return denial;
  const isReadOnly = request.enclosure.readOnlyWorkspace === true;
  // Both directions count: a read-only profile with a writable enclosure is denied, and so is a
  // read-write profile with a read-only one. An enclosure that leaves `readOnlyWorkspace` out
  // counts as writable.
  return (profile.workspaceView === 'immutable-read-only') === isReadOnly
    ? null
    : denyLaunch('the enclosure does not build the workspace view the profile names', 'filesystem-view');
}

/** Whether the launch carries exactly the model channel that its profile declares. */
export function gatewayIssue(
  { network }: ContainmentProfile,
  { purpose, gateway }: Pick<ContainedLaunchRequest, 'purpose' | 'gateway'>,
): string | null {
  // Comes first because profile and launch may agree on a channel, which would pass all the checks
  // below.
  if (purpose === 'verification' && network.mode !== 'none') {
    return 'verification runs under network `none` and never holds a model channel';
  }
  if (network.mode === 'none') {
    return gateway === null ? null : 'the profile declares no network and the launch carries a channel';
  }
  if (gateway === null) return 'the profile declares a model channel and the launch carries none';
  const { channelFd, operationIds } = gateway;
  // Descriptors 0 to 2 belong to the standard streams, so 3 is the lowest number accepted; 2 and
  // 3.5 are both refused.
  if (!Number.isInteger(channelFd) || channelFd < FIRST_EXTRA_FD) {
    return 'the gateway channel is not an inherited extra descriptor';
  }
  if (operationIds.length === 0) return 'the gateway channel names no method';
  // The launch may ask for fewer methods than the profile admits, but for none beyond them. With a
  // and b admitted, a launch that names b and c is refused for c.
  const foreign = operationIds.find((id) => !network.operationIds.includes(id));
  return foreign === undefined ? null : `gateway method ${foreign} is outside the profile`;
}

/** Whether this machine's backend is the very one that the profile was made for. */
export function attestationIssue(
  profile: ContainmentProfile,
  { platform, osBuild }: Pick<ContainedLaunchRequest, 'platform' | 'osBuild'>,
  backend: Pick<ContainmentBackend, 'backendId' | 'platform'> | null,
  attestation: ContainmentAttestation | null,
): string | null {
  if (backend === null) {
    const needs = MISSING_PRIMITIVES[platform] ?? 'a supported operating system';
    return `no containment backend on ${platform}; it needs ${needs}`;
  }
  if (backend.backendId !== profile.backendId || backend.platform !== platform) {
    return 'the backend is not the one the profile pins';
  }
  // A null attestation yields undefined here, which differs from the build as well, so a missing
  // audit and one made on another build share this answer.
  if (attestation?.osBuild !== osBuild) return 'the backend audit is missing or stale';
  return attestation.auditDigest === profile.auditDigest ? null : 'the backend audit digest is not the pinned one';
}

/**
 * The place in the list is the descriptor's number, so the order of the first three is fixed and
 * the channel comes after them. An output stream gets a pipe unless the authority says `discard`.
 */
function descriptorTable({ output }: LaunchAuthority, { stdin, gateway }: ContainedLaunchRequest): ContainedStdio {
  return Object.freeze([
    stdin === 'bounded-prompt' ? 'pipe' : 'ignore',
    output.stdout === 'discard' ? 'ignore' : 'pipe',
    output.stderr === 'discard' ? 'ignore' : 'pipe',
    ...(gateway === null ? [] : [gateway.channelFd]),
  ] as const);
}
