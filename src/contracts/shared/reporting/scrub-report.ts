import { type ScrubContext, scrubValue } from '../boundary/index.ts';

/** A copy of an event or breadcrumb that may leave its process, without the client's own bookkeeping. */
export function scrubReport<Report extends object>(report: Report, context: ScrubContext): Report {
  const members = Object.entries(report).filter(([name]) => name !== 'sdkProcessingMetadata');
  return scrubValue(Object.fromEntries(members), context, 0, new WeakSet()) as Report;
}
