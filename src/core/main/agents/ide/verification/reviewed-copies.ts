import type { IdeBenchmarkVerification } from '#contracts/shared/ai-tasks/ide/benchmark.ts';
import type {
  AgentWorkspaceLeases,
  LeaseOwner,
  VerificationCopy,
  VerificationSubject,
} from '../../workspace/contract.ts';

export type GenerationProof = IdeBenchmarkVerification['generationProofs'][number];

/** What was reviewed, as it was when the check began. */
export interface ReviewedAttempt {
  readonly leases: Pick<AgentWorkspaceLeases, 'verificationCopy'>;
  readonly owner: LeaseOwner;
  readonly leaseId: string;
  readonly originRoot: string;
  readonly taskId: string;
  readonly attemptId: string;
  /** Of the reviewed change; null for a check that needs none. */
  readonly artifactDigest: string | null;
  readonly signal: AbortSignal;
  /** Throws once the check is no longer current. */
  readonly current: () => void;
}

/** The copies of one check. All are of one and the same review, and each leaves a proof of what it was. */
export class ReviewedCopies {
  readonly attempt: ReviewedAttempt;
  readonly proofs: GenerationProof[] = [];
  #reviewRevision: number | undefined;
  #candidateDigest: string | null | undefined;

  constructor(attempt: ReviewedAttempt) {
    this.attempt = attempt;
  }

  /** Whoever opens a copy releases it. */
  async open(subject: VerificationSubject): Promise<VerificationCopy> {
    const { leases, owner, leaseId, current } = this.attempt;
    current();
    const answer = await leases.verificationCopy(owner, leaseId, subject);
    try {
      current();
      if (!answer.ok) throw new Error(answer.code);
      this.#check(answer.value.report, subject);
    } catch (error) {
      if (answer.ok) await answer.value.release();
      throw error;
    }
    const { generationId, digest, treeDigest } = answer.value.report;
    this.proofs.push({ generationId, digest, treeDigest, subject });
    return answer.value;
  }

  /** Works on a copy that is gone afterwards. */
  async with<Value>(subject: VerificationSubject, work: (copy: VerificationCopy) => Promise<Value>): Promise<Value> {
    const copy = await this.open(subject);
    try {
      return await work(copy);
    } finally {
      await copy.release();
    }
  }

  #check(report: VerificationCopy['report'], subject: VerificationSubject): void {
    const { taskId, attemptId, artifactDigest } = this.attempt;
    if (report.taskId !== taskId || report.attemptId !== attemptId) throw new Error('ide_performance_receipt_mismatch');
    const { reviewRevision, changeSetDigest } = report;
    this.#reviewRevision ??= reviewRevision;
    if (subject === 'candidate') this.#candidateDigest ??= changeSetDigest;
    const isOfReview =
      reviewRevision === this.#reviewRevision &&
      (subject === 'baseline' || (changeSetDigest === artifactDigest && changeSetDigest === this.#candidateDigest));
    if (!isOfReview) throw new Error('ide_performance_review_changed');
  }
}
