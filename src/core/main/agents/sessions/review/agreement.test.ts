/*
 * Checks that a project's files and its review records still agree after turns, rejections and
 * restores, also when these fail midway. World runs the checkpoint code on a temporary folder,
 * while the ledger and the contents live in its fields. A turn writes a tree between prepare and
 * finish, and the resulting group is what later gets rejected or restored. Hooks around the
 * ledger's swap and after the apply's steps let a test interfere at a chosen moment. Some tests
 * compare with fixed trees, and the random one with a simple model that is kept alongside.
 */
import { randomUUID } from 'node:crypto';
import { linkSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { type Random, runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { crashBeforeEachStep } from '../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import type { ApplyInput } from '../../containment/apply/contract.ts';
import { settleSessionApply } from '../../containment/apply/session-settlement.ts';
import { listingGit, readTree, type Tree, writeTree } from '../../containment/apply/testing.ts';
import { measureOrigin } from '../../containment/snapshot/capture.ts';
import {
  GENERATION_RECEIPT_FORMAT,
  generationLayout,
  readGenerationReceipt,
} from '../../containment/snapshot/generations.ts';
import { OPEN_POLICY } from '../../containment/snapshot/testing.ts';
import type { AgentTaskContentStore } from '../../content/store.ts';
import { SessionCheckpoints } from './checkpoints.ts';
import type { ReviewLedger, TurnIdentity, TurnWorkspace } from './contract.ts';
import { wholeFileHunk } from './hunks.ts';
import { resolveReviewPublication } from './publication.ts';
import { SessionReviewQueue } from './review-queue.ts';
import { SessionTurnChanges, type TurnChangesPorts } from './turn-changes.ts';

const ATTEMPT = { ownerId: 'owner', projectKey: 'project', taskId: 'task', attemptId: 'attempt', generation: 1 };
/**
 * Restores use this identity as it stands, because they pick groups by task and session. Turns and
 * rejections put in a turnId of their own.
 */
const SESSION = { ...ATTEMPT, sessionId: 'session', turnId: '' };

/** Reviews of a project whose Git is a stand-in, over a ledger and content in memory. They outlive a crash. */
class World {
  readonly folder: string;
  /**
   * The project is a subfolder, so generations and journals can lie beside it without showing up
   * in its tree.
   */
  readonly root: string;
  /**
   * In the order of the turns. The swap replaces the array and never alters it in place, so a
   * reference taken earlier still shows the earlier state.
   */
  groups: readonly AgentReviewGroup[] = [];
  readonly blobs = new Map<string, Buffer>();
  turns!: SessionTurnChanges;
  checkpoints!: SessionCheckpoints;
  queue!: SessionReviewQueue;
  /** The apply that a lease would remember. */
  applying: ApplyInput | null = null;
  /**
   * Runs before the swap compares revisions, whereas afterPublish runs once the groups have
   * changed but before the caller hears of it.
   */
  beforePublish: () => void = () => {};
  afterPublish: () => void = () => {};
  afterStep: () => void = () => {};
  readonly #workspace: () => Promise<TurnWorkspace>;
  #count = 0;

  /**
   * Writes the first tree and sets up by hand the one generation that all turns of this world
   * share.
   */
  constructor(folder: string, tree: Tree) {
    this.folder = folder;
    this.root = path.join(folder, 'project');
    writeTree(this.root, tree);
    const layout = generationLayout(folder, `g-${'0'.repeat(32)}`);
    for (const store of [layout.baseline, layout.staged]) mkdirSync(store, { recursive: true });
    // The receipt names the device and inode of the generation's folder. Baselines copy them, and
    // hydrateSnapshot later compares them to notice a replaced generation.
    const { dev, ino } = statOf(layout.root);
    const receipt = {
      format: GENERATION_RECEIPT_FORMAT,
      id: layout.id,
      kind: 'snapshot',
      attemptId: 'a',
      createdAt: '',
    };
    writeFileSync(path.join(layout.root, 'receipt.json'), JSON.stringify({ ...receipt, dev, ino }));
    const baseCommit = 'c'.repeat(40);
    const git = listingGit(this.root);
    const capture = { originRoot: this.root, baseCommit, readScope: ['**'], changePolicy: OPEN_POLICY, git };
    // Each call measures the project anew, so the manifest tells of the files as they are at that
    // moment, while the generation stays the same.
    this.#workspace = async () => {
      const held = await readGenerationReceipt(folder, layout.id);
      const manifest = await measureOrigin(capture);
      const snapshot = { layout, receipt: held!, manifest, baselineCommit: baseCommit, identities: {} };
      return { mode: 'direct', snapshot, generationsRoot: folder, originIdentity: 'origin', capture };
    };
    this.start();
  }

  /**
   * Builds the services over the world's fields. The ledger and the content keep nothing
   * themselves, so whatever they store can be read and changed by a test.
   */
  start(): void {
    const content = {
      readManyAsync: async (_namespace: string, requests: readonly { readonly blobId: string }[]) =>
        requests.map(({ blobId }) => this.blobs.get(blobId)!),
      async release() {},
      stageTransferred: async (_namespace: string, bytes: Uint8Array) => {
        // The random id is also given as the digest, so equal bytes stored twice get two different
        // ones.
        const blobId = `blob-${randomUUID()}`;
        this.blobs.set(blobId, Buffer.from(bytes));
        return { blobId, digest: blobId, bytes: bytes.length };
      },
    } as unknown as AgentTaskContentStore;
    const ledger: ReviewLedger = {
      read: (_identity, id) => this.groups.find((group) => group.id === id) ?? null,
      list: () => this.groups,
      compareAndSwap: (identity, revision, group) =>
        ledger.compareAndSwapMany(identity, [{ id: group.id, revision }], [group]),
      compareAndSwapMany: async (_identity, expected, next) => {
        this.beforePublish();
        // One group with another revision refuses the whole swap and changes nothing. A null
        // revision is expected of a group that doesn't exist yet.
        const revisionOf = (id: string) => this.groups.find((group) => group.id === id)?.revision ?? null;
        if (expected.some(({ id, revision }) => revisionOf(id) !== revision)) return false;
        const changed = new Map(next.map((group) => [group.id, group]));
        const added = next.filter(({ id }) => revisionOf(id) === null);
        // Known groups keep their place and new ones go to the end. Restores rely on this order,
        // as they take a group and all that follow it.
        this.groups = [...this.groups.map((group) => changed.get(group.id) ?? group), ...added];
        this.afterPublish();
        return true;
      },
    };
    const ports = { ledger, workspace: this.#workspace, current: () => {} };
    const capacity = {} as TurnChangesPorts['capacity'];
    this.turns = new SessionTurnChanges({ ...ports, content, capacity, registerBaseline: async () => {} });
    this.checkpoints = new SessionCheckpoints({
      ...ports,
      turns: this.turns,
      history: { pushImage: async () => {} },
      journalFile: (_group, key) => path.join(this.folder, `${key}.journal`),
      // There is deliberately no finally here: when the work throws, the apply stays remembered,
      // and settle can finish or undo it as after a crash.
      transaction: async (_group, input, work) => {
        this.applying = input;
        await work();
        this.applying = null;
      },
      afterApplyStep: () => this.afterStep(),
    });
    this.queue = new SessionReviewQueue(ledger, this.checkpoints);
  }

  /**
   * Plays a whole turn. The tree must be written between prepare and finish, since the group tells
   * the difference between these two moments.
   */
  async turn(tree: Tree): Promise<AgentReviewGroup | null> {
    this.#count += 1;
    const identity = { ...SESSION, turnId: `turn-${this.#count}` };
    await this.turns.prepare(identity);
    this.put(tree);
    return await this.turns.finish(identity);
  }

  /**
   * Makes the project equal to the given tree, removing first the files that the tree doesn't
   * name.
   */
  put(tree: Tree): void {
    for (const name of Object.keys(this.tree())) if (!(name in tree)) rmSync(path.join(this.root, name));
    writeTree(this.root, tree);
  }

  tree(): Tree {
    return readTree(this.root);
  }

  /**
   * Looks the group up again by its id, since an earlier decision may have raised the revision of
   * the one that the test holds.
   */
  async restore({ id }: AgentReviewGroup): Promise<void> {
    const { revision } = this.groups.find((group) => group.id === id)!;
    const { token } = await this.checkpoints.previewRestore(SESSION, id, revision);
    await this.checkpoints.restore(SESSION, token);
  }

  /**
   * The decision belongs to one turn, so unlike a restore it carries that group's turnId.
   */
  async reject(group: AgentReviewGroup, name: string, hunkIds: readonly string[]): Promise<void> {
    const { id, revision } = this.groups.find((each) => each.id === group.id)!;
    const identity: TurnIdentity = { ...SESSION, turnId: group.turnId };
    await this.queue.decide({ identity, id, revision }, [{ path: name, hunkIds }], 'reject');
  }

  /** What a lease does at the next start. */
  async settle(): Promise<void> {
    // Nothing is remembered when the operation ran to its end or was cut before its transaction
    // began.
    if (!this.applying) return;
    await settleSessionApply(this.applying, (receipt) =>
      resolveReviewPublication(receipt, { list: () => this.groups }),
    );
    this.applying = null;
  }

  journals(): readonly string[] {
    return readdirSync(this.folder).filter((name) => name.endsWith('.journal'));
  }
}

/**
 * Read as bigint and kept as text, because a large inode number would lose digits as a plain
 * number.
 */
function statOf(place: string): { readonly dev: string; readonly ino: string } {
  const { dev, ino } = lstatSync(place, { bigint: true });
  return { dev: String(dev), ino: String(ino) };
}

// Each operation gets one uncut run as a reference and is then cut before its steps. The reject
// takes back the first of two hunks in a.ts, so 'One' becomes 'one' and 'Three' stays.
test.each([
  ['restore', (world: World) => world.restore(world.groups[0]!)],
  ['reject', (world: World) => world.reject(world.groups[0]!, 'a.ts', ['a.ts:hunk:0'])],
] as const)('files and reviews agree wherever a %s is cut short', async (_name, operate) => {
  // Together the trees hold an edit with two separate hunks, a deletion, a new file in a new
  // folder and a mere change of mode.
  const before: Tree = { 'a.ts': '600 one\ntwo\nthree', 'gone.ts': '644 gone', 'run.sh': '644 run' };
  const after: Tree = { 'a.ts': '600 One\ntwo\nThree', 'new/b.ts': '644 new', 'run.sh': '755 run' };
  const reference = new World(temporaryFolder(), before);
  await reference.turn(after);
  await operate(reference);
  const crashes = await crashBeforeEachStep({
    async prepare(folder) {
      const world = new World(folder, before);
      await world.turn(after);
      return world;
    },
    async operate(world, step) {
      // Makes the publication a step of its own, so a cut also falls right before the ledger's
      // swap.
      world.beforePublish = () => step('publish');
      await operate(world);
    },
    async verify(world, crashed) {
      world.beforePublish = () => {};
      await world.settle();
      // A group starts with revision 1, so a higher one shows that the swap went through. The
      // files must then match the reference, and otherwise still be as the turn left them.
      const isPublished = world.groups[0]!.revision > 1;
      // A run that wasn't cut has no excuse for an unpublished review.
      expect(isPublished || crashed).toBe(true);
      expect(world.tree()).toEqual(isPublished ? reference.tree() : after);
      expect(world.journals()).toEqual([]);
    },
  });
  // Without this the test would also pass if the hook had never been reached.
  expect(crashes).toContain('publish');
});

test('a file that the person changed meanwhile stays, and the others go back', async () => {
  const world = new World(temporaryFolder(), { 'a.ts': '644 a', 'b.ts': '644 b', 'c.ts': '644 c' });
  const group = await world.turn({ 'a.ts': '644 A', 'b.ts': '644 B', 'c.ts': '644 C' });
  let steps = 0;
  world.afterStep = () => {
    steps += 1;
    // By now the preview and the checks before the apply have passed, so the conflict is met in
    // the middle of the apply.
    if (steps === 1) writeFileSync(path.join(world.root, 'b.ts'), 'mine');
  };
  await expect(world.restore(group!)).rejects.toMatchObject({ code: 'workspace_apply_conflict' });
  // What the restore had already changed is put back to the turn's result, but the person's text
  // in b.ts is left alone.
  expect(world.tree()).toEqual({ 'a.ts': '644 A', 'b.ts': '644 mine', 'c.ts': '644 C' });
  expect(world.groups[0]).toMatchObject({ status: 'pending', revision: 1 });
  expect(world.journals()).toEqual([]);
  // This time it fails before any file is written: 'mine' matches no image that the reviews know,
  // so the check in input refuses it.
  await expect(world.restore(group!)).rejects.toMatchObject({ code: 'workspace_apply_conflict' });
});

test('a failure at the ledger leaves the files as the ledger says', async () => {
  const after: Tree = { 'a.ts': '644 A', 'b.ts': '755 b' };
  const world = new World(temporaryFolder(), { 'a.ts': '644 a' });
  const group = await world.turn(after);
  // Somebody else changes the record in the last moment.
  world.beforePublish = () => {
    // The restore expects the old revision, so the swap returns false. That proves nothing was
    // published, and the files return to the turn's result.
    world.groups = world.groups.map((each) => ({ ...each, revision: each.revision + 1 }));
  };
  await expect(world.restore(group!)).rejects.toMatchObject({ code: 'agent_review_stale' });
  expect(world.tree()).toEqual(after);
  expect(world.journals()).toEqual([]);

  world.beforePublish = () => {};
  // Now the groups are already stored when the error comes. The error alone doesn't tell this, so
  // the ledger is read, and the files stay restored although the caller sees a failure.
  world.afterPublish = () => {
    throw new Error('disk_full');
  };
  await expect(world.restore(group!)).rejects.toThrow('disk_full');
  expect(world.groups).toMatchObject([{ status: 'restored' }]);
  expect(world.tree()).toEqual({ 'a.ts': '644 a' });
  expect(world.journals()).toEqual([]);
});

interface Model {
  readonly world: World;
  /**
   * What the files on disk should hold, in the form that readTree gives.
   */
  tree: Tree;
  /** For each turn the project before and after it. */
  readonly turns: Map<string, readonly [before: Tree, after: Tree]>;
  /** The person has changed files between the turns, so that a review may be refused. */
  isTouched: boolean;
}

/**
 * With so few names, turns often touch the same file, which is where reviews depend on each other.
 */
const NAMES = ['a.ts', 'b.ts', 'lib/c.ts', 'lib/d.ts'];

/**
 * Leaves about half of the names alone. A missing file is created with nine lines. An existing one
 * is deleted or has its mode flipped in one case of five each, and otherwise gets one or two lines
 * edited.
 */
function changedTree(tree: Tree, random: Random, mark: string): Tree {
  const next: Record<string, string> = { ...tree };
  for (const name of NAMES) {
    if (random.chance(0.5)) continue;
    const old = next[name];
    const kind = random.below(5);
    if (old === undefined) next[name] = `644 ${Array.from({ length: 9 }, (_, line) => `${line} ${mark}`).join('\n')}`;
    else if (kind === 0) delete next[name];
    else if (kind === 1) next[name] = (old.startsWith('644') ? '755' : '644') + old.slice(3);
    else {
      // Edits fall on even lines: 0, 2, 4 or 6, and perhaps the next even one, at most 8. An
      // untouched odd line thus lies between two edits, and each becomes a hunk of its own.
      const line = random.below(4) * 2;
      for (const changed of random.chance(0.5) ? [line] : [line, line + 2]) {
        // The first line carries the mode before its number, so '644 0 first' must become '644 0
        // turn 3'. The optional group keeps that mode.
        next[name] = next[name]!.replace(new RegExp(`^(644 |755 |)${changed} .*$`, 'm'), `$1${changed} ${mark}`);
      }
    }
  }
  return next;
}

/** Whether it worked. If not, nothing may have changed. */
async function attempt(model: Model, work: () => Promise<unknown>): Promise<boolean> {
  // Holding the old array is enough, as the ledger replaces it on each change.
  const { groups } = model.world;
  try {
    await work();
    return true;
  } catch (error) {
    // A conflict with the files is the one refusal that is accepted. Any other error fails the
    // test.
    if (!(error as Error).message.includes('changed meanwhile')) throw error;
    expect(model.world.groups).toEqual(groups);
    return false;
  }
}

test('any turns, rejections and restores leave what a naive model says', async () => {
  // Counts on over all seeds, so no edit writes a text that an earlier one wrote.
  let mark = 0;
  await runRandomSteps<Model>({
    seeds: [1, 2, 3],
    stepsPerRun: 40,
    start() {
      const tree = { 'a.ts': `644 ${Array.from({ length: 9 }, (_, line) => `${line} first`).join('\n')}` };
      return { world: new World(temporaryFolder(), tree), tree, turns: new Map(), isTouched: false };
    },
    steps: {
      async turn(model, random) {
        mark += 1;
        const next = changedTree(model.tree, random, `turn ${mark}`);
        const group = await model.world.turn(next);
        // A turn without a group offers nothing to reject or restore, but the model's tree moves
        // on all the same.
        if (group) model.turns.set(group.id, [model.tree, next]);
        model.tree = next;
      },
      person(model, random) {
        if (!random.chance(0.2)) return;
        mark += 1;
        model.tree = changedTree(model.tree, random, `person ${mark}`);
        model.world.put(model.tree);
        // Stays set for the rest of the run, and from then on a refusal is no longer a failure.
        model.isTouched = true;
      },
      async reject(model, random) {
        const open = model.world.groups.filter(({ status }) => status !== 'restored');
        if (open.length === 0) return undefined;
        const group = random.pick(open);
        const { path: name, hunks } = random.pick(group.files);
        const left = hunks.filter(({ status }) => status !== 'rejected');
        if (left.length === 0) return undefined;
        const { id } = random.pick(left);
        // A later open turn may have changed the same file again, which can rightly block this
        // rejection. Success is demanded only of the last one.
        const isLast = open.findLast(({ files }) => files.some((file) => file.path === name)) === group;
        const isDone = await attempt(model, () => model.world.reject(group, name, [id]));
        if (isLast && !model.isTouched) expect(isDone).toBe(true);
        if (!isDone) return `${name} refused`;
        const [{ [name]: old }, { [name]: made }] = model.turns.get(group.id)!;
        const next: Record<string, string> = { ...model.tree };
        if (id === wholeFileHunk(name)) {
          if (old === undefined) delete next[name];
          else next[name] = old;
        } else {
          // Changed lines never touch each other, so each is a hunk of its own.
          const [oldLines, madeLines] = [old!.split('\n'), made!.split('\n')];
          const changed = [...oldLines.keys()].filter((line) => oldLines[line] !== madeLines[line]);
          const line = changed[hunks.findIndex((hunk) => hunk.id === id)]!;
          // Puts back this one line in the present text, so edits and rejections elsewhere in the
          // file remain.
          next[name] = next[name]!.split('\n').with(line, oldLines[line]!).join('\n');
        }
        model.tree = next;
        return `${id} of ${group.turnId}`;
      },
      async restore(model, random) {
        const open = model.world.groups.filter(({ status }) => status !== 'restored');
        if (open.length === 0) return undefined;
        const first = random.below(open.length);
        const isDone = await attempt(model, () => model.world.restore(open[first]!));
        // In a project that no person touched, a restore must work whatever has been rejected
        // before.
        if (!model.isTouched) expect(isDone).toBe(true);
        if (!isDone) return 'refused';
        const next: Record<string, string> = { ...model.tree };
        const restored = new Set<string>();
        // For each file the first turn whose changes were not all rejected gives the old text. If
        // turn 1 was wholly rejected in a.ts and turn 2 changed it too, a.ts goes back to what it
        // was before turn 2.
        for (const group of open.slice(first)) {
          for (const { path: name, hunks } of group.files) {
            if (restored.has(name) || hunks.every(({ status }) => status === 'rejected')) continue;
            restored.add(name);
            const [{ [name]: old }] = model.turns.get(group.id)!;
            if (old === undefined) delete next[name];
            else next[name] = old;
          }
        }
        model.tree = next;
        return `before ${open[first]!.turnId}`;
      },
    },
    // Holds after a refusal too, since the model then keeps its tree.
    check({ world, tree }) {
      expect(world.tree()).toEqual(tree);
      expect(world.journals()).toEqual([]);
    },
  });
});

test('a turn that gives a file a second name is taken back, and a name outside the project keeps its text', async () => {
  const first = { 'a.txt': '644 one', 'b.txt': '644 one' };
  const world = new World(temporaryFolder(), first);
  const [a, outside] = [path.join(world.root, 'a.txt'), path.join(world.folder, 'outside')];
  // From here b.txt and the outside name are two names of one file.
  linkSync(path.join(world.root, 'b.txt'), outside);
  await world.turns.prepare({ ...SESSION, turnId: 'turn' });
  writeFileSync(a, 'two');
  linkSync(a, path.join(world.root, 'c.txt'));
  // Writing through the outside name changes b.txt as well, so the turn counts three changed files
  // although it never opened b.txt itself.
  writeFileSync(outside, 'two');
  const turn = await world.turns.finish({ ...SESSION, turnId: 'turn' });
  expect(turn!.files.map((file) => file.path)).toEqual(['a.txt', 'b.txt', 'c.txt']);
  await world.restore(turn!);
  // The two names must have parted: b.txt reads 'one' again while the outside name keeps 'two'.
  // Writing the old text into the shared file would have changed both.
  expect([world.tree(), readFileSync(outside, 'utf8')]).toEqual([first, 'two']);
});
