/*
 * Does one index task: writes where rows are given, otherwise reads, and posts the outcome.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { readIndex, writeIndex } from './index-document.ts';
import type { IndexTask } from './index-storage.ts';

const { place, rows } = workerData as IndexTask;
parentPort?.postMessage(rows ? await writeIndex(place, rows) : readIndex(place));
