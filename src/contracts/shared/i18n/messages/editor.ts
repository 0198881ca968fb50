/*
 * Holds the English and Russian wording around an open document: opening it, text that can't be
 * decoded, changes on disk, protected configurations, reloading, the edit menu and the phrases of
 * the editor component. Several messages promise what becomes of unsaved text, so each is true
 * only if the calling code has acted accordingly. changedOnDisk, removedOnDisk and
 * protectedNotSaved say that the text stays, whereas reopenHint says that it will be lost.
 * lossyEncoding likewise states that the document is read-only, so it belongs with a document that
 * really can't be edited.
 */
import type { Messages } from '../catalogue.ts';

/**
 * Placeholder names must agree between the languages, but their position may differ: loading with
 * a.ts gives “Opening a.ts…” in English and “a.ts открывается…” in Russian. Where a list or number
 * would force a Russian ending, the wording puts it after a colon, as in automationPartial and
 * replacedMatches; with 3 the latter reads “Заменено совпадений: 3”, which fits other numbers too.
 * reopenHint names no file, so it reads correctly under both reopenTitle and replaceTitle. Inside
 * phrases the mark is a single $ instead of {{…}}, and to and onLine are fragments, not sentences,
 * so a translation has to fit between other words.
 */
export const editor = {
  startupFailed: { en: 'Vorn could not start: {{error}}', ru: 'Не удалось запустить Vorn: {{error}}' },
  plainText: { en: 'Plain text', ru: 'Простой текст' },
  loading: { en: 'Opening {{name}}…', ru: '{{name}} открывается…' },
  openMissing: { en: 'There is no file {{path}}', ru: 'Файла {{path}} нет' },
  openFailed: { en: '“{{name}}” could not be opened: {{error}}', ru: 'Не удалось открыть «{{name}}»: {{error}}' },
  notText: {
    en: 'This file is not text, so it is not shown here.',
    ru: 'Это не текстовый файл, поэтому он здесь не показан.',
  },
  lossyEncoding: {
    en: 'This file is not text, or not text in {{encoding}}. It is shown read-only; to edit it, reopen it with its own encoding.',
    ru: 'Это не текст или текст не в кодировке {{encoding}}. Файл открыт только для чтения; чтобы править его, откройте его в его кодировке.',
  },
  changedOnDisk: {
    en: '“{{name}}” changed on disk. Your unsaved text stays.',
    ru: 'Файл «{{name}}» изменился на диске. Несохранённый текст остаётся.',
  },
  removedOnDisk: {
    en: '“{{name}}” is no longer on disk. Its text stays in the tab.',
    ru: 'Файла «{{name}}» больше нет на диске. Его текст остаётся во вкладке.',
  },
  protectedRecoveryUnavailable: {
    en: 'The unsaved text of this configuration is not being kept for recovery.',
    ru: 'Несохранённый текст этой конфигурации не хранится для восстановления.',
  },
  protectedConflict: {
    en: 'Not saved: the configuration changed on disk. Copy your changes and open it again.',
    ru: 'Не сохранено: конфигурация изменилась на диске. Скопируйте правки и откройте её заново.',
  },
  protectedNotSaved: {
    en: '“{{name}}” could not be saved. Your text stays in the tab.',
    ru: 'Не удалось сохранить «{{name}}». Ваш текст остаётся во вкладке.',
  },
  protectedNotKept: { en: 'Unsaved text would be lost: {{names}}', ru: 'Несохранённый текст будет потерян: {{names}}' },
  automationApplied: {
    en: 'Vorn added its entry to {{targets}}',
    ru: 'Vorn добавил свою запись в {{targets}}',
  },
  automationPartial: {
    en: 'Vorn could add its entry only to some of {{targets}}',
    ru: 'Vorn смог добавить свою запись не везде: {{targets}}',
  },
  automationFailed: {
    en: 'Vorn could not add its entry to {{targets}}',
    ru: 'Vorn не смог добавить свою запись в {{targets}}',
  },
  protectedInvalidConfirmTitle: {
    en: 'Save a configuration that is not valid?',
    ru: 'Сохранить конфигурацию с ошибками?',
  },
  protectedInvalidConfirmHint: {
    en: 'Its text has a syntax error or is too large. The tool that reads it may stop working.',
    ru: 'В тексте синтаксическая ошибка, или он слишком велик. Программа, которая его читает, может перестать работать.',
  },
  protectedInvalidConfirmOk: { en: 'Save anyway', ru: 'Всё равно сохранить' },
  reloaded: { en: '“{{name}}” shows what is on disk', ru: '«{{name}}» показывает то, что на диске' },
  reloadFailed: {
    en: '“{{name}}” could not be read from disk.',
    ru: 'Не удалось перечитать «{{name}}» с диска.',
  },
  reopenTitle: {
    en: 'Reopen “{{name}}” with another encoding?',
    ru: 'Открыть «{{name}}» в другой кодировке?',
  },
  replaceTitle: {
    en: 'Put the file in place of your text of “{{name}}”?',
    ru: 'Заменить ваш текст «{{name}}» файлом с диска?',
  },
  reopenHint: {
    en: 'Its unsaved changes will be lost.',
    ru: 'Несохранённые изменения пропадут.',
  },
  visualMode: { en: 'Back to the view', ru: 'Вернуться к виду' },
  reopen: { en: 'Reopen', ru: 'Открыть заново' },
  nothingSelected: { en: 'Nothing is selected', ru: 'Ничего не выделено' },
  readOnlyText: { en: 'This text can only be read', ru: 'Этот текст можно только читать' },
  cut: { en: 'Cut', ru: 'Вырезать' },
  copy: { en: 'Copy', ru: 'Копировать' },
  paste: { en: 'Paste', ru: 'Вставить' },
  selectAll: { en: 'Select all', ru: 'Выделить всё' },
  content: { en: 'Text', ru: 'Текст' },
  /** "$" is where the editor component puts a number. */
  phrases: {
    completions: { en: 'Suggestions', ru: 'Варианты' },
    controlCharacter: { en: 'Control character', ru: 'Управляющий символ' },
    foldLine: { en: 'Fold', ru: 'Свернуть' },
    unfoldLine: { en: 'Unfold', ru: 'Развернуть' },
    foldedLines: { en: 'Folded lines', ru: 'Свёрнуты строки' },
    unfoldedLines: { en: 'Unfolded lines', ru: 'Развёрнуты строки' },
    to: { en: 'to', ru: 'по' },
    selectionDeleted: { en: 'Selection deleted', ru: 'Выделенное удалено' },
    currentMatch: { en: 'Current match', ru: 'Текущее совпадение' },
    onLine: { en: 'on line', ru: 'в строке' },
    replacedMatch: { en: 'Replaced the match on line $', ru: 'Заменено совпадение в строке $' },
    replacedMatches: { en: 'Replaced $ matches', ru: 'Заменено совпадений: $' },
  },
} satisfies Messages;
