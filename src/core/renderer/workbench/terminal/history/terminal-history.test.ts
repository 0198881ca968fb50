import { expect, it, onTestFinished, vi } from 'vitest';
import { TerminalHistory } from './terminal-history.ts';

it('keeps a command for the window alone when the host could not store it', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => logged.mockRestore());
  const history = new TerminalHistory([], ({ command }) =>
    command === 'make refused' ? Promise.reject(new Error('locked')) : Promise.resolve(),
  );
  for (const command of ['make stored', 'make refused']) {
    history.record({ command, cwd: '/a', exitCode: 0 }, { persist: true });
  }
  await expect.poll(() => logged).toHaveBeenCalledOnce();
  history.replaceDurable([]);
  expect(history.suggest('make', '/a')).toEqual(['make refused']);
});
