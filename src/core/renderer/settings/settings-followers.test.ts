/*
 * Checks how parts of the window follow applied settings: the order in which they are told, the
 * filter for one selected value, the starting and stopping of plugins, and the notice about
 * unusable settings files. Followers are called directly with snapshots built from the defaults,
 * and mocks count what they do. Several followers remember the last state they handled, so the
 * order of the calls within a test matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { currentLanguage, setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { RejectedSettings, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { createPluginSettingsFollower } from './plugin-settings-follower.ts';
import { rejectedSettingsNotice } from './rejected-settings-notice.ts';
import { onSettingsApplied, whenChanged } from './settings-followers.ts';

/**
 * With both flags off, whatever a follower does comes from the settings themselves.
 */
const unchanged = { themeChanged: false, languageChanged: false };
const withSettings = (patch: Partial<SettingsSnapshot>): SettingsSnapshot => ({ ...DEFAULT_SETTINGS, ...patch });

// The language is shared by the whole module, so a test that switches it must not leak into the
// next.
beforeEach(() => setLanguage('en'));
afterEach(() => setLanguage('en'));

test('texts change before sizes, and one broken part does not stop the others', () => {
  const log: string[] = [];
  const complain = vi.spyOn(console, 'error').mockImplementation(() => {});
  const broken = {
    refreshLabels() {
      throw new Error('gone');
    },
  };
  const sound = {
    refreshLabels: () => void log.push(`labels ${currentLanguage()}`),
    applySettings: ({ sidebarWidth }: SettingsSnapshot) => void log.push(`width ${sidebarWidth}`),
  };
  const settings = withSettings({ language: 'ru', sidebarWidth: 300 });
  // The broken part comes first, so the log also proves that the loop goes on after an error.
  // `labels ru` shows that the language was set before the labels were refreshed.
  onSettingsApplied([broken, sound], settings, { themeChanged: false, languageChanged: true });
  expect(log).toEqual(['labels ru', 'width 300']);
  expect(complain).toHaveBeenCalledOnce();
});

test('the first change after the start counts, the same settings again do not', () => {
  const refresh = vi.fn();
  const follower = whenChanged(withSettings({}), (settings) => settings['files.exclude'], refresh);
  // The patch is shallow, so `files.exclude` is still the very object of the defaults and the
  // follower stays quiet.
  follower.applySettings?.(withSettings({ tabSize: 8 }), unchanged);
  expect(refresh).not.toHaveBeenCalled();
  const changed = withSettings({ 'files.exclude': { dist: true } });
  follower.applySettings?.(changed, unchanged);
  follower.applySettings?.(changed, unchanged);
  expect(refresh).toHaveBeenCalledOnce();
});

test('plugins start and stop with the settings: once for each change, again after a failure, never for a switch that does it itself', async () => {
  const host = {
    fireTheme: vi.fn(),
    fireLanguage: vi.fn(),
    syncSettings: vi.fn(),
    syncEnabled: vi.fn(async () => {}),
    isSwitching: false,
  };
  const report = vi.fn();
  let isRunning = false;
  const follower = createPluginSettingsFollower({
    pluginHost: () => (isRunning ? host : undefined),
    themeType: () => 'light',
    reportBackgroundError: report,
  });
  const choose = (enabled: boolean) =>
    follower.applySettings?.(withSettings({ plugins: { a: { enabled, config: {} } } }), unchanged);
  // No plugins run yet, so the follower returns before it remembers this choice. Otherwise the
  // same choice below would be skipped.
  choose(true);
  isRunning = true;
  host.syncEnabled.mockRejectedValueOnce(new Error('busy'));
  choose(true);
  // The follower forgets the failed choice just before it reports the error, so after this wait
  // the same settings count as new.
  await vi.waitFor(() => expect(report).toHaveBeenCalledWith('plugin sync', new Error('busy')));
  choose(true);
  // The call before this one was the retry, the second sync. This one repeats a choice already
  // handled and adds none.
  choose(true);
  expect(host.syncEnabled).toHaveBeenCalledTimes(2);
  host.isSwitching = true;
  // The choice is remembered although no sync is started, since whoever switches does that.
  choose(false);
  host.isSwitching = false;
  expect(host.syncEnabled).toHaveBeenCalledTimes(2);
  // Differs from the remembered `false`, so a third sync follows. Had the switch not been
  // remembered, this would look like the earlier `true` and be skipped.
  choose(true);
  expect(host.syncEnabled).toHaveBeenCalledTimes(3);
  expect(host.fireTheme).not.toHaveBeenCalled();
});

test('what a settings file states wrongly is told until it is mended', () => {
  let shown: readonly string[] = [];
  const status = {
    notify(message: string) {
      shown = [...shown, message];
      return () => void (shown = shown.filter((each) => each !== message));
    },
  };
  const journal = { report: vi.fn(), resolve: vi.fn() };
  // `keys: null` stands for a file that can't be read at all, as opposed to one with some unusable
  // members.
  const settings: { rejected: readonly RejectedSettings[] } = { rejected: [{ file: 'a.json', keys: null }] };
  const follower = rejectedSettingsNotice(settings, status, journal);
  const follow = (keys?: readonly string[]): void => {
    settings.rejected = keys ? [{ file: 'a.json', keys }] : [];
    follower.applySettings?.(withSettings({}), unchanged);
  };
  // Shown without any settings applied: the notice is given once on creation.
  expect(shown).toEqual([expect.stringContaining('can’t be read')]);
  follow(['tabSize']);
  // The same keys again leave the message standing and add no second report.
  follow(['tabSize']);
  expect(shown).toEqual([expect.stringContaining('tabSize')]);
  // One report for the unreadable file and one for `tabSize`. Going from one to the other replaces
  // the message but doesn't resolve the entry, as the file is still rejected.
  expect(journal.report).toHaveBeenCalledTimes(2);
  follow();
  expect(shown).toEqual([]);
  expect(journal.resolve).toHaveBeenCalledOnce();
});
