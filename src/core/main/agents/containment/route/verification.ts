/** Checks a reviewed tree by running a program on it: in a sandbox without network, in a copy that is thrown away. */
import { createHash, hash } from 'node:crypto';
import type { AgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { materializeVerificationTree } from '../apply/reviewed-tree.ts';
import type { ContainmentProfile, LaunchAuthority } from '../../../platform/containment/contract.ts';
import type { ContainedAgentLauncher, ContainedLaunchOutcome, ContainedTermination } from '../launch/launcher.ts';
import type { GenerationLayout, WorkspaceSnapshot } from '../snapshot/contract.ts';
import { createGeneration, discardGeneration } from '../snapshot/generations.ts';

/**
 * It is one of the digested facts, so another format gives another digest even for the same
 * findings.
 */
export const VERIFICATION_RESULT_FORMAT = 'agent-verification-result@1';

/** A program for a sandbox, and what it may reach. */
export interface ContainedProgram {
  readonly profile: ContainmentProfile;
  readonly operationId: string;
  readonly runtimeId: string;
  /** Host folders that it is started from, read-only. On Linux the first one stands for "/usr". */
  readonly runtimeClosure: readonly string[];
  readonly executable: string;
  readonly argv: readonly string[];
  readonly operationEnv: Readonly<Record<string, string>>;
  readonly deadlineMs: number;
}

/**
 * The two fields added here go to the launcher beside the request, not within it.
 */
export interface ContainedVerifier extends ContainedProgram {
  readonly authority: LaunchAuthority;
  readonly maxOutputBytes: number;
}

/**
 * The verdicts have three sources: the exit code gives `passed` or `failed`, `OUTCOMES` translates
 * endings that were forced, and an outcome that never reached `ended` hands on its own kind.
 */
export type VerificationVerdict =
  | 'passed'
  | 'failed'
  | 'refused'
  | 'denied'
  | 'integrity-failure'
  | 'timed-out'
  | 'cancelled'
  | 'limit-exceeded';

/**
 * An ending listed here outweighs the exit code, and an ending that is missing here is judged by
 * the exit code alone.
 */
const OUTCOMES: Partial<Record<ContainedTermination['kind'], VerificationVerdict>> = {
  deadline: 'timed-out',
  cancelled: 'cancelled',
  'output-limit': 'limit-exceeded',
  quota: 'limit-exceeded',
};

/** What a verifier found, under a digest of all that it says. */
export interface VerificationResult {
  readonly format: string;
  readonly subject: 'change-set' | 'baseline';
  /**
   * Null for a baseline, where there are no changes to name.
   */
  readonly changeSetDigest: string | null;
  readonly baselineCommit: string;
  /**
   * Taken from the manifest, where it covers path, content and kind of each admitted file, so it
   * changes with the files and not only with the patterns.
   */
  readonly readScopeDigest: string;
  readonly outcome: VerificationVerdict;
  /**
   * Null if the program never ran to an end.
   */
  readonly exitCode: number | null;
  /**
   * The code of a refusal. It is null for each run that ended, even one that failed.
   */
  readonly code: string | null;
  /** Of what the program printed. */
  readonly outputDigest: string | null;
  /**
   * Null if the launch stopped before it had a plan; the same holds for `backendId`.
   */
  readonly profileDigest: string | null;
  readonly backendId: string | null;
  /** The copy is certainly gone. */
  readonly generationDiscarded: boolean;
  /**
   * Covers the JSON text of all other fields in the order in which they were put together. Whoever
   * computes it again must keep that order.
   */
  readonly digest: string;
}

export interface VerificationRun {
  readonly verifier: ContainedVerifier;
  /** The directory "generations" of a store. */
  readonly storeRoot: string;
  readonly attemptId: string;
  /** Answers an ISO time. */
  readonly now: () => string;
  readonly snapshot: WorkspaceSnapshot;
  /**
   * Null runs the program on the baseline as it is.
   */
  readonly changeSet: AgentChangeSet | null;
  readonly platform: NodeJS.Platform;
  readonly osBuild: string;
  /** Of the enclosure. */
  readonly label: string;
  readonly originRoot: string;
  readonly launcher: Pick<ContainedAgentLauncher, 'run'>;
  readonly signal?: AbortSignal | undefined;
}

/** Rejects, and leaves nothing behind, when there is no result. */
export async function runVerificationGeneration(run: VerificationRun): Promise<VerificationResult> {
  const { verifier, storeRoot, attemptId, now, snapshot, changeSet } = run;
  // Checked before anything is created, so this refusal has no copy to remove. The request below
  // also relies on it, as it names no gateway.
  if (verifier.profile.network.mode !== 'none') {
    throw Object.assign(new Error('a verifier runs under network none'), { code: 'agent_containment_denied' });
  }
  // Stands before the `try`, because without a receipt there is nothing that `finally` could
  // discard.
  const { layout, receipt } = await createGeneration(storeRoot, 'verification', attemptId, now);
  let outcome: ContainedLaunchOutcome;
  let generationDiscarded = false;
  try {
    // If this or the launch throws, `finally` still discards the copy and the error goes on to the
    // caller, so the lines after it see an `outcome` that is set.
    await materializeVerificationTree(layout, snapshot, changeSet);
    outcome = await launchVerifier(run, layout);
  } finally {
    // A failure to discard must not hide the outcome or an earlier error, so it only becomes
    // `false` and is told in the result.
    generationDiscarded = await discardGeneration(storeRoot, receipt).catch(() => false);
  }
  // The order of the keys is part of the digest: moving a field changes it even when all values
  // stay equal.
  const facts = {
    format: VERIFICATION_RESULT_FORMAT,
    subject: changeSet ? 'change-set' : 'baseline',
    changeSetDigest: changeSet?.digest ?? null,
    baselineCommit: snapshot.baselineCommit,
    readScopeDigest: snapshot.manifest.readScopeDigest,
    ...factsOf(outcome),
    generationDiscarded,
  } as const;
  return Object.freeze({ ...facts, digest: `sha256:${hash('sha256', JSON.stringify(facts), 'hex')}` });
}

async function launchVerifier(run: VerificationRun, layout: GenerationLayout): Promise<ContainedLaunchOutcome> {
  const { verifier, platform, osBuild, label, originRoot, launcher, signal } = run;
  // What is left in `program` is what the request takes over unchanged: the ids, the executable
  // with its arguments and environment, and the deadline. `runtimeClosure` is taken out because it
  // belongs in the enclosure.
  const { profile, authority, maxOutputBytes, runtimeClosure, ...program } = verifier;
  // Workspace, home and temp come from the new layout, while the project's own root is only named
  // beside them. With no prompt, gateway or open stdin, the program has to work from the tree, its
  // arguments and its environment.
  return await launcher.run({
    profile,
    authority,
    request: {
      ...program,
      purpose: 'verification',
      platform,
      osBuild,
      enclosure: {
        workspaceRoot: layout.workspace,
        ephemeralHome: layout.home,
        privateTemp: layout.temp,
        runtimeClosure,
        label,
      },
      originWorkspaceRoot: originRoot,
      gateway: null,
      stdin: 'closed',
    },
    prompt: null,
    maxOutputBytes,
    signal,
    dispatch: null,
  });
}

/** In the order in which the result's digest covers them. */
function factsOf(
  outcome: ContainedLaunchOutcome,
): Pick<VerificationResult, 'outcome' | 'exitCode' | 'code' | 'outputDigest' | 'profileDigest' | 'backendId'> {
  if (outcome.kind !== 'ended') {
    const { kind, refusal } = outcome;
    // Not each of these outcomes has a plan, hence the test with `in`; without one both fields
    // from it become null.
    const plan = 'plan' in outcome ? outcome.plan : null;
    return {
      outcome: kind,
      exitCode: null,
      code: refusal.code,
      outputDigest: null,
      profileDigest: plan?.profileDigest ?? null,
      backendId: plan?.backendId ?? null,
    };
  }
  const { termination, exitCode, stdout, stderr, plan } = outcome;
  // The zero byte marks where stdout ends: `ab` with `c` and `a` with `bc` would otherwise have
  // the same digest.
  const output = createHash('sha256').update(stdout).update('\0').update(stderr).digest('hex');
  // A `deadline` gives `timed-out` even with exit code 0. Where `OUTCOMES` has no entry, 0 gives
  // `passed`, and 1 or null gives `failed`.
  return {
    outcome: OUTCOMES[termination.kind] ?? (exitCode === 0 ? 'passed' : 'failed'),
    exitCode,
    code: null,
    outputDigest: `sha256:${output}`,
    profileDigest: plan.profileDigest,
    backendId: plan.backendId,
  };
}
