/** One run of an attempt's agent, from the launch to the changes that it leaves for review. */
import type { ProcessTreeProbe } from '../backends/process-probes.ts';
import type { ContainedLaunchRequest, Enclosure, LaunchAuthority } from '../../../platform/containment/contract.ts';
import type { ContainedAgentLauncher, EndedRun } from '../launch/launcher.ts';
import type { GenerationLayout, WorkspaceSnapshot } from '../snapshot/contract.ts';
import { scanChangeSet } from '../snapshot/scanner.ts';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import { containedFailure, containedSuccess, NO_SUCH_ATTEMPT, snapshotGone, wrongAttemptState } from './answers.ts';
import type { ContainedAnswer, ContainedAttemptRecord, ContainedRunOptions } from './contract.ts';
import { MAX_OUTPUT_BYTES } from './limits.ts';
import type { ContainedStore } from './store.ts';

/**
 * Both streams are captured because they are returned with the answer of the run.
 */
const AUTHORITY: LaunchAuthority = { output: { stdout: 'capture', stderr: 'capture' } };
/**
 * The first descriptor after standard input, output and error, which take 0 to 2.
 */
const CHANNEL_FD = 3;

export const TREE_UNJOINED = 'agent_attempt_tree_unjoined';

export interface RunPorts {
  readonly git: SnapshotGit;
  readonly launcher: Pick<ContainedAgentLauncher, 'run'>;
  readonly tree: ProcessTreeProbe | null;
  readonly platform: NodeJS.Platform;
  /** The release of the operating system at this moment. */
  readonly osBuild: () => string;
}

type Attempt = Pick<ContainedAttemptRecord, 'attemptId' | 'mode' | 'sealedInputs' | 'runtime' | 'originRoot'>;

/** The agent may read the private repository of its copy, and only that. */
export function enclosureOf(attempt: Attempt, layout: GenerationLayout): Enclosure {
  const { attemptId, mode, sealedInputs, runtime } = attempt;
  // In isolated mode the agent may write to its copy, with the repository inside it held
  // read-only. In the other modes the whole workspace is read-only, so no exception within it is
  // needed.
  return {
    workspaceRoot: layout.workspace,
    ephemeralHome: layout.home,
    privateTemp: layout.temp,
    runtimeClosure: runtime.runtimeClosure,
    sealedInputs,
    readOnlyWithin: mode === 'isolated' ? [layout.gitDir] : [],
    readOnlyWorkspace: mode !== 'isolated',
    label: attemptId,
  };
}

export function launchRequestOf(
  { runtime, originRoot }: Attempt,
  enclosure: Enclosure,
  purpose: string,
  { platform, osBuild }: Pick<RunPorts, 'platform' | 'osBuild'>,
): ContainedLaunchRequest {
  const { operationId, runtimeId, executable, argv, operationEnv, deadlineMs, profile } = runtime;
  const { mode, operationIds } = profile.network;
  // Shared by admission and run, so both judge the same request. The system's release is asked for
  // at each call and not taken from the record, which may be older than an update. A channel is
  // opened only for the one network mode that goes through the gateway; otherwise it is null.
  return {
    operationId,
    runtimeId,
    executable,
    argv,
    operationEnv,
    deadlineMs,
    purpose,
    enclosure,
    platform,
    osBuild: osBuild(),
    originWorkspaceRoot: originRoot,
    gateway: mode === 'host-model-gateway-only' ? { channelFd: CHANNEL_FD, operationIds } : null,
    stdin: 'bounded-prompt',
  };
}

/**
 * Takes an admitted attempt through launch, the check for surviving processes and the scan,
 * writing the record at each turn so that a crash leaves a state that recovery knows. Callers must
 * hold the attempt already; nothing here takes the hold.
 */
export class ContainedRuns {
  readonly #store: ContainedStore;
  readonly #ports: RunPorts;

  constructor(store: ContainedStore, ports: RunPorts) {
    this.#store = store;
    this.#ports = ports;
  }

