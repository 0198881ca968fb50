/*
 * Shows a report of the processes that plugins run in and lets a person stop one after a
 * confirmation. A refresh fetches the report and draws it whole; typing in the search redraws the
 * rows from the report already held. Stopping goes from question to host call to another refresh,
 * so the table follows the host's answer instead of guessing it. One abort signal marks the end of
 * the view, and work that is still waiting checks it before it touches anything.
 */
import type {
  PluginContainerCapacityReport,
  PluginContainerCapacityRow,
} from '#contracts/plugin-api/workers/container-reports.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton, setKitButtonContent } from '../../ui/kit/kit-button.ts';
import { PressGuard } from '../../ui/kit/press-guard.ts';
import { containerName, type PluginNames, renderDiagnostic, renderProcessRow } from './capacity-rows.ts';
import type { Notify } from './contract.ts';
import { collapsible, searchField } from './parts.ts';

export interface PluginCapacityPorts {
  list(): Promise<PluginContainerCapacityReport>;
  /** False when it had stopped already. */
  stop(containerId: string): Promise<boolean>;
  confirm(message: string, detail: string, signal: AbortSignal): Promise<boolean>;
  readonly notify: Notify;
  readonly nameOf: PluginNames;
}

/**
 * Each word completes a translation key, as `Pid` does in `plugins.capacityPid`, and the order
 * must match the cells that `renderProcessRow` builds.
 */
const COLUMNS = ['Process', 'Pid', 'Cpu', 'Memory', 'Status', 'Actions'] as const;
const FIGURE_COLUMNS: ReadonlySet<string> = new Set(['Pid', 'Cpu', 'Memory']);
/** The newest ones say what is wrong now; the rest is in the support bundle. */
const SHOWN_DIAGNOSTICS = 5;

