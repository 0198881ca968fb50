/** Runs one program in a sandbox: refuses before anything starts, or watches what it started to its very end. */
import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process';
import type { DescriptorAudit } from '../backends/descriptor-audit.ts';
import type { ProcessTreeProbe } from '../backends/process-probes.ts';
import type {
  ContainedLaunchPlan,
  ContainedLaunchRequest,
  ContainedStdio,
  ContainmentBackend,
  ContainmentProfile,
  ContainmentRefusal,
  LaunchAuthority,
} from '../../../platform/containment/contract.ts';
import { withholdDescriptors } from './inherited-descriptors.ts';
import { CONTAINED_MONITOR, type ContainedMonitor } from '../../../platform/containment/limits.ts';
import type { ContainedDispatch } from './model-channel.ts';
import type { ContainmentPolicy } from './policy.ts';
import { containmentProfileDigest } from './profile.ts';
import type { ContainmentQuarantine } from './quarantine.ts';
import { createQuotaWatch } from './quota-watch.ts';
import { containmentTuple, containmentUnavailable, denyLaunch } from './refusals.ts';
import { superviseContained } from './supervision.ts';

export interface ContainedLauncherPorts {
  /**
   * Makes the plan, and names the handle work that a platform needs, which refuses the launch if
   * there is any.
   */
  readonly policy: ContainmentPolicy;
  /** Asked at every launch. */
  readonly backend: () => ContainmentBackend | null;
  readonly quarantine: ContainmentQuarantine;
  /**
   * Null where the system has no probe, which refuses each launch: without it nobody could tell
   * that the whole tree has ended.
   */
  readonly tree: ProcessTreeProbe | null;
  /**
   * Null refuses launches without a model channel too, only with another reason.
   */
  readonly descriptors: DescriptorAudit | null;
  /**
   * Decides how the child is started. Whether handle work is needed goes by the platform of the
   * request instead.
   */
  readonly platform?: NodeJS.Platform;
  readonly spawn?: (file: string, argv: readonly string[], options: SpawnOptions) => ChildProcess;
  readonly monitor?: ContainedMonitor;
}

export interface ContainedLaunchInput {
  readonly profile: ContainmentProfile;
  readonly authority: LaunchAuthority;
  readonly request: ContainedLaunchRequest;
  /** For the standard input. */
  readonly prompt: string | null;
  /** Of both output streams together. */
  readonly maxOutputBytes: number;
  readonly signal?: AbortSignal | undefined;
  /** Answers the program's calls over its model channel. */
  readonly dispatch: ContainedDispatch | null;
  /** Runs right before the start, which waits for it. */
  readonly beforeSpawn?: () => unknown;
  readonly onSpawn?: (pid: number) => unknown;
}

/** What a run was, for whoever reports it. */
export interface ContainedRunSummary {
  readonly backendId: string;
  readonly profileDigest: string;
  readonly purpose: string;
  readonly network: string;
}

/**
 * Says what ended the program. Being stopped at a limit is an ordinary end and not a failure of
 * the sandbox, so `output-limit` comes back in an `EndedRun` like a plain exit.
 */
export interface ContainedTermination {
  readonly kind: 'exited' | 'signalled' | 'deadline' | 'cancelled' | 'output-limit' | 'quota';
  readonly detail: string;
}

export interface EndedRun {
  readonly kind: 'ended';
  readonly plan: ContainedLaunchPlan;
  readonly summary: ContainedRunSummary;
  readonly termination: ContainedTermination;
  /** Null when a signal ended the program. */
  readonly exitCode: number | null;
  readonly stdout: Uint8Array;
  readonly stderr: Uint8Array;
}

/**
 * A refusal carries no plan or summary, because nothing ran. The other kinds carry both, so a
 * reporter can tell what was started.
 */
export type ContainedLaunchOutcome =
  | { readonly kind: 'refused'; readonly refusal: ContainmentRefusal }
  /** It ran, and asked for what it may not have, or its sandbox was found open. */
  | {
      readonly kind: 'denied' | 'integrity-failure';
      readonly plan: ContainedLaunchPlan;
      readonly summary: ContainedRunSummary;
      readonly refusal: ContainmentRefusal;
    }
  | EndedRun;

/** The plan's descriptors as Node starts a child with them. */
export function containedStdio(plan: ContainedStdio): ('pipe' | 'ignore')[] {
  // Whatever isn't a pipe becomes `ignore`, so a standard stream of the host is never handed on.
  const table = plan.slice(0, 3).map((entry) => (entry === 'pipe' ? entry : 'ignore'));
  const channelFd = channelOf(plan);
  if (channelFd === null) return table;
  // Node gives a child its descriptors by position, so the gap up to the channel has to be filled.
  // Channel 3 needs no filler and channel 5 needs two. This counts on a channel number of at least
  // 3, as a smaller one would still end up at index 3.
  while (table.length < channelFd) table.push('ignore');
  return [...table, 'pipe'];
}

/**
 * The channel is the one entry written as a number; null means that the launch has none.
 */
function channelOf(plan: ContainedStdio): number | null {
  return plan.find((entry) => typeof entry === 'number') ?? null;
}

