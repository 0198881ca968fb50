/*
 * Names editor tabs, describes their state and labels the commands for closing, moving and
 * splitting them. The state texts wrap a finished title, so they can be applied to a file's name
 * as well as to one made by `untitledTitle`.
 */
import type { Messages } from '../catalogue.ts';

/**
 * With `{{index}}` 2, `untitledTitle` gives “Untitled 2”, and passing that as `{{title}}` to
 * `unsaved` gives “Untitled 2, unsaved”. `close` and `closeMenu` read the same but are separate
 * keys, so each can be reworded alone. `noneThere` names no side and so suits both `closeLeft` and
 * `closeRight`.
 */
export const tabs = {
  untitledTitle: { en: 'Untitled {{index}}', ru: 'Без имени {{index}}' },
  previewTitle: { en: 'Preview: {{name}}', ru: 'Предпросмотр: {{name}}' },
  unsaved: { en: '{{title}}, unsaved', ru: '{{title}}, не сохранено' },
  changedOnDisk: { en: '{{title}}: changed on disk', ru: '{{title}}: изменён на диске' },
  removedOnDisk: { en: '{{title}}: no longer on disk', ru: '{{title}}: больше нет на диске' },
  external: { en: '{{title}} (outside the project)', ru: '{{title}} (вне проекта)' },

  close: { en: 'Close', ru: 'Закрыть' },
  closeMenu: { en: 'Close', ru: 'Закрыть' },
  closeAll: { en: 'Close all', ru: 'Закрыть все' },
  closeRight: { en: 'Close tabs to the right', ru: 'Закрыть вкладки справа' },
  noneThere: { en: 'There are none', ru: 'Таких вкладок нет' },
  closeLeft: { en: 'Close tabs to the left', ru: 'Закрыть вкладки слева' },
  moveToNextGroup: { en: 'Move to next group', ru: 'Переместить в следующую группу' },

  empty: { en: 'No open tabs here', ru: 'Здесь нет открытых вкладок' },
  bar: { en: 'Open tabs', ru: 'Открытые вкладки' },
  more: { en: 'More', ru: 'Ещё' },
  preview: { en: 'Preview', ru: 'Предпросмотр' },
  newTerminal: { en: 'New terminal', ru: 'Новый терминал' },
  splitRight: { en: 'Split right', ru: 'Разделить вправо' },
  splitDown: { en: 'Split down', ru: 'Разделить вниз' },
  closeGroup: { en: 'Close this group', ru: 'Закрыть эту группу' },
  resize: { en: 'Size of the editor groups', ru: 'Размер групп редакторов' },
} satisfies Messages;
