/*
 * Exercises the staging journal against real files in temporary folders, with a reversible fake
 * vault and a fake pin store. The helper `open` stands for one application process; its `restart`
 * lets that process die and opens the same folder again, which is how rows become abandoned.
 * Single tests pin down the state changes and refusals, one runs the life of an upload under
 * crashes, and one compares several processes with a simple in-memory model. The last goes through
 * the recovery class to see which stored credentials a cleanup gets.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { RemoteStagingReceipt } from '#contracts/plugin-api/sidecars/transfer-protocol.ts';
import { S3_PRIVATE_TRANSFER_CONTROLS } from '#contracts/plugin-api/sidecars/private-controls.ts';
import type { Page, Vault } from '#contracts/shared/shell/index.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { crashBeforeEachStep } from '../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { refusalOf } from '../../resources/testing.ts';
import { mintTransferId } from '../sidecar/staging-path.ts';
import type { SecretLocation } from '../../../settings/secrets/secrets-store.ts';
import { startInstance } from '../sidecar/testing.ts';
import { connectionSnapshot } from './connection.ts';
import type { RemoteStagingObservation, RemoteStagingPinStore } from './contract.ts';
import { PluginRemoteStagingJournal } from './journal.ts';
import { packageSecret } from './package-secret.ts';
import type { CleanupArtifact } from './pins.ts';
import { PluginRemoteStagingRecovery } from './recovery.ts';

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const DIGEST = `sha256:${'a'.repeat(64)}`;
const subject = {
  installationId: 'one',
  packageDigest: 'b'.repeat(64),
  sidecarId: 's',
  operationId: 'put',
  generation: 'g',
};
const receipt: RemoteStagingReceipt = { uploadId: 'u', sourceIdentity: DIGEST, connId: 'c', bucket: 'b', key: 'k' };
const vault: Vault = {
  available: () => true,
  backend: () => 'file',
  // XOR with the same byte undoes itself: 'u' is 0x75, is stored as 0x20 and comes back as 0x75.
  // That is enough to show that plain text does not reach the file.
  encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0x55),
  decrypt: (bytes) => Buffer.from(bytes.map((byte) => byte ^ 0x55)).toString(),
};
/**
 * `live` is passed as an object, so a test can end the sidecar's process after the journal was
 * built. Verification accepts just the one artifact that was pinned.
 */
const pins = (
  live: { now: boolean },
  artifact = 'c'.repeat(64),
  project: string | null = '/shop',
): RemoteStagingPinStore<CleanupArtifact> => ({
  pinFor: () => artifact,
  verify: (one) => one === artifact,
  open: () => ({ artifact, pin: { sidecarId: 's' } }) as CleanupArtifact,
  // Goes through the real snapshot function: for connection 'c' the config keeps its region, and
  // the secret 'password' gets the key 'c'.
  connectionFor: (_generation, connId) =>
    connectionSnapshot({ operation: 'open', connId, config: { region: 'north' } }, { password: '{connId}' }, project),
  noteConnection() {},
  isLive: () => live.now,
  sweep() {},
});

function open(folder = temporaryFolder(), storage = vault, project: string | null = '/shop') {
  // Each opened process gets its own id, or two journals on one folder would pass for the same
  // process.
  const instance = startInstance(`s${Math.random()}`);
  const live = { now: true };
  const file = path.join(folder, 'staging.json');
  const journal = new PluginRemoteStagingJournal(file, {
    storage,
    instances: instance,
    pins: pins(live, undefined, project),
    // A fixed clock, so that a test can expect `leftAt` to be 5.
    now: () => 5,
  });
  const reserve = (transfer = mintTransferId(), more: object = {}) => {
    journal.reserve({ transfer, subject, inputDigest: DIGEST, displayTarget: 'b/k', ...more });
    return transfer;
  };
  /** The next start after a crash. */
  const restart = () => {
    // The old instance has to die first: its rows are abandoned from then on, and the new journal
    // can treat them as left behind.
    instance.die();
    return open(folder, storage);
  };
  return { folder, file, journal, instance, live, pins: pins(live), reserve, restart };
}

