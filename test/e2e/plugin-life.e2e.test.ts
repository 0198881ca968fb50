/** One plugin from its installation to its removal, while a second instance runs on the same profile. */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { openPlugins, openVault, press, storedSession, vaultVersions, zipped } from '../driver/plugins.ts';

/**
 * For waits on things that go through the plugin's process or the other instance.
 */
const PATIENT = { timeout: 90_000 };
/**
 * Types the global that the page offers; it is used only in code that runs inside the page.
 */
type Bridged = { readonly vorn: HostApi };

/** What somebody does with the plugin. */
function personAt(application: Application) {
  const { page } = application;
  const editing = new Editing(application);
  // Picked by its Token field, so that other panels do not match.
  const panel = page.locator('.panel-body').filter({ has: page.getByLabel('Token') });
  const card = page.locator('.plugin-card');
  return {
    page,
    editing,
    panel,
    card,
    letter: page.locator('.plugin-pane .cm-content'),
    // Inside the arrow the name means the imported function, not this property, so it does not
    // call itself.
    openPlugins: () => openPlugins(application),
    press: (name: string) => press(application, name),
    openLetter: () => editing.run('Vault: Open letter'),
    async install(archive: string) {
      await openPlugins(application);
      await press(application, 'Install from zip');
      await application.choose(archive);
      await application.answer('Allow');
    },
    // Waits for Reload after the switch, so that callers go on only when the card offers it.
    async switchOn() {
      await card.getByRole('switch').check(PATIENT);
      await card.getByRole('button', { name: 'Reload' }).waitFor(PATIENT);
    },
    openVault: (shown: string) => openVault(application, shown),
    // The awaited message holds the note, so each call needs a new one: with a repeated note the
    // message of the earlier save would already satisfy the wait.
    async save(note: string) {
      await panel.getByLabel('Note').fill(note);
      await panel.getByLabel('Token').fill('spring-tide-4711');
      await panel.getByRole('button', { name: 'Save' }).click();
      await panel.getByText(`Save done: ${note}`).waitFor(PATIENT);
    },
    /** Of the container in which the plugin runs. */
    async processId() {
      const { containers } = await page.evaluate(() =>
        (globalThis as unknown as Bridged).vorn.pluginContainerCapacity(),
      );
      // Takes the first container that holds any plugin, which is right only while the tested
      // plugin is the only one running. Gives null if there is none.
      return containers.find(({ plugins }) => plugins.length > 0)?.pid ?? null;
    },
  };
}

test(
  'a plugin is installed, used, updated, killed and removed, while a second instance uses it too',
  { timeout: 500_000 },
  async () => {
    const [first, second] = (await vaultVersions()).map((folder) => zipped(folder));
    // Both instances get this home but a project each: what is installed is shared, what is
    // switched on or saved is not.
    const home = makeProject();
    await using application = await startApplication({ folder: makeProject({ 'a.txt': 'one\n' }), home });
    await using other = await startApplication({ folder: makeProject({ 'b.txt': 'two\n' }), home });
    const ada = personAt(application);
    const ben = personAt(other);
    const session = () => storedSession(application);

    await ada.install(first!);
    await ada.switchOn();
    await ada.openVault('Found: no note');
    await ada.save('High water');
    await ada.openLetter();
    await ada.letter.click();
    await ada.page.keyboard.type('Dear tide');
    // The text must have reached the stored session before the process is killed further down, as
    // it is looked for there afterwards.
    await expect.poll(session, PATIENT).toContain('Dear tide');
    // Each project has its own switch and data.
    await ben.openPlugins();
    // Nothing is installed here: the card is there through the shared profile, but its switch is
    // still off. The vault finds no note although the first person has saved one.
    await ben.switchOn();
    await ben.openVault('Found: no note');
    await ben.save('Ebb');

    await ada.openPlugins();
    await ada.install(second!);
    // The picture is taken while the question is still open, so it must come before the answer.
    await application.takePicture('plugin-life-update', await application.dialog());
    await application.answer('Update');
    // The update is accepted in one instance and must reach both. The new version hands back each
    // note with a mark added, "Ebb" as "Ebb!", and counts one save for each person, so the data
    // was carried over separately.
    for (const [person, note] of [
      [ada, 'High water!'],
      [ben, 'Ebb!'],
    ] as const) {
      await person.card.getByText('2.0.0').waitFor(PATIENT);
      await person.openVault(`Found: ${note}, 1 saves, a token`);
    }
    await ada.editing.tab(/Letter/).click();
    await ada.letter.getByText('Dear tide').waitFor(PATIENT);

    // SIGKILL leaves the process no chance to store anything, so the letter can only come back
    // from what was kept before.
    process.kill((await ada.processId())!, 'SIGKILL');
    await ada.card.getByText('The plugin’s process has ended').waitFor(PATIENT);
    await application.takePicture('plugin-life-killed');
    expect(session()).toContain('Dear tide');
    await ada.openLetter();
    await ada.letter.getByText('Dear tide').waitFor(PATIENT);
    // Saving in both instances shows that the killed one works again and the other still does.
    await ada.save('Low water');
    await ben.save('Flood');

    await ada.openPlugins();
    await ada.card.getByRole('switch').uncheck();
    // The order is that of the questions: the removal first, then what happens to the secrets and
    // to the unsaved texts. Keeping the texts is what brings up the retained row awaited next.
    for (const name of ['Uninstall', 'Delete the plugin’s secrets', 'Keep the plugin’s unsaved texts'])
      await ada.press(name);
    await ada.page.locator('.plugin-retained-row').waitFor(PATIENT);
    await application.takePicture('plugin-life-removed');
    await ben.page.getByText('No plugins yet').waitFor(PATIENT);
    // The second instance pressed nothing, yet its card and panel must go as well.
    for (const { card, panel } of [ada, ben])
      await expect.poll(async () => [await card.count(), await panel.count()], PATIENT).toEqual([0, 0]);
    expect(readdirSync(join(application.userData, 'plugins'))).toEqual([]);
    // The second instance is closed first, and each must end with code 0.
    for (const one of [other, application]) {
      await one.person.close((await one.person.windows())[0]!);
      expect(await one.ended()).toBe(0);
    }
  },
);
