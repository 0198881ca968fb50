/*
 * Checks that a worker is told of a language change that came between the reading of its catalogue
 * and the moment it began to follow the window.
 */
import { expect, test, vi } from 'vitest';
import { followWorkbench } from './worker-wiring.ts';

test('a plugin gets the catalogue of the language that was chosen while it got ready to start', async () => {
  const setLanguage = vi.fn();
  const worker = {
    id: 'sample',
    principal: 'bearer',
    manifest: { contributes: { locales: { en: 'en.json', ru: 'ru.json' } } },
    scope: { own: (resource: unknown) => resource },
    runtime: { setLanguage },
  };
  const ports = {
    internals: {
      language: () => 'ru',
      getPluginConfig: () => ({}),
      reportPluginLog: () => expect.unreachable(),
      api: { pluginsReadFile: async (_principal: string, file: string) => JSON.stringify({ greeting: file }) },
    },
    contributions: { subscribeTo: () => ({ dispose() {} }) },
    reportFailure: () => expect.unreachable(),
  };
  type Given = Parameters<typeof followWorkbench>;
  const follow = (localeLanguage: string) =>
    followWorkbench(
      worker as unknown as Given[0],
      ports as unknown as Given[1],
      { subscribe: () => ({ dispose() {} }) },
      localeLanguage,
    );
  // The catalogue already fits the window's language, so this call must send nothing.
  follow('ru');
  // Here `en` was read but the window speaks `ru`, so `ru.json` is read and sent.
  follow('en');
  await vi.waitFor(() => expect(setLanguage).toHaveBeenCalled());
  const catalogue = expect.objectContaining({ tag: 'ru', entries: { greeting: 'ru.json' } });
  // The sequence is undefined because no language event set this off.
  expect(setLanguage.mock.calls).toEqual([['ru', undefined, catalogue]]);
});
