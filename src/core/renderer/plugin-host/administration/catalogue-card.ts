/*
 * Builds the pane's card for one plugin and keeps it in step with later listings. Title, switch,
 * buttons and sections are made once; the returned `update` stores the newest entry, which the
 * switch reads when it is used, and redraws badges and state only if something they show has
 * changed. Buttons and switch run their actions through one guard, which disables the control
 * meanwhile and reports a failure. A single abort signal, fired by `dispose`, tells answers that
 * arrive late that the card is gone.
 */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { visiblePluginSettings } from '#contracts/plugin-api/packages/contributions/settings.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginUpdateChoice, PluginUpdateStanding } from '#contracts/shared/channels/plugins/updates.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { isPluginActivationCandidate } from '#core/shared/plugin-api/activation/code-preparation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import { renderPluginSettingRows } from '../../ui/settings/plugins/plugin-setting-rows.ts';
import { describePluginFailure, type PluginGroup, pluginName } from './catalogue-text.ts';
import type { PluginAdministration } from './contract.ts';
import { renderUnmetRequirements, type UnmetRequirement } from './dependency-report.ts';
import { appendNativeAuthorityDisclosure } from './native-authority.ts';
import { badge, disclosure } from './parts.ts';
import { renderPluginPermissions } from './permission-view.ts';
import { renderUpdateStanding } from './update-standing.ts';

export interface CatalogueCardPorts extends PluginAdministration {
  /**
   * The card itself reads this list for its first drawing; later listings come in as an argument
   * of `update`.
   */
  readonly entries: readonly PluginPackageEntry[];
  /**
   * Takes the entry because it isn't only this card's plugin that is switched: the list of unmet
   * requirements passes a provider's entry to turn that one on.
   */
  setEnabled(entry: PluginPackageEntry, enabled: boolean): Promise<void>;
  reload(pluginId: string): Promise<void>;
  uninstall(pluginId: string): Promise<void>;
  refresh(): Promise<void>;
  decideUpdate(opId: string, choice: PluginUpdateChoice): Promise<void>;
}

export interface CatalogueCard {
  readonly el: HTMLElement;
  update(
    entry: PluginPackageEntry,
    unmet: readonly UnmetRequirement[],
    entries: readonly PluginPackageEntry[],
    standing: PluginUpdateStanding | undefined,
  ): void;
  dispose(): void;
}

