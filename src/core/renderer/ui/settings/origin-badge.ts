import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingKey, SettingOrigin } from '#contracts/shared/settings/snapshot.ts';
import { GRANT_KEYS } from '#core/shared/settings/scopes.ts';
import { element } from '../kit/element.ts';
import { kitButton } from '../kit/kit-button.ts';

/** Tells that a value is not the person's own, and offers to make the project's value theirs. */
export function originBadge(
  key: SettingKey,
  origin: SettingOrigin | undefined,
  promote: (key: SettingKey) => void,
): HTMLElement | null {
  if (origin === 'repository') {
    const title = t('settings.originRepositoryHint');
    return element('span', { class: 'v-badge v-info', title }, t('settings.originRepository'));
  }
  if (origin !== 'project') return null;
  const button = kitButton({
    label: t('settings.originPromote'),
    title: t('settings.originPromoteHint'),
    variant: 'ghost',
    onClick(event) {
      // The row is the label of its control: a click on it would change the value.
      event.preventDefault();
      event.stopPropagation();
      promote(key);
    },
  });
  const caption = element(
    'span',
    { class: 'v-badge', title: t('settings.originProjectHint') },
    t('settings.originProject'),
  );
  // A permission given to one project must not spread to all.
  return element('span', { class: 'settings-origin' }, !GRANT_KEYS.has(key) && button, caption);
}
