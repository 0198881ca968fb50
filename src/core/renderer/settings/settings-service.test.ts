/*
 * Runs a `SettingsService` against a host whose writes stay open until a test settles them, so
 * each test chooses the order in which answers arrive. `setUp` loads the service and hands out the
 * open answers, a maker of numbered states and a spy on `onApplied`. The tests then check which
 * states are applied, which are dropped, and what the listeners hear.
 */
import { expect, test, vi } from 'vitest';
import type { SettingsSnapshot, SettingsState } from '#contracts/shared/settings/snapshot.ts';
import { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import type { Theme } from '#core/shared/themes/theme.ts';
import { SettingsService, type SettingsHost } from './settings-service.ts';

const snapshot = (patch: Partial<SettingsSnapshot> = {}) =>
  ({ theme: 'vorn-dark', language: 'en', islands: true, plugins: {}, ...patch }) as SettingsSnapshot;

async function setUp() {
  let revision = 0;
  // Each call takes the next revision, so a state's age follows from when it was made, not from
  // when it arrives. Loading uses up 1; the first state that a test makes has 2.
  const stateOf = (patch: Partial<SettingsSnapshot> = {}): SettingsState => ({
    revision: ++revision,
    settings: snapshot(patch),
    rejected: [],
  });
  const answers: PromiseWithResolvers<SettingsState>[] = [];
  const later = () => {
    const answer = Promise.withResolvers<SettingsState>();
    answers.push(answer);
    return answer.promise;
  };
  let announce: (state: SettingsState) => void = () => {};
  let applied: Theme | null = null;
  const themes = new ThemeCatalogue();
  const service = new SettingsService({
    host: {
      getSettings: async () => stateOf(),
      patchSettings: later,
      setPluginConfig: later,
      onSettingsChanged(listener) {
        announce = listener;
        return () => {};
      },
    } as Partial<SettingsHost> as SettingsHost,
    appearance: {
      // Compares the object, not the id: a theme that comes under a known id still counts as not
      // applied.
      isThemeApplied: (theme) => theme === applied,
      applyTheme: (theme) => void (applied = theme),
      applyLayout: () => {},
    },
    themes,
  });
  await service.load();
  const heard = vi.fn();
  // Passes on only `tabSize`, which the base snapshot lacks. Hence the `undefined` that some tests
  // expect.
  service.onApplied((settings, change) => heard(settings.tabSize, change));
  return { service, answers, stateOf, heard, themes, announce: (state: SettingsState) => announce(state) };
}

test('answers that overtake one another never bring older settings back', async () => {
  const { service, answers, stateOf, heard, announce } = await setUp();
  const writes = [service.update({ tabSize: 2 }), service.update({ tabSize: 3 })];
  // Made in the order of the writes: `first` has revision 2, `second` has 3.
  const [first, second] = [stateOf({ tabSize: 2 }), stateOf({ tabSize: 3 })];
  answers[1]!.resolve(second);
  await writes[1];
  answers[0]!.resolve(first);
  await writes[0];
  // Revision 2 is below the known 3, both as a late answer and as an announcement, so neither
  // calls the listener again.
  announce(first);
  expect(service.current.tabSize).toBe(3);
  expect(heard).toHaveBeenCalledTimes(1);
});

test('what others changed is applied also when it comes with the answer to a stored width', async () => {
  const { service, answers, stateOf, heard } = await setUp();
  const first = service.persistOnly({ sidebarWidth: 300 });
  answers[0]!.resolve(stateOf({ sidebarWidth: 300 }));
  await first;
  expect(heard).not.toHaveBeenCalled();
  const second = service.persistOnly({ sidebarWidth: 310 });
  // The language is not among the keys of the patch, so its change from 'en' to 'ru' counts as
  // news, while the width does not.
  answers[1]!.resolve(stateOf({ sidebarWidth: 310, language: 'ru' }));
  await second;
  expect(heard).toHaveBeenCalledWith(undefined, { themeChanged: false, languageChanged: true });
});

test('a plugin option counts at once; when both overlapping writes fail, the stored value is back', async () => {
  const { service, answers } = await setUp();
  const shown: unknown[] = [];
  service.onPluginWriteRefused(() => shown.push(service.current.plugins['p']?.config));
  // Both calls reach the host before either is awaited, so both values are pending and the later
  // one wins.
  const writes = [service.setPluginConfig('p', 'k', 1), service.setPluginConfig('p', 'k', 2)];
  expect(service.current.plugins['p']?.config).toEqual({ k: 2 });
  answers[0]!.reject(new Error('full'));
  await expect(writes[0]).rejects.toThrow('full');
  expect(service.current.plugins['p']?.config).toEqual({ k: 2 });
  answers[1]!.reject(new Error('full'));
  await expect(writes[1]).rejects.toThrow('full');
  // The refusal listener runs after the failed write is taken out: first it still sees the second
  // write, then no entry at all.
  expect([service.current.plugins, shown]).toEqual([{}, [{ k: 2 }, undefined]]);
});

test('a theme that arrives late is put on', async () => {
  const { service, answers, stateOf, heard, themes } = await setUp();
  const write = service.update({ theme: 'sea' });
  answers[0]!.resolve(stateOf({ theme: 'sea' }));
  await write;
  expect(service.missingTheme).toBe('sea');
  const { id: _id, ...base } = themes.get('vorn-dark');
  themes.setUserThemes([{ ...base, id: 'sea' }]);
  expect([service.missingTheme, service.theme.id]).toEqual([null, 'sea']);
  expect(heard).toHaveBeenLastCalledWith(undefined, { themeChanged: true, languageChanged: false });
});