it('each step is recorded before the next, and repeats change nothing', async () => {
  const { journal, file, reserve } = open();
  const transfer = reserve();
  expect(await refusalOf(() => reserve(transfer))).toBe('staging_intent_duplicate');
  // Without a recorded receipt there is no upload id to compare with, so no commit can be
  // announced.
  expect(await refusalOf(() => journal.markCommitPending(transfer, subject, 'u'))).toBe('staging_receipt_invalid');
  journal.recordReceipt(transfer, subject, receipt);
  // A copy, to show that a repeated receipt is compared by its content and not as an object.
  journal.recordReceipt(transfer, subject, { ...receipt });
  const changed = { ...receipt, key: 'other' };
  expect(await refusalOf(() => journal.recordReceipt(transfer, subject, changed))).toBe('staging_receipt_changed');
  // The receipt is in the file in sealed form, so not even its member names can be read there.
  expect(readFileSync(file, 'utf8')).not.toContain('uploadId');
  expect(await refusalOf(() => journal.markCommitPending(transfer, subject, 'v'))).toBe('staging_receipt_invalid');
  journal.markCommitPending(transfer, subject, 'u', { bytes: 3, etag: 'e' });
  // The repeat brings no expectation. It must not wipe the one given before, which the next line
  // checks.
  journal.markCommitPending(transfer, subject, 'u');
  expect(journal.recoveryMaterial(transfer, subject)).toMatchObject({ receipt, expected: { bytes: 3, etag: 'e' } });
  // The right transfer with a subject that differs in one field is answered as if the row did not
  // exist.
  const stranger = { ...subject, generation: 'other' };
  expect(await refusalOf(() => journal.settle(transfer, stranger))).toBe('staging_row_unknown');
  // The process that owns the row is still alive, so the row is neither listed for review nor may
  // it be left.
  expect([journal.reviewablePending(), await refusalOf(() => journal.leave(transfer, subject))]).toEqual([
    [],
    'staging_leave_not_reviewable',
  ]);
  journal.settle(transfer, subject);
  expect(JSON.parse(readFileSync(file, 'utf8')).rows).toEqual([]);
});

it('what an ended application left is tried three times, and can be left', async () => {
  const first = open();
  // One row stops before its receipt and the other has one, which are the two situations a crash
  // before the commit can leave.
  const [intent, staged] = [first.reserve(), first.reserve()];
  first.journal.recordReceipt(staged, subject, receipt);
  const { journal } = first.restart();
  // The bare intent is read as unresolved once its process is dead, while the row with a receipt
  // keeps its state. The rows stay in the order they were reserved.
  expect(journal.reviewablePending().map(({ state }) => state)).toEqual(['cleanup-unresolved', 'cleanup-pending']);
  // A claim uses up an attempt whether or not an abort follows: the counter goes 0, 1, 2, 3 and
  // the fourth claim is refused.
  for (let attempt = 1; attempt <= 3; attempt += 1) expect(journal.claimAbortAttempt(staged, subject)).toEqual(receipt);
  expect(await refusalOf(() => journal.claimAbortAttempt(staged, subject))).toBe('staging_recovery_exhausted');
  // An unresolved row has no receipt, so there is no upload that an abort could name.
  expect(await refusalOf(() => journal.claimAbortAttempt(intent, subject))).toBe('staging_recovery_not_abortable');
  const left = { priorState: 'cleanup-pending', recoveryAttempts: 3, leftAt: 5 };
  expect(journal.leave(staged, subject)).toMatchObject(left);
  journal.leave(intent, subject);
  // Leaving takes both rows out of the list but puts one audit entry for each in their place.
  expect([journal.reviewablePending(), journal.audit().length]).toEqual([[], 2]);
});

