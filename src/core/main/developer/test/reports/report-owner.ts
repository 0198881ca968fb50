import { mkdtemp, realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import { runAsyncCleanupSequence } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { TestServicePorts } from '../contract.ts';
import { CoverageImportOwner, parseCoverageOffThread } from '../coverage/import-owner.ts';
import { TEST_EXIT_WAIT_MS } from '../limits.ts';
import { TestReportParsing } from './report-parsing.ts';

/** A canonical folder that only this person can enter. */
export async function makePrivateFolder(parent: string, prefix: string): Promise<string> {
  return await realpath(await mkdtemp(path.join(parent, prefix)));
}

export function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 5 });
}

/** Answers false when the process has not been heard to end in time. */
export async function waitForExit(exit: Promise<unknown>): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => late.resolve(false), TEST_EXIT_WAIT_MS);
  return await Promise.race([exit.then(() => true), late.promise]).finally(() => clearTimeout(timer));
}

/** All that one prepared test holds outside its entry. */
export class TestReportOwner {
  readonly directory: string;
  readonly parsing: TestReportParsing;
  readonly coverageImports: CoverageImportOwner;
  /** Ends the run's process, which could otherwise make the directory anew. */
  endProcess: (() => unknown) | undefined;
  #disposal: Promise<void> | undefined;

  constructor(directory: string, ports: Pick<TestServicePorts, 'createReportWorker' | 'createCoverageWorker'>) {
    this.directory = directory;
    this.parsing = new TestReportParsing(ports.createReportWorker);
    this.coverageImports = new CoverageImportOwner((task, signal) =>
      parseCoverageOffThread(task, signal, ports.createCoverageWorker),
    );
  }

  get disposed(): boolean {
    return this.#disposal !== undefined;
  }

  dispose(reason: string): Promise<void> {
    this.#disposal ??= runAsyncCleanupSequence(`Test report cleanup (${reason})`, [
      () => Promise.all([this.parsing.dispose(), this.coverageImports.dispose()]),
      () => this.endProcess?.(),
      () => removeFolder(this.directory),
    ]);
    return this.#disposal;
  }
}
