/*
 * Parses one test report off the caller's thread and posts the result back.
 */
import { parentPort } from 'node:worker_threads';
import { parseTestReport } from './parse-report.ts';
import type { TestReportParseTask } from './parse-task.ts';

parentPort?.once('message', (task: TestReportParseTask) => parentPort?.postMessage(parseTestReport(task)));