// An observation settles a row where it fits what the host had allowed. 'absent' proves an abort
// before a commit was permitted, but afterwards the upload may have been completed and the object
// removed, so the answer is 'unknown'.
it.each([
  ['cleanup-pending', 'staged', 'staged'],
  ['cleanup-pending', 'absent', 'aborted'],
  ['cleanup-pending', 'committed', 'unknown'],
  ['commit-pending', 'committed', 'committed'],
  ['commit-pending', 'absent', 'unknown'],
  ['commit-pending', 'staged', 'unknown'],
] as const)('a %s stage that is seen as %s counts as %s', (state, observed, answer) => {
  const first = open();
  const transfer = first.reserve();
  first.journal.recordReceipt(transfer, subject, receipt);
  if (state === 'commit-pending') first.journal.markCommitPending(transfer, subject, 'u', { bytes: 3, etag: 'e' });
  const { journal, live } = first.restart();
  expect(journal.reconcile(transfer, subject, observed)).toBe(answer);
  // A proven end removes the row; with the other answers it stays for a later look.
  expect(journal.reviewablePending()).toHaveLength(answer === 'aborted' || answer === 'committed' ? 0 : 1);
  if (state !== 'commit-pending' || observed !== 'staged') return;
  // With the sidecar's process gone no completion can still be under way. The same observation is
  // now believed, the row returns to 'cleanup-pending', and an abort can be claimed again.
  live.now = false;
  expect(journal.reconcile(transfer, subject, observed)).toBe('staged');
  expect(journal.claimAbortAttempt(transfer, subject)).toEqual(receipt);
});

it('a package with stages is not removed, and updated only while its sidecar is kept', async () => {
  const first = open();
  const { journal, reserve, restart } = first;
  const update = { kind: 'update', packageDigest: subject.packageDigest } as const;
  // A hold and a reservation exclude each other, and so do two holds on the same installation,
  // until the first is released.
  const release = journal.holdInstallationMutation('one', update);
  expect(await refusalOf(() => reserve())).toBe('staging_installation_mutating');
  expect(await refusalOf(() => journal.holdInstallationMutation('one', update))).toBe('staging_installation_mutating');
  release();
  journal.recordReceipt(reserve(), subject, receipt);
  // Even an update to the same package is refused here, because the process that owns the stage is
  // still running.
  expect(await refusalOf(() => journal.holdInstallationMutation('one', update))).toBe('staging_cleanup_pending');
  const later = restart().journal;
  // An uninstall, an update that does not say what it installs, and an update to another package:
  // each would take away the sidecar that the cleanup needs.
  const refused = [{ kind: 'uninstall' }, { kind: 'update' }, { kind: 'update', packageDigest: 'other' }] as const;
  for (const mutation of refused) {
    expect(await refusalOf(() => later.holdInstallationMutation('one', mutation))).toBe('staging_cleanup_pending');
  }
  // The second pair of parentheses releases the hold at once. It is granted because the owner is
  // dead, the digest is the same and the pinned artifact still verifies.
  later.holdInstallationMutation('one', update)();
  later.holdInstallationMutation('two', { kind: 'uninstall' })();
});

it('a damaged or newer journal refuses everything and stays as it is', async () => {
  const { journal, file, reserve } = open();
  // Broken JSON, a version above the known one, and a row of the wrong shape. All three are
  // refused alike, for reading as well as for writing.
  for (const stored of ['{', '{"version":2}', '{"version":1,"rows":[{}]}']) {
    writeFileSync(file, stored);
    const refusals = [() => reserve(), () => journal.reviewablePending()];
    for (const attempt of refusals) expect(await refusalOf(attempt)).toBe('staging_journal_corrupt');
    const mutation = { kind: 'uninstall' } as const;
    expect(await refusalOf(() => journal.holdInstallationMutation('one', mutation))).toBe('staging_journal_corrupt');
    // The file must be the same to the last character, so that nothing in it is lost to a version
    // that cannot read it.
    expect(readFileSync(file, 'utf8')).toBe(stored);
  }
  // Without a working vault a receipt could not be sealed later, so the reservation fails before a
  // file is even created.
  const locked = open(undefined, { ...vault, available: () => false });
  expect(await refusalOf(() => locked.reserve())).toBe('staging_journal_unavailable');
  expect(existsSync(locked.file)).toBe(false);
});

