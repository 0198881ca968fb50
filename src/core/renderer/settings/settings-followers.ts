import type { LanguageCode } from '#contracts/shared/i18n/languages.ts';
import { loadTexts, textsOf } from '#contracts/shared/i18n/texts.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { SettingsChange, SettingsListener } from './settings-service.ts';

/** A part of the workbench that shows settings or texts. */
export interface SettingsFollower {
  /** Brings the part in line with the settings in force. */
  applySettings?(settings: SettingsSnapshot, change: SettingsChange): void;
  /** Writes the part's texts anew, after a change of the language. */
  refreshLabels?(): void;
}

/**
 * Brings the workbench in line with the settings that were applied: texts first, so that what is measured and drawn
 * afterwards is final. One part that fails leaves the others to theirs.
 */
export function onSettingsApplied(
  followers: readonly SettingsFollower[],
  settings: SettingsSnapshot,
  change: SettingsChange,
): void {
  if (change.languageChanged) applyLanguage(followers, settings.language);
  for (const follower of followers) attempt(() => follower.applySettings?.(settings, change));
}

/**
 * Follows settings in their order, each when the texts of its language are there. Where these can't be loaded, the
 * interface keeps the language that it has.
 */
export function afterTheirTexts(follow: SettingsListener): SettingsListener {
  let waiting = 0;
  let last = Promise.resolve();
  return (settings, change) => {
    if (waiting === 0 && textsOf(settings.language)) {
      follow(settings, change);
      return;
    }
    waiting += 1;
    last = last
      .then(() => loadTexts(settings.language))
      .catch((error: unknown) => console.error('[settings] a language could not be loaded:', error))
      .then(() => {
        waiting -= 1;
        follow(settings, change);
      });
  };
}

/** Switches the language of the interface in everything that is on screen. */
function applyLanguage(followers: readonly SettingsFollower[], language: LanguageCode): void {
  setLanguage(language);
  for (const follower of followers) attempt(() => follower.refreshLabels?.());
}

/** Acts whenever what `valueOf` takes from the settings differs from the last time. `loaded` are the first settings. */
export function whenChanged(
  loaded: SettingsSnapshot,
  valueOf: (settings: SettingsSnapshot) => unknown,
  act: () => void,
): SettingsFollower {
  const textOf = (settings: SettingsSnapshot): string => JSON.stringify([valueOf(settings)]);
  let last = textOf(loaded);
  return {
    applySettings(settings) {
      const next = textOf(settings);
      if (next === last) return;
      last = next;
      act();
    },
  };
}

function attempt(apply: () => void): void {
  try {
    apply();
  } catch (error) {
    console.error('[settings] a part of the window could not follow the settings:', error);
  }
}
