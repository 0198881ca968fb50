/*
 * Sends a file from the freight plugin to a store that the test runs, fetches it back and then
 * kills the application in the middle of another upload. The permissions come first, through
 * allow; after that, press works the plugin's panel and reads each result from its status line.
 * After the restart the half-done upload stands in the settings, and it has to be cleaned up there
 * before the plugin can be uninstalled.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../../../driver/application.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { openPlugins } from '../../../driver/plugins.ts';
import { bundleFreight } from '../../../plugins/freight/package.ts';
import { startStore } from '../../../plugins/freight/store.ts';

const SLOWLY = { timeout: 60_000 };
const LONG = 480_000;
const CAPABILITIES = ['service', 'files-picked', 'secrets'];

/** As a person does with an installed plugin. */
async function allow(application: Application): Promise<void> {
  await openPlugins(application);
  const card = application.page.locator('.plugin-card[data-plugin=freight]');
  await card.getByRole('switch').check();
  await card.getByText('Permissions', { exact: true }).click();
  for (const capability of CAPABILITIES) {
    const row = card.locator(`[data-capability=${capability}]`);
    // count() does not wait, so the row must first show one of its two states. Otherwise a row
    // that is not drawn yet would pass for one that is already allowed.
    await row
      .getByText(/^(Allowed|Allow)$/)
      .first()
      .waitFor(SLOWLY);
    const button = row.getByRole('button', { name: 'Allow' });
    if ((await button.count()) === 0) continue;
    await button.click();
    await application.answer('Allow');
    await row.getByText('Allowed').waitFor(SLOWLY);
  }
}

/**
 * The status line holds JSON of the form [presses, result]. If it shows 2 before the click, the
 * result is read once it shows 3, so an equal result from an earlier press cannot be taken for the
 * new one. `meanwhile` runs between the click and that wait, for an action that goes on only after
 * a file is chosen.
 */
async function press(application: Application, name: string, meanwhile?: () => Promise<unknown>): Promise<unknown> {
  const panel = application.page.locator('[data-plugin-view="freight"]');
  if (!(await panel.isVisible())) await application.page.locator('[data-panel-key="freight:freight"]').click();
  const status = async () => JSON.parse((await panel.locator('p[role=status]').textContent(SLOWLY))!);
  const [presses] = await status();
  await panel.getByRole('button', { name, exact: true }).click();
  await meanwhile?.();
  await expect.poll(async () => (await status())[0], SLOWLY).toBe(presses + 1);
  return (await status())[1];
}

test(
  'a sidecar sends and fetches a file; what a killed application left staged is settled in the settings',
  async () => {
    const store = await startStore();
    const { folder: sample } = await bundleFreight(store);
    const place = makeFolder({});
    const [source, fetched] = [join(place, 'crate.bin'), join(place, 'fetched.bin')];
    // That is 3,145,729 bytes, enough for the upload to reach a third part, which the hold below
    // relies on.
    writeFileSync(source, randomBytes(3 * 1024 * 1024 + 1));
    await using application = await startApplication({ folder: makeProject(), installedPackages: [sample] });
    await allow(application);
    expect(await press(application, 'Connect')).toEqual({ open: 'main' });
    const chooseSource = async () => application.choose(source);
    expect(await press(application, 'Upload', chooseSource)).toMatchObject({ state: 'succeeded' });
    expect(await press(application, 'Download', async () => application.choose(fetched))).toMatchObject({
      state: 'succeeded',
      location: { handle: expect.any(String) },
    });
    // cmp exits with an error when the files differ, and execFileSync then throws.
    execFileSync('cmp', [source, fetched]);

    // The hold must be in place before Begin. Parts 1 and 2 go through and part 3 waits, so the
    // upload is surely unfinished when the application is killed.
    const release = store.hold((method, query) => method === 'PUT' && query.get('partNumber') === '3');
    expect(await press(application, 'Begin', chooseSource)).toBe('queued');
    await expect.poll(() => [...store.uploads.values()][0]?.parts.size, SLOWLY).toBe(2);
    await application.kill();
    // The held request is let go only after the kill, so its answer cannot help the old
    // application to finish.
    release();
    await application.start();

    const { page } = application;
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.locator('#settings-tab-session').click();
    const row = page.getByRole('group', { name: /yard\/crate\.bin/ });
    await row.waitFor(SLOWLY);
    await row.scrollIntoViewIfNeeded();
    await application.takePicture('remote-staging');
    // The catch turns a refusal into its message, so the same expression gives the reason before
    // the clean-up and true after it.
    const removal = `vorn.pluginsUninstall('freight', 'discard', 'discard').catch(({ message }) => message)`;
    expect(await page.evaluate(removal)).toContain('staging_cleanup_pending');
    await row.getByRole('button', { name: 'Clean up' }).click();
    await row.waitFor({ state: 'detached', ...SLOWLY });
    expect(store.uploads.size).toBe(0);
    expect(await page.evaluate(removal)).toBe(true);
    // The folder holds just the source and the fetched copy, so no partial file was left beside
    // them.
    expect(readdirSync(place).toSorted()).toEqual(['crate.bin', 'fetched.bin']);
    // The clean-up removes the unfinished upload but must leave the object from the first,
    // finished one whole.
    expect(readFileSync(source).equals(store.objects.get('/yard/crate.bin')!)).toBe(true);
  },
  LONG,
);
