/*
 * Draws the plugin pane, the permission section and the capacity view into a real browser page and
 * checks them against mocked host answers; the report on optional requirements is tested as plain
 * data. The pane tests start from `openPane`, which hands back its mocks so that a test can change
 * an answer and then refresh or press something. The other two views get ports of their own. What
 * a press sets off arrives asynchronously, so such results are often polled for instead of read at
 * once.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginPermissionFacts } from '#contracts/plugin-api/packages/permission-facts.ts';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import type { PluginUpdateStanding } from '#contracts/shared/channels/plugins/updates.ts';
import { initI18n } from '#contracts/shared/i18n/translation.ts';
import { PluginCapacityView } from './capacity-view.ts';
import type { PluginAdministration } from './contract.ts';
import { optionalRequirementReport } from './dependency-report.ts';
import { renderPluginPermissions } from './permission-view.ts';
import { PluginsPane } from './plugins-pane.ts';

initI18n('en');

/**
 * The given manifest is spread last, so it can replace any default, the name and version included.
 * `entry('table', { version: '2.0.0' })` keeps the name `table` but not version 1.0.0.
 */
function entry(id: string, manifest: object = {}, enabled = true): PluginPackageEntry {
  const whole = { id, name: id, version: '1.0.0', api: 3, main: 'main.js', ...manifest };
  return { id, builtin: false, enabled, hasReadme: false, runtime: 'worker', manifest: whole };
}

/**
 * The element goes when the test ends. Queries by role search the whole page, so one left behind
 * would make the next test find two matches.
 */
function show(el: HTMLElement): void {
  document.body.append(el);
  onTestFinished(() => el.remove());
}

/**
 * The exact name keeps a query for one button from also matching a longer label that contains it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });

/**
 * Opens a pane over mocks and waits for its first listing, so a test begins with the cards already
 * drawn. The pane asks the same mocks again at each refresh, which is why a test can change an
 * answer afterwards.
 */
async function openPane(entries: PluginPackageEntry[]) {
  const api = {
    platform: 'linux',
    pluginsList: vi.fn(async () => entries),
    pluginsDisabled: vi.fn(async () => false),
    pluginsSetEnabled: vi.fn(async () => undefined),
    pluginUpdateStandings: vi.fn(async (): Promise<PluginUpdateStanding[]> => []),
    pluginUpdateDecide: vi.fn(async () => true),
  };
  const host = {
    isActive: () => false,
    getFailure: vi.fn<() => string | undefined>(),
    getHoldReason: () => undefined,
    refusedKeys: () => [],
    retainedDocumentSummaries: vi.fn((): object[] => []),
    waitingDocumentSummaries: vi.fn((): object[] => []),
    unsavedInPlugin: vi.fn((): string[] => []),
    reload: vi.fn(),
    stoppedDuring: vi.fn((_id: string, change: () => Promise<unknown>) => change()),
    // Runs the change directly, so a test sees the call to `pluginsSetEnabled` itself.
    switchEnabled: (change: () => Promise<unknown>) => change(),
  };
  const [notify, openCapacity] = [vi.fn(), vi.fn()];
  // The cast lets the mocks leave out parts of the contract. A pane that starts to use another
  // member needs it added here.
  const pane = new PluginsPane({ api, host, notify } as unknown as PluginAdministration, openCapacity);
  show(pane.el);
  await pane.refresh();
  // Reads the cards that are not hidden, in page order, so one helper covers both filtering and
  // listing.
  const shown = () =>
    Array.from(pane.el.querySelectorAll<HTMLElement>('.plugin-card:not([hidden])'), ({ dataset }) => dataset['plugin']);
  return { pane, api, host, notify, openCapacity, shown };
}

