/** What a person does with plugins, and what the application has stored of it. */
import { execFileSync } from 'node:child_process';
import { appendFileSync, globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { bundleSamplePlugin } from '../plugins/bundle.ts';
import { program } from '../program.ts';
import type { Application } from './application.ts';
import { makeFolder, makeProject } from './fixture.ts';

declare const vorn: HostApi;

/** The package as an archive. */
export function zipped(folder: string, ...flags: string[]): string {
  const archive = join(makeFolder(), 'plugin.zip');
  execFileSync(program('zip'), ['-qr', ...flags, archive, '.'], { cwd: folder });
  return archive;
}

/** The folders of the sample "vault": its first version, and one that changes the stored note. */
export async function vaultVersions(): Promise<readonly [first: string, second: string]> {
  const first = await bundleSamplePlugin('vault', makeProject());
  const migrations = [{ domain: 'storage', direction: 'forward', from: 1, to: 2 }] as const;
  const dataSchema = { versions: { storage: 2 }, migrations };
  const second = await bundleSamplePlugin('vault', makeProject(), { version: '2.0.0', dataSchema });
  appendFileSync(
    join(second.folder, 'main.js'),
    `export async function migrate({ storage }) {
      await storage.write('notes/today.txt', (await storage.read('notes/today.txt')) + '!');
    }`,
  );
  return [first.folder, second.folder];
}

const PATIENT = { timeout: 90_000, interval: 100 };

/**
 * Opens the panel behind an icon until `part` of it is there. The last session may have left it open, when a press
 * would close it; an update closes it a moment after the new version shows.
 */
export async function openPanel(icon: Locator, part: Locator): Promise<void> {
  const isShown = async (): Promise<boolean> => {
    if (await part.isVisible()) return true;
    const isOpen = /\bactive\b/.test((await icon.getAttribute('class', PATIENT)) ?? '');
    if (!isOpen) await icon.click(PATIENT);
    return false;
  };
  // Benches call this as well, and have no test that could poll.
  for (const end = performance.now() + PATIENT.timeout; !(await isShown()); await delay(PATIENT.interval)) {
    if (performance.now() > end) throw new Error('The panel never showed what was asked for');
  }
}

/** Answers the panel of the sample "vault", once it shows the text. */
export async function openVault({ page }: Application, shown = '') {
  const panel = page.locator('.panel-body').filter({ has: page.getByLabel('Token') });
  const icon = page.locator('[data-panel-key="sample.vault:vault"]');
  await openPanel(icon, panel.filter({ hasText: shown }));
  return panel;
}

/** Returns once the host has done it: the window follows a moment later. */
export async function switchPlugin({ page }: Application, id: string, isOn: boolean): Promise<void> {
  await page.evaluate(([plugin, on]) => vorn.pluginsSetEnabled(plugin, on), [id, isOn] as const);
}

/** Each plugin's id with its version, or with what is wrong with it. */
export async function pluginVersions({ page }: Application): Promise<string[]> {
  const entries = await page.evaluate<PluginPackageEntry[]>('vorn.pluginsList()');
  return entries.map(({ id, manifest, error }) => `${id} ${error ?? manifest?.version}`);
}

export function openPlugins({ page }: Application): Promise<void> {
  return page.locator('[data-pinned=plugins]').click();
}

/** What the list of plugins shows of one. */
export function cardOf({ page }: Application, id: string): Locator {
  return page.locator(`.plugin-card[data-plugin="${id}"]`);
}

/** Calls the host as the window does for a plugin. A refusal is answered as its code and text. */
export function callerFor({ page }: Application, pluginId: string) {
  return (method: keyof HostApi, ...values: unknown[]) =>
    page.evaluate(
      async ([id, name, given]) => {
        const { principal } = (await vorn.pluginsRuntimeList()).find((each) => each.id === id)!;
        const send = vorn[name] as (...values: unknown[]) => Promise<Record<string, unknown>>;
        const all = given.map((value) => (value === 'PRINCIPAL' ? principal : value));
        return send(...all).catch(
          (error: Error & { code?: string }) =>
            ({ refused: `${error.code}: ${error.message}` }) as Record<string, unknown>,
        );
      },
      [pluginId, method, values] as const,
    );
}

/** A button of the view or the dialog that was opened last. */
export function press({ page }: Application, name: string): Promise<void> {
  return page.getByRole('button', { name, exact: true }).filter({ visible: true }).last().click();
}

/** Removes the only plugin, with all that it kept. */
export async function removeLastPlugin(application: Application): Promise<void> {
  await press(application, 'Uninstall');
  await press(application, 'Delete the plugin’s secrets');
  await press(application, 'Delete the plugin’s unsaved texts');
  await application.page.getByText('No plugins yet').waitFor();
}

/** All that the windows would open again, as text. */
export function storedSession({ userData }: Application): string {
  return globSync(join(userData, '**/session.json'))
    .map((path) => readFileSync(path, 'utf8'))
    .join();
}
