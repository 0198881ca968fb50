/** Carries the person's decisions on turns into their files, so that files and review records never drift apart. */
import { randomUUID } from 'node:crypto';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import type { AgentChange } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { AgentReviewGroup, ReviewFileImage } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { HistoryImage } from '../../../workspace/history/history-image.ts';
import { applyChangeSet } from '../../containment/apply/apply.ts';
import { type ApplyInput, refuseConflict } from '../../containment/apply/contract.ts';
import type { ApplyPublication } from '../../containment/apply/publication.ts';
import { settleSessionApply } from '../../containment/apply/session-settlement.ts';
import { retireApplyJournal } from '../../containment/apply/recovery.ts';
import { presentImage } from '../../containment/apply/targets.ts';
import { BlobBatch } from '../../containment/snapshot/blob-store.ts';
import { capturedImage } from '../../containment/snapshot/captured-image.ts';
import { measureOrigin } from '../../containment/snapshot/capture.ts';
import { sealChangeSet } from '../../containment/snapshot/changes.ts';
import { checkContent, type ContentCurrency } from '../../content/currency.ts';
import { hydrateSnapshot, type SnapshotImages } from './baseline.ts';
import {
  type ComparedWorkspace,
  reviewError,
  type ReviewLedger,
  type TurnIdentity,
  turnIdentityOf,
  type TurnWorkspace,
} from './contract.ts';
import { effectiveReviewAfter, proposedImage, sameImage, textWithout } from './effective-image.ts';
import { type ElementDecisionInput, type ElementReviewResult, reconstructElementReview } from './element-review.ts';
import { wholeFileHunk } from './hunks.ts';
import { resolveReviewPublication, reviewPublication } from './publication.ts';
import { withSessionReviewLock } from './review-lock.ts';
import type { SessionTurnChanges } from './turn-changes.ts';
import { filePathIn, isPresent, presentCapture } from './workspace-state.ts';

export interface CheckpointPorts {
  readonly turns: Pick<SessionTurnChanges, 'documentAsync' | 'currencyOf' | 'rebase'>;
  readonly ledger: ReviewLedger;
  readonly history: { pushImage(filePath: string, image: HistoryImage): Promise<unknown> };
  readonly workspace: (identity: TurnIdentity) => Promise<TurnWorkspace>;
  /**
   * Returns nothing, so it can stop an operation only by throwing. That is why it is asked again
   * after waits, when the identity may no longer hold.
   */
  readonly current: (identity: TurnIdentity) => void;
  /** Absolute, in a directory that exists. */
  readonly journalFile: (group: AgentReviewGroup, key: string) => string;
  /** Has the workspace's lease stand still meanwhile, and settle what a crash leaves. */
  readonly transaction?: (group: AgentReviewGroup, input: ApplyInput, work: () => Promise<void>) => Promise<void>;
  readonly afterApplyStep?: (index: number) => unknown;
}

/**
 * A selection without hunk ids leaves its file alone.
 */
export interface HunkSelection {
  readonly path: string;
  readonly hunkIds: readonly string[];
}

/** Which files go back, and which of them are no longer what the reviews say. */
export interface CheckpointPreview {
  /**
   * Names the preview for a later restore by the same identity. It lapses with the next preview or
   * a successful restore.
   */
  readonly token: string;
  readonly groupId: string;
  readonly revision: number;
  readonly files: readonly string[];
  readonly conflicts: readonly string[];
}

/**
 * The group as it will be, and the act that stores it. The first is needed before the second runs,
 * because the publication names the states before and after.
 */
export interface ElementPublication {
  readonly next: AgentReviewGroup;
  readonly commit: () => Promise<void>;
}

type Publish = () => Promise<void>;
/**
 * These two are left out because #applyInput adds them together or not at all.
 */
type CheckpointInput = Omit<ApplyInput, 'publication' | 'beforeCommit'>;

/** A file of a checkpoint: what it was, and the images under which the reviews know it now, the likeliest last. */
interface RestoredFile {
  readonly before: ReviewFileImage | null;
  readonly known: readonly (ReviewFileImage | null)[];
}

/** The ledger has refused a change, so it certainly doesn't hold it. */
export class ReviewRefusedError extends Error {
  readonly code = 'agent_review_stale';

  constructor() {
    super('agent_review_stale');
  }
}

