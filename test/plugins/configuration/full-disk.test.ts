/*
 * Runs the config coordinator against a small disk that can be filled, used once as the folder of
 * the target files and once as the profile. Both tests write the old file before they call `fill`,
 * then expect a refusal with the code `config_target_unavailable` and the old text still in place.
 * They run only where `canMount` answers true.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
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
import { canMount, SmallDisk } from '../../driver/small-disk.ts';

const { publisherIn } = builtConfigFilePublisher();

test.runIf(canMount())('a full disk refuses a change of another tool’s file and leaves nothing on it', async () => {
  const userData = temporaryFolder();
  const disk = new SmallDisk(join(userData, 'disk'), 256);
  writeFileSync(join(disk.folder, 'a'), 'old\n');
  const { coordinator } = configTestHost({ userData, files: disk.folder, publisher: publisherIn(userData) });
  // A function, since the same plan with the same key is asked for twice: on the full disk, and
  // again after `free`, when it has to succeed.
  const plan = () => coordinator.plan(CONFIG_CONTEXT, manifestOf('a'), [requestFor('a', 'x'.repeat(900))], 'key');
  disk.fill();
  expect(await plan()).toMatchObject({ ok: false, code: 'config_target_unavailable' });
  // The listing is compared whole, so a half-written file left under another name would fail the
  // test.
  expect([readdirSync(disk.folder).toSorted(), readFileSync(join(disk.folder, 'a'), 'utf8')]).toEqual([
    ['a', 'fill'],
    'old\n',
  ]);
  disk.free();
  expect(await plan()).toMatchObject({ ok: true, outcome: 'planned' });
});

test.runIf(canMount())('a full profile refuses a change before any file is touched', async () => {
  const files = temporaryFolder();
  const disk = new SmallDisk(join(temporaryFolder(), 'disk'), 256);
  mkdirSync(join(disk.folder, 'private'));
  writeFileSync(join(files, 'a'), 'old\n');
  const { coordinator } = configTestHost({ userData: disk.folder, files, publisher: publisherIn(disk.folder) });
  // Planned while there is still room, so that the refusal below comes from `apply`.
  const plan = await coordinator.plan(CONFIG_CONTEXT, manifestOf('a'), [requestFor('a')], 'key');
  disk.fill();
  const planId = plan.ok && plan.outcome === 'planned' ? plan.planId : '';
  expect(await coordinator.apply(planId, 'confirm')).toMatchObject({ ok: false, code: 'config_target_unavailable' });
  expect([readdirSync(files), readFileSync(join(files, 'a'), 'utf8')]).toEqual([['a'], 'old\n']);
});