test('groups and words narrow the list; a failed listing keeps it, and a group that has gone lets go', async () => {
  // The two groups are written differently, one as a translated record and the other as ` data`
  // with a space and a small letter, yet both must land under the one button `Data`.
  const tree = entry('tree', { name: 'Новогодняя елка', group: { en: 'Data', ru: 'Данные' } });
  const { pane, api, host, shown } = await openPane([tree, entry('table', { group: ' data' }), entry('plain')]);
  // Set after the first draw, so these documents can appear only because the press below has the
  // states shown anew.
  host.retainedDocumentSummaries.mockReturnValue([{ key: 'k', slotId: 'query', bytes: 7, installationId: 'abc' }]);
  host.waitingDocumentSummaries.mockReturnValue([{ key: 'w', slotId: 'note', bytes: 5, pluginId: 'tree' }]);
  await button('Data').click();
  expect(shown()).toEqual(['tree', 'table']);
  expect(pane.el.textContent).toContain('note · 5 bytes · Comes back when Новогодняя елка runs again');
  expect(pane.el.textContent).toContain('query · 7 bytes · abc');
  // The press itself has the states shown anew: the button below the pointer must stay the same one.
  const exports = page.getByRole('button', { name: /Export/ }).elements();
  // Two documents give two Export buttons. Holding the elements themselves, not a query, shows
  // whether they were kept or replaced by lookalikes.
  pane.refreshStates();
  expect(exports.map(({ isConnected }) => isConnected)).toEqual([true, true]);
  // The search differs from the name in case, in ё for е, in word order and by a doubled space,
  // and has to match all the same.
  await page.getByRole('searchbox').fill('ЁЛКА  нового');
  expect(shown()).toEqual(['tree']);
  expect(pane.el.textContent).not.toContain('7 bytes');
  // Escape ends the search. The check after the failed listing relies on it, since `table` is
  // expected there again.
  await userEvent.keyboard('{Escape}');
  api.pluginsList.mockRejectedValueOnce(new Error('the disk is gone'));
  await pane.refresh();
  expect([pane.el.textContent.includes('the disk is gone'), shown()]).toEqual([true, ['tree', 'table']]);
  // The chosen group has no plugin in this listing. Were it still applied, `plain` would stay
  // hidden.
  api.pluginsList.mockResolvedValueOnce([entry('plain')]);
  await pane.refresh();
  expect(shown()).toEqual(['plain']);
});

test('a plugin that alone has unsaved changes of a file stops only when the person says so', async () => {
  const { api, host } = await openPane([entry('table')]);
  // Makes the mock name one unsaved file, which is what brings up the question before the switch
  // takes effect.
  host.unsavedInPlugin.mockReturnValue(['tides.csv']);
  const answer = async (name: string): Promise<void> => {
    await page.getByRole('switch').click();
    await expect.poll(() => document.querySelector('[role=dialog]')?.textContent).toContain('changes of “tides.csv”');
    await button(name).click();
  };
  // Declining must put the switch back on and leave the host unasked. The same switch is then
  // pressed a second time with the other answer.
  await answer('Cancel');
  await expect.poll(() => page.getByRole('switch').element()).toHaveProperty('checked', true);
  expect(api.pluginsSetEnabled).not.toHaveBeenCalled();
  await answer('Stop it anyway');
  // Compares the whole list of calls, so a call left over from the cancelled attempt would show up
  // as well.
  await expect.poll(() => api.pluginsSetEnabled.mock.calls).toEqual([['table', false]]);
});

test('without any plugin the pane says whether there are none, or none may run', async () => {
  const { pane, api } = await openPane([]);
  expect(pane.el.textContent).toContain('No plugins yet');
  await expect.element(button('Install from zip')).toBeEnabled();
  // Still no plugins, but now plugins as a whole are off: the text must change, and installing is
  // no longer offered.
  api.pluginsDisabled.mockResolvedValue(true);
  await pane.refresh();
  expect(pane.el.textContent).toContain('Plugins are off');
  await expect.element(button('Install from zip')).toBeDisabled();
});

test('a press on a switch counts, also when other cards grow or its own is made anew before the release', async () => {
  const { pane, api, host } = await openPane([entry('first'), entry('second')]);
  const pressed = page.getByRole('switch', { name: 'Enable second' }).element() as HTMLInputElement;
  // Measured before anything changes. The card of `first` stands above and grows once it shows a
  // failure, which would push this switch away from the pointer.
  const top = pressed.getBoundingClientRect().top;
  pressed.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  host.getFailure.mockReturnValue('plugin_unresponsive_deadline: it stopped responding');
  pane.refreshStates();
  // The new version calls for a new card while the pointer is still down.
  api.pluginsList.mockResolvedValue([entry('first'), entry('second', { version: '2.0.0' })]);
  await pane.refresh();
  // Between press and release the old switch must stay in the page and at the same height, or the
  // release would miss it.
  expect([pressed.isConnected, pressed.getBoundingClientRect().top]).toEqual([true, top]);
  pressed.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
  // A dispatched pointerup causes no click by itself, so the click is made here, on the element
  // that was pressed at the start.
  pressed.click();
  await expect.poll(() => api.pluginsSetEnabled.mock.calls).toEqual([['second', false]]);
  // The listing that came during the press is not lost: its new version appears after the release.
  await expect.poll(() => pane.el.textContent).toContain('2.0.0');
});

