import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { PluginResourceRegistry } from '#core/main/plugin-host/resources/registry.ts';
import { PluginTargetRegistry } from '#core/main/plugin-host/resources/targets/registry.ts';
import { filesBelow, refusalOf } from '#core/main/plugin-host/resources/testing.ts';
import { holder, startTransfers } from '#core/main/plugin-host/transfers/http/downloads/testing.ts';
import { canMount, SmallDisk } from '../driver/small-disk.ts';

test.runIf(canMount())(
  'a full disk refuses a plugin’s snapshot, write-out and save by a code, and keeps the old file',
  async () => {
    const spool = temporaryFolder();
    const disk = new SmallDisk(join(temporaryFolder(), 'disk'), 256);
    const file = join(disk.folder, 'report');
    writeFileSync(file, 'old');
    disk.fill();
    const resources = new PluginResourceRegistry(() => spool);
    const targets = new PluginTargetRegistry();
    const allow = (path: string): string => path;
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
  expect([readFileSync(file, 'utf8'), filesBelow(disk.folder)]).toEqual(['old', ['saved']]);
});
