/*
 * Words the questions and notices about plugin tabs whose text could be lost, along with the
 * labels of the notebook cells. The closing question has one title and two alternative hints: one
 * promises that kept text returns, the other warns that only an export saves it. Which of them is
 * true depends on the caller, as the entries hold text and no conditions.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * `closeHint` belongs with an offer to keep the text, and `closeHintNoKeep` with a question that
 * has no such offer; swapping them would promise a recovery that does not come. `dirtyHint` puts
 * its number after a colon, so 1 and 5 both read correctly without plural forms in either
 * language. `{{error}}` in `notOpened` and `notebookNotWritten` follows a full stop, so it stands
 * as a sentence of its own.
 */
export const pluginTabs = {
  closeTitle: { en: '“{{title}}” has unsaved text', ru: 'Во вкладке «{{title}}» есть несохранённый текст' },
  closeHint: {
    en: 'Text that you keep comes back when this tab is opened again, or with the next start.',
    ru: 'Оставленный текст вернётся, когда вкладка откроется снова, или при следующем запуске.',
  },
  closeHintNoKeep: {
    en: 'The text is lost unless you export it.',
    ru: 'Текст будет потерян, если его не экспортировать.',
  },
  keep: { en: 'Keep for later', ru: 'Оставить на потом' },
  textKept: {
    en: 'The unsaved text of “{{title}}” is kept until {{plugin}} runs again.',
    ru: 'Несохранённый текст «{{title}}» сохранён и вернётся вместе с плагином {{plugin}}.',
  },
  textWaits: {
    en: 'Comes back when {{plugin}} runs again',
    ru: 'Вернётся, когда {{plugin}} заработает снова',
  },
  notOpened: {
    en: 'The plugin can’t show “{{title}}”. {{error}}',
    ru: 'Плагин не может показать «{{title}}». {{error}}',
  },
  dirtyTitle: { en: 'Unsaved documents', ru: 'Несохранённые документы' },
  dirtyHint: {
    en: '{{id}} is restoring a set of tabs. Documents with unsaved changes: {{count}}.',
    ru: '{{id}} восстанавливает набор вкладок. Документов с несохранёнными изменениями: {{count}}.',
  },
  dirtyKeep: { en: 'Keep them open', ru: 'Оставить их открытыми' },
  unsavedInPlugin: {
    en: 'A plugin has unsaved changes of “{{title}}”, which no session keeps.',
    ru: 'У плагина есть несохранённые изменения в «{{title}}», которые не сохраняются в сеансе.',
  },
  stopAnyway: { en: 'Stop it anyway', ru: 'Всё равно остановить' },
  notebookAdd: { en: 'Add cell', ru: 'Добавить ячейку' },
  notebookAddBelow: { en: 'Add a cell below', ru: 'Добавить ячейку ниже' },
  notebookRemove: { en: 'Remove cell', ru: 'Удалить ячейку' },
  notebookCell: { en: 'Cell {{number}}', ru: 'Ячейка {{number}}' },
  notebookCellText: { en: 'Text of the cell', ru: 'Текст ячейки' },
  notebookShowText: { en: 'Show as text', ru: 'Показать как текст' },
  notebookUnreadable: {
    en: 'The plugin can’t read this file’s text as a notebook now.',
    ru: 'Плагин сейчас не может прочитать текст файла как блокнот.',
  },
  notebookNotWritten: {
    en: 'The latest changes are not in the file’s text yet. {{error}}',
    ru: 'Последние изменения ещё не попали в текст файла. {{error}}',
  },
  notebookKept: {
    en: 'The plugin ended before it had written the latest changes of “{{title}}”. The cells are in a new document.',
    ru: 'Плагин завершился, не записав последние изменения «{{title}}». Ячейки сохранены в новом документе.',
  },
} satisfies Messages;
