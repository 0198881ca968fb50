/*
 * Takes one piece of work through stop, restart, exit, reveal and removal in a browser page, with
 * the view wrapped in a `LazyView`.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import '../../kit/styles.ts';
import { LazyView } from '../../panels/lazy-view.ts';
import { RunningView } from './running-view.ts';
import { RunningWork, type RunningWorkRow } from './running-work.ts';

test('work is stopped, started again and shown from its row, which keeps the focus as it changes', async () => {
  setLanguage('en');
  const [stop, restart, reveal] = [vi.fn(), vi.fn(), vi.fn()];
  const base = { id: 'build', label: 'Build', kind: 'task', urls: [], canRestart: true, canReveal: false, stop };
  // The source's `rows` reads this variable at each call, so assigning a new row and calling
  // `work.changed()` plays a change of state.
  let row: RunningWorkRow = { ...base, state: 'running' };
  const work = new RunningWork();
  const remove = work.register({ rows: () => [row], restart, reveal });
  const view = new LazyView(
    async () => new RunningView({ work, openUrl: vi.fn(), runBackground: (_label, operation) => void operation() }),
  );
  document.body.append(view.el);
  view.refresh();
  const offered = () =>
    page
      .getByRole('button')
      .elements()
      .map(({ ariaLabel }) => ariaLabel);

  await page.getByRole('button', { name: /^Stop/ }).click();
  expect(offered()).toEqual(['Restart “Build”', 'Stop “Build”']);
  await page.getByRole('button', { name: /^Restart/ }).click();
  row = { ...base, state: 'exited', exitCode: 2, canReveal: true };
  work.changed();
  // The key is the same before and after the exit, so the pressed button is still the same
  // element.
  expect(document.activeElement?.ariaLabel).toBe('Restart “Build”');
  expect(view.el.innerText).toContain('Task · Ended with code 2');
  // The row still carries `stop`, but ended work doesn't offer it, and the role query passes over
  // hidden buttons.
  expect(offered()).toEqual(['Show “Build”', 'Restart “Build”']);
  await page.getByRole('button', { name: /^Show/ }).click();
  // `stop` belongs to the row and gets no argument; the source's two actions get the row's id.
  expect([stop, restart, reveal].map(({ mock }) => mock.calls)).toEqual([[[]], [['build']], [['build']]]);

  remove();
  expect(view.el.innerText).toBe('Nothing is running');
  view.dispose();
});
