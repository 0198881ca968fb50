/*
 * Gives the reasons why a plugin's write to an open file was refused or only partly took effect.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * `changedAfterDiskWrite` means the disk has the text, `changedDuringSave` that it has not. `as
 * const` keeps each text as a read-only literal type.
 */
export const pluginWrite = {
  loading: { en: '{{title}} is still opening', ru: 'Файл {{title}} ещё открывается' },
  readOnly: { en: '{{title}} is open for reading only', ru: 'Файл {{title}} открыт только для чтения' },
  dirtyConflict: {
    en: '{{title}} has unsaved changes. Save or discard them first',
    ru: 'В файле {{title}} есть несохранённые изменения. Сначала сохраните или отмените их',
  },
  changedAfterDiskWrite: {
    en: '{{title}} was written to disk, but its editor has unsaved changes',
    ru: 'Файл {{title}} записан на диск, но в его редакторе есть несохранённые изменения',
  },
  changedDuringSave: {
    en: '{{title}} was not saved. The new text is in its editor',
    ru: 'Файл {{title}} не сохранён. Новый текст остался в редакторе',
  },
} as const satisfies Messages;