it('one installation has at most sixteen stages', async () => {
  const { reserve } = open();
  for (let held = 0; held < 16; held += 1) reserve();
  expect(await refusalOf(() => reserve())).toBe('staging_intent_capacity');
  // The limit counts for one installation, so another still finds room. Passing undefined lets the
  // helper mint a new transfer id.
  reserve(undefined, { subject: { ...subject, installationId: 'two' } });
});

it('a crash at any step leaves a stage that can be found', async () => {
  /** What the storage service has, as the sidecar would have made it. */
  interface World {
    readonly folder: string;
    remote: 'none' | 'staged' | 'committed';
    instance?: ReturnType<typeof startInstance>;
  }
  await crashBeforeEachStep<World>({
    prepare: (folder) => ({ folder, remote: 'none' }),
    operate(world) {
      const { journal, reserve, instance } = open(world.folder);
      world.instance = instance;
      const transfer = reserve();
      // The remote side changes after the journal call that permits it, just as a sidecar may act
      // only once the host has written the step down.
      world.remote = 'staged';
      journal.recordReceipt(transfer, subject, receipt);
      journal.markCommitPending(transfer, subject, 'u', { bytes: 3, etag: 'e' });
      // Between this and the settlement the object exists while the row still says
      // 'commit-pending', which is the gap that `verify` resolves by reconciling.
      world.remote = 'committed';
      journal.settle(transfer, subject);
    },
    verify({ folder, remote, instance }, crashed) {
      // The instance can be missing when the crash came before it was noted. If it is there it has
      // to die, or its row would not be reviewable.
      instance?.die();
      const { journal } = open(folder);
      const [row] = journal.reviewablePending();
      if (!crashed) expect(row).toBeUndefined();
      // The one unacceptable result is a stage on the service that no row points to. A row without
      // a stage is harmless, and so is a committed object without a row.
      if (remote === 'staged') expect(row).toBeDefined();
      if (remote !== 'committed' || !row) return;
      // The expectation with its etag was sealed before the commit, so seeing the object is proof
      // enough to close the row.
      expect(journal.reconcile(row.transfer, subject, 'committed')).toBe('committed');
    },
  });
});

