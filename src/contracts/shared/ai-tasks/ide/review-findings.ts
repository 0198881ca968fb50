/** What an agent found fault with in the code, as part of its report. */
import { isIntelligenceRange } from '../../intelligence/code-facts.ts';
import { isRecord } from '../../records/members.ts';
import { distinct, having, listOf, oneOf, shape, text, type Tested } from '../../records/shapes.ts';
import { validateAgentActionGraph } from '../graph.ts';

const REPORT_BYTES = 65_536;

const isFindingPath = having(
  text(1, 1024),
  (path) => !/[\\:]/.test(path) && path.split('/').every((part) => !['', '.', '..'].includes(part)),
);

const hasFindingsForm = shape({
  schemaVersion: oneOf(1),
  findings: distinct(
    listOf(
      shape({
        id: text(1, 128),
        file: isFindingPath,
        range: isIntelligenceRange,
        severity: oneOf('critical', 'warning', 'info'),
        summary: text(1, 2048),
        sourceIds: listOf(text(1, 256), 1, 16),
      }),
      0,
      100,
    ),
    ({ id }) => id,
  ),
});
export type IdeReviewFindings = Tested<typeof hasFindingsForm>;

export function isIdeReviewFindings(value: unknown): value is IdeReviewFindings {
  return validateAgentActionGraph(value, REPORT_BYTES) && hasFindingsForm(value);
}

export interface SplitIdeReport {
  readonly value: unknown;
  readonly reviewFindings: IdeReviewFindings | null;
}

/** A report without its findings, and these. Null for a report that is too large, or whose findings are malformed. */
export function splitIdeReviewFindings(value: unknown): SplitIdeReport | null {
  if (!validateAgentActionGraph(value, REPORT_BYTES)) return null;
  if (!isRecord(value) || !Object.hasOwn(value, 'reviewFindings')) return { value, reviewFindings: null };
  const { reviewFindings, ...rest } = value;
  return isIdeReviewFindings(reviewFindings) ? { value: rest, reviewFindings } : null;
}
