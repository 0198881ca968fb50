/*
 * Checks two edges of the terminal history: what remains when the host refuses a command, and how
 * the subscription ends.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { loadTerminalHistory, TerminalHistory } from './terminal-history.ts';

it('keeps a command for the window alone when the host could not store it', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => logged.mockRestore());
  const history = new TerminalHistory([], ({ command }) =>
    command === 'make refused' ? Promise.reject(new Error('locked')) : Promise.resolve(),
  );
  for (const command of ['make stored', 'make refused']) {
    history.record({ command, cwd: '/a', exitCode: 0 }, { persist: true });
  }
  // The refusal arrives asynchronously, and the logged error is the sign that it has been handled.
  await expect.poll(() => logged).toHaveBeenCalledOnce();
  // With the host's entries emptied, whatever is still suggested must come from the window's own
  // list.
  history.replaceDurable([]);
  expect(history.suggest('make', '/a')).toEqual(['make refused']);
});

it('gives the host nothing but the end when it stops following', async () => {
  const unsubscribe = vi.fn<(...given: unknown[]) => void>();
  const window = new AbortController();
  const host = {
    terminalHistory: async () => [],
    terminalRecord: vi.fn(),
    onTerminalHistoryChanged: () => unsubscribe,
  };
  await loadTerminalHistory(host, window.signal);
  window.abort();
  // One call with an empty argument list: the abort event must not be passed on.
  expect(unsubscribe.mock.calls).toEqual([[]]);
});