it('several processes keep the stages that a naive model keeps', async () => {
  type Process = ReturnType<typeof open>;
  type State = 'intent' | 'cleanup-pending' | 'commit-pending' | 'cleanup-unresolved';
  interface Known {
    /**
     * The process that reserved the stage. A restart puts a new object into `processes`, so an
     * owner that is no longer in that list is dead.
     */
    readonly owner: Process;
    state: State;
  }
  await runRandomSteps({
    seeds: [1, 2, 3],
    stepsPerRun: 100,
    start() {
      // Both processes open the same folder and therefore work on one journal file.
      const folder = temporaryFolder();
      return { folder, processes: [open(folder), open(folder)], known: new Map<string, Known>() };
    },
    steps: {
      reserve({ processes, known }, random) {
        // The stages all belong to one installation, so the model stays below its limit of sixteen
        // and no reservation is refused.
        if (known.size >= 12) return;
        const owner = random.pick(processes);
        known.set(owner.reserve(), { owner, state: 'intent' });
      },
      advance({ processes, known }, random) {
        // A living process moves its own stages one step at a time: intent, receipt, commit, gone.
        const own = [...known].filter(([, { owner }]) => processes.includes(owner));
        if (own.length === 0) return;
        const [transfer, stage] = random.pick(own);
        const { journal } = stage.owner;
        if (stage.state === 'intent') {
          journal.recordReceipt(transfer, subject, receipt);
          stage.state = 'cleanup-pending';
        } else if (stage.state === 'cleanup-pending') {
          journal.markCommitPending(transfer, subject, 'u', { bytes: 3, etag: 'e' });
          stage.state = 'commit-pending';
        } else {
          journal.settle(transfer, subject);
          known.delete(transfer);
        }
      },
      settle({ processes, known }, random) {
        // What a dead process left may be handled by any living one, not just by its successor.
        const left = [...known].filter(([, { owner }]) => !processes.includes(owner));
        if (left.length === 0) return;
        const [transfer, { state }] = random.pick(left);
        const { journal } = random.pick(processes);
        // An unresolved stage cannot be reconciled, so leaving it is the one way out. The others
        // are left in about three of ten cases.
        if (random.chance(0.3) || state === 'cleanup-unresolved') {
          journal.leave(transfer, subject);
          known.delete(transfer);
          return;
        }
        const observed = random.pick<RemoteStagingObservation>(['staged', 'committed', 'absent', 'unknown']);
        journal.reconcile(transfer, subject, observed);
        // The sidecars count as live throughout this run, so 'staged' changes nothing on a
        // 'commit-pending' row. The model needs to know just the one observation that removes a
        // row in each state.
        const proof = state === 'commit-pending' ? 'committed' : 'absent';
        if (observed === proof) known.delete(transfer);
      },
      die(world, random) {
        if (!random.chance(0.3)) return;
        const dead = random.pick(world.processes);
        const next = dead.restart();
        for (const stage of world.known.values()) {
          // A death changes the state of bare intents alone; stages with a receipt stay as they
          // were and merely become reviewable.
          if (stage.owner === dead && stage.state === 'intent') stage.state = 'cleanup-unresolved';
        }
        world.processes = world.processes.map((one) => (one === dead ? next : one));
      },
    },
    check({ processes, known }) {
      const expected = [...known].filter(([, { owner }]) => !processes.includes(owner));
      // Each process is asked, since a change made by one has to be visible to the others at once.
      for (const { journal } of processes) {
        expect(Object.fromEntries(journal.reviewablePending().map((row) => [row.transfer, row.state]))).toEqual(
          Object.fromEntries(expected.map(([transfer, { state }]) => [transfer, state])),
        );
      }
    },
  });
});

it.each([
  ['its project', '/shop', {}, 'of /shop'],
  ['no project, when another is open', null, {}, 'of null'],
  ['the machine', '/shop', { dataScope: 'machine' }, 'of the machine'],
])(
  'what is left is cleaned up with the credentials that the package keeps in %s',
  async (_place, project, manifest, password) => {
    const first = open(undefined, undefined, project);
    const transfer = first.reserve();
    // The connection, with its project, is sealed together with the receipt. The restarted process
    // need not know which project the first one had open.
    first.journal.recordReceipt(transfer, subject, receipt);
    const { journal, pins: kept } = first.restart();
    const calls: unknown[] = [];
    const recovery = new PluginRemoteStagingRecovery({
      staging: journal,
      services: () => undefined,
      subjectFor: () => subject,
      manifestFor: () => manifest,
      pins: kept,
      host: {
        run: (_launch, work) =>
          work(async (operation, payload) => {
            calls.push((payload as { config: unknown }).config);
            // The first call asks about the stage and hears 'staged', which leads to the second,
            // the abort. Hence the two recorded configs below.
            return { outcome: operation === S3_PRIVATE_TRANSFER_CONTROLS.reconcileRecorded ? 'staged' : 'aborted' };
          }),
        close() {},
      },
      pluginForInstallation: () => 'store',
      // Another project is open at the time of the cleanup. Its name must not turn up in the
      // passwords, which shows that the recorded project decides.
      projectOf: () => '/another',
      secretFor: (...secret) =>
        packageSecret({ secrets, manifestFor: () => manifest, isHostOwned: () => false }, ...secret),
    });
    // Declared after the recovery that refers to it, which works because the callback reads it
    // only when a secret is asked for, during the retry.
    const secrets = {
      storedBlob: (location: SecretLocation, key: string) =>
        key === 'store:c' ? `of ${location.scope === 'project' ? location.folder : 'the machine'}` : undefined,
      openBlob: (blob?: string) => blob ?? null,
    };
    expect(await recovery.retry(transfer, { destroyed: false } as Page)).toBe('aborted');
    expect(calls).toEqual([
      { region: 'north', password },
      { region: 'north', password },
    ]);
  },
);
