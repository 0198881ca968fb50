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

interface Batch {
  readonly paths: string[];
  readonly texts: string[];
  units: number;
}

/**
 * Works out the edits that replace every match in these files, as a person sees them now. A file that
 * can't be read is left out; it stays as it is.
 */
export async function collectReplacements(
  createWorker: CreateWorker,
  paths: readonly string[],
  rules: ReplacementRules,
  readText: (path: string) => Promise<string | null>,
  signal: AbortSignal,
): Promise<FileTextEdits[]> {
  const found: FileTextEdits[] = [];
  let batch = emptyBatch();
  const finish = async (): Promise<void> => {
    if (batch.paths.length > 0) found.push(...(await replaceBatch(createWorker, batch, rules, signal)));
    batch = emptyBatch();
  };
  for (let at = 0; at < paths.length; at += READS_AT_ONCE) {
    const group = paths.slice(at, at + READS_AT_ONCE);
    const texts = await Promise.all(group.map(readText));
    signal.throwIfAborted();
    for (const [index, text] of texts.entries()) {
      if (text === null) continue;
      batch.paths.push(group[index]!);
      batch.texts.push(text);
      batch.units += text.length;
      if (batch.units >= REPLACEMENT_BATCH_UNITS) await finish();
    }
  }
  await finish();
  return found;
}

function emptyBatch(): Batch {
  return { paths: [], texts: [], units: 0 };
}

async function replaceBatch(
  createWorker: CreateWorker,
  { paths, texts }: Batch,
  rules: ReplacementRules,
  signal: AbortSignal,
): Promise<FileTextEdits[]> {
  const job: ReplacementJob = { texts: texts.join(''), lengths: texts.map((text) => text.length), rules };
  const stop = AbortSignal.any([signal, AbortSignal.timeout(EXPRESSION_TIMEOUT_MS)]);
  const reply = (await runWorkerJob(createWorker, { ...job }, stop)) as
    | { readonly ok: true; readonly edits: readonly TextEdit[][] }
    | { readonly ok: false; readonly error: string };
  if (!reply.ok) throw new Error(reply.error);
  return paths
    .map((filePath, index) => ({ filePath, edits: reply.edits[index] ?? [] }))
    .filter(({ edits }) => edits.length > 0);
}