/**
 * Keeps nothing between runs but its ports. `preflight` decides without side effects of its own,
 * `run` decides again, starts the child and leaves it to `superviseContained`, whose answer
 * becomes the outcome.
 */
export class ContainedAgentLauncher {
  readonly #ports: ContainedLauncherPorts;
  readonly #platform: NodeJS.Platform;

  constructor(ports: ContainedLauncherPorts) {
    this.#ports = ports;
    this.#platform = ports.platform ?? process.platform;
  }

  /** The plan that `run` would start, or why it would not. Nothing is started. */
  preflight({
    profile,
    authority,
    request,
    dispatch,
  }: Pick<ContainedLaunchInput, 'profile' | 'authority' | 'request' | 'dispatch'>):
    | ContainedLaunchPlan
    | ContainmentRefusal {
    const { policy, backend, quarantine, tree, descriptors } = this.#ports;
    const { backendId } = profile;
    // The digest is taken from the profile itself, so a quarantined launch is turned away before
    // the backend is asked or a plan is made.
    const key = containmentTuple({ backendId, profileDigest: containmentProfileDigest(profile) }, request);
    const { quarantined, reason } = quarantine.check(key);
    if (quarantined) return containmentUnavailable(`the exact containment tuple is quarantined (${reason})`);
    const plan = policy.plan(profile, authority, request, backend());
    if (!plan.ok) return plan;
    if (policy.handleWork(request.platform).length > 0) {
      return containmentUnavailable(
        'the backend needs handle-time job-object and token work this launcher cannot perform',
      );
    }
    // These checks come after the policy, so a launch that it denies reports that reason first.
    // `run` relies on them for the ports that it passes on as present.
    if (!tree) return containmentUnavailable('this OS offers no way to prove the process tree joined');
    const hasGateway = request.gateway !== null;
    if (hasGateway && !dispatch) return denyLaunch('a model channel with no host dispatcher behind it');
    if (!descriptors) {
      return containmentUnavailable(
        hasGateway
          ? 'the model channel cannot be audited against tool children here'
          : 'the descriptor table of the tree cannot be audited here',
      );
    }
    return plan;
  }

  /** Never rejects: whatever becomes of the program is an outcome. */
  async run(input: ContainedLaunchInput): Promise<ContainedLaunchOutcome> {
    // Decided anew even if the caller has just asked, since the backend and the quarantine may
    // answer differently by now.
    const plan = this.preflight(input);
    if (!plan.ok) return { kind: 'refused', refusal: plan };
    const { profile, request } = input;
    const { tree, descriptors, quarantine, monitor = CONTAINED_MONITOR } = this.#ports;
    const summary = Object.freeze({
      backendId: plan.backendId,
      profileDigest: plan.profileDigest,
      purpose: request.purpose,
      network: profile.network.mode,
    });
    const { enclosure } = request;
    const home = [enclosure.ephemeralHome, enclosure.privateTemp];
    // Measured before the start, so that the program's own writing counts as growth. A read-only
    // workspace is left out, because the program can add nothing to it.
    const quota = await createQuotaWatch(enclosure.readOnlyWorkspace ? home : [enclosure.workspaceRoot, ...home]);
    let child: ChildProcess;
    try {
      // The only wait between the quota and the start. It has to stay ahead of the descriptors,
      // because whatever it opens must be withheld as well.
      await input.beforeSpawn?.();
      // No `await` may come between this and `#start`: other code of the host could open a
      // descriptor in that gap, and the program would inherit it.
      const inherited = withholdDescriptors();
      if (inherited !== null) return { kind: 'refused', refusal: containmentUnavailable(inherited) };
      child = this.#start(plan);
    } catch (error) {
      // A `beforeSpawn` that throws ends up here too. Node tells of a missing program by an
      // `error` event on the child instead, which comes after this block.
      return { kind: 'refused', refusal: containmentUnavailable(`spawn failed: ${String(error)}`) };
    }
    return await superviseContained(
      { input, plan, summary, child, channelFd: channelOf(plan.stdio) },
      { tree: tree!, descriptors: descriptors!, quarantine, quota, monitor },
    );
  }

  /**
   * The child gets the variables of the plan and at most one of the host's, never the whole
   * `process.env`. `shell: false` passes the arguments on uninterpreted, and `detached` makes the
   * child lead its own process group outside Windows, so that the group can be signalled without
   * the host.
   */
  #start({ command, env, hostCwd, stdio }: ContainedLaunchPlan): ChildProcess {
    // Node's `spawn` has a mutable array in its type, hence the copy of the read-only `argv`.
    const start = this.#ports.spawn ?? ((file, argv, options) => spawn(file, [...argv], options));
    const isLinux = this.#platform === 'linux';
    // Without it `systemd-run` finds no service manager. The sandbox takes it away again.
    const runtimeDirectory = isLinux ? process.env['XDG_RUNTIME_DIR'] : undefined;
    return start(command.file, command.argv, {
      cwd: hostCwd,
      env: { ...env, ...(runtimeDirectory && { XDG_RUNTIME_DIR: runtimeDirectory }) },
      stdio: containedStdio(stdio),
      detached: this.#platform !== 'win32',
      windowsHide: true,
      shell: false,
    });
  }
}
