/*
 * Collects the edits for a list of files by reading their texts in groups and handing them to a
 * worker in batches. Texts gather in a batch until it reaches a size limit; then a worker answers
 * with one result for each text, in the same order. That order is what ties an answer back to its
 * path. An abort, a timeout or a worker error rejects the whole collection, and no partial result
 * is returned.
 */
import type { FileTextEdits, TextEdit } from '#core/shared/text/text-edits.ts';
import { runWorkerJob, type CreateWorker } from '../jobs/worker-job.ts';
import { READS_AT_ONCE, REPLACEMENT_BATCH_UNITS, EXPRESSION_TIMEOUT_MS } from './limits.ts';
import type { ReplacementRules } from './replacement-edits.ts';

/** Texts of several files as one, which a worker cuts again by their lengths. */
export interface ReplacementJob {
  readonly texts: string;
  readonly lengths: readonly number[];
  readonly rules: ReplacementRules;
}

/**
 * A file without anything to change appears in neither list.
 */
export interface CollectedReplacements {
  readonly edits: readonly FileTextEdits[];
  /** Files that stay as they are: they can't be read, or would grow too large to be written. */
  readonly leftOut: readonly string[];
}

interface Batch {
  readonly paths: string[];
  readonly texts: string[];
  /**
   * Sum of the text lengths, in UTF-16 code units.
   */
  units: number;
}

/** Works out the edits that replace every match in these files, as a person sees them now. */
export async function collectReplacements(
  createWorker: CreateWorker,
  paths: readonly string[],
  rules: ReplacementRules,
  readText: (path: string) => Promise<string | null>,
  signal: AbortSignal,
): Promise<CollectedReplacements> {
  const edits: FileTextEdits[] = [];
  const leftOut: string[] = [];
  let batch = emptyBatch();
  // For each text, null means the file is left out, an empty list means nothing to change, and
  // anything else is kept as its edits.
  const finish = async (): Promise<void> => {
    const found = batch.paths.length > 0 ? await replaceBatch(createWorker, batch, rules, signal) : [];
    for (const [index, filePath] of batch.paths.entries()) {
      const edited = found[index];
      if (!edited) leftOut.push(filePath);
      else if (edited.length > 0) edits.push({ filePath, edits: edited });
    }
    batch = emptyBatch();
  };
  for (let at = 0; at < paths.length; at += READS_AT_ONCE) {
    const group = paths.slice(at, at + READS_AT_ONCE);
    const texts = await Promise.all(group.map(readText));
    // The reads are not given the signal, so an abort during them is noticed here.
    signal.throwIfAborted();
    for (const [index, text] of texts.entries()) {
      if (text === null) {
        leftOut.push(group[index]!);
        continue;
      }
      batch.paths.push(group[index]!);
      batch.texts.push(text);
      batch.units += text.length;
      // Checked after adding, so a batch can pass the limit by its last text, and one huge file
      // still gets through.
      if (batch.units >= REPLACEMENT_BATCH_UNITS) await finish();
    }
  }
  // Sends the rest that never reached the limit. An empty batch starts no worker.
  await finish();
  return { edits, leftOut };
}

function emptyBatch(): Batch {
  return { paths: [], texts: [], units: 0 };
}

async function replaceBatch(
  createWorker: CreateWorker,
  { texts }: Batch,
  rules: ReplacementRules,
  signal: AbortSignal,
): Promise<readonly (readonly TextEdit[] | null)[]> {
  // The texts "ab" and "c" travel as "abc" with lengths 2 and 1.
  const job: ReplacementJob = { texts: texts.join(''), lengths: texts.map((text) => text.length), rules };
  // The time limit starts anew for each batch.
  const stop = AbortSignal.any([signal, AbortSignal.timeout(EXPRESSION_TIMEOUT_MS)]);
  const reply = (await runWorkerJob(createWorker, { ...job }, stop)) as
    | { readonly ok: true; readonly edits: readonly (readonly TextEdit[] | null)[] }
    | { readonly ok: false; readonly error: string };
  if (!reply.ok) throw new Error(reply.error);
  return reply.edits;
}
