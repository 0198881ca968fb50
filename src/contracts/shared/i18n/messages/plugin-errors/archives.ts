/*
 * Tells the user why a plugin archive was refused while it was read or unpacked, naming the entry
 * at fault where the text has a {{path}}.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * `archiveTooLarge` covers two causes, the size and an entry that is not a plain file, so it must
 * not be read as a matter of size alone. The collision text is about disks that ignore case, among
 * others: `Main.js` and `main.js` are two entries in the archive but one file there, and the
 * second would overwrite the first.
 */
export const archives = {
  archiveTooLarge: {
    en: 'The plugin package is too large, or one of its files is not a plain file',
    ru: 'Пакет плагина слишком велик, или один из его файлов не является обычным файлом',
  },
  archiveTooManyEntries: {
    en: 'The plugin package holds too many files',
    ru: 'В пакете плагина слишком много файлов',
  },
  archiveChanged: {
    en: 'The plugin package changed while it was being read',
    ru: 'Пакет плагина изменился во время чтения',
  },
  archiveUnsafePath: {
    en: 'The plugin package holds an entry that is not safe to unpack: {{path}}',
    ru: 'В пакете плагина есть элемент, который небезопасно распаковывать: {{path}}',
  },
  archivePathCollision: {
    en: 'Two entries of the plugin package would be the same file on some disks: {{path}}',
    ru: 'Два элемента пакета плагина на некоторых дисках оказались бы одним файлом: {{path}}',
  },
  archiveEncryptedEntry: {
    en: 'The plugin package holds an encrypted file: {{path}}',
    ru: 'В пакете плагина есть зашифрованный файл: {{path}}',
  },
  archiveDamaged: {
    en: 'The plugin archive is damaged: {{path}}',
    ru: 'Архив плагина повреждён: {{path}}',
  },
  unsafeLink: {
    en: 'A plugin package may not hold links: {{path}}',
    ru: 'В пакете плагина не должно быть ссылок: {{path}}',
  },
} satisfies Messages;
