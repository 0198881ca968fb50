/*
 * Checks the journal, the plugin log and the empty state in a real page, since visibility,
 * scrolling and animation frames matter here. The tests share one `page` element, which is
 * attached before each test and emptied after it. Most act on a store or journal first and then
 * read the texts that the view painted.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import '../kit/styles.ts';
import { element } from '../kit/element.ts';
import '../panels/panels.css';
import { EmptyState } from './empty-state.ts';
import { EnvironmentView } from './environment/environment-view.ts';
import { EnvironmentJournal } from './environment/journal.ts';
import { PluginLogPanel } from './plugin-log/plugin-log-panel.ts';
import { PluginLogStore } from './plugin-log/plugin-log-store.ts';

failOnLeaks();

const page = element('div', {});
beforeEach(() => {
  // The expected texts are English, and the last test switches to Russian.
  setLanguage('en');
  // The fixed height makes a long log overflow, which the scrolling check needs.
  page.style.cssText = 'display: flex; height: 200px; width: 600px';
  document.body.append(page);
});
afterEach(() => {
  page.replaceChildren();
  page.remove();
});

const texts = (selector: string) => Array.from(page.querySelectorAll(selector), ({ textContent }) => textContent);
/**
 * Frame callbacks run in the order in which they were requested, so a painting scheduled before
 * this call is done once it resolves.
 */
const frame = () => new Promise(requestAnimationFrame);

describe('the environment journal', () => {
  const reason = (id: string, detail = id) => ({ id, severity: 'degraded', title: `Title ${id}`, detail }) as const;

  test('keeps each reason once and drops the one reported longest ago', () => {
    let now = 0;
    // The clock moves on with each report, so no two entries share a time and their order is
    // certain.
    const journal = new EnvironmentJournal({ limit: 2, now: () => (now += 1) });
    const seen: string[][] = [];
    const stop = journal.onChange((entries) => seen.push(entries.map(({ id }) => id)));
    // The second 'a' moves it behind 'b'. Then 'c' makes three entries where two are allowed, and
    // 'b' goes. Unseen counts new ids only: a, b and c make 3, and dropping 'b' takes nothing off.
    for (const id of ['a', 'b', 'a', 'c']) journal.report(reason(id));
    expect([seen.at(-1), journal.unseenCount]).toEqual([['c', 'a'], 3]);
    journal.resolve('b');
    // 'b' was gone already, so only the four reports have called the listener.
    expect(seen.length).toBe(4);
    journal.resolve('c');
    // One entry is left, and the unseen count is cut from 3 to that.
    expect(journal.unseenCount).toBe(1);
    journal.markSeen();
    journal.markSeen();
    // Resolving 'c' was the fifth call and the first `markSeen` the sixth. The second had nothing
    // to change.
    expect(seen.length).toBe(6);
    stop();
  });

  test('is shown with counts and what mends each reason', () => {
    const journal = new EnvironmentJournal();
    const view = new EnvironmentView(journal);
    page.append(view.el);
    // The first `.panel-btn` is the clear button, which is hidden with its header while the
    // journal is empty.
    expect([texts('.panel-empty'), page.querySelector('.panel-btn')?.checkVisibility()]).toEqual([
      ['Everything works'],
      false,
    ]);
    const run = vi.fn();
    journal.report(reason('a'));
    // The same id again: the count rises to 2, and the newer detail and action take over.
    journal.report({ ...reason('a', 'newer'), action: { label: 'Mend', run } });
    expect([texts('.environment-title'), texts('.environment-detail')]).toEqual([['Title a (×2)'], ['newer']]);
    page.querySelector<HTMLElement>('.environment-action')?.click();
    expect(run).toHaveBeenCalledOnce();
    view.refresh();
    expect(journal.unseenCount).toBe(0);
    view.dispose();
  });
});

describe('the plugin log', () => {
  let store: PluginLogStore;
  let panel: PluginLogPanel;
  const say = (text: string, level = 'log', pluginId = 'tides') => store.append({ level, pluginId, text });
  const choose = (name: string, value: string) => {
    const select = page.querySelector<HTMLSelectElement>(`.plugin-log-${name}-filter`) as HTMLSelectElement;
    select.value = value;
    // Setting `value` from a script fires no event, so the panel would not notice the choice.
    select.dispatchEvent(new Event('change'));
  };
  beforeEach(() => {
    store = new PluginLogStore(() => 0);
    panel = new PluginLogPanel(store);
    page.append(panel.el);
  });
  afterEach(() => panel.dispose());

  test('keeps the newest thousand lines and their rows', async () => {
    for (let line = 1; line <= 1000; line += 1) say(`line ${line}`);
    await frame();
    const second = page.querySelectorAll('.plugin-log-row')[1];
    say('\u001b[31mone more\u0007');
    // Blank text adds no line. If it did, the first number left would be 3 instead of 2.
    say(' \n');
    await frame();
    expect([texts('.plugin-log-text').at(-1), store.all[0]?.seq, store.all.length]).toEqual(['one more', 2, 1000]);
    expect(page.querySelector('.plugin-log-row')).toBe(second);
    const body = page.querySelector('.plugin-log-body') as HTMLElement;
    // The view was at its end before the new line, so it has to be there again. The 2 pixels allow
    // for rounding.
    expect(body.scrollTop + body.clientHeight).toBeGreaterThan(body.scrollHeight - 2);
  });

  test('is filtered by level and plugin', async () => {
    say('fine');
    say('careful', 'warn');
    say('broken', 'error', 'maps');
    await frame();
    // Choosing a filter paints at once, so no frame is awaited.
    choose('level', 'warn');
    expect(texts('.plugin-log-text')).toEqual(['careful', 'broken']);
    choose('plugin', 'maps');
    expect(texts('.plugin-log-text')).toEqual(['broken']);
    // These lines push out the only one from 'maps'. The plugin filter then falls back to all
    // plugins, otherwise nothing would be shown.
    for (let line = 0; line < 1000; line += 1) say('more', 'warn');
    await frame();
    expect(new Set(texts('.plugin-log-text'))).toEqual(new Set(['more']));
    store.clear();
    await frame();
    expect([texts('.panel-empty'), texts('.plugin-log-row')]).toEqual([['No plugin has written anything'], []]);
  });

  test('counts errors that nobody saw, and paints nothing while it is put away', async () => {
    // While hidden, the panel paints nothing and the error stays unseen. `refresh` makes up for
    // both.
    page.classList.add('hidden');
    say('broken', 'error');
    await frame();
    expect([store.unseenErrorCount, texts('.plugin-log-row').length]).toEqual([1, 0]);
    page.classList.remove('hidden');
    panel.refresh();
    expect([store.unseenErrorCount, texts('.plugin-log-row').length]).toEqual([0, 1]);
  });
});

test('an empty state offers its action only while that can run', () => {
  const run = vi.fn();
  let isEnabled = false;
  const action = { labelKey: 'welcome.openFolder', run, enabled: () => isEnabled } as const;
  const state = new EmptyState({ messageKey: 'sidebar.noFolderOpened', action });
  page.append(state.el);
  // The two children are the message and the button, as there is no detail key.
  expect([state.actionButton?.disabled, state.el.childElementCount]).toEqual([true, 2]);
  isEnabled = true;
  // The button learns of the change only here, and a disabled button ignores `click()`.
  state.refresh();
  state.actionButton?.click();
  setLanguage('ru');
  state.refreshLabels();
  expect([run.mock.calls.length, state.el.textContent]).toEqual([1, 'Папка не открытаОткрыть папку']);
  state.dispose();
  expect(page.childElementCount).toBe(0);
});
