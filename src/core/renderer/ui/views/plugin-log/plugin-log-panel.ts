/*
 * Shows the lines of the plugin log store, narrowed by level and plugin. Changes in the store are
 * gathered into one painting per frame, while filters, `refresh` and `refreshLabels` paint at
 * once. `#paint` reads the store and both filters anew and reuses the rows of lines that stay
 * visible. The panel must be disposed to end its subscription and any pending frame.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';
import { reconcileChildren } from '../../kit/reconcile-children.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import { isOnScreen } from '../../panels/on-screen.ts';
import { formatTimeOfDay } from '../format.ts';
import '../views.css';
import { FOLLOW_DISTANCE_PX } from './limits.ts';
import type { PluginLogEntry, PluginLogStore } from './plugin-log-store.ts';

/** No plugin can have this id. */
const ALL_PLUGINS = '';
/**
 * A level that is not listed, such as 'log', ranks as 0 and so shows only under 'all'.
 */
const LEVEL_RANKS: Readonly<Record<string, number>> = { all: 0, warn: 1, error: 2 };
const GLYPHS: Readonly<Record<string, string>> = { error: '●', warn: '▲' };

/** The plugin log with filters by level and plugin. */
export class PluginLogPanel implements WorkbenchView {
  readonly el: HTMLElement;
  readonly #store: PluginLogStore;
  readonly #levelFilter: HTMLSelectElement;
  readonly #pluginFilter: HTMLSelectElement;
  readonly #clear: HTMLButtonElement;
  readonly #empty = element('div', { class: 'panel-empty' });
  readonly #body = element('div', { class: 'plugin-log-body', role: 'log', 'aria-live': 'off', tabindex: 0 });
  readonly #unsubscribe: () => void;
  /** The row of each line on screen, by its number. */
  #rows: ReadonlyMap<number, HTMLElement> = new Map();
  /**
   * The pending frame; undefined while none is requested.
   */
  #frame: number | undefined;

  constructor(store: PluginLogStore) {
    this.#store = store;
    const filter = (name: string): HTMLSelectElement =>
      element('select', {
        class: `v-select v-auto plugin-log-select plugin-log-${name}-filter`,
        onchange: () => this.#paint(),
      });
    this.#levelFilter = filter('level');
    this.#pluginFilter = filter('plugin');
    this.#clear = kitButton({
      label: t('pluginLog.clear'),
      className: 'panel-btn plugin-log-clear',
      onClick: () => store.clear(),
    });
    const toolbar = element('div', { class: 'plugin-log-toolbar' }, this.#levelFilter, this.#pluginFilter, this.#clear);
    this.el = element('div', { class: 'panel-view plugin-log-view' }, toolbar, this.#empty, this.#body);
    this.#unsubscribe = store.onChange(() => this.#schedule());
    // Comes last because it fills the filters and paints, for which all the elements must exist.
    this.refreshLabels();
  }

  refresh(): void {
    this.#store.markSeen();
    this.#paint();
  }

  refreshLabels(): void {
    for (const [select, key] of [
      [this.#levelFilter, 'pluginLog.levelFilter'],
      [this.#pluginFilter, 'pluginLog.pluginFilter'],
    ] as const) {
      select.title = t(key);
      select.setAttribute('aria-label', t(key));
    }
    fillOptions(this.#levelFilter, [
      ['all', t('pluginLog.levelAll')],
      ['warn', t('pluginLog.levelWarn')],
      ['error', t('pluginLog.levelError')],
    ]);
    setKitButtonContent(this.#clear, { label: t('pluginLog.clear') });
    // The rows hold times formatted for the former language. Without them `#paint` makes each row
    // anew.
    this.#rows = new Map();
    this.#paint();
  }

  dispose(): void {
    this.#unsubscribe();
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.el.remove();
  }

  /** At most one painting a frame, and none while the view is put away: `refresh` then catches up. */
  #schedule(): void {
    if (!isOnScreen(this.el)) return;
    // While a frame is pending, further changes request no other: a hundred lines in a row cost
    // one painting.
    this.#frame ??= requestAnimationFrame(() => {
      // Cleared before anything else, or no later change could request a frame again.
      this.#frame = undefined;
      // The view may have been put away since the request.
      if (isOnScreen(this.el)) this.#paint();
    });
  }

  #paint(): void {
    const { all, plugins } = this.#store;
    // Must come before the filter is read: if the chosen plugin is no longer in the list, the
    // choice falls back to all plugins, and the lines below have to follow that.
    fillOptions(this.#pluginFilter, [
      [ALL_PLUGINS, t('pluginLog.allPlugins')],
      ...plugins.map((id) => [id, id] as const),
    ]);
    // With 'warn' the least rank is 1, which lets 'warn' and 'error' pass but not 'log'.
    const leastRank = LEVEL_RANKS[this.#levelFilter.value] ?? 0;
    const plugin = this.#pluginFilter.value;
    const visible = all.filter(
      ({ level, pluginId }) =>
        (LEVEL_RANKS[level] ?? 0) >= leastRank && (plugin === ALL_PLUGINS || plugin === pluginId),
    );
    // Measured before the rows change, because new rows raise `scrollHeight` and a view at its end
    // would no longer count as such. With a height of 1000 and 200 visible, a `scrollTop` of 780
    // follows (980 ≥ 976) and 770 does not.
    const { scrollTop, clientHeight, scrollHeight } = this.#body;
    const wasAtEnd = scrollTop + clientHeight >= scrollHeight - FOLLOW_DISTANCE_PX;
    // Rows are found again by line number, so a line keeps its element from one painting to the
    // next. A line that is filtered out loses its row and gets a new one when it returns.
    this.#rows = new Map(visible.map((entry) => [entry.seq, this.#rows.get(entry.seq) ?? entryRow(entry)]));
    reconcileChildren(this.#body, [...this.#rows.values()]);
    this.#clear.classList.toggle('hidden', all.length === 0);
    this.#empty.classList.toggle('hidden', visible.length > 0);
    // An empty log and filters that match nothing are told apart.
    this.#empty.textContent = t(all.length === 0 ? 'pluginLog.empty' : 'pluginLog.noMatch');
    // Someone who has scrolled up to read is not pulled down by new lines.
    if (wasAtEnd) this.#body.scrollTop = this.#body.scrollHeight;
  }
}

function entryRow({ level, pluginId, text, at }: PluginLogEntry): HTMLElement {
  return element(
    'div',
    { class: `plugin-log-row plugin-log-${level}` },
    element('span', { class: 'plugin-log-time' }, formatTimeOfDay(at)),
    element('span', { class: 'plugin-log-glyph' }, GLYPHS[level] ?? ''),
    element('span', { class: 'plugin-log-owner' }, pluginId),
    element('span', { class: 'plugin-log-text' }, text),
  );
}

/** Keeps the choice while it is still offered; else the first option is chosen. */
function fillOptions(select: HTMLSelectElement, options: readonly (readonly [value: string, label: string])[]): void {
  // The plugin filter comes through here at each painting, so equal options are left untouched.
  const shown = Array.from(select.options, ({ value, text }) => [value, text]);
  if (JSON.stringify(shown) === JSON.stringify(options)) return;
  // Has to be read before the options are replaced, as that resets the selection.
  const chosen = select.value;
  select.replaceChildren(...options.map(([value, label]) => element('option', { value }, label)));
  select.value = options.some(([value]) => value === chosen) ? chosen : (options[0]?.[0] ?? '');
}
