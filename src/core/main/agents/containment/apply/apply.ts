/** Carries a reviewed change set into the person's project. */
import type { ApplyImage, ApplyInput, ApplyJournal, ApplyOperation, ParentReceipt } from './contract.ts';
import { refuseApply, refuseConflict } from './contract.ts';
import { measureOrigin } from '../snapshot/capture.ts';
import { WorkspaceSnapshotError } from '../snapshot/snapshot-errors.ts';
import { APPLY_JOURNAL_FORMAT, writeApplyJournal } from './journal-file.ts';
import { JOURNALED_STEPS } from './limits.ts';
import { applyOperations, flushImages, ownershipOf, runOperation } from './operations.ts';
import { validateApplyPublication } from './publication.ts';
import { matchesImage, observeTarget, type ObservedTarget, originTarget, parentOf, presentImage } from './targets.ts';
import { applyTemporaryName } from './temporary-names.ts';

/** Proves that the project still is what the attempt was admitted for. */
export async function recheckAdmittedState({
  capture,
  snapshot,
}: Pick<ApplyInput, 'capture' | 'snapshot'>): Promise<void> {
  // Only a snapshot error means that the project has changed. Anything else is passed on as it
  // came, so that a fault isn't reported as a stale input.
  const current = await measureOrigin(capture).catch((error: unknown) => {
    if (!(error instanceof WorkspaceSnapshotError)) throw error;
    return refuseApply('workspace_input_stale', `the origin can no longer be measured: ${error.code}`);
  });
  const { repositoryStateDigest, readScopeDigest } = snapshot.manifest;
  if (current.repositoryStateDigest !== repositoryStateDigest) {
    refuseApply('workspace_input_stale', 'the origin repository state changed since admission');
  }
  if (current.readScopeDigest !== readScopeDigest) {
    refuseApply('workspace_input_stale', 'an admitted input of the origin changed since admission');
  }
}

/**
 * Applies the changes, one file at a time. When it fails after the first of them, the journal tells what is done, and
 * what can be done about it.
 */
export async function applyChangeSet(input: ApplyInput): Promise<ApplyJournal> {
  const { originRoot, snapshot, changeSet, journalFile, attemptId, key, publication, beforeCommit } = input;
  const isPublishing = publication !== undefined;
  // The type asks for both or neither, but a cast gets round it. This runs before anything is read
  // or written.
  if (isPublishing !== (beforeCommit !== undefined) || (isPublishing && !validateApplyPublication(publication))) {
    refuseApply('workspace_apply_failed', 'the metadata publication receipt is invalid');
  }
  await recheckAdmittedState(input);
  // Both this and the check above can refuse, and they come before the journal is written, so a
  // refusal leaves neither a journal nor a change.
  const operations = await reviewedOperations(input);
  await flushImages(snapshot, operations);
  const run = new JournaledRun(originRoot, snapshot, journalFile, {
    format: APPLY_JOURNAL_FORMAT,
    attemptId,
    key,
    changeSetDigest: changeSet.digest,
    operations,
    completed: 0,
    state: 'intent',
    ...(isPublishing && { publication }),
  });
  // The intent, with all steps and their temporary names, is on file before the first step runs.
  await run.write({});
  await run.forward(operations.keys(), once(input.beforeMutation), input.afterStep);
  if (beforeCommit) {
    // Written before the commit is tried. If that throws or the process dies, the journal shows
    // that the outcome must be looked up first.
    await run.write({ state: 'publishing' });
    await beforeCommit();
  }
  return await run.write({ state: 'applied' });
}

function once(call: (() => unknown) | undefined): () => Promise<void> {
  let isCalled = false;
  return async () => {
    if (isCalled) return;
    // Set before the call, so that a call that fails isn't made again.
    isCalled = true;
    await call?.();
  };
}

