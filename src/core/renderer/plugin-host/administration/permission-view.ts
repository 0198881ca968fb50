/*
 * Shows a plugin's declared capabilities in a collapsible table whose buttons grant or revoke one
 * of them. Opening the section reads the facts and draws the rows from them. A decision sends back
 * the digest and generation of the facts its row was drawn from, then invalidates the view, which
 * reads again if the section is open. The closures share a few flags that keep one read and one
 * decision under way at a time and drop answers that came too late.
 */
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginPermissionFacts, PluginPermissionRow } from '#contracts/plugin-api/packages/permission-facts.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import type { PluginAdministration } from './contract.ts';
import { badge, collapsible, technicalDocument } from './parts.ts';

export interface PluginPermissionView {
  readonly el: HTMLElement;
  showLoss(isLost: boolean): void;
  /** What is shown is out of date. The row of `capability` gets the focus once it is drawn again. */
  invalidate(capability?: string): void;
}

/**
 * Each word completes a translation key, so 'Need' becomes plugins.permissionNeed. The order must
 * match the cells that renderRow builds.
 */
const COLUMNS = ['Capability', 'Need', 'State', 'Decision'] as const;

/** A plugin's capabilities with the person's decisions. It reads nothing while it is closed. */
export function renderPluginPermissions(
  entry: PluginPackageEntry,
  { api, notify }: Pick<PluginAdministration, 'api' | 'notify'>,
  lifetime: AbortSignal,
): PluginPermissionView {
  const el = element('section');
  // With nothing declared the section stays empty and both methods do nothing, so the caller needs
  // no special case.
  if (pluginDeclaredCapabilities(entry.manifest).length === 0) return { el, showLoss() {}, invalidate() {} };

  const status = element('p', { class: 'v-hint', role: 'status', hidden: true });
  const body = element('div');
  const content = element('div', {}, status, body);
  const details = collapsible(t('plugins.permissionsTitle'), { class: 'plugin-permissions' }, content);
  // The event comes on closing too, hence the check. During a decision no read is started, because
  // the decision ends with one of its own.
  details.addEventListener('toggle', () => {
    if (details.open && !deciding) void load();
  });
  const loss = element('p', { class: 'v-error-text', hidden: true }, t('plugins.permissionsLost'));
  el.append(details, loss);

  // Counts reads and invalidations. A read keeps its own number: if it took 1 and an invalidation
  // raised this to 2, its answer is dropped.
  let run = 0;
  let loading = false;
  let deciding = false;
  let invalidated = false;
  let toFocus: string | undefined;

  function disableButtons(): void {
    for (const button of body.querySelectorAll('button')) button.disabled = true;
  }

  function showStatus(...parts: readonly (string | Node)[]): void {
    status.replaceChildren(...parts);
    status.hidden = parts.length === 0;
  }

  async function load(): Promise<void> {
    // A second call is not queued here. It is the invalidated flag that makes the running read
    // start another when it ends.
    if (lifetime.aborted || loading) return;
    const own = (run += 1);
    const isCurrent = (): boolean => !lifetime.aborted && own === run;
    // Taken before the wait, so that an invalidation during this read can name another row for the
    // next one.
    const focused = toFocus;
    toFocus = undefined;
    invalidated = false;
    loading = true;
    content.ariaBusy = 'true';
    if (!body.hasChildNodes()) showStatus(t('plugins.permissionLoading'));
    disableButtons();
    try {
      const facts = await api.pluginsPermissions(entry.id);
      // Returning still runs the finally block, which starts the read that replaces this one.
      if (!isCurrent()) return;
      if (!facts) throw new Error(t('plugins.permissionUnavailable'));
      body.replaceChildren(...renderFacts(entry, facts, (row) => void decide(facts, row)));
      showStatus();
      if (details.open && focused) {
        body.querySelector<HTMLElement>(`[data-capability="${focused}"] button`)?.focus({ preventScroll: true });
      }
    } catch (error) {
      if (!isCurrent()) return;
      const retry = kitButton({ label: t('plugins.permissionRetry'), onClick: () => void load() });
      showStatus(`${t('plugins.permissionLoadError')} ${pluginErrorText(error)} `, retry);
    } finally {
      loading = false;
      // Loading has to be false by now, or the new call would return at once. The busy mark stays
      // on when another read follows, and a closed section waits until it is opened.
      if (!lifetime.aborted && invalidated && details.open) void load();
      else if (!lifetime.aborted) content.ariaBusy = null;
    }
  }

  function invalidate(capability?: string): void {
    if (lifetime.aborted) return;
    run += 1;
    invalidated = true;
    toFocus = capability;
    disableButtons();
    if (details.open) void load();
  }

  async function decide(facts: PluginPermissionFacts, { capability, permitted }: PluginPermissionRow): Promise<void> {
    // An invalidation from outside may draw enabled buttons while a decision is still under way. A
    // press on one of them ends here.
    if (deciding) return;
    deciding = true;
    disableButtons();
    try {
      const decision = permitted ? 'deny' : 'grant';
      const outcome = await api.pluginsPermissionDecide(
        entry.id,
        capability,
        decision,
        facts.packageDigest,
        facts.generation,
      );
      if (outcome === 'stale') notify(t('plugins.permissionStale'), true);
      if (outcome === 'unavailable') notify(t('plugins.permissionRefused'), true);
    } catch (error) {
      // Also on a card that has gone: the person must not take the permission for revoked.
      notify(pluginErrorText(error), true);
    } finally {
      deciding = false;
      // Runs after a failure as well: the buttons were disabled above, and only newly drawn rows
      // bring enabled ones back.
      invalidate(capability);
    }
  }

  return { el, showLoss: (isLost) => void (loss.hidden = !isLost), invalidate };
}

