import { t } from '#contracts/shared/i18n/translation.ts';

const RESERVED_CHARACTERS = /[:*?"<>|\u0000-\u001f]/;
const RESERVED_ON_WINDOWS = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** Why a file or folder can't have a name on every system that a project may move to; null when it can. */
export function validateName(name: string, platform: string): string | null {
  if (name === '') return t('sidebar.nameEmpty');
  if (/[\\/]/.test(name)) return t('sidebar.nameSlash');
  if (RESERVED_CHARACTERS.test(name) || /[. ]$/.test(name)) return t('sidebar.nameInvalid');
  return platform === 'win32' && RESERVED_ON_WINDOWS.test(name) ? t('sidebar.nameInvalid') : null;
}
