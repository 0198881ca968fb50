/*
 * Measures two jobs of the host in this process, with real files but no application. The first
 * tells 64 subscriptions of 256 changed files and compares that with resolving each path for each
 * subscription. The second records one effect in a journal already filled to its limit and
 * compares that with three plain writes of the filled journal's text. followFiles and fillJournal
 * prepare the state and hand back the function that is timed.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { FileAccess } from '#core/main/filesystem/access/file-access.ts';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { VersionedDocumentStore } from '#core/main/filesystem/durable/versioned-document-store.ts';
import { realPathOrParent } from '#core/main/platform/paths/real-path.ts';
import { PluginHostServiceEffectJournal } from '#core/main/plugin-host/services/calls/effect-journal.ts';
import { createPluginHostServiceEffectJournalStore } from '#core/main/plugin-host/services/calls/effect-store.ts';
import { HOST_SERVICE_EFFECT_LIMITS } from '#core/main/plugin-host/services/limits.ts';
import { capturePluginSubscriptionLocation } from '#core/main/plugin-host/services/subscriptions/location.ts';
import {
  type OnSubscriptionEvent,
  PluginMainSubscriptions,
} from '#core/main/plugin-host/services/subscriptions/subscriptions.ts';
import { ApplicationInstances } from '#core/main/workspace/instances.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from '../support/harness.ts';

const PATHS = 256;
const ENTRIES = 64;

/** What the host does for a plugin's services in its own loop. */
const bench: Bench = async (compare) => {
  const folder = makeFolder();
  useFileLeaseDirectory(join(folder, 'leases'));
  try {
    const { paths, tell } = await followFiles(join(folder, 'project'));
    await compare({
      name: `${PATHS} changed files for ${ENTRIES} subscriptions`,
      run: () => tell({ paths, bulk: false }),
      peer: {
        name: 'resolving each path for each subscription',
        run() {
          // 64 times 256 is 16,384 resolutions. The ratio of 0.25 grants the host the time of
          // 4,096, so resolving anew for each subscription would fail it.
          for (let entry = 0; entry < ENTRIES; entry += 1) for (const path of paths) realPathOrParent(path);
        },
      },
      rounds: 15,
      atMost: { ratio: 0.25 },
    });

    const { makeEffect, text } = fillJournal(folder);
    const store = new VersionedDocumentStore({
      file: join(folder, 'bare.json'),
      maxBytes: 2 * text.length,
      mode: 0o600,
      schema: { version: 1, parse: (stored) => JSON.parse(stored) as unknown },
    });
    let writes = 0;
    await compare({
      name: 'an effect in a full journal',
      run: makeEffect,
      peer: {
        name: 'writing the document three times',
        run() {
          // The padding runs from 0 to 99 spaces, so that no write repeats the text just before
          // it; JSON.parse ignores spaces at the end. Twice the text's length as maxBytes leaves
          // room for them.
          for (let write = 0; write < 3; write += 1) store.publishSync(`${text}${' '.repeat((writes += 1) % 100)}`);
        },
      },
      rounds: 15,
      atMost: { ratio: 1.5 },
    });
  } finally {
    rmSync(folder, { recursive: true });
  }
};
export default bench;

async function followFiles(project: string) {
  const paths = Array.from({ length: PATHS }, (_, index) => join(project, `src/${index % 16}/file-${index}.ts`));
  for (const path of paths) {
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, '');
  }
  const access = new FileAccess({ userData: join(project, '../data'), tempDir: join(project, '../temp') });
  access.setWorkspaceRoots([project]);
  const root = { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() };
  const roots = { list: () => [root], pathOf: () => realPathOrParent(project) };
  const { signal } = new AbortController();
  const actor = { pluginId: 'a', installationId: 'a', ownerId: 'a', generation: 'a', signal, assertCurrent() {} };
  const allows = (target: string) => access.allows(target, 'read');
  // Does nothing until subscribe puts the real listener here. The return below reads the variable
  // once, so it has to come after accept.
  let tell: OnSubscriptionEvent = () => {};
  const subscriptions = new PluginMainSubscriptions({
    signal,
    assertCurrent() {},
    projectIdentity: () => 'project',
    admitLocation: async (filter) => capturePluginSubscriptionLocation(actor, roots, { allows }, filter),
    // The permission check is taken once per reader and serves each path asked of it. A path is
    // resolved before the check, and null stands for one that may not be read.
    reader() {
      const isReadable = access.allowing('read');
      return (target) => {
        const realPath = realPathOrParent(target);
        return isReadable(realPath) ? realPath : null;
      };
    },
    subscribe(_kind, onEvent) {
      tell = onEvent;
      return { dispose() {} };
    },
    post() {},
    reportFailure(error) {
      throw error;
    },
  });
  // The first pattern takes in each of the 256 files, so each change concerns each subscription.
  // The second differs by entry, which keeps the filters from being identical.
  const entries = Array.from({ length: ENTRIES }, (_, index) => ({
    id: `entry-${index}`,
    filter: { root, include: ['**/*.ts', `src/${index}/**`], exclude: ['**/*.test.ts'] },
  }));
  await subscriptions.accept({ protocol: 3, type: 'subscription-control', kind: 'fs', revision: 1, entries });
  return { paths, tell };
}

/** Each effect after the last that had room takes the place of the oldest. */
function fillJournal(userData: string) {
  // The limits per installation are lifted, so that the remaining ones decide when the journal is
  // full. retentionMs changes after the filling, through this same object, so the journal has to
  // read it from here at each use.
  const limits = {
    ...HOST_SERVICE_EFFECT_LIMITS,
    recordsPerInstallation: Infinity,
    bytesPerInstallation: Infinity,
    retentionMs: Infinity,
  };
  let effects = 0;
  const journal = new PluginHostServiceEffectJournal({
    store: createPluginHostServiceEffectJournalStore(userData),
    instances: new ApplicationInstances(userData, () => false),
    limits,
    now: () => effects,
  });
  const digest = `sha256:${'a'.repeat(64)}`;
  const result = { ok: true, status: 200, data: { text: 'answer '.repeat(180), ids: [1, 2, 3] } };
  function makeEffect(): void {
    // The count doubles as the journal's clock, one tick per effect. Each effect has a new
    // idempotency key and goes through begin, markDispatched and settle, the counterpart of the
    // peer's three writes.
    effects += 1;
    const start = journal.begin({
      installationId: 'one',
      packageDigest: digest,
      catalogueDigest: digest,
      sourceRevision: mintPluginRefHandle(),
      localId: 'notes',
      operationId: 'add',
      effect: 'write',
      idempotencyKey: mintPluginRefHandle(),
      input: null,
    });
    if (start.outcome !== 'started') throw new Error(start.outcome);
    journal.settle(journal.markDispatched(start.record), result);
  }
  try {
    for (;;) makeEffect();
  } catch {
    // The loop ends when an effect is refused. If that is the 101st, the retention becomes 99; at
    // the next effect, at 102, the first record is 101 old and past it, which makes room.
    limits.retentionMs = effects - 2;
  }
  return { text: readFileSync(join(userData, 'plugin-host-service-effects.json'), 'utf8'), makeEffect };
}