/** One plugin in the pane. Build a new card when its manifest, or whether it may run, changes. */
export function renderCatalogueCard(
  first: PluginPackageEntry,
  group: PluginGroup,
  firstUnmet: readonly UnmetRequirement[],
  firstStanding: PluginUpdateStanding | undefined,
  ports: CatalogueCardPorts,
): CatalogueCard {
  // These three are read once and never refreshed, as is `executable` below. Only `entry` follows
  // the listings, so anything that may change between two listings has to be read from it.
  const { id, manifest, builtin } = first;
  const { host } = ports;
  const lifetime = new AbortController();
  const executable = isPluginActivationCandidate(first);
  let entry = first;
  // No JSON text is empty, so the first `update` always draws.
  let stateKey = '';

  // Runs one action at a time for each control: a second click while the first is pending finds
  // the control disabled and does nothing. On failure the person is told and the listing is
  // fetched again, because the action may have been done in part. After `dispose` the error is
  // dropped and the control stays disabled. Focus is given back only if it fell to the body, so
  // someone who has moved on to another control isn't pulled back.
  async function guarded(control: HTMLButtonElement | HTMLInputElement, action: () => Promise<void>): Promise<void> {
    if (control.disabled || lifetime.signal.aborted) return;
    const hadFocus = document.activeElement === control;
    control.disabled = true;
    try {
      await action();
    } catch (error) {
      if (lifetime.signal.aborted) return;
      ports.notify(pluginErrorText(error), true);
      void ports.refresh();
    } finally {
      if (!lifetime.signal.aborted) control.disabled = false;
      // A control loses the focus when it is disabled.
      if (hadFocus && document.activeElement === document.body) control.focus({ preventScroll: true });
    }
  }

  function button(label: string, action: () => Promise<void>, className = 'v-ghost'): HTMLButtonElement {
    // `made` is used inside its own initializer, which works because the handler runs on a click,
    // after the assignment.
    const made = kitButton({ label, className, onClick: () => void guarded(made, action) });
    return made;
  }

  const enabledSwitch: HTMLInputElement = element('input', {
    type: 'checkbox',
    role: 'switch',
    class: 'plugin-switch',
    disabled: !executable,
    'aria-label': t('plugins.enabledSwitch', { name: pluginName(first) }),
    // The browser has already flipped the switch here, so `checked` is the wanted value. Once the
    // guard has enabled the control again, `showEnabled` sets it to what the latest listing says,
    // which also turns it back after a failed change.
    onchange: () => void guarded(enabledSwitch, () => ports.setEnabled(entry, enabledSwitch.checked)).then(showEnabled),
  });
  /** A listing that arrives while the person's change is under way must not throw the switch back. */
  function showEnabled(): void {
    // A plugin that can't be executed has its switch disabled for good, so this never ticks it,
    // even when its entry says enabled.
    if (!enabledSwitch.disabled) enabledSwitch.checked = entry.enabled;
  }
  const badges = element('span', { class: 'plugin-badges' });
  const state = element('div', { class: 'plugin-state' });
  const actions = element('div', { class: 'v-card-actions' });
  // Without a visible setting there is neither a button nor a section.
  const settings =
    manifest && visiblePluginSettings(manifest).length > 0
      ? lazySettings(id, manifest, ports, lifetime.signal)
      : undefined;
  if (settings)
    actions.append(disclosure(t('plugins.settingsButton'), settings.el, `plugin-settings-${id}`, settings.open));
  const nativeAuthority = appendNativeAuthorityDisclosure(actions, first, ports.api.platform);
  const reload = button(t('plugins.reload'), () => ports.reload(id));
  actions.append(reload);
  if (!builtin) actions.append(button(t('plugins.uninstall'), () => ports.uninstall(id)));
  const permissions = renderPluginPermissions(first, ports, lifetime.signal);

  const el = element(
    'article',
    { class: 'v-card plugin-card', 'data-plugin': id, 'data-group': group.key },
    element(
      'div',
      { class: 'v-card-head' },
      element('h3', { class: 'v-card-title', title: id }, pluginName(first)),
      element('span', { class: 'plugin-meta' }, [manifest?.version, manifest?.author].filter(Boolean).join(' · ')),
      builtin && badge(t('plugins.builtinBadge')),
      badges,
      enabledSwitch,
    ),
    manifest?.description && element('p', { class: 'plugin-description' }, resolveLocalizedText(manifest.description)),
    state,
    element('div', { class: 'plugin-footer' }, actions, permissions.el),
    settings?.el,
    nativeAuthority,
  );

  // Must run for every listing, even if nothing visible changed: the entry is replaced and the
  // permissions are told before the early return. The first call compares `first` with itself, so
  // it invalidates nothing.
  const update: CatalogueCard['update'] = (newest, unmet, entries, standing) => {
    const { declarationTag, installationTag, enabled } = entry;
    // Only a plugin that is on can be granted anything.
    if (
      newest.declarationTag !== declarationTag ||
      newest.installationTag !== installationTag ||
      newest.enabled !== enabled
    ) {
      permissions.invalidate();
    }
    permissions.showLoss(newest.decisionsLost === true);
    entry = newest;
    const isOn = executable && entry.enabled;
    showEnabled();
    // An error in the listing goes before one the window's host recorded, and a hold reason is
    // asked for only when there is neither.
    const failure = entry.error ?? host.getFailure(id);
    const hold = failure ? undefined : host.getHoldReason(id);
    const plugin = (providerId: string | null) => entries.find((one) => one.id === providerId);
    // The names are part of the key because the drawn lines show them, while `unmet` holds only
    // ids. Without them a renamed provider would keep its old name on the card.
    const providerNames = unmet.map(({ providerId }) => plugin(providerId)?.manifest?.name);
    const isActive = host.isActive(id);
    const refusedKeys = isOn ? host.refusedKeys(id).join(', ') : '';
    // Everything drawn below has to be in this key; a value left out would go stale on screen.
    // Skipping equal states also keeps the buttons in the state block, and the focus on them,
    // through listings that change nothing.
    const key = JSON.stringify([failure, hold, unmet, providerNames, isOn, isActive, refusedKeys, standing]);
    if (key === stateKey) return;
    stateKey = key;

    reload.hidden = !isOn;
    el.classList.toggle('off', !isOn);
    el.classList.toggle('v-err', Boolean(failure));
    el.classList.toggle('v-warn', !failure && unmet.length > 0);
    badges.replaceChildren();
    // Failure wins over off, and off over running. A plugin that is on but neither failed nor
    // active yet gets none of the three.
    if (failure) badges.append(badge(t(executable ? 'plugins.failedBadge' : 'plugins.blockedBadge'), 'v-err'));
    else if (!isOn) badges.append(badge(t('plugins.offBadge')));
    else if (isActive) badges.append(badge(t('plugins.runningBadge'), 'v-ok'));
    state.replaceChildren();
    if (failure) state.append(...renderFailure(failure));
    else if (hold) state.append(element('p', { class: 'plugin-description', 'data-activation-hold': true }, hold));
    if (standing) {
      // Bound to the operation that is drawn. As `standing` is in the key, another `opId` makes
      // new buttons.
      const decide = (choice: PluginUpdateChoice): Promise<void> => ports.decideUpdate(standing.opId, choice);
      state.append(renderUpdateStanding(standing, { version: manifest?.version ?? '', decide, button }));
    }
    if (refusedKeys) {
      state.append(element('p', { class: 'plugin-description' }, t('plugins.refusedKeys', { keys: refusedKeys })));
    }
    // The part about unmet requirements has to stay last, since this return skips whatever follows
    // it.
    if (unmet.length === 0) return;
    const partial = badge(t('plugins.partialBadge', { count: unmet.length }), 'v-warn');
    partial.title = t('plugins.partialHint');
    badges.append(partial);
    state.append(
      renderUnmetRequirements(unmet, { plugin, button, enable: (provider) => ports.setEnabled(provider, true) }),
    );
  };
  update(first, firstUnmet, ports.entries, firstStanding);
  // `dispose` doesn't take the element out of the document or stop an action already sent; it only
  // keeps the card from reacting to the outcome.
  return { el, update, dispose: () => lifetime.abort() };
}

