/*
 * Parses the first coverage task it is sent and posts the answer back.
 */
import { parentPort } from 'node:worker_threads';
import { type CoverageParseTask, parseCoverage } from './coverage-parser.ts';

parentPort?.once('message', (task: CoverageParseTask) => parentPort?.postMessage(parseCoverage(task)));