  /** In the attempt's order. */
  async run(attemptId: string, options: ContainedRunOptions): Promise<ContainedAnswer> {
    const { attempts } = this.#store;
    const admitted = await attempts.read(attemptId);
    if (!admitted) return NO_SUCH_ATTEMPT;
    if (admitted.state !== 'admitted') return wrongAttemptState(admitted);
    const snapshot = await this.#store.snapshotOf(admitted);
    if (!snapshot) return snapshotGone(admitted);
    const enclosure = enclosureOf(admitted, snapshot.layout);
    // Follows the last record that was written. As long as it is the very same object as the
    // admitted one, nothing about this run has reached the disk.
    let record = admitted;
    // The label is known before there is a process id, so a crash between the two writes still
    // leaves something to search by.
    const process = { pid: null, label: attemptId };
    const outcome = await this.#ports.launcher.run({
      profile: admitted.runtime.profile,
      authority: AUTHORITY,
      request: launchRequestOf(admitted, enclosure, 'agent-run', this.#ports),
      prompt: options.prompt ?? null,
      maxOutputBytes: options.maxOutputBytes ?? MAX_OUTPUT_BYTES,
      signal: options.signal,
      dispatch: options.dispatch ?? null,
      beforeSpawn: async () => {
        // Written before the process exists. The other way round, a crash could leave an agent
        // running under a record that still says admitted.
        record = await attempts.write({ ...admitted, state: 'running', process });
        await options.beforeSpawn?.();
      },
      onSpawn: async (pid) => {
        record = await attempts.write({ ...record, process: { ...process, pid } });
      },
    });
    if (outcome.kind === 'refused') {
      const { code, detail } = outcome.refusal;
      // A refusal may come before or after the state was set to running. In the second case the
      // admitted record is written back, so the attempt can be run again.
      return containedFailure(code, detail, record === admitted ? admitted : await attempts.write(admitted));
    }
    // Checked before the scan, because a process that still lives could change the files while
    // they are compared or after they were judged.
    const unjoined = await this.settleSurvivors(record, 'a process of the run is still alive');
    if (unjoined) return containedFailure(TREE_UNJOINED, unjoined.outcome!.detail, unjoined);
    const ended = { ...record, process: null };
    if (outcome.kind !== 'ended') {
      // What an agent did outside its rules is not offered for review.
      return await this.end(ended, 'interrupted', outcome.refusal);
    }
    const { termination, exitCode, stdout, stderr } = outcome;
    const reviewed = await this.#scan(ended, snapshot, outcome);
    return containedSuccess(reviewed, { termination, exitCode, stdout, stderr });
  }

  /** Null when no process of the attempt lives. Otherwise it can only be given up. */
  async settleSurvivors(record: ContainedAttemptRecord, detail: string): Promise<ContainedAttemptRecord | null> {
    const { process } = record;
    // No process on the record or no probe both mean no survivors. An id that was never recorded
    // is passed as 0, which leaves the label to find the process.
    const survivors = process ? ((await this.#ports.tree?.survivors(process.pid ?? 0, process.label)) ?? []) : [];
    if (survivors.length === 0) return null;
    // With a process still at work the copy can't be judged, so a discard is all that is offered.
    // The process stays on the record, and the copy is not released.
    return await this.#store.attempts.write({
      ...record,
      state: 'recovery-required',
      recovery: { statuses: [], allowed: ['discard'] },
      outcome: { code: TREE_UNJOINED, detail },
    });
  }

  async #scan(
    record: ContainedAttemptRecord,
    snapshot: WorkspaceSnapshot,
    { termination }: EndedRun,
  ): Promise<ContainedAttemptRecord> {
    const { attempts } = this.#store;
    const { attemptId, changePolicy, mode } = record;
    // The kind becomes part of the code with its dashes turned into underscores: a kind "a-b"
    // gives agent_attempt_a_b. A normal exit gives no outcome, whatever the exit code was.
    const { kind, detail: why } = termination;
    // What an agent had done by then can still be reviewed.
    const outcome = kind === 'exited' ? null : { code: `agent_attempt_${kind.replaceAll('-', '_')}`, detail: why };
    // Outside isolated mode the workspace was read-only, so there is nothing to scan. The change
    // set stays null, and an apply is refused for lack of one.
    if (mode !== 'isolated') return await attempts.write({ ...record, state: 'awaiting-review', outcome });
    const { git, platform } = this.#ports;
    // A scan that throws is given the shape of a refusal without items, so both take the same way
    // below and the attempt doesn't stay in the running state.
    const scan = await scanChangeSet({ snapshot, attemptId, changePolicy, git, platform }).catch((error: unknown) => ({
      ok: false as const,
      code: 'workspace_scan_failed',
      detail: (error as Error).message,
      items: [],
      count: 0,
    }));
    if (scan.ok)
      return await attempts.write({ ...record, state: 'awaiting-review', changeSet: scan.changeSet, outcome });
    const { code, detail, items, count } = scan;
    const rejected = { code, items, count };
    // The reason of the scan takes the place of the one from the run's end. From this state the
    // attempt can only be discarded.
    return await attempts.write({ ...record, state: 'scan-refused', rejected, outcome: { code, detail } });
  }

  /** Ends an attempt for good. Without a code it ended well. */
  async end(
    record: ContainedAttemptRecord,
    state: 'discarded' | 'interrupted',
    why?: { readonly code: string; readonly detail?: string },
  ): Promise<ContainedAnswer> {
    const outcome = why ? { code: why.code, detail: why.detail ?? '' } : null;
    // The record ends first and the copy goes second. A crash between them leaves an ended record
    // whose copy the next start releases; the reverse would leave a live record without its copy.
    const ended = await this.#store.attempts.write({ ...record, state, outcome });
    // The next start finds what can't be removed now.
    await this.#store.release(ended).catch(() => {});
    // With a reason the answer is a failure, even though ending the attempt itself succeeded.
    return outcome ? containedFailure(outcome.code, outcome.detail, ended) : containedSuccess(ended);
  }
}
