/** Joins what an agent reports about a stop with the host's proof of it. Only the proof confirms a cause. */
import {
  isIdeDebugRegressionReceipt,
  type IdeDebugRegressionReceipt,
} from '#contracts/shared/ai-tasks/ide/debug-regression.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { validateIdeDebugReport, type IdeDebugReport } from '../developer/debug/stop/stop-context.ts';

/** Of the hypothesis, beside the two runs of its test. */
const MAX_EVIDENCE = 30;
const PROOF_FIELDS = [
  'hypothesisId',
  'testPath',
  'beforeRunId',
  'afterRunId',
  'before',
  'after',
  'fixArtifactId',
] as const;

export function sameDebugRegressionProof(report: IdeDebugReport, receipt: unknown): boolean {
  const { proof, hypotheses } = report;
  return (
    proof !== undefined &&
    isIdeDebugRegressionReceipt(receipt) &&
    PROOF_FIELDS.every((name) => proof[name] === receipt[name]) &&
    hypotheses.some(({ id, status }) => id === proof.hypothesisId && status === 'confirmed')
  );
}

/** The report with its cause confirmed; null when the proof is about another test or hypothesis. */
export function enrichDebugRegressionReport(
  report: unknown,
  receipt: IdeDebugRegressionReceipt,
): IdeDebugReport | null {
  if (!validateIdeDebugReport(report) || !isIdeDebugRegressionReceipt(receipt)) return null;
  const { hypothesisId, testPath, beforeRunId, afterRunId } = receipt;
  const proposed = report.regression ?? report.proof;
  if (proposed?.hypothesisId !== hypothesisId || proposed.testPath !== testPath) return null;
  const test = (label: string, runId: string) => ({
    kind: 'test',
    label: `${testPath}: ${label}`,
    filePath: testPath,
    runId,
  });
  const { before, after, fixArtifactId } = receipt;
  const completed = {
    ...structuredClone(report),
    proof: { hypothesisId, testPath, beforeRunId, afterRunId, before, after, fixArtifactId },
    hypotheses: structuredClone(report.hypotheses).map((hypothesis) => {
      if (hypothesis.id !== hypothesisId) {
        return hypothesis.status === 'confirmed' ? { ...hypothesis, status: 'checking' } : hypothesis;
      }
      const others = hypothesis.evidence.filter((entry) => !isRecord(entry) || entry['kind'] !== 'test');
      const runs = [test('до исправления падает', beforeRunId), test('после исправления проходит', afterRunId)];
      return { ...hypothesis, status: 'confirmed', evidence: [...others.slice(0, MAX_EVIDENCE), ...runs] };
    }),
  };
  return validateIdeDebugReport(completed) ? completed : null;
}