/** The steps with all that their way back needs, once every target has its reviewed image. */
async function reviewedOperations({ originRoot, changeSet }: ApplyInput): Promise<readonly ApplyOperation[]> {
  const found = new Map<string, ObservedTarget>();
  const operations = applyOperations(changeSet);
  const changing = new Set(operations.map(({ path: name }) => name));
  for (const { path: name, before } of operations) {
    // What the steps before it take out of its way, or the directory that it makes.
    if (before === null && (await presentImage(originRoot, name, changing)) === null) continue;
    // A path with no file before gets here only when something was found in its place, and is then
    // compared like the rest.
    const observed = await reviewedTarget(originRoot, name, before);
    found.set(name, observed);
  }
  // Maps each path to where its content came from: new/deep/b.ts to old/b.ts for a move, and a
  // path to itself otherwise.
  const sources = new Map(changeSet.entries.map((entry) => [entry.path, entry.from ?? entry.path]));
  return operations.map((operation) => {
    const { path: name, action } = operation;
    // A written file takes its access from its source, so a moved file keeps the 640 of old/b.ts.
    // A removal looks at its own path. A new file has no source and gets no access.
    const source = found.get(action === 'write' ? (sources.get(name) ?? name) : name);
    const access = source && ownershipOf(source);
    // Chosen here and not at the step, so that a sweep after a crash can find them in the journal.
    const temporary = { forward: applyTemporaryName(name), rollback: applyTemporaryName(name) };
    return { ...operation, temporary, ...(access && { access }) };
  });
}

async function reviewedTarget(root: string, name: string, before: ApplyImage): Promise<ObservedTarget> {
  const observed = await observeTarget(await originTarget(root, name, false));
  if (!matchesImage(observed.image, before)) refuseConflict(`${name} is not the reviewed preimage`);
  return observed;
}

/** Runs steps forward and keeps their journal. */
export class JournaledRun {
  readonly #root: string;
  readonly #snapshot: ApplyInput['snapshot'];
  readonly #file: string;
  #journal: ApplyJournal;

  constructor(root: string, snapshot: ApplyInput['snapshot'], file: string, journal: ApplyJournal) {
    this.#root = root;
    this.#snapshot = snapshot;
    this.#file = file;
    this.#journal = journal;
  }

  /**
   * Merges the change into the journal and writes it whole; an empty change writes it as it
   * stands.
   */
  async write(change: Partial<ApplyJournal>): Promise<ApplyJournal> {
    this.#journal = { ...this.#journal, ...change };
    return await writeApplyJournal(this.#file, this.#journal);
  }

  async forward(
    indexes: Iterable<number>,
    beforeMutation?: () => unknown,
    afterStep?: (index: number) => unknown,
  ): Promise<void> {
    // The number of steps that share one write. If JOURNALED_STEPS were 100, 210 steps would give
    // ceil(2.1) = 3, with writes after steps 3, 6 and so on.
    const stride = Math.ceil(this.#journal.operations.length / JOURNALED_STEPS);
    for (const index of indexes) {
      // Read anew for each step, because a pin made by an earlier one may have added its parent.
      const operation = this.#journal.operations[index]!;
      const pin = (parent: ParentReceipt): Promise<void> => this.#pin(index, parent, stride);
      await runOperation(this.#root, this.#snapshot, operation, true, beforeMutation, pin);
      // The last step is written even when it doesn't fill a stride.
      if ((index + 1) % stride === 0 || index + 1 === this.#journal.operations.length)
        await this.write({ completed: index + 1, state: 'applying' });
      await afterStep?.(index);
    }
  }

  /** Also pins the directories of the next steps that share a write of the journal. */
  async #pin(first: number, parent: ParentReceipt, stride: number): Promise<void> {
    const operations = [...this.#journal.operations];
    operations[first] = { ...operations[first]!, parent };
    // With a stride of 3 and a first step of 3 this covers steps 4 and 5, and it stops at the end
    // of the list.
    for (let index = first + 1; index < Math.min(first + stride, operations.length); index += 1) {
      const operation = operations[index]!;
      // A directory that can't be reached yet, perhaps because an earlier step makes it, is left
      // for the step itself to pin.
      const target = await originTarget(this.#root, operation.path, false).catch(() => null);
      const next = target === null ? null : parentOf(target);
      // A parent that is already on record stays, since recovery compares the disk with it.
      if (next && !operation.parent) operations[index] = { ...operation, parent: next };
    }
    await this.write({ operations });
  }
}
