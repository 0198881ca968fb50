/*
 * Installs and updates plugins through the application's own dialogs, then decides a permission
 * from two instances on one home. An installation waits for a person's answer, so the helper
 * starts it, picks the package and hands back a result that is still pending. The test can then
 * answer the dialog, photograph it, or leave it open while a second instance starts. The last part
 * checks that a decision made in one instance reaches the other and outlives a kill.
 */
import { readdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import { expect, test } from 'vitest';
import { versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { pluginVersions, switchPlugin, zipped } from '../../../driver/plugins.ts';

const ASKS = { capabilities: ['secrets'] };

/** Returns when the package is picked. `outcome` is the version that was installed, or the failure. */
async function pick(application: Application, picked: string): Promise<{ outcome: Promise<string> }> {
  const call = picked.endsWith('.zip') ? 'pluginsInstallZip' : 'pluginsInstallFolder';
  const outcome = application.page.evaluate<string>(`vorn.${call}().then((entry) => entry.manifest.version)`);
  // A refusal becomes its text at once. The promise may stay unawaited while the test deals with
  // the dialog, and a rejection would go unhandled in that time.
  const settled = outcome.catch(String);
  await application.choose(picked);
  // Wrapped in an object, because an async function that returned the bare promise would wait for
  // it, and the dialog could then never be answered.
  return { outcome: settled };
}

function permitted({ page }: Application): Promise<string[]> {
  return page.evaluate(
    `vorn.pluginsPermissions('notes').then(({ rows }) => rows.filter((row) => row.permitted).map((row) => row.capability))`,
  );
}

function decide({ page }: Application, decision: 'grant' | 'deny'): Promise<string> {
  // The decision carries the digest and generation read just before, which tie it to the package
  // and the state of permissions that were seen.
  return page.evaluate(`vorn.pluginsPermissions('notes').then(({ packageDigest, generation }) =>
    vorn.pluginsPermissionDecide('notes', 'secrets', '${decision}', packageDigest, generation))`);
}

function folders(application: Application): string[] {
  // A name with an extension is reduced to that extension, so a leftover such as x.tmp shows up as
  // .tmp, while clock stays clock.
  return readdirSync(join(application.userData, 'plugins')).map((name) => extname(name) || name);
}

test('a person installs and updates from an archive and a folder, and decides in two instances', async () => {
  await using application = await startApplication({});
  const install = async (picked: string, button: string): Promise<string> => {
    const { outcome } = await pick(application, picked);
    await application.answer(button);
    return await outcome;
  };
  expect(await install(zipped(versionOf('notes', '1.0.0', ASKS)), 'Allow')).toBe('1.0.0');
  expect(await install(versionOf('clock', '1.0.0', ASKS), 'Allow')).toBe('1.0.0');
  expect(await install(versionOf('third', '1.0.0', ASKS), 'Cancel')).toContain('declined');
  // The declined third package has left neither a folder nor a temporary file.
  expect(folders(application)).toEqual(['clock', 'notes']);
  await switchPlugin(application, 'notes', true);
  expect(await install(versionOf('clock', '2.0.0', ASKS), 'Allow')).toBe('2.0.0');

  const migrations = [{ domain: 'storage', direction: 'forward', from: 1, to: 2 }];
  const irreversible = versionOf('clock', '3.0.0', { dataSchema: { versions: { storage: 2 }, migrations } });
  const declined = await pick(application, irreversible);
  await application.takePicture('plugin-update-impact', await application.dialog());
  await application.answer('Cancel');
  expect(await declined.outcome).toContain('The update was cancelled');

  const { outcome } = await pick(application, zipped(versionOf('notes', '2.0.0', ASKS)));
  // Waits for the dialog and leaves it open, so that the second instance starts in the middle of
  // the update and must still list notes 1.0.0.
  await application.dialog();
  await using second = await startApplication({ home: application.home });
  expect(await pluginVersions(second)).toEqual(['clock 2.0.0', 'notes 1.0.0']);
  await application.answer('Allow');
  expect(await outcome).toBe('2.0.0');
  for (const instance of [application, second])
    expect(await pluginVersions(instance)).toEqual(['clock 2.0.0', 'notes 2.0.0']);

  expect(await permitted(second)).toEqual(['secrets']);
  expect(await decide(application, 'deny')).toBe('saved');
  await expect.poll(() => permitted(second)).toEqual([]);
  // Not awaited yet: granting opens a dialog in the second instance, and the call settles after
  // its answer. The denial above needed none.
  const grant = decide(second, 'grant');
  await second.takePicture('plugin-grant', await second.dialog());
  await second.answer('Allow');
  expect(await grant).toBe('saved');
  await expect.poll(() => permitted(application)).toEqual(['secrets']);
  await application.kill();
  await application.start();
  // The new process has to read the grant from the disk, as the killed one could hand nothing
  // over.
  expect(await permitted(application)).toEqual(['secrets']);
}, 240_000);
