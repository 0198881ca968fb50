import { delimiter, dirname } from 'node:path';
import { expect } from 'vitest';
import { type Application, type ApplicationOptions, startApplication } from './application.ts';
import { Editing } from './editing.ts';
import { chooseToolchain } from './toolchains.ts';

/** The runners of tests need a newer Node than the machine may have: with this the person's Node is ours. */
export const OUR_NODE = { PATH: [dirname(process.execPath), process.env['PATH']].join(delimiter) };

/** For tests that need none: each costs as much as the application's own start. */
export const WITHOUT_SERVERS = { settings: { languageServers: [] } };

export function startWithOurNode(
  folder: string,
  environment: Record<string, string> = {},
  options: Pick<ApplicationOptions, 'builtinPackages' | 'settings'> = {},
): Promise<Application> {
  return startApplication({ ...options, folder, environment: { ...OUR_NODE, ...environment } });
}

/** What a person does and sees while running tests. */
export function testing(application: Application) {
  const { page } = application;
  const editing = new Editing(application);
  const view = page.locator('.testing-view');
  const results = page.getByRole('region', { name: 'Test results' });
  const marks = page.locator('.editor-group.active .cm-test-status:visible');
  const row = (name: string, tree = view) =>
    tree.getByRole('treeitem').filter({ has: page.locator(`.testing-node-name[title=${JSON.stringify(name)}]`) });
  return {
    page,
    editing,
    view,
    results,
    marks,
    row,
    summary: results.locator('.test-results-summary'),
    peek: page.locator('.test-failure-peek'),
    /** The rows follow the results a moment later. */
    stateOf: (name: string) => row(name, view.locator('[aria-busy=false]')).getAttribute('data-test-state'),
    /** It stays open when another project takes the place of the last one. */
    async showView() {
      if (!(await view.isVisible())) await page.getByRole('button', { name: 'Testing', exact: true }).click();
    },
    chooseToolchain: (name: string | RegExp) => chooseToolchain(application, name),
    async rowAction(name: string, action: string) {
      const button = row(name).getByRole('button', { name: action, exact: true });
      const press = async (): Promise<boolean> => {
        await row(name).hover();
        return await button.click({ timeout: 5000 }).then(
          () => true,
          () => false,
        );
      };
      // The rows that are still being found push this one away from under the pointer.
      await expect.poll(press, { timeout: 60_000 }).toBe(true);
    },
    async moreAction(name: string) {
      await view.getByRole('button', { name: 'Test actions' }).click();
      await page.getByRole('menuitem', { name, exact: true }).click();
    },
  };
}
