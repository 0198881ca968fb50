import { type ScrubContext, scrubValue } from '../boundary/index.ts';

/** The engine's message of a failed `JSON.parse` quotes the text, which may be a file's. */
const QUOTES_ITS_INPUT = ' is not valid JSON';

/** A copy of an event or breadcrumb that may leave its process, without the client's own bookkeeping. */
export function scrubReport<Report extends object>(report: Report, context: ScrubContext): Report {
  const members = Object.entries(report).filter(([name]) => name !== 'sdkProcessingMetadata');
  return withoutQuotedInput(scrubValue(Object.fromEntries(members), context, 0, new WeakSet())) as Report;
}

/** For a scrubbed value, whose depth is bounded. */
function withoutQuotedInput(value: unknown): unknown {
  if (typeof value === 'string') return value.includes(QUOTES_ITS_INPUT) ? `A text${QUOTES_ITS_INPUT}` : value;
  if (Array.isArray(value)) return value.map(withoutQuotedInput);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withoutQuotedInput(member)]));
}
