/*
 * Puts a plugin's native profiles for one platform behind a button and a section. The profiles are
 * looked up at once, because without any there is no button, but their text is written only when
 * the section is first opened. Each profile shows its id, its digest and its described lines, in
 * which known vocabulary is translated and other names are kept.
 */
import { describePluginNativeAuthority } from '#contracts/plugin-api/native/disclosure.ts';
import { PLUGIN_NATIVE_PROFILE_ENUMS } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { nativeProfilesFor } from '#contracts/plugin-api/native/profiles.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { disclosure } from './parts.ts';

type Profiles = ReturnType<typeof nativeProfilesFor>;

/** Adds the button to the row, and answers its section for the caller to place. Nothing without a native profile. */
export function appendNativeAuthorityDisclosure(
  buttons: HTMLElement,
  { id, manifest }: PluginPackageEntry,
  platform: string,
): HTMLElement | undefined {
  const profiles = nativeProfilesFor(manifest, platform);
  if (profiles.length === 0) return undefined;
  const section = element('section', { class: 'plugin-card-section' });
  buttons.append(
    disclosure(t('plugins.nativeAuthority'), section, `plugin-native-authority-${id}`, () => {
      // `onOpen` is called at every opening. The hint is always among the rendered elements, so
      // after the first time the section is never empty and nothing is added twice.
      if (!section.hasChildNodes()) section.append(...renderNativeAuthority(profiles));
    }),
  );
  return section;
}

function renderNativeAuthority(profiles: Profiles): HTMLElement[] {
  const rows = profiles.map(({ id, authorityDigest: digest, profile }) =>
    element(
      'div',
      { class: 'plugin-native-profile', 'data-native-profile': id },
      element('h4', { class: 'v-mono' }, id),
      element(
        'p',
        { class: 'v-hint', 'data-authority-digest': digest },
        t('plugins.nativeAuthorityDigest', { digest }),
      ),
      ...describedLines(profile).map((line) => element('p', {}, line)),
    ),
  );
  return [element('p', { class: 'v-hint' }, t('plugins.nativeAuthorityHint')), ...rows];
}

/**
 * The failure is caught for each profile by itself: one that can't be described still shows its id
 * and digest, and the others keep their lines.
 */
function describedLines(profile: Profiles[number]['profile']): string[] {
  try {
    // The values are put into words first and then filled into the translated sentence.
    return describePluginNativeAuthority(profile).lines.map(({ key, vars }) =>
      t(key, Object.fromEntries(Object.entries(vars).map(([name, value]) => [name, inWords(value)]))),
    );
  } catch (error) {
    console.error('[plugins] a native profile could not be described:', error);
    return [];
  }
}

const { osInteractions, sourceClass, sourceAccess, writeClass, writeOperations, helperClasses, outputRoute } =
  PLUGIN_NATIVE_PROFILE_ENUMS;
/**
 * Only these words are looked up as translation keys, so a name that a plugin made up never turns
 * into a key that doesn't exist.
 */
const WORDS = [
  ...osInteractions,
  ...sourceClass,
  ...sourceAccess,
  ...writeClass,
  ...writeOperations,
  ...helperClasses,
  ...outputRoute,
];

/** The names that a profile may state, as a person would say them; the plugin's own names stay. */
function inWords(names: string): string {
  // The value is taken as a list parted by a comma and a space, and is joined the same way. If
  // only the first of "x, y" is in `WORDS`, the result is the translation of x, then "y"
  // unchanged.
  const words = names.split(', ').map((name) => {
    const known = WORDS.find((word) => word === name);
    return known ? t(`nativeAuthority.words.${known}`) : name;
  });
  return words.join(', ');
}