/** The change that turns a file from one image into another. */
export function reverseEntry(
  path: string,
  expected: ReviewFileImage | null,
  desired: ReviewFileImage | null,
  isText = false,
): AgentChange {
  // From nothing to an image is 'create', from an image to nothing is 'delete', and between two
  // images it is 'replace'. Only the last can count as a change of mode.
  const kind = desired === null ? 'delete' : expected === null ? 'create' : 'replace';
  const content = desired === null ? 'none' : isText ? 'text' : 'opaque';
  const modeChanged = expected !== null && desired !== null && expected.executable !== desired.executable;
  return { kind, path, from: null, content, before: expected, after: desired, modeChanged };
}

/**
 * Canonical JSON makes the order of members irrelevant, and turnIdentityOf lets a whole group be
 * passed as an identity.
 */
const sameIdentity = (left: TurnIdentity, right: TurnIdentity): boolean =>
  canonicalJson(turnIdentityOf(left)) === canonicalJson(turnIdentityOf(right));
/**
 * The form in which the ledger expects revisions, also used to tell whether a preview is out of
 * date.
 */
const revisionsOf = (groups: readonly AgentReviewGroup[]) => groups.map(({ id, revision }) => ({ id, revision }));

export class SessionCheckpoints {
  readonly #ports: CheckpointPorts;
  /**
   * By token, and in memory alone, so previews end with this object. previewRestore keeps at most
   * one for each identity.
   */
  readonly #previews = new Map<
    string,
    { readonly identity: TurnIdentity; readonly groups: readonly AgentReviewGroup[] }
  >();

  constructor(ports: CheckpointPorts) {
    this.#ports = ports;
  }

