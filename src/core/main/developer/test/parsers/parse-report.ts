/*
 * Chooses a reader by the payload's kind and the runner, and passes the run it returns to
 * `resultOf`, which builds the final tree. The readers and `resultOf` throw on input they can't
 * use, and the one catch here turns that into `{ ok: false }`, so the caller gets an answer
 * without a reason.
 */
import { readGoReport } from './go-report.ts';
import { readJestReport } from './jest-report.ts';
import type { ReportedRun, ReportParserAnswer, TestReportParseTask } from './parse-task.ts';
import { readPlaywrightReport } from './playwright-report.ts';
import { resultOf } from './result-tree.ts';
import { readJUnitReports, readTrxReports } from './xml-reports.ts';

function readReport(task: TestReportParseTask): ReportedRun {
  const { payload, ref } = task;
  const decoder = new TextDecoder();
  if (payload.kind === 'xml') {
    const texts = payload.fragments.map((fragment) => decoder.decode(fragment));
    return (payload.format === 'trx' ? readTrxReports : readJUnitReports)(texts, task);
  }
  const text = decoder.decode(payload.bytes);
  if (ref.runner === 'go-test') return readGoReport(text, task);
  if (ref.runner === 'vitest' || ref.runner === 'jest') return readJestReport(text, task);
  // Bytes from a runner not named above are read as a single JUnit report.
  return ref.runner === 'playwright' ? readPlaywrightReport(text, task) : readJUnitReports([text], task);
}

/** For the parser's thread: a large report would hold the host's loop. */
export function parseTestReport(task: TestReportParseTask): ReportParserAnswer {
  try {
    const run = readReport(task);
    return { ok: true, data: { result: resultOf(run, task), attachments: run.attachments ?? [] } };
  } catch {
    return { ok: false };
  }
}
