/*
 * Compares three routes through the plugin host with plainer work: file events for many
 * subscribers, journaled effects, and calls from one plugin to another. Events and effects run the
 * host's own classes in this process, with small objects around them; calls run in a started
 * application. The comparisons follow one another, each in a folder of its own under one temporary
 * folder, which is removed at the end even when one of them throws.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { VersionedDocumentStore } from '#core/main/filesystem/durable/versioned-document-store.ts';
import { realPathOrParent } from '#core/main/platform/paths/real-path.ts';
import {
  PluginHostServiceEffectJournal,
  type HostServiceEffectJournalOptions,
} from '#core/main/plugin-host/services/calls/effect-journal.ts';
import type { HostServiceEffectSubject } from '#core/main/plugin-host/services/calls/effect-record.ts';
import { createPluginHostServiceEffectJournalStore } from '#core/main/plugin-host/services/calls/effect-store.ts';
import { HOST_SERVICE_EFFECT_LIMITS, MAX_HOST_SERVICE_EFFECTS_BYTES } from '#core/main/plugin-host/services/limits.ts';
import { capturePluginSubscriptionLocation } from '#core/main/plugin-host/services/subscriptions/location.ts';
import {
  PluginMainSubscriptions,
  type OnSubscriptionEvent,
} from '#core/main/plugin-host/services/subscriptions/subscriptions.ts';
import { startApplication } from '../test/driver/application.ts';
import { Editing } from '../test/driver/editing.ts';
import { bundleSamplePlugin } from '../test/plugins/bundle.ts';
import type { Bench, Compare } from './harness.ts';

const FILES = 256;
const ENTRIES = 64;

/** One plugin calls another, beside a question to the host alone. */
async function compareCalls(compare: Compare, folder: string): Promise<void> {
  const samples = ['lexicon', 'reader'].map((name) => bundleSamplePlugin(name, folder));
  const builtinPackages = (await Promise.all(samples)).map((sample) => sample.folder);
  // `await using` closes the application when this function ends, which is before the caller
  // removes the folder.
  await using application = await startApplication({ folder, builtinPackages });
  const editing = new Editing(application);
  let round = 0;
  /** The sample times many in a row, and shows how often it has done so and what one took. */
  const time = async (command: string, item: string): Promise<number> => {
    await editing.run(command);
    // `round` counts both commands together, so the number must match the sample's own count over
    // both. Waiting for that number keeps the text of an earlier round from being read as the new
    // result.
    const shown = application.page.getByText(`reader ${item}: [${++round},`).filter({ visible: true }).first();
    // Takes the last number before the bracket: `reader calls: [3, 0.42]` gives 0.42. Text without
    // such a number gives NaN.
    return Number(/, ?([\d.]+)\]/.exec((await shown.textContent()) ?? '')?.[1]);
  };
  // The commands belong to the reader, so it has to be active before the first of them is run.
  await application.page.getByText('reader activated').filter({ visible: true }).first().waitFor();
  await compare({
    name: "a small call of another plugin's service",
    run: () => time('Reader: Time calls', 'calls'),
    peer: { name: 'a question that the host answers itself', run: () => time('Reader: Time questions', 'questions') },
    atMost: { ratio: 3 },
  });
}

async function compareEvents(compare: Compare, folder: string): Promise<void> {
  // Links in the temporary folder are resolved first, so the paths told later are already in their
  // real form.
  const root = path.join(realpathSync(folder), 'project/with/some/folders');
  mkdirSync(root, { recursive: true });
  const paths = Array.from({ length: FILES }, (_, index) => path.join(root, `${index}.txt`));
  for (const file of paths) writeFileSync(file, '');
  const { signal } = new AbortController();
  const current = { signal, assertCurrent() {} };
  const actor = { ...current, pluginId: 'bench', installationId: 'bench', ownerId: 'window', generation: 'first' };
  const ref = { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() };
  const roots = { list: () => [ref], pathOf: () => root };
  // Does nothing until `subscribe` puts the real receiver here, so the entries must be accepted
  // before an event is told.
  let tell: OnSubscriptionEvent = () => {};
  let posted = 0;
  const subscriptions = new PluginMainSubscriptions({
    ...current,
    projectIdentity: () => 'bench',
    admitLocation: async (filter) => capturePluginSubscriptionLocation(actor, roots, { allows: () => true }, filter),
    reader: () => realPathOrParent,
    subscribe(_kind, onEvent) {
      tell = onEvent;
      return { dispose() {} };
    },
    post: () => (posted += 1),
    reportFailure(error) {
      // Thrown on, so that a failed delivery ends the run and does not pass for a fast one.
      throw error;
    },
  });
  // The entries differ only in their ids: all ask for the same files, which gives the host a
  // chance to share work between them.
  const entries = Array.from({ length: ENTRIES }, (_, index) => ({
    id: `${index}`,
    filter: { include: ['*.txt'] },
  }));
  await subscriptions.accept({ protocol: 3, type: 'subscription-control', kind: 'fs', revision: 1, entries });
  await compare({
    name: `an event of ${FILES} files for ${ENTRIES} subscribers`,
    run: () => tell({ paths, bulk: false }),
    peer: {
      name: 'a loop that resolves each path for each of them',
      run() {
        // This resolves 64 times 256 paths, 16,384 in a run. The ratio below asks the event to
        // take no more than a quarter of that time.
        for (const _entry of entries) for (const file of paths) realPathOrParent(file);
      },
    },
    atMost: { ratio: 0.25 },
  });
  subscriptions.dispose();
  // Each event has to reach all subscribers or the count is off: 128 posts are two full events,
  // while 100 would mean that some were left out.
  if (posted === 0 || posted % ENTRIES !== 0) throw new Error(`${posted} events came`);
}