test('an update can be kept or taken back, and a card tells of one that was', async () => {
  const { pane, api } = await openPane([entry('table', { version: '2.0.0' })]);
  // Has the host report one state of the update, refreshes and returns the text of the card's
  // notice, or undefined if there is none.
  const shows = async (state: PluginUpdateStanding['state'], canReturn: boolean): Promise<string | undefined> => {
    api.pluginUpdateStandings.mockResolvedValue([{ pluginId: 'table', opId: 'u1', state, canReturn }]);
    await pane.refresh();
    return pane.el.querySelector('.plugin-update')?.textContent;
  };
  // `textContent` joins the labels of the buttons to the sentence without a space, so `Keep` and
  // `Go back` at the end are buttons. The second appears when `canReturn` is true.
  expect(await shows('failed', false)).toBe('Updated to 2.0.0, which doesn’t work properly.Keep');
  expect(await shows('watched', true)).toBe('Updated to 2.0.0.KeepGo back');
  await button('Go back').click();
  expect(await shows('returning', false)).toBe('Going back to the earlier version…');
  expect(await shows('returned', false)).toContain('version 2.0.0 is back.OK');
  await button('OK').click();
  // Going back is sent as `rollback`, and acknowledging the finished return as `seen`, both with
  // the `opId` of the update and not the plugin's id.
  expect(api.pluginUpdateDecide.mock.calls).toEqual([
    ['u1', 'rollback'],
    ['u1', 'seen'],
  ]);
});

test('the button that lists anew keeps the keyboard meanwhile', async () => {
  const { api } = await openPane([]);
  // Left open on purpose, so that the state during a listing can be looked at for as long as
  // needed.
  const listing = Promise.withResolvers<PluginPackageEntry[]>();
  api.pluginsList.mockReturnValueOnce(listing.promise);
  await button('Refresh').click();
  await expect.element(button('Refresh')).toHaveAttribute('aria-disabled', 'true');
  // A page takes the focus from a button that is switched off when it draws next.
  await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  // This holds because the button is marked with `aria-disabled` and not really disabled.
  await expect.element(button('Refresh')).toHaveFocus();
  listing.resolve([]);
  await expect.element(button('Refresh')).not.toHaveAttribute('aria-disabled');
});

test('a switch that fails goes back; a refusal for capacity opens that view', async () => {
  const { api, host, notify, openCapacity } = await openPane([entry('notes')]);
  // Fails once: the message must reach `notify` with the error flag, and the switch must show the
  // old state again.
  api.pluginsSetEnabled.mockRejectedValueOnce(new Error('a window stayed silent'));
  await page.getByRole('switch').click();
  await expect.poll(() => notify.mock.calls).toEqual([['a window stayed silent', true]]);
  await expect.element(page.getByRole('switch')).toBeChecked();
  expect(host.stoppedDuring).toHaveBeenCalledWith('notes', expect.any(Function));
  // The code before the colon decides here: for this failure, `Reload` leads to the capacity view.
  host.getFailure.mockReturnValue('plugin_container_capacity_exceeded: all are in use');
  await button('Reload').click();
  await expect.poll(() => openCapacity.mock.calls.length).toBe(1);
});

// Each row gives the provider, the version asked for, whether the provider is on, and the expected
// reason. Version 3 compatible from 2 serves a consumer of 2 but not of 4. With a contract for
// consumer version 1 alone, asking for 3 fails although the provider's own version is 3.
test.each([
  [{ version: 3, compatibleFrom: 2 }, 2, true, undefined],
  [{ version: 3, compatibleFrom: 2 }, 4, true, 'provider-version'],
  [{ version: 3, contracts: [{ consumerVersion: 1 }] }, 3, true, 'provider-version'],
  [{ version: 3 }, 3, false, 'provider-disabled'],
  [{ version: 3, name: 'other' }, 3, true, 'no-provider'],
])('a provider %j, asked for %i, on: %s → %s', (provided, version, enabled, reason) => {
  // The second requirement is not optional and nobody provides it. It must stay out of the report,
  // which would otherwise hold one more reason than expected.
  const requires = [{ name: 'charts', version, optional: true }, { name: 'required' }];
  const provider = entry('provider', { services: { provides: [{ name: 'charts', ...provided }] } }, enabled);
  const unmet = optionalRequirementReport([entry('consumer', { services: { requires } }), provider]).get('consumer');
  // A consumer with nothing unmet is expected to have an empty list in the report, since undefined
  // would not equal `[]`.
  expect(unmet?.map((one) => one.reason)).toEqual(reason ? [reason] : []);
});