  /** Changes the files, and with them the ledger when there is something to publish. */
  async execute(
    group: AgentReviewGroup,
    input: CheckpointInput,
    publish?: Publish,
    publication?: ApplyPublication,
  ): Promise<void> {
    // A transaction gets the work together with the same apply input that the work will use, so
    // that it can keep the input and settle it if the work is cut short.
    const work = (): Promise<void> => this.executeImages(group, input, publish, publication);
    const { transaction } = this.#ports;
    if (!transaction) return await work();
    await transaction(group, this.#applyInput(group, input, publish, publication), work);
  }

  /**
   * Keeps the present images in the history, applies the change set and tidies up. When the apply
   * fails, it brings the files in line with the ledger before it passes the error on.
   */
  async executeImages(
    group: AgentReviewGroup,
    input: CheckpointInput,
    publish?: Publish,
    publication?: ApplyPublication,
  ): Promise<void> {
    const current = (): void => this.#ports.current(group);
    const { originRoot, snapshot, changeSet, journalFile } = input;
    current();
    // All images that are about to be replaced go to the history before the first file changes, so
    // that a failure here leaves the files untouched.
    for (const { path, before } of changeSet.entries) {
      // The Timeline has files alone.
      if (before?.link) continue;
      // A file that doesn't exist yet gives null and is kept as absent. An empty file still gives
      // a buffer, which is truthy, and is kept as zero bytes.
      const bytes = before && (await capturedImage(snapshot, before.digest));
      current();
      const image = bytes ? ({ kind: 'bytes', executable: before.executable, bytes } as const) : ABSENT;
      await this.#ports.history.pushImage(filePathIn(originRoot, path), image);
      current();
    }
    try {
      await applyChangeSet(this.#applyInput(group, input, publish, publication));
    } catch (error) {
      // The apply may have stopped halfway, with its journal still there. Settling needs that
      // journal and the ledger's word on whether the files go forward or back.
      try {
        // A refusal proves that nothing was published, so the ledger needn't be asked. Another
        // error may have come after the swap was stored, and then only the ledger can tell.
        await settleSessionApply({ originRoot, snapshot, journalFile }, (receipt) =>
          error instanceof ReviewRefusedError
            ? Promise.resolve('unchanged')
            : resolveReviewPublication(receipt, this.#ports.ledger),
        );
      } catch (failure) {
        // Both errors are handed on, since the first alone would hide that the files may not have
        // been settled.
        throw new AggregateError([error, failure], 'checkpoint_rollback_failed');
      }
      // The caller gets the error even when settling found the change published, so a failure here
      // doesn't mean that the files are unchanged.
      throw error;
    }
    // The journal goes only after the apply has succeeded, and the turns hear of the new images
    // after that. In the other order they could take over images while the change still had a
    // journal to settle.
    await retireApplyJournal(originRoot, journalFile);
    this.#ports.turns.rebase(snapshot, changeSet.entries);
  }

  /** Fails when one of the files is not what its entry expects. */
  async input(
    group: AgentReviewGroup,
    entries: readonly AgentChange[],
    workspace: ComparedWorkspace,
  ): Promise<CheckpointInput> {
    const current = this.#ports.turns.currencyOf(group);
    const { baseline, changeSet } = await this.#ports.turns.documentAsync(group, current);
    // The images come from the group's own generation, but the manifest is measured now, because
    // later turns or the person may have changed the project since.
    const images = await hydrateSnapshot(workspace.generationsRoot, baseline);
    const capture = await presentCapture(workspace, current.signal);
    const manifest = await measureOrigin(capture);
    checkContent(current);
    const { originRoot } = capture;
    const changing = new Set(entries.map(({ path }) => path));
    // Checks all files before the first is written, so a conflict found here costs nothing.
    for (const { path, before } of entries) {
      if (!isPresent(await presentImage(originRoot, path, changing), before))
        refuseConflict(`${path} was changed meanwhile`);
      checkContent(current);
    }
    // The digest belongs to the turn's own entries, so it is dropped before the new entries are
    // sealed.
    const { digest: _, ...facts } = changeSet;
    // A fresh key for each try keeps its journal apart from that of an earlier one.
    const key = `checkpoint-${randomUUID()}`;
    const { afterApplyStep } = this.#ports;
    return {
      originRoot,
      snapshot: { ...images, manifest },
      changeSet: sealChangeSet({ ...facts, entries }),
      capture,
      journalFile: this.#ports.journalFile(group, key),
      attemptId: group.attemptId,
      key,
      // Asks once more before the apply changes files, since time has passed since the checks
      // above.
      beforeMutation: () => this.#ports.current(group),
      ...(afterApplyStep && { afterStep: afterApplyStep }),
    };
  }

  /** Takes the selected hunks out of the files. What was rejected earlier stays out. */
  async reject(
    group: AgentReviewGroup,
    selections: readonly HunkSelection[],
    publish?: Publish,
    publication?: ApplyPublication,
  ): Promise<void> {
    const { workspace, current, images, entryOf } = await this.#opened(group);
    // The new texts go into the generation that the group's images come from, because input builds
    // the apply's snapshot on the same one.
    const staged = new BlobBatch(images.layout.staged, current.signal);
    const entries: AgentChange[] = [];
    for (const { path, hunkIds } of selections) {
      if (hunkIds.length === 0) continue;
      const entry = entryOf(path);
      const file = group.files.find((each) => each.path === path);
      // An unknown path fails the whole rejection while the files are still untouched.
      if (!entry || !file) throw reviewError('agent_review_selection_invalid');
      const proposed = proposedImage(file, entry);
      // Such a file has no lines to take out. It goes back to its stored image as a whole, or is
      // deleted if the turn created it.
      if (file.hunks.length === 1 && file.hunks[0]!.id === wholeFileHunk(path)) {
        entries.push(reverseEntry(path, proposed, entry.before));
        continue;
      }
      const before = await this.#bytesOf(images, entry.before, current);
      const after = await this.#bytesOf(images, proposed, current);
      // Two texts are built from the same pair. With hunk 0 rejected earlier and hunk 2 chosen
      // now, the expected text lacks 0 and the desired one lacks 0 and 2. The first is what the
      // file should hold at present.
      const earlier = file.hunks.filter(({ status }) => status === 'rejected').map(({ id }) => id);
      const texts = { path, before, after };
      const isExecutable = (image: ReviewFileImage | null): boolean => image?.executable ?? false;
      const expected = await textWithout(earlier, texts, isExecutable(proposed), current);
      const desired = await textWithout([...earlier, ...hunkIds], texts, isExecutable(entry.before), current);
      // Both are needed as stored bytes: the desired text to be written, and the expected one for
      // the history, which reads the image before the change.
      for (const { image, bytes } of [expected, desired]) {
        await staged.store(image.digest, Buffer.from(bytes));
        checkContent(current);
      }
      entries.push(reverseEntry(path, expected.image, desired.image, true));
    }
    await this.#carryOut(group, workspace, entries, publish, publication);
  }

  /** Decisions that the person made on elements of a file, in its own editor. */
  async reverseElements(
    group: AgentReviewGroup,
    filePath: string,
    input: ElementDecisionInput,
    expectedDigest: string,
    preparePublication: (result: ElementReviewResult, before: Uint8Array) => Promise<ElementPublication>,
  ): Promise<ElementReviewResult> {
    const { workspace, current, images, entryOf } = await this.#opened(group);
    const entry = entryOf(filePath);
    const file = group.files.find((each) => each.path === filePath);
    // A decision on elements works within text, so opaque content or a changed mode sends the
    // editor back to the text review.
    if (!entry || !file || entry.content === 'opaque' || entry.modeChanged) {
      throw reviewError('editor_ai_text_fallback_required');
    }
    const effective = await effectiveReviewAfter(group, entry, images, current);
    const before = await this.#bytesOf(images, entry.before, current);
    // Bytes come along when the effective image had to be computed. Otherwise the image is read
    // from the generation.
    const bytes = effective.bytes ?? (await this.#bytesOf(images, effective.image, current));
    const result = reconstructElementReview({
      file,
      before,
      effective: bytes,
      input,
      expectedDigest,
      executable: (entry.after ?? entry.before)?.executable ?? false,
      isNew: entry.before === null,
    });
    // Runs before anything is stored or written, so a failure in preparing the record leaves the
    // files alone.
    const { next, commit } = await preparePublication(result, before);
    const { reviewedImage } = result.review;
    const staged = new BlobBatch(images.layout.staged, current.signal);
    if (reviewedImage) await staged.store(reviewedImage.digest, Buffer.from(result.bytes));
    // The image that the file has now must be stored too if it was only computed, as the history
    // reads it before the change.
    if (effective.image && effective.bytes) await staged.store(effective.image.digest, Buffer.from(effective.bytes));
    checkContent(current);
    const reverse = reverseEntry(filePath, effective.image, reviewedImage, true);
    // Also when there is nothing to write, the file must be the one that the person saw.
    const prepared = await this.input(group, [reverse], workspace);
    // An apply without a change isn't started. The decision is still recorded, straight in the
    // ledger.
    if (sameImage(effective.image, reviewedImage)) {
      this.#ports.current(group);
      await commit();
    } else await this.execute(group, prepared, commit, reviewPublication([group], [next]));
    return result;
  }

  /** The turns that go when the workspace is brought back to before one of them. */
  groups(identity: TurnIdentity, id: string, revision: number): readonly AgentReviewGroup[] {
    const listed = this.#ports.ledger.list(identity.ownerId, identity.projectKey);
    this.#ports.current(identity);
    // The ledger's order is kept, and the slice below relies on it running from the oldest turn to
    // the newest.
    const own = listed.filter(
      ({ taskId, sessionId, status }) =>
        taskId === identity.taskId &&
        sessionId === identity.sessionId &&
        status !== 'unavailable' &&
        // Its files are back already.
        status !== 'restored',
    );
    // The revision must match too, so a group that was decided on since it was shown counts as
    // stale. Of the open turns 1, 3 and 4, asking for 3 gives 3 and 4.
    const first = own.findIndex((group) => group.id === id && group.revision === revision);
    if (first < 0) throw reviewError('agent_review_stale');
    const groups = own.slice(first);
    // A single workstream turn in the row rules out the whole restore, even if it isn't the one
    // asked for.
    if (groups.some(({ attribution }) => attribution?.kind === 'workstream')) {
      throw reviewError('native_turn_checkpoint_unavailable');
    }
    return groups;
  }

  /**
   * Tells what a restore would do and remembers the exact groups under a token. It writes no file
   * and stores no bytes.
   */
  async previewRestore(identity: TurnIdentity, id: string, revision: number): Promise<CheckpointPreview> {
    const groups = this.groups(identity, id, revision);
    const token = `checkpoint-${randomUUID()}`;
    // An older token of this identity must lapse, or a restore could follow a preview that is no
    // longer the one on show.
    for (const [other, preview] of this.#previews) {
      if (sameIdentity(preview.identity, identity)) this.#previews.delete(other);
    }
    this.#previews.set(token, { identity: turnIdentityOf(identity), groups });
    // Turns may share files, so the set names each path once. Files whose changes were all
    // rejected are listed as well.
    const files = [...new Set(groups.flatMap((group) => group.files.map(({ path }) => path)))];
    const workspace = await this.#workspaceOf(identity);
    const current = this.#ports.turns.currencyOf(identity);
    const conflicts: string[] = [];
    const restored = await this.#restoredFiles(groups, workspace, current);
    const changing = new Set(restored.keys());
    for (const [path, { known }] of restored) {
      const present = await presentImage(workspace.capture.originRoot, path, changing);
      checkContent(current);
      // A file is in conflict when it matches none of the images that the reviews could have left.
      // Here it is only reported, and the restore itself refuses it.
      if (!known.some((image) => isPresent(present, image))) conflicts.push(path);
    }
    return { token, groupId: id, revision, files, conflicts };
  }

  /** Brings the workspace back to what the preview showed. */
  restore(identity: TurnIdentity, token: string): Promise<void> {
    // The lock keeps other locked review operations of this identity out between the checks and
    // the publication.
    return withSessionReviewLock(identity, () => this.#restoreLocked(identity, token));
  }

  async #restoreLocked(identity: TurnIdentity, token: string): Promise<void> {
    const stale = (): Error => reviewError('checkpoint_preview_stale');
    const preview = this.#previews.get(token);
    // An unknown token and one of another identity give the same answer.
    if (!preview || !sameIdentity(preview.identity, identity)) throw stale();
    const [first] = preview.groups;
    const groups = this.groups(identity, first!.id, first!.revision);
    // The groups are listed afresh. A turn that was added since makes the list longer, so it is
    // stale just like a changed revision.
    if (canonicalJson(revisionsOf(groups)) !== canonicalJson(revisionsOf(preview.groups))) throw stale();
    const workspace = await this.#workspaceOf(identity);
    const current = this.#ports.turns.currencyOf(identity);
    // The apply takes a single snapshot, so the first turn's generation serves as the place where
    // the bytes of all the turns are gathered.
    const base = groups[0]!;
    const { baseline } = await this.#ports.turns.documentAsync(base, current);
    const images = await hydrateSnapshot(workspace.generationsRoot, baseline);
    const files = await this.#restoredFiles(groups, workspace, current, images);
    const changing = new Set(files.keys());
    const entries: AgentChange[] = [];
    for (const [path, { before, known }] of files) {
      const present = await presentImage(workspace.capture.originRoot, path, changing);
      checkContent(current);
      // Takes the known image that the file has at present. If none fits, the last one is taken,
      // and the check in input then refuses the file as changed.
      const after = known.findLast((image) => isPresent(present, image)) ?? known.at(-1)!;
      // A file that is already as it should be gets no entry, so input would never look at it. Its
      // presence must be checked here.
      if (!sameImage(before, after)) entries.push(reverseEntry(path, after, before));
      else if (!isPresent(present, after)) refuseConflict(`${path} was changed meanwhile`);
    }
    const restored = groups.map((group) => ({ ...group, revision: group.revision + 1, status: 'restored' as const }));
    const publish = async (): Promise<void> => {
      // All turns go into one swap, so they become restored together or not at all.
      const isPublished = await this.#ports.ledger.compareAndSwapMany(identity, revisionsOf(groups), restored);
      if (!isPublished) throw new ReviewRefusedError();
    };
    await this.#carryOut(base, workspace, entries, publish, reviewPublication(groups, restored));
    // Reached only on success. After a failure the token remains, and the same restore can be
    // tried again while the revisions hold.
    this.#previews.delete(token);
  }

  async #carryOut(
    group: AgentReviewGroup,
    workspace: ComparedWorkspace,
    entries: readonly AgentChange[],
    publish?: Publish,
    publication?: ApplyPublication,
  ): Promise<void> {
    // Entries that change nothing are dropped, and the apply is skipped when none is left.
    const changing = entries.filter(({ before, after }) => !sameImage(before, after));
    if (changing.length > 0) {
      const input = await this.input(group, changing, workspace);
      return await this.execute(group, input, publish, publication);
    }
    // The decision must still reach the ledger although no file changes, for example when the file
    // already lacks what is rejected.
    this.#ports.current(group);
    await publish?.();
  }

  /**
   * The files of some turns in a row. With `images` all bytes that their way back needs are put there: the turns may
   * have been captured into different generations.
   */
  async #restoredFiles(
    groups: readonly AgentReviewGroup[],
    { generationsRoot }: ComparedWorkspace,
    current: ContentCurrency,
    images?: SnapshotImages,
  ): Promise<ReadonlyMap<string, RestoredFile>> {
    const files = new Map<string, RestoredFile>();
    const staged = images && new BlobBatch(images.layout.staged, current.signal);
    for (const group of groups) {
      const { baseline, changeSet } = await this.#ports.turns.documentAsync(group, current);
      // Each turn's images are read from the generation that its own baseline names.
      const own = await hydrateSnapshot(generationsRoot, baseline);
      for (const entry of changeSet.entries) {
        const { image, bytes } = await effectiveReviewAfter(group, entry, own, current);
        const earlier = files.get(entry.path);
        const isUndone = sameImage(image, entry.before);
        // What is wholly rejected changes the file no more. The turn before it may have been reviewed since.
        if (!earlier && isUndone) continue;
        // Say turn 1 made B, turn 2 was wholly rejected back to B, and a hunk of turn 1 was then
        // rejected, giving C. The file may hold C or B depending on the order of the decisions, so
        // both are known.
        const known = earlier && isUndone ? [...earlier.known, image] : [image];
        // The state to go back to stays that of the first turn that counts. A later turn that
        // still holds replaces the known images, since its result is what the file should have.
        files.set(entry.path, { before: earlier ? earlier.before : entry.before, known });
        // A preview passes no images and needs only the list, so nothing is stored for it.
        if (!staged) continue;
        if (image && bytes) await staged.store(image.digest, Buffer.from(bytes));
        // Within the same generation the captured images are already at hand. From another one the
        // images before and after are copied, and the effective one too unless its bytes were just
        // stored.
        if (own.layout.id !== images.layout.id) {
          for (const needed of [entry.before, entry.after, bytes ? null : image]) {
            if (needed) await staged.store(needed.digest, await capturedImage(own, needed.digest));
          }
        }
        checkContent(current);
      }
    }
    return files;
  }

  /**
   * The common start of reject and reverseElements: the workspace, the turn's images and a lookup
   * of its entries. A path that the turn didn't change gives undefined, which both callers refuse.
   */
  async #opened(group: AgentReviewGroup) {
    const workspace = await this.#workspaceOf(group);
    const current = this.#ports.turns.currencyOf(group);
    const { baseline, changeSet } = await this.#ports.turns.documentAsync(group, current);
    const images = await hydrateSnapshot(workspace.generationsRoot, baseline);
    checkContent(current);
    const entryOf = (path: string) => changeSet.entries.find((entry) => entry.path === path);
    return { workspace, current, images, entryOf };
  }

  async #workspaceOf(identity: TurnIdentity): Promise<ComparedWorkspace> {
    this.#ports.current(identity);
    const workspace = await this.#ports.workspace(identity);
    this.#ports.current(identity);
    // Refusing this mode here spares the callers the question, as they all need a workspace that
    // can be compared with a snapshot.
    if (workspace.mode === 'native-direct') throw reviewError('native_direct_change_attribution_unavailable');
    return workspace;
  }

  /**
   * A missing file reads as zero bytes, so a created or deleted file can be compared like any
   * other text.
   */
  async #bytesOf(images: SnapshotImages, image: ReviewFileImage | null, current: ContentCurrency): Promise<Uint8Array> {
    const bytes = image ? await capturedImage(images, image.digest) : new Uint8Array();
    checkContent(current);
    return bytes;
  }

  #applyInput(
    group: AgentReviewGroup,
    input: CheckpointInput,
    publish: Publish | undefined,
    publication: ApplyPublication | undefined,
  ): ApplyInput {
    // Without both parts the apply changes files alone and the ledger isn't touched.
    if (!publish || !publication) return input;
    // The identity is checked once more right before publishing. If either call throws, the apply
    // fails, and executeImages settles the files by the ledger.
    const beforeCommit = async (): Promise<void> => {
      this.#ports.current(group);
      await publish();
    };
    return { ...input, publication, beforeCommit };
  }
}

/**
 * May stand below the class because it is read only when a method runs, after the whole module has
 * been evaluated.
 */
const ABSENT = { kind: 'absent' } as const;
