/*
 * Draws the running work as a list, one row of buttons, label, details and addresses per entry. A
 * change of the work leads to `refresh`, which asks for the entries anew, reuses the rows whose
 * key is still there and hands each its entry through `show`. The buttons act on the entry that
 * `show` stored last, so a row can outlive the object it was made from. Presses leave through the
 * ports: `runBackground` for actions, `openUrl` for addresses. Aborting the view's lifetime ends
 * its subscription to the work.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';
import { PressGuard } from '../../kit/press-guard.ts';
import { reconcileChildren } from '../../kit/reconcile-children.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import { formatTimeOfDay } from '../format.ts';
import { hasEnded, type RunningWork, type RunningWorkEntry, type RunningWorkRow } from './running-work.ts';
import './running.css';

export interface RunningViewPorts {
  readonly work: RunningWork;
  readonly openUrl: (url: string) => void;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}

interface DrawnRow {
  readonly el: HTMLElement;
  show(entry: RunningWorkEntry): void;
}

const KINDS = ['run', 'task', 'debug', 'test', 'profile'] as const;
const ACTION_ICONS = { reveal: 'console', restart: 'restart', stop: 'stop' } as const;

/** What runs for the person, each with the ways to stop it, start it again and look at it. */
export class RunningView implements WorkbenchView {
  readonly el: HTMLElement;
  readonly #ports: RunningViewPorts;
  readonly #empty = element('div', { class: 'panel-empty' });
  readonly #list = element('div', { class: 'running-list', role: 'list' });
  readonly #lifetime = new AbortController();
  /** A row that stays keeps its elements, and with them the focus. */
  #rows: ReadonlyMap<string, DrawnRow> = new Map();

  constructor(ports: RunningViewPorts) {
    this.#ports = ports;
    this.el = element('div', { class: 'panel-view running-view' }, this.#empty, this.#list);
    const press = new PressGuard(this.#list, this.#lifetime.signal);
    // A change that comes while the view is hidden or out of the document draws nothing, so
    // whoever shows it again has to call `refresh`.
    const stopFollowing = ports.work.onChange(() => this.el.checkVisibility() && press.redraw(() => this.refresh()));
    this.#lifetime.signal.addEventListener('abort', stopFollowing);
  }

  refresh(): void {
    const before = this.#rows;
    const rows = this.#ports.work.entries().map((entry) => {
      // The key decides whether a row survives: "1:build" that goes from running to exited keeps
      // its buttons, while a source registered anew gets another number and so new rows.
      const drawn = before.get(entry.key) ?? createRow(this.#ports, entry);
      drawn.show(entry);
      return [entry.key, drawn] as const;
    });
    // Holds the keys of this pass alone, so the rows of work that is gone are let go here.
    this.#rows = new Map(rows);
    reconcileChildren(
      this.#list,
      Array.from(this.#rows.values(), ({ el }) => el),
    );
    this.#empty.textContent = t('running.empty');
    this.#empty.classList.toggle('hidden', rows.length > 0);
    this.#list.classList.toggle('hidden', rows.length === 0);
  }

  refreshLabels(): void {
    this.refresh();
  }

  dispose(): void {
    this.#lifetime.abort();
    this.el.remove();
  }
}

/**
 * Makes the elements once. `first` serves for the initial button names; afterwards the handlers
 * read `entry`, which `show` replaces.
 */
function createRow({ openUrl, runBackground }: RunningViewPorts, first: RunningWorkEntry): DrawnRow {
  let entry = first;
  let shownUrls = '';
  const button = (action: keyof typeof ACTION_ICONS, run: () => unknown) => ({
    action,
    el: kitButton({
      label: t(`running.${action}`, { label: first.row.label }),
      icon: ACTION_ICONS[action],
      // The async wrapper turns a plain answer into a promise and a synchronous throw into a
      // rejection, so `runBackground` meets both the same way.
      onClick: () => runBackground(`${action} running work`, async () => await run()),
    }),
  });
  const buttons = [
    button('reveal', () => entry.source.reveal?.(entry.row.id)),
    button('restart', () => entry.source.restart?.(entry.row.id)),
    button('stop', () => entry.row.stop?.()),
  ];
  const label = element('span', { class: 'running-label' });
  const detail = element('span', { class: 'running-detail' });
  const urls = element('span', { class: 'running-urls' });
  const mark = element('span', { class: 'running-mark', 'aria-hidden': true });
  const el = element('div', { class: 'running-row', role: 'listitem' }, mark, label, detail, urls);
  el.append(...buttons.map((each) => each.el));
  return {
    el,
    show(next) {
      entry = next;
      const { row, source } = next;
      // An exit with code 2 is marked "failed", while code 0 or no code leaves "exited".
      el.dataset['state'] = row.state === 'exited' && row.exitCode ? 'failed' : row.state;
      label.textContent = row.label;
      label.title = row.label;
      detail.textContent = describe(row);
      const offered = {
        reveal: row.canReveal && source.reveal !== undefined,
        restart: row.canRestart && source.restart !== undefined,
        stop: row.stop !== undefined && !hasEnded(row),
      };
      for (const { action, el: control } of buttons) {
        const name = t(`running.${action}`, { label: row.label });
        // The content is set again only when the name differs, as after a new label or another
        // language.
        if (control.title !== name) setKitButtonContent(control, { label: name, icon: ACTION_ICONS[action] });
        control.classList.toggle('hidden', !offered[action]);
      }
      const served = hasEnded(row) ? [] : row.urls;
      // Has to stay the last step of `show`: whatever came after it would be skipped while the
      // addresses are the same. Leaving them alone keeps their buttons, and the focus on one of
      // them.
      if (served.join('\n') === shownUrls) return;
      shownUrls = served.join('\n');
      urls.replaceChildren(
        ...served.map((url) => kitButton({ label: url, variant: 'ghost', onClick: () => openUrl(url) })),
      );
    },
  };
}

/** "Task · Ended with code 1 · 10:02:11 – 10:02:40". No clock ticks in it: a window at rest does nothing. */
function describe({ kind, state, exitCode, startedAt, endedAt }: RunningWorkRow): string {
  // A kind outside `KINDS` has no translation and is shown as the source wrote it.
  const known = KINDS.find((each) => each === kind);
  // Code 0 counts as a code too, hence the comparison with null and not a test for truth.
  const isCoded = exitCode != null && (state === 'exited' || state === 'failed');
  // With a start and no end the last part is a single time; with neither it is an empty string,
  // which the filter drops together with its separator.
  return [
    known ? t(`running.${known}Kind`) : kind,
    isCoded ? t('running.exitCode', { code: String(exitCode) }) : t(`running.${state}`),
    [startedAt, endedAt].flatMap((time) => (time == null ? [] : [formatTimeOfDay(time)])).join(' – '),
  ]
    .filter(Boolean)
    .join(' · ');
}