/**
 * Source revision and idempotency key are minted anew for each subject, so the journal does not
 * see a repeated call as the same effect. The digests stay equal.
 */
function effect(installationId: number, input: string): HostServiceEffectSubject {
  const digest = `sha256:${'a'.repeat(64)}`;
  return {
    installationId: `${installationId}`,
    packageDigest: digest,
    catalogueDigest: digest,
    sourceRevision: mintPluginRefHandle(),
    localId: 'bench',
    operationId: 'write',
    effect: 'write',
    idempotencyKey: mintPluginRefHandle(),
    input,
  };
}

/** The journal is written before an effect is begun, before it leaves and after its answer. */
function run(journal: PluginHostServiceEffectJournal, subject: HostServiceEffectSubject, answer: string): boolean {
  const start = journal.begin(subject);
  // A journal that does not start the effect is reported as `false`, and nothing is dispatched or
  // settled.
  if (start.outcome !== 'started') return false;
  // `settle` needs the record that `markDispatched` returns, not the one from `begin`, so the
  // order is fixed.
  journal.settle(journal.markDispatched(start.record), answer);
  return true;
}

async function compareEffects(compare: Compare, folder: string): Promise<void> {
  // Set before the stores below are made, so that leases are kept in this part's folder.
  useFileLeaseDirectory(path.join(folder, 'leases'));
  const instances: HostServiceEffectJournalOptions['instances'] = {
    claim: (row) => ({ ...row, instance: 'bench' }),
    abandoned: () => [],
  };
  // What is measured must still fit in. A young process collects garbage at each text of nearly a mebibyte.
  const records = HOST_SERVICE_EFFECT_LIMITS.recordsPerApplication - 32;
  const answer = 'a'.repeat(700);
  // This journal has no store, so filling it does not publish a document for each step. All its
  // records are then stored by one change.
  const full = new PluginHostServiceEffectJournal({ instances });
  // The records are spread over installations 0 to 7. The measured effects belong to 9, which has
  // none of its own at the start.
  for (let index = 0; index < records; index += 1) run(full, effect(index % 8, ''), answer);
  const store = createPluginHostServiceEffectJournalStore(folder);
  store.change(() => full.all());
  // The peer publishes the very text that the store wrote, so both sides handle a document of
  // about the same size.
  const text = readFileSync(path.join(folder, 'plugin-host-service-effects.json'), 'utf8');
  // Made only after the store holds the other records, so that it works beside them.
  const journal = new PluginHostServiceEffectJournal({ store, instances });

  const bare = new VersionedDocumentStore({
    file: path.join(folder, 'bare.json'),
    mode: 0o600,
    maxBytes: MAX_HOST_SERVICE_EFFECTS_BYTES,
    schema: { version: 1, storedVersion: () => 1, parse: (stored) => stored },
  });
  let writes = 0;
  await compare({
    name: `an effect of a host service beside ${Math.round(text.length / 1024)} KiB of others`,
    run() {
      // A refused effect returns early and would look fast, so it ends the comparison.
      if (!run(journal, effect(9, 'bench'), 'done')) throw new Error('The journal is too full');
    },
    peer: {
      name: 'three bare publications of that document',
      run() {
        // Three turns stand against the three journal writes of one effect. One more space each
        // time makes every text differ from the last, while its JSON value stays the same.
        for (let turn = 0; turn < 3; turn += 1) bare.publishSync(`${text}${' '.repeat(++writes)}`);
      },
    },
    rounds: 15,
    atMost: { ratio: 1.5 },
  });
}

/** What the host's route adds to a plugin's call, to an event and to a journaled effect. */
const bench: Bench = async (compare) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorn-bench-'));
  const part = (name: string): string => {
    // Not recursive, so using a part's name twice throws and two comparisons cannot share a
    // folder.
    mkdirSync(path.join(folder, name));
    return path.join(folder, name);
  };
  try {
    await compareEvents(compare, part('events'));
    await compareEffects(compare, part('effects'));
    await compareCalls(compare, part('calls'));
  } finally {
    rmSync(folder, { recursive: true });
  }
};
export default bench;