function renderFailure(failure: string): HTMLElement[] {
  const { summary, detail } = describePluginFailure(failure);
  const first = element('p', { class: 'v-error-text' }, summary);
  // The detail is marked as English so that a screen reader doesn't read it by the rules of the
  // interface language.
  return detail ? [first, element('p', { class: 'plugin-description', lang: 'en' }, detail)] : [first];
}

function lazySettings(
  id: string,
  manifest: PluginManifest,
  { api, host }: PluginAdministration,
  lifetime: AbortSignal,
) {
  const el = element('section', { class: 'plugin-card-section plugin-card-settings' });
  // Labels are matched to settings by position, so the rows must hold one `.settings-label` for
  // each visible setting, in the order of `visiblePluginSettings`. A setting without a known
  // origin is left unmarked.
  async function markOrigins(): Promise<void> {
    const origins = await api.pluginConfigOrigins(id);
    if (lifetime.aborted) return;
    const labels = el.querySelectorAll<HTMLElement>('.settings-label');
    visiblePluginSettings(manifest).forEach(({ key }, position) => {
      const [origin, label] = [ownRow(origins, key), labels[position]];
      if (!origin || !label) return;
      label.dataset['origin'] = origin;
      label.title = t(`plugins.settingFrom.${origin}`);
    });
  }
  const open = (): void => {
    // The rows are built on the first opening and kept, so closing and opening again neither
    // doubles them nor asks for the origins twice.
    if (el.hasChildNodes() || lifetime.aborted) return;
    el.append(...renderPluginSettingRows(host, id, manifest));
    // Not awaited: the rows can be used at once, and if the origins can't be read they merely stay
    // unmarked.
    markOrigins().catch((error: unknown) =>
      console.error(`[plugins] the origins of the settings of ${id} are not known:`, error),
    );
  };
  return { el, open };
}
