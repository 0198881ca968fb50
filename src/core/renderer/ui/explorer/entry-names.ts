import { t } from '#contracts/shared/i18n/translation.ts';

const RESERVED_CHARACTERS = /[\\/:*?"<>|\u0000-\u001f]/;
const RESERVED_ON_WINDOWS = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** Whether a name, less the blanks around it, will do for a project or anything in it. */
export function isValidProjectName(value: string, platform = 'win32'): boolean {
  const name = value.trim();
  if (name === '' || RESERVED_CHARACTERS.test(name) || name.endsWith('.')) return false;
  return platform !== 'win32' || !RESERVED_ON_WINDOWS.test(name);
}

/** Why a file or folder can't have a name on every system that a project may move to; null when it can. */
export function validateName(name: string, platform: string): string | null {
  if (name === '') return t('sidebar.nameEmpty');
  if (/[\\/]/.test(name)) return t('sidebar.nameSlash');
  return isValidProjectName(name, platform) ? null : t('sidebar.nameInvalid');
}