test('permissions are read only while open, once more for any invalidations during a load, and decided on as shown', async () => {
  const loads: PromiseWithResolvers<PluginPermissionFacts>[] = [];
  const api = {
    // `push` returns the new length, so one less is the index of the promise just added. Each load
    // can thus be settled by hand, and `loads.length` counts the requests.
    pluginsPermissions: () => loads[loads.push(Promise.withResolvers()) - 1]?.promise,
    pluginsPermissionDecide: vi.fn(async () => 'saved'),
  };
  const ports = { api, notify: vi.fn() } as unknown as PluginAdministration;
  const view = renderPluginPermissions(entry('notes', { capabilities: ['http'] }), ports, new AbortController().signal);
  const row = { capability: 'http', optional: false, available: true, permitted: true, decision: null } as const;
  const facts = { pluginId: 'notes', packageDigest: 'digest', rows: [row], privileged: null, durable: true };
  show(view.el);
  // The section is still closed, so this must not start a load.
  view.invalidate();
  expect(loads).toHaveLength(0);
  await page.getByText('Permissions', { exact: true }).click();
  await expect.poll(() => loads.length).toBe(1);
  // Two invalidations during the first load lead to one further load, and it starts after the
  // first has been answered.
  view.invalidate();
  view.invalidate();
  loads[0]?.resolve({ ...facts, generation: 1 });
  await expect.poll(() => loads.length).toBe(2);
  loads[1]?.resolve({ ...facts, generation: 2 });
  // The decision carries the digest and generation of the facts on show: 2 from the second load,
  // not 1.
  await button('Revoke').click();
  expect(api.pluginsPermissionDecide).toHaveBeenCalledWith('notes', 'http', 'deny', 'digest', 2);
  await expect.poll(() => loads.length).toBe(3);
  // After a failed load the rows stay visible, but deciding on facts that may be outdated is
  // blocked until a load succeeds.
  loads[2]?.reject(new Error('gone'));
  await expect.element(button('Try again')).toBeVisible();
  await expect.element(button('Revoke')).toBeDisabled();
});

test('the capacity view keeps what is expanded, shows the newest diagnostics and stops only when confirmed', async () => {
  const usage = { mainWorkers: 1, unsignedContainers: 1 };
  const figures = { pid: null, cpuPercent: null, memoryMiB: null, state: 'starting' } as const;
  const container = { containerId: 'one', domain: 'package', thisWindow: true, ...figures } as const;
  const report: PluginContainerCapacityReport = {
    limits: usage,
    used: usage,
    profile: { platform: 'linux', version: 1, ratified: true },
    containers: [{ ...container, plugins: [{ pluginId: 'notes', holds: ['view'] }] }],
    diagnostics: [1, 2, 3, 4, 5, 6].map((at) => ({ ...container, at, code: `c${at}`, plugins: [], message: '' })),
  };
  const ports = {
    list: vi.fn(async () => report),
    stop: vi.fn(async () => false),
    confirm: vi.fn(async () => false),
    notify: vi.fn(),
  };
  const view = new PluginCapacityView({ ...ports, nameOf: (id) => id });
  show(view.el);
  // Expands the row. The refresh after it builds the rows anew, so an open row there shows that
  // the state was carried over.
  await page.getByText('notes').first().click();
  await view.refresh();
  expect(view.el.querySelector('[data-container-details=one]')).toHaveProperty('open', true);
  const codes = Array.from(
    view.el.querySelectorAll<HTMLElement>('.v-card'),
    ({ dataset }) => dataset['containerDiagnostic'],
  );
  // Six diagnostics came in with times 1 to 6. The newest five are shown in reverse, so `c1` is
  // missing.
  expect(codes).toEqual(['c6', 'c5', 'c4', 'c3', 'c2']);
  await button('Stop').click();
  // The person declined, so nothing was stopped. The two listings are the one from the constructor
  // and the explicit refresh; declining adds none.
  expect([ports.stop.mock.calls.length, ports.list.mock.calls.length]).toEqual([0, 2]);
  ports.confirm.mockResolvedValue(true);
  ports.list.mockResolvedValue({ ...report, containers: [] });
  await button('Stop').click();
  await expect.element(page.getByText('No plugin is running.')).toBeVisible();
  // The row is gone together with its Stop button, so the focus has to move to a button that still
  // exists.
  await expect.element(button('Refresh')).toHaveFocus();
  expect(ports.notify).toHaveBeenCalledWith('Had stopped already: notes');
});
