/*
 * Puts files on a small mounted disk, lets it run full at a chosen moment, and checks how plugin
 * file operations fail there. Each test looks at the code or outcome, at the old text of the
 * target and at the names left in its folder, since a failed write must leave no partial file
 * behind. The last test goes on to free the disk and run the recovery of a next start. All of them
 * are skipped where such a disk cannot be mounted.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { builtConfigFilePublisher } from '#core/main/plugin-host/config/publication/native/testing.ts';
import {
  CONFIG_CONTEXT,
  configTestHost,
  manifestOf,
  requestFor,
} from '#core/main/plugin-host/config/publication/testing.ts';
import { PluginResourceRegistry } from '#core/main/plugin-host/resources/registry.ts';
import { PluginTargetRegistry } from '#core/main/plugin-host/resources/targets/registry.ts';
import { filesBelow, refusalOf } from '#core/main/plugin-host/resources/testing.ts';
import { holder, startTransfers } from '#core/main/plugin-host/transfers/http/downloads/testing.ts';
import { ref, startBroker } from '#core/main/plugin-host/transfers/sidecar/testing.ts';
import { canMount, SmallDisk } from '../driver/small-disk.ts';

test.runIf(canMount())(
  'a full disk refuses a plugin’s snapshot, write-out and save by a code, and keeps the old file',
  async () => {
    // The spool lies on an ordinary disk, so the write-out below can fail only at its target. The
    // snapshot gets a registry of its own whose spool is the full disk.
    const spool = temporaryFolder();
    const disk = new SmallDisk(join(temporaryFolder(), 'disk'), 256);
    const file = join(disk.folder, 'report');
    writeFileSync(file, 'old');
    // The old file has to be written before this. Filling leaves a file named `fill`, which is why
    // the listing at the end has two names.
    disk.fill();
    const resources = new PluginResourceRegistry(() => spool);
    const targets = new PluginTargetRegistry();
    const allow = (path: string): string => path;
    // The three are awaited one after another, and each fails in its own way: the snapshot for
    // lack of reserve in the spool, the write-out as an unwritable resource, the save with the
    // system's own code.
    expect([
      await refusalOf(() => new PluginResourceRegistry(() => disk.folder).snapshot('w', file, allow, 'a')),
      await refusalOf(() => resources.writeInto('w', 'a', resources.sealText('w', 'a', 'new'), file, 'replace')),
      await refusalOf(() =>
        targets.write('w', 'a', targets.mintSaveTargetUnchecked('w', 'a', file), 'new', allow, () => {}),
      ),
    ]).toEqual(['spool_volume_reserve', 'resource_unwritable', 'ENOSPC']);
    expect([readFileSync(file, 'utf8'), filesBelow(disk.folder).sort()]).toEqual(['old', ['fill', 'report']]);
  },
);

test.runIf(canMount())('a full disk ends a plugin’s download by a code, and keeps the old file', async () => {
  const disk = new SmallDisk(join(temporaryFolder(), 'disk'), 256);
  const file = join(disk.folder, 'saved');
  writeFileSync(file, 'old');
  const { transfers, create, end, control } = await startTransfers(undefined, temporaryFolder(), file);
  const transfer = create();
  transfers.start(holder, transfer, 0, control);
  expect(await end(transfer)).toMatchObject({ state: 'failed', errorCode: 'transfer_storage_failed' });
  // This disk was never filled by hand, so the old file must be the only name on it. Any other
  // would be a remnant of the download.
  expect([readFileSync(file, 'utf8'), filesBelow(disk.folder)]).toEqual(['old', ['saved']]);
});

test.runIf(canMount())('a full disk ends a sidecar’s download, and keeps the old file', async () => {
  const disk = new SmallDisk(join(temporaryFolder(), 'disk'), 256);
  const { broker, bind, files } = startBroker(disk.folder);
  writeFileSync(join(files, 'a'), 'old');
  const { id } = bind({ file: { target: ref('a') } });
  // The first piece is accepted while there is still room, so the disk runs full in the middle of
  // a download and not before it.
  broker.sinkCredit(id, 'file', 0, Buffer.from('new'));
  disk.fill();
  // The caller sees only a general refusal. That the transfer has ended as failed is read from its
  // receipt.
  expect(await refusalOf(() => broker.sinkCredit(id, 'file', 1, Buffer.alloc(65_536)))).toBe('transfer_invalid');
  expect(broker.receipt(id)?.outcome).toBe('failed');
  expect([readFileSync(join(files, 'a'), 'utf8'), filesBelow(files)]).toEqual(['old', ['a']]);
});

const { publisherIn } = builtConfigFilePublisher();

// Each case names the folder that lies on the small disk and the step after which, or before
// which, it is full.
test.runIf(canMount()).each([
  ['the files, before the question', 'files', 'plan'],
  ['the records, during the question', 'userData', 'confirm'],
  ['the records, between the two files', 'userData', 'publish'],
] as const)('a full disk of %s: a change of two files changes neither', async (_, full, moment) => {
  const disk = new SmallDisk(join(temporaryFolder(), 'disk'), 256);
  // The computed key comes last and replaces one of the two folders. With `userData` as `full`,
  // the records go to the small disk and the files stay on an ordinary one.
  const folders = {
    files: temporaryFolder(),
    userData: temporaryFolder(),
    [full]: disk.folder,
  };
  const { files } = folders;
  const publisher = publisherIn(folders.userData);
  const texts = () => ['a', 'b'].map((name) => readFileSync(join(files, name), 'utf8'));
  for (const name of ['a', 'b']) writeFileSync(join(files, name), name);
  const { coordinator } = configTestHost({
    ...folders,
    publisher,
    changes: ({ publish }) => ({
      // Fills the disk once a publish has settled, whether it worked or not. The first file is
      // then already through when the records for the second need room.
      publish: (...stage) => publish(...stage).finally(() => moment === 'publish' && disk.fill()),
    }),
  });
  if (moment === 'plan') disk.fill();
  const requests = ['a', 'b'].map((id) => requestFor(id));
  const plan = await coordinator.plan(CONFIG_CONTEXT, manifestOf('a', 'b'), requests, 'key');
  if (moment === 'confirm') disk.fill();
  // A disk that is full before the plan yields no plan to apply, so the refused plan is itself the
  // result to check.
  const isPlanned = plan.ok && plan.outcome === 'planned';
  const result = isPlanned ? await coordinator.apply(plan.planId, 'confirm') : plan;
  expect([isPlanned, result]).toMatchObject([
    moment !== 'plan',
    moment === 'publish' ? { outcome: 'partial' } : { ok: false, code: 'config_target_unavailable' },
  ]);
  // Both files read as before even after a partial outcome, and this is checked before any
  // recovery has run.
  expect(texts()).toEqual(['a', 'b']);

  // Recovery gets its room back first. A second host on the same folders then plays the next
  // start, and it must leave nothing unresolved and no extra file beside the two.
  disk.free();
  const { recovery } = configTestHost({
    ...folders,
    publisher,
    alive: ['next'],
  });
  expect(await recovery.recoverAtStart()).toEqual({
    blockedAll: false,
    unresolved: 0,
  });
  expect([texts(), filesBelow(files).toSorted()]).toEqual([
    ['a', 'b'],
    ['a', 'b'],
  ]);
});