function renderFacts(
  { manifest }: PluginPackageEntry,
  { rows, durable, privileged }: PluginPermissionFacts,
  decide: (row: PluginPermissionRow) => void,
): HTMLElement[] {
  const allowed = rows.filter(({ permitted }) => permitted).length;
  const heads = COLUMNS.map((column) => element('th', { role: 'columnheader' }, t(`plugins.permission${column}`)));
  const table = element(
    'table',
    { class: 'v-table' },
    element('thead', {}, element('tr', {}, ...heads)),
    element('tbody', {}, ...rows.map((row) => renderRow(row, () => decide(row)))),
  );
  return [
    element('p', {}, t('plugins.permissionSummary', { allowed, total: rows.length })),
    element('p', { class: 'v-hint' }, t(durable ? 'plugins.permissionHint' : 'plugins.permissionNotDurable')),
    element('div', { class: 'v-table-wrap' }, table),
    technicalDocument(t('plugins.permissionDeclaration'), manifest),
    ...(privileged ? [technicalDocument(t('plugins.permissionPrivileged'), privileged)] : []),
  ];
}

function renderRow(row: PluginPermissionRow, onClick: () => void): HTMLElement {
  const { capability, optional, permitted, available, decision } = row;
  // State and action are chosen separately. With permitted false, decision 'deny' and available
  // true, the row reads denied and still offers to allow. A permitted row can be revoked even if
  // it is not available, and an unpermitted one without a 'deny' reads undecided.
  let state = badge(t('plugins.permissionUndecided'), 'v-warn');
  if (permitted) state = badge(t('plugins.permissionAllowed'), 'v-ok');
  else if (decision === 'deny') state = badge(t('plugins.permissionDenied'), 'v-err');
  let action = badge(t('plugins.permissionNotServed'));
  if (permitted) action = kitButton({ label: t('plugins.permissionRevoke'), variant: 'ghost', onClick });
  else if (available) action = kitButton({ label: t('plugins.permissionAllow'), onClick });
  return element(
    'tr',
    { 'data-capability': capability },
    element('td', { class: 'v-mono' }, capability),
    element('td', {}, t(optional ? 'plugins.permissionOptional' : 'plugins.permissionRequired')),
    element('td', {}, state),
    element('td', {}, action),
  );
}
