/** The sample's task ledger: tasks and attempts are its own, what the host keeps in it stays as it is. */
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import type { Call } from '../client.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/**
 * How many times changeNow reads, edits and publishes before it gives up and throws
 * `ledger_concurrent_owner` itself.
 */
const RETRIES = 20;
/**
 * Counted in string units, as `slice` counts them, not in bytes.
 */
const PIECE = 512 * 1024;

export interface Attempt {
  readonly taskId: string;
  readonly attemptId: string;
  readonly generation: number;
}

/**
 * The document is put together from as many pieces as the host hands out. The digest comes with
 * the first piece and names the state that was read; changeNow gives it back to publish as the
 * expected one.
 */
export async function read(call: Call): Promise<{ document: Loose; digest: string | null }> {
  const first = await call('agents.ledger.read');
  const { digest } = first;
  let { text, cursor } = first;
  while (cursor) {
    const next = await call('agents.ledger.readNext', cursor);
    text += next.text;
    ({ cursor } = next);
  }
  // Stands for a ledger that has no text yet. Its revision 0 becomes 1 with the first change that
  // is published.
  const empty = { schemaVersion: 8, ledgerRevision: 0, records: [], workstreams: [] };
  return { document: text === null ? empty : JSON.parse(text), digest };
}

/**
 * Start, append and commit share the id that the host gives out. The answer to the commit is
 * passed on unjudged, since changeNow decides whether it is worth another try.
 */
async function publish(call: Call, expected: string | null, text: string): Promise<Loose> {
  const { id } = await call('agents.ledger.publishStart', expected);
  let at = 0;
  // The strict comparison leaves the last piece for the commit. A text of 1,200,000 units goes out
  // as two appends of 524,288 and a commit with the remaining 151,424; a text of exactly one piece
  // goes whole with the commit.
  for (; at + PIECE < text.length; at += PIECE)
    await call('agents.ledger.publishAppend', id, text.slice(at, at + PIECE));
  return await call('agents.ledger.publishCommit', id, text.slice(at));
}

/**
 * The end of the queue: the change asked for last, whether it is waiting, running or over.
 */
let last: Promise<unknown> = Promise.resolve();

/** One after another: a plugin has one publication at a time. */
export function change(call: Call, edit: (document: Loose) => void): Promise<void> {
  const run = (): Promise<void> => changeNow(call, edit);
  // `run` is given for both outcomes, so a failed change doesn't stop the ones behind it. Its
  // error reaches the caller who asked for it.
  const changed = last.then(run, run);
  last = changed;
  return changed;
}

/** The host writes into the same ledger, so a change is made anew until nobody was faster. */
async function changeNow(call: Call, edit: (document: Loose) => void): Promise<void> {
  for (let tries = 0; tries < RETRIES; tries += 1) {
    // Read again in each pass, so the edit falls on what the others have written meanwhile. An
    // edit can therefore run several times and must start from the document it is handed, not from
    // an earlier pass.
    const { document, digest } = await read(call);
    edit(document);
    document.ledgerRevision += 1;
    const answer = await publish(call, digest, `${canonicalJson2(document)}\n`);
    if (answer.ok) return;
    // Losing the race is the one refusal that is tried again.
    if (answer.code !== 'ledger_concurrent_owner') throw new Error(answer.code);
  }
  throw new Error('ledger_concurrent_owner');
}

function attemptRow({ taskId, attemptId, generation }: Attempt, runtimeBinding: unknown, startedAt: string): Loose {
  return { id: attemptId, taskId, generation, startedAt, endedAt: null, runtimeBinding, modelBinding: null };
}

export async function addTask(
  call: Call,
  title: string,
  runtimeBinding: unknown,
  workspaceId: string,
  because: object = {},
): Promise<Attempt> {
  const now = new Date().toISOString();
  // The ids are made before the change, so a repeated edit pushes the same task and attempt.
  const taskId = `task-${crypto.randomUUID()}`;
  const attempt = { taskId, attemptId: `attempt-${crypto.randomUUID()}`, generation: 1 };
  const task = {
    ownerPlugin: 'sample.agents',
    kind: 'structured-session',
    workspaceId,
    goalRef: { kind: 'prompt', id: taskId },
    presentation: { title, source: 'user', updatedAt: now },
    origin: null,
    associations: [],
    ...because,
  };
  await change(call, ({ records }) => records.push(newRecord(attempt, runtimeBinding, now, task)));
  return attempt;
}

/** A running task with its first attempt, and nothing that came of it. */
export function newRecord(attempt: Attempt, runtimeBinding: unknown, now: string, task: Loose): Loose {
  const { taskId } = attempt;
  return {
    task: {
      id: taskId,
      state: 'running',
      generation: attempt.generation,
      revision: 0,
      lineage: { rootTaskId: taskId, parentTaskId: null },
      createdAt: now,
      updatedAt: now,
      ...task,
    },
    events: [],
    attempts: [attemptRow(attempt, runtimeBinding, now)],
    contexts: [],
    effects: [],
    verifications: [],
    deliveries: [],
    recovery: { status: 'none', reason: null, observedAt: null },
    measurements: [],
    metricSummary: null,
    metricRevision: 0,
    actionState: null,
    actionReports: [],
    content: [],
    session: null,
    reviews: [],
  };
}

/** A task's next start has a generation of its own. */
export async function addAttempt(call: Call, taskId: string, runtimeBinding: unknown): Promise<Attempt> {
  const now = new Date().toISOString();
  let attempt: Attempt | undefined;
  await change(call, ({ records }) => {
    const { task, attempts } = records.find((entry: Loose) => entry.task.id === taskId);
    // A task with generation 1 goes to 2, and the new attempt carries the 2 as well.
    task.generation += 1;
    task.updatedAt = now;
    // An attempt that has already ended keeps its time.
    for (const earlier of attempts) earlier.endedAt ??= now;
    attempt = { taskId, attemptId: `attempt-${crypto.randomUUID()}`, generation: task.generation };
    attempts.push(attemptRow(attempt, runtimeBinding, now));
  });
  // Set by now, because `change` resolves after at least one run of the edit. After several runs
  // it is the attempt of the last one, which is the one published.
  return attempt!;
}

/** What the task has taken so far, as the host has summed it up. */
export async function figuresOf(call: Call, taskId: string): Promise<Loose> {
  const { document } = await read(call);
  return document.records.find((entry: Loose) => entry.task.id === taskId)?.metricSummary ?? null;
}

export async function workstreamOf(call: Call, taskId: string): Promise<Loose> {
  const { document } = await read(call);
  return document.workstreams.find(({ taskIds }: Loose) => taskIds.includes(taskId));
}
