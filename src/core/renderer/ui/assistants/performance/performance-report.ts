import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { distinct, listOf, optional, shape, text, wholeNumber, type Tested } from '#contracts/shared/records/shapes.ts';

const REPORT_BYTES = 64 * 1024;

const hasForm = shape({
  explanation: text(1, 16_384),
  /** Rows of the whole profile. */
  frameIndexes: distinct(listOf(wholeNumber(), 0, 64)),
  /** Objects of the heap by which it has grown. */
  retainingNodeIds: distinct(listOf(wholeNumber(), 0, 64)),
  /** What could be tried. */
  suggestions: optional(listOf(text(1, 2048), 0, 16)),
});
export type PerformanceAssistantReport = Tested<typeof hasForm>;

/** What an agent says of a profile. It may point only at what it was sent. */
export function isPerformanceAssistantReport(value: unknown): value is PerformanceAssistantReport {
  return validateAgentActionGraph(value, REPORT_BYTES) && hasForm(value);
}
