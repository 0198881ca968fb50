/** A host service was changing something outside when the application died. The person says what came of it. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { PluginHostServiceEffectJournal } from '#core/main/plugin-host/services/calls/effect-journal.ts';
import { createPluginHostServiceEffectJournalStore } from '#core/main/plugin-host/services/calls/effect-store.ts';
import { ApplicationInstances } from '#core/main/workspace/instances.ts';
import { startApplication } from '../../driver/application.ts';
import { makeFolder, makeProject } from '../../driver/fixture.ts';

const digest = `sha256:${'a'.repeat(64)}`;

test('an unknown outcome stands in the settings after a crash, and a retry of a settled one changes nothing', async () => {
  const home = makeFolder();
  // The test writes the journal into the directory that the application will use when it starts
  // with this home, so the directory has to be made beforehand.
  const userData = join(home, '.config/Vorn');
  mkdirSync(userData, { recursive: true });
  useFileLeaseDirectory(makeFolder());
  // Each call builds a new journal over the same directory, so the second one, at the end, knows
  // only what has reached the disk.
  const openJournal = () => {
    const instances = new ApplicationInstances(userData, () => false);
    const store = createPluginHostServiceEffectJournalStore(userData);
    return { instances, journal: new PluginHostServiceEffectJournal({ store, instances }) };
  };
  // The same object is used for the first attempt and for the retry; its equal idempotency key
  // makes the second one a repeat. No plugin has the installation "gone", which is why the row
  // speaks of a removed plugin.
  const effect = {
    installationId: 'gone',
    packageDigest: digest,
    catalogueDigest: digest,
    sourceRevision: mintPluginRefHandle(),
    localId: 'wiki',
    operationId: 'publish',
    effect: 'write',
    idempotencyKey: mintPluginRefHandle(),
    input: null,
  } as const;
  const { journal, instances } = openJournal();
  const start = journal.begin(effect);
  if (start.outcome !== 'started') throw new Error(start.outcome);
  // The call is marked as sent, but no result is ever recorded. That is the state a crash leaves
  // behind, and it makes the outcome unknown.
  journal.markDispatched(start.record);
  // This process gives up its instance before the application starts, so that the open call no
  // longer belongs to a living one.
  instances.dispose();

  await using application = await startApplication({ folder: makeProject({ 'a.txt': 'one\n' }), home });
  const { page } = application;
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.locator('#settings-tab-session').click();
  const row = page.getByRole('group', { name: /A removed plugin, wiki: publish/ });
  await row.waitFor();
  await application.takePicture('host-service-effects');
  await row.getByRole('button', { name: 'It was made' }).click();
  // The button in the row opens a dialog with a button of the same name, so the second click is
  // limited to the dialog.
  await page.getByRole('dialog').getByRole('button', { name: 'It was made' }).click();
  await row.waitFor({ state: 'detached' });

  // The retry does not start the call again but gets the settled record back. Its result still
  // says that the outcome is unknown, even though the person answered that it was made.
  expect(openJournal().journal.begin(effect)).toMatchObject({
    outcome: 'replay',
    record: { state: 'settled', result: { outcome: 'outcome-unknown' } },
  });
});
