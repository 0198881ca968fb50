/** The three places where a run leaves its report. None gives a part of one. */
import { realpathSync } from 'node:fs';
import { opendir } from 'node:fs/promises';
import path from 'node:path';
import type { TestReportFormat } from '#contracts/shared/developer/test/runs.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import type { Authorize, ReadControl } from '../../../filesystem/reads/read-control.ts';
import { isInsideFsPath, isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { isReportBudget } from '../adapters/plan-parts.ts';
import { XML_CAPTURE_LIMITS } from '../limits.ts';

/**
 * One fragment for each report file, in the order in which the folders were walked.
 */
export interface XmlReports {
  readonly kind: 'xml';
  readonly format: 'trx' | 'junit';
  readonly fragments: readonly Uint8Array[];
}

export type ReportRead =
  | { readonly kind: 'ok'; readonly bytes: Uint8Array }
  | { readonly kind: 'limited'; readonly maxBytes: number }
  | XmlReports;

export type ReportSource = BoundedReportStream | ArtifactReportSource;

/** Admits what really lies below a canonical directory. */
export function confinedTo(base: string): Authorize {
  // Links are resolved before the comparison: with base /r, a link /r/a.xml to /etc/x becomes
  // /etc/x and is refused. The base is compared as given, so it must be canonical already, and the
  // base itself is refused too.
  return (target) => {
    const real = realpathSync.native(target);
    if (!isInsideFsPath(real, base) || isSameFsPath(real, base)) throw new Error('report path escaped');
    return real;
  };
}

/**
 * Gathers a report from standard output, whole or not at all. Once the limit is passed, everything
 * kept so far is dropped and later chunks are turned away.
 */
export class BoundedReportStream {
  readonly kind = 'stream';
  readonly source = 'stdout';
  readonly format: TestReportFormat;
  readonly maxBytes: number;
  #chunks: Uint8Array[] = [];
  #bytes = 0;
  #overflowed = false;
  #finished = false;

  constructor(format: TestReportFormat, maxBytes: number) {
    this.format = format;
    this.maxBytes = maxBytes;
  }

  get limited(): boolean {
    return this.#overflowed;
  }

  get finished(): boolean {
    return this.#finished;
  }

  get bufferedBytes(): number {
    return this.#bytes;
  }

  /** Answers whether the chunk was kept. */
  write(chunk: string | Uint8Array): boolean {
    if (this.#finished) throw new Error('test report stream is already finished');
    if (this.#overflowed) return false;
    // Text is counted as UTF-8 bytes, so "é" costs 2. A byte chunk is kept as it is, not copied,
    // so its giver must not write over it before finish.
    const bytes = typeof chunk === 'string' ? Buffer.from(chunk) : chunk;
    this.#chunks.push(bytes);
    this.#bytes += bytes.byteLength;
    // Exactly maxBytes still fits. With a limit of 10, chunks of 6 and 5 bytes make 11: the first
    // is kept and answers true, the second drops both and answers false.
    this.#overflowed = this.#bytes > this.maxBytes;
    if (this.#overflowed) this.#drop();
    return !this.#overflowed;
  }

  finish(): ReportRead {
    this.#finished = true;
    return this.#overflowed
      ? { kind: 'limited', maxBytes: this.maxBytes }
      : { kind: 'ok', bytes: Buffer.concat(this.#chunks) };
  }

  /**
   * Also marks the stream finished, so a later write throws; callers look at finished first.
   */
  dispose(): void {
    this.#finished = true;
    this.#drop();
  }

  #drop(): void {
    this.#chunks = [];
    this.#bytes = 0;
  }
}

export class ArtifactReportSource {
  readonly kind = 'artifact';
  readonly path: string;
  readonly #maxBytes: number;

  constructor(file: string, maxBytes: number) {
    this.path = file;
    this.#maxBytes = maxBytes;
  }

  async read(control: ReadControl): Promise<ReportRead> {
    try {
      // The report may not be a link that leads out of its own folder.
      const authorize = confinedTo(path.dirname(this.path));
      const { bytes } = await readAuthorizedFileBounded(this.path, authorize, this.#maxBytes, control);
      return { kind: 'ok', bytes };
    } catch (error) {
      // Only a file that is too big becomes an answer. A missing or refused file still rejects.
      if (errorCode(error) === 'EFBIG') return { kind: 'limited', maxBytes: this.#maxBytes };
      throw error;
    }
  }
}

export interface CaptureOptions {
  readonly authorize?: Authorize;
  /** What a report's name ends in, before ".xml". */
  readonly suffix?: string;
  /** A report written before this time fails the capture. */
  readonly since?: number;
}

async function captureXmlReports(
  directory: string,
  maxBytes: number,
  trx: boolean,
  { authorize = (target) => target, suffix = '', since = -Infinity }: CaptureOptions,
  control: ReadControl,
): Promise<Uint8Array[]> {
  if (!isReportBudget(maxBytes)) throw new Error('invalid report byte budget');
  const limits = trx ? XML_CAPTURE_LIMITS.trx : XML_CAPTURE_LIMITS.junit;
  const ending = trx ? '.trx' : `${suffix}.xml`;
  // The real path is taken once, here, because confinedTo compares against it without resolving it
  // again.
  const base = realpathSync.native(authorize(directory));
  const confine = confinedTo(base);
  const fragments: Uint8Array[] = [];
  let entries = 0;
  // What is left for all files together: of 100 bytes, a first report of 60 leaves 40 for the
  // rest. A file over the remainder fails the whole capture, so no partial set comes back.
  let budget = maxBytes;

  async function capture(file: string): Promise<void> {
    const { bytes, stat } = await readAuthorizedFileBounded(
      file,
      (target) => confine(authorize(target)),
      budget,
      control,
    );
    if (stat.mtimeMs < since) throw new Error('test report is stale');
    budget -= bytes.byteLength;
    fragments.push(bytes);
  }

  async function walk(folder: string, level: number): Promise<void> {
    // The base is level 0, so a depth limit of 2 admits folders two levels below it.
    if (level > limits.depth) throw new Error('report depth exceeded');
    control.assertCurrent();
    for await (const entry of await opendir(folder)) {
      control.assertCurrent();
      // Counts whatever a folder holds, not just reports, and does so over the whole tree.
      entries += 1;
      if (entries > limits.entries) throw new Error('report entry limit exceeded');
      if (entry.isSymbolicLink()) throw new Error('report symlink refused');
      // Each folder and file is awaited in turn, because the walk shares one budget and one entry
      // count.
      if (entry.isDirectory()) await walk(path.join(folder, entry.name), level + 1);
      else if (entry.isFile() && entry.name.endsWith(ending)) await capture(path.join(folder, entry.name));
    }
  }

  await walk(base, 0);
  control.assertCurrent();
  // A run that left nothing is an error, so it cannot pass for a run with zero tests.
  if (fragments.length === 0) throw new Error('no machine test report');
  return fragments;
}

export async function readTrxDirectory(directory: string, maxBytes: number, control: ReadControl): Promise<XmlReports> {
  return { kind: 'xml', format: 'trx', fragments: await captureXmlReports(directory, maxBytes, true, {}, control) };
}

export async function readJUnitDirectory(
  directory: string,
  maxBytes: number,
  options: CaptureOptions,
  control: ReadControl,
): Promise<XmlReports> {
  return {
    kind: 'xml',
    format: 'junit',
    fragments: await captureXmlReports(directory, maxBytes, false, options, control),
  };
}
