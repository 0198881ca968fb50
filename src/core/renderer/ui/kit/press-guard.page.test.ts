/*
 * Checks that a click still counts when a list changes between press and release. Each entry of
 * `lists` builds one real view with row "b", reports through `chosen` when that row is picked, and
 * returns a function that puts "a" in front of it. One shared test then presses, changes the list,
 * releases and clicks.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { showQuickPick } from '../quick-pick/quick-pick.ts';
import { RunningView } from '../views/running/running-view.ts';
import { RunningWork } from '../views/running/running-work.ts';
import { TimelineView } from '../views/timeline/timeline-view.ts';
import './styles.ts';

/** Each opens a list whose row "b" is wanted, and answers how the list changes by itself. */
const lists: Record<string, (chosen: () => void) => Promise<() => void> | (() => void)> = {
  async 'a list to pick from'(chosen) {
    let changed = (): void => {};
    const items = [{ id: 'b', label: 'b' }];
    const picked = showQuickPick({
      placeholder: 'Find',
      // A copy, so that the later `unshift` reaches the list only through a new request.
      items: async () => [...items],
      onItemsChanged(listener) {
        changed = listener;
        return () => {};
      },
    });
    void picked.then((item) => item?.id === 'b' && chosen());
    return () => {
      items.unshift({ id: 'a', label: 'a' });
      changed();
    };
  },
  'running work'(chosen) {
    const [urls, work] = [['b'], new RunningWork()];
    const row = { id: 'build', label: 'Build', kind: 'task', state: 'running', canRestart: false, canReveal: false };
    // The addresses are copied at each call, so the view sees the new one only when it asks again.
    work.register({ rows: () => [{ ...row, urls: [...urls] } as never] });
    const view = new RunningView({ work, openUrl: (url) => url === 'b' && chosen(), runBackground: vi.fn() });
    document.body.append(view.el);
    onTestFinished(() => view.dispose());
    view.refresh();
    return () => {
      urls.unshift('a');
      work.changed();
    };
  },
  async 'earlier versions'(chosen) {
    const entries = [{ id: 'b', time: 1, size: 1 }];
    // Reading version "b" is what choosing it comes to here; the comma expression still answers
    // with the text.
    const read = async (_path: string, id: string) => (id === 'b' && chosen(), 'text');
    const ports = { activeFilePath: () => '/a', list: async () => [...entries], read, compare: vi.fn() };
    const view = new TimelineView(ports as never);
    document.body.append(view.el);
    onTestFinished(() => view.dispose());
    await view.load();
    return () => {
      entries.unshift({ id: 'a', time: 2, size: 1 });
      view.refresh();
    };
  },
};

test.each(Object.keys(lists))('a press in %s counts when the list changes before the release', async (name) => {
  setLanguage('en');
  const chosen = vi.fn();
  const change = await lists[name]!(chosen);
  const wanted = (): HTMLElement | null =>
    document.querySelector('.quick-pick-item, .running-urls button, .timeline-row button');
  // Some lists fill only after a promise settles, so the row is waited for.
  await expect.poll(wanted).not.toBeNull();
  const pressed = wanted()!;
  pressed.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  change();
  // Gives a redraw that comes late the time to happen; the pressed element must still be in the
  // page afterwards.
  await new Promise((done) => setTimeout(done, 50));
  expect(pressed.isConnected).toBe(true);
  pressed.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
  // In the same turn as the release, as in a browser: a redraw put off with a timer can only run
  // after this click.
  pressed.click();
  await expect.poll(() => chosen.mock.calls.length).toBe(1);
});