/** The processes that plugins run in, with a way to stop one. Every figure is the host's. */
export class PluginCapacityView {
  readonly el: HTMLElement;
  readonly #ports: PluginCapacityPorts;
  readonly #lifetime = new AbortController();
  /**
   * Ids of processes whose stop is under way, from the question on. Kept apart from the buttons
   * because a redraw replaces those.
   */
  readonly #stopping = new Set<string>();
  readonly #heading = element('h2');
  readonly #subtitle = element('p', { class: 'plugin-description' });
  readonly #profile = element('p', { class: 'v-hint' });
  readonly #status = element('p', { role: 'status' });
  readonly #refreshButton = kitButton({
    label: '',
    // The button stays clickable while it is marked as disabled, so a press during a refresh has
    // to be ignored here.
    onClick: () => {
      if (!this.el.ariaBusy) void this.refresh();
    },
  });
  readonly #summary = element('div', { class: 'plugin-capacity-summary' });
  readonly #helpTitle = element('span');
  readonly #helpText = element('p', { class: 'v-hint' });
  readonly #search = searchField(() => this.#drawRows());
  readonly #head = element('tr');
  readonly #rows = element('tbody');
  readonly #table = element(
    'div',
    { class: 'v-table-wrap', role: 'region', tabindex: 0, hidden: true },
    element('table', { class: 'v-table' }, element('thead', {}, this.#head), this.#rows),
  );
  readonly #empty = element('p', { class: 'v-empty', hidden: true });
  readonly #diagnostics = element('section', { class: 'plugin-capacity-diagnostics', hidden: true });
  /**
   * Field initialisers run from top to bottom, so this must stay below `#rows` and `#lifetime`.
   */
  readonly #press = new PressGuard(this.#rows, this.#lifetime.signal);
  #report: PluginContainerCapacityReport | undefined;
  #run = 0;

  constructor(ports: PluginCapacityPorts) {
    this.#ports = ports;
    const header = [this.#heading, this.#refreshButton, this.#subtitle, this.#profile, this.#status];
    const help = collapsible(this.#helpTitle, { class: 'plugin-capacity-help' }, this.#helpText);
    const body = [this.#summary, help, this.#search.el, this.#table, this.#empty, this.#diagnostics];
    this.el = element(
      'section',
      { class: 'plugin-capacity' },
      element('header', { class: 'plugins-header' }, ...header),
      element('div', { class: 'plugin-capacity-body' }, ...body),
    );
    void this.refresh();
  }

  /** Only the latest of several draws. Never rejects. */
  async refresh(): Promise<void> {
    if (this.#disposed) return;
    // If a second refresh starts while the first still waits, `#run` is 2 and the first holds 1.
    // Whatever the first brings, a report or an error, is then dropped.
    const run = (this.#run += 1);
    const isLatest = (): boolean => !this.#disposed && run === this.#run;
    // Set at each refresh and not once in the constructor, so that the texts follow a change of
    // language.
    this.#applyTexts();
    // Switched off, it would lose the focus.
    this.#refreshButton.ariaDisabled = this.el.ariaBusy = 'true';
    this.#showStatus(t('plugins.capacityLoading'), 'v-hint');
    try {
      const report = await this.#ports.list();
      if (!isLatest()) return;
      this.#press.redraw(() => this.#draw(report));
      this.#status.hidden = true;
    } catch (error) {
      // The rows of the last good report stay below the message.
      if (isLatest()) this.#showStatus(`${t('plugins.capacityLoadError')} ${pluginErrorText(error)}`, 'v-error-text');
    } finally {
      // An overtaken refresh must leave the busy mark alone, because it belongs to the newer one
      // that is still loading.
      if (isLatest()) this.#refreshButton.ariaDisabled = this.el.ariaBusy = null;
    }
  }

  dispose(): void {
    // Also reaches an open confirmation through its signal. A report that arrives later is not
    // drawn.
    this.#lifetime.abort();
  }

  get #disposed(): boolean {
    return this.#lifetime.signal.aborted;
  }

  #showStatus(text: string, className: string): void {
    Object.assign(this.#status, { textContent: text, className, hidden: false });
  }

  #applyTexts(): void {
    this.#heading.textContent = t('plugins.capacity');
    this.#table.ariaLabel = t('plugins.capacity');
    this.#subtitle.textContent = t('plugins.capacitySubtitle');
    setKitButtonContent(this.#refreshButton, { label: t('plugins.refresh') });
    this.#helpTitle.textContent = t('plugins.capacityHelp');
    this.#helpText.textContent = t('plugins.capacityHint');
    this.#search.setLabel(t('plugins.capacitySearch'));
    this.#head.replaceChildren(
      ...COLUMNS.map((column) =>
        element(
          'th',
          { role: 'columnheader', class: FIGURE_COLUMNS.has(column) && 'v-num' },
          t(`plugins.capacity${column}`),
        ),
      ),
    );
  }

  #draw(report: PluginContainerCapacityReport): void {
    // Kept so that the search can redraw the rows without asking the host again.
    this.#report = report;
    const { containers, used, limits, profile, diagnostics } = report;
    this.#summary.replaceChildren(
      figure(t('plugins.capacityProcesses'), String(containers.length)),
      figure(t('plugins.capacityPackages'), `${used.unsignedContainers} / ${limits.unsignedContainers}`),
      figure(t('plugins.capacityWorkers'), `${used.mainWorkers} / ${limits.mainWorkers}`),
    );
    this.#profile.textContent = t(`plugins.capacityProfile${profile.ratified ? 'Ratified' : 'Unratified'}`, {
      platform: profile.platform,
      version: String(profile.version),
    });
    // Takes the end of the list and turns it round, which relies on the host adding new
    // diagnostics at the end.
    const newest = diagnostics.slice(-SHOWN_DIAGNOSTICS).toReversed();
    this.#diagnostics.hidden = newest.length === 0;
    this.#diagnostics.replaceChildren(
      element('h3', {}, t('plugins.capacityDiagnostics')),
      ...newest.map((diagnostic) => renderDiagnostic(diagnostic, this.#ports.nameOf)),
    );
    this.#drawRows();
  }

  #drawRows(): void {
    if (!this.#report || this.#disposed) return;
    const { nameOf } = this.#ports;
    const { containers } = this.#report;
    const lowered = (text: string): string => text.toLocaleLowerCase(currentLanguage());
    // An empty search is part of any text, so it lets each row through.
    const wanted = lowered(this.#search.input.value.trim());
    // A row matches by its shown name, its pid, or the id or name of any plugin in it. A missing
    // pid counts as empty text and so matches no actual search word.
    const matching = containers.filter((row) => {
      const members = row.plugins.flatMap(({ pluginId }) => [pluginId, nameOf(pluginId)]);
      return [containerName(row, nameOf), String(row.pid ?? ''), ...members].some((text) =>
        lowered(text).includes(wanted),
      );
    });
    // What is expanded and what has the focus exist only in the page, so both must be read before
    // `replaceChildren` throws the old rows away.
    const expanded = Array.from(
      this.#rows.querySelectorAll<HTMLElement>('details[open]'),
      ({ dataset }) => dataset['containerDetails'],
    );
    const focused = this.#rows.querySelector<HTMLElement>('button:focus')?.dataset['containerStop'];
    this.#rows.replaceChildren(
      ...matching.map((row) =>
        renderProcessRow(row, nameOf, expanded.includes(row.containerId), this.#stopButton(row)),
      ),
    );
    this.#table.hidden = matching.length === 0;
    this.#empty.hidden = matching.length > 0;
    // Tells a search without a match from a host without any process.
    this.#empty.textContent = t(containers.length > 0 ? 'plugins.capacityNoMatches' : 'plugins.capacityEmpty');
    // The focused button was replaced, so the focus goes to the new one for the same process, or
    // to Refresh if that process is no longer shown.
    if (focused !== undefined) (this.#stopButtonOf(focused) ?? this.#refreshButton).focus();
  }

  #stopButton(row: PluginContainerCapacityRow): HTMLElement {
    // A row redrawn while its stop is under way gets a button that is disabled from the start.
    const disabled = this.#stopping.has(row.containerId);
    const button = kitButton({ label: t('plugins.capacityStop'), disabled, onClick: () => void this.#stop(row) });
    button.dataset['containerStop'] = row.containerId;
    return button;
  }

  /** The one that is drawn now. */
  #stopButtonOf(containerId: string): HTMLButtonElement | undefined {
    return Array.from(this.#rows.querySelectorAll('button')).find(
      ({ dataset }) => dataset['containerStop'] === containerId,
    );
  }

  async #stop({ containerId, plugins: members }: PluginContainerCapacityRow): Promise<void> {
    // One process can have one question open at a time; others can be stopped meanwhile.
    if (this.#disposed || this.#stopping.has(containerId)) return;
    const ports = this.#ports;
    const plugins = members.map(({ pluginId }) => ports.nameOf(pluginId)).join(', ');
    this.#stopping.add(containerId);
    // The existing button is changed in place, since no redraw happens at this point.
    this.#stopButtonOf(containerId)?.toggleAttribute('disabled', true);
    let wasAsked = false;
    try {
      const question = t('plugins.capacityStopConfirm', { plugins });
      // The view may have been closed while the question was open, so a yes counts only if it is
      // still there.
      if (!(await ports.confirm(question, t('plugins.capacityStopDetail'), this.#lifetime.signal)) || this.#disposed)
        return;
      // Set before the call, so a stop that fails is followed by a refresh too, while a declined
      // one is not.
      wasAsked = true;
      const stopped = await ports.stop(containerId);
      if (!this.#disposed)
        ports.notify(t(stopped ? 'plugins.capacityStopped' : 'plugins.capacityAlreadyStopped', { plugins }));
    } catch (error) {
      if (!this.#disposed) ports.notify(pluginErrorText(error), true);
    } finally {
      // Must come before the refresh below, which would otherwise draw the button as disabled
      // again.
      this.#stopping.delete(containerId);
      // Looked up anew, because a refresh or a search may have replaced the button during the
      // wait.
      const button = this.#disposed ? undefined : this.#stopButtonOf(containerId);
      button?.toggleAttribute('disabled', false);
      // The dialog could not give the focus back to a disabled button.
      if (document.activeElement === document.body) button?.focus();
      if (wasAsked) await this.refresh();
    }
  }
}

function figure(label: string, value: string): HTMLElement {
  return element(
    'div',
    { class: 'v-stat' },
    element('div', { class: 'v-stat-label' }, label),
    element('div', { class: 'v-stat-value' }, value),
  );
}
