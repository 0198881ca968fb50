/*
 * Texts for reviewing a multi-file edit before it is applied, and for what may follow: writing,
 * stopping, refusal of single files, partial success and taking changes back. They mix two kinds
 * of slot, {{name}} for plain insertion and {name, plural, …} for a form chosen by number, at
 * times within one string. The languages may use different kinds for the same value, so a count
 * has to be passed as a number even where one language merely prints it. The nested plan group
 * words the steps of a plan and the reasons why its snapshot no longer fits the project.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * In fileFailed the exact case =0 wins over other, so with no further files nothing is added; 1
 * gives “ (and 1 more file)” and 3 “ (and 3 more files)”. The leading space sits inside the
 * branches so that none is left over at zero. After “из” Russian needs just two forms in counts: 1
 * and 21 take “изменения”, 2 and 5 “изменений”. applyRest drops the number for one: “the other
 * file”, but “the other 4 files”. The name files is a number in counts and tooLarge, yet in
 * notTakenBack count has the number and {{files}} is separate text.
 */
export const refactorPreview = {
  title: { en: 'Review changes', ru: 'Проверка изменений' },
  counts: {
    en: '{{checked}} of {changes, plural, one {# change} other {# changes}} in {files, plural, one {# file} other {# files}}',
    ru: '{{checked}} из {changes, plural, one {# изменения} other {# изменений}} в {files, plural, one {# файле} other {# файлах}}',
  },
  keyboardHint: {
    en: '{{apply}} applies, Escape discards',
    ru: '{{apply}} — применить, Escape — отклонить',
  },
  apply: { en: 'Apply', ru: 'Применить' },
  applyUnverified: { en: 'Apply without verification', ru: 'Применить без проверки' },
  discard: { en: 'Discard', ru: 'Отклонить' },
  recompute: { en: 'Refresh', ru: 'Обновить' },
  moveOnly: { en: 'Only move the file', ru: 'Только переместить файл' },
  stop: { en: 'Stop', ru: 'Остановить' },
  stopped: { en: 'stopped before this file', ru: 'остановлено до этого файла' },
  writing: { en: 'Writing changes: {{percent}} %', ru: 'Запись изменений: {{percent}} %' },
  stillWriting: { en: 'Changes are being written to files', ru: 'Изменения записываются в файлы' },
  resourceOperations: {
    en: '{count, plural, one {# file or folder} other {# files or folders}} will be created, renamed or deleted',
    ru: 'Будет создано, переименовано или удалено файлов и папок: {{count}}',
  },
  createFile: { en: 'Create the file', ru: 'Создать файл' },
  renameFile: { en: 'Rename from {{path}}', ru: 'Переименовать из {{path}}' },
  deleteFile: { en: 'Delete the file', ru: 'Удалить файл' },
  deleteFolder: { en: 'Delete the folder with everything in it', ru: 'Удалить папку со всем содержимым' },
  changes: { en: 'Changes', ru: 'Изменения' },
  line: { en: 'Line {{line}}', ru: 'Строка {{line}}' },
  diffEmpty: { en: 'This changes no text', ru: 'Текст не меняется' },
  diffCut: {
    en: 'There are more changes in this file. Choose them one by one to see them.',
    ru: 'В этом файле есть и другие изменения. Выбирайте их по одному, чтобы увидеть.',
  },
  invalidEdit: { en: 'The edit is invalid. Nothing was changed.', ru: 'Некорректная правка. Ничего не изменено.' },
  tooLarge: {
    en: 'The edit is too large: at most {{files}} files and {{changes}} changes',
    ru: 'Правка слишком велика: не более {{files}} файлов и {{changes}} изменений',
  },
  baselineTooLarge: {
    en: 'The files of this edit are too large to review together',
    ru: 'Файлы этой правки слишком велики для совместной проверки',
  },
  presenterUnavailable: {
    en: 'The changes can’t be shown for review, so nothing was changed',
    ru: 'Изменения не удалось показать для проверки, поэтому ничего не изменено',
  },
  editDuringApply: {
    en: 'Another edit is still being applied',
    ru: 'Другая правка ещё применяется',
  },
  selectionUnverified: {
    en: 'This selection of changes was not verified',
    ru: 'Этот набор изменений не проверен',
  },
  expired: {
    en: 'The language server no longer waits for an answer, so nothing was changed: {{label}}',
    ru: 'Языковой сервер больше не ждёт ответа, поэтому ничего не изменено: {{label}}',
  },
  recomputeFailed: {
    en: 'The changes could not be computed again',
    ru: 'Не удалось вычислить изменения заново',
  },
  operationFailed: { en: 'The operation failed', ru: 'Не удалось выполнить операцию' },
  refusedMissing: { en: 'The file is missing', ru: 'Файл отсутствует' },
  refusedFolder: { en: 'This is a folder', ru: 'Это папка' },
  refusedExists: { en: 'There is a file already', ru: 'Такой файл уже есть' },
  refusedChanged: {
    en: 'The file changed meanwhile and stays as it is',
    ru: 'Файл тем временем изменился и остался как есть',
  },
  typedMeanwhile: {
    en: '“{{label}}” was not applied: the text has changed where it would go',
    ru: '«{{label}}» не применено: текст в этом месте изменился',
  },
  refusedBinary: {
    en: 'The file is no readable text and could not be brought back',
    ru: 'Файл не читается как текст, и его нельзя было бы восстановить',
  },
  fileFailed: {
    en: '{{file}}: {{reason}}{more, plural, =0 {} one { (and # more file)} other { (and # more files)}}',
    ru: '{{file}}: {{reason}}{more, plural, =0 {} other { (и ещё файлов: #)}}',
  },
  partialTitle: {
    en: '{{count}} of {total, plural, one {# file} other {# files}} changed meanwhile',
    ru: 'Тем временем изменились файлы: {{count}} из {{total}}',
  },
  applyRest: {
    en: 'Apply to {count, plural, one {the other file} other {the other # files}}',
    ru: 'Применить к остальным файлам: {{count}}',
  },
  backToPreview: { en: 'Back to the review', ru: 'Вернуться к проверке' },
  undoRest: {
    en: 'Take back the other {count, plural, one {change} other {# changes}}',
    ru: 'Отменить остальные изменения: {{count}}',
  },
  keepAsIs: { en: 'Leave everything as it is', ru: 'Оставить всё как есть' },
  undoing: { en: 'Taking changes back: {{percent}} %', ru: 'Отмена изменений: {{percent}} %' },
  undone: { en: 'Taken back: {{label}}', ru: 'Отменено: {{label}}' },
  refusedUndo: {
    en: 'Not taken back, since the files changed: {{label}}',
    ru: 'Не отменено, так как файлы изменились: {{label}}',
  },
  notTakenBack: {
    en: '{count, plural, one {# file} other {# files}} could not be put back: {{files}}',
    ru: 'Не удалось восстановить файлов: {{count}} ({{files}})',
  },
  tooLargeToUndo: {
    en: 'Too large to be taken back later: {{label}}',
    ru: 'Слишком велико, чтобы отменить позже: {{label}}',
  },
  nothingToUndo: { en: 'There is no refactoring to take back', ru: 'Нет рефакторинга для отмены' },
  renameHint: {
    en: 'Enter to rename, Shift+Enter to preview',
    ru: 'Enter — переименовать, Shift+Enter — посмотреть правки',
  },
  plan: {
    steps: { en: 'Steps of the plan', ru: 'Шаги плана' },
    manual: { en: 'Text edit', ru: 'Правка текста' },
    semantic: { en: 'Related by meaning', ru: 'Связан по смыслу' },
    failed: { en: 'Not verified', ru: 'Не проверен' },
    fix: { en: 'Fix step', ru: 'Исправить шаг' },
    dependencies: { en: 'Dependencies', ru: 'Зависимости' },
    before: { en: 'Before', ru: 'До' },
    after: { en: 'After', ru: 'После' },
    noSymbols: { en: 'No symbols', ru: 'Символов нет' },
    outdated: {
      en: 'This edit was made for other files than those in the project now, and can’t be applied',
      ru: 'Правка сделана не для тех файлов, что сейчас в проекте: применить её нельзя',
    },
    noPreimage: { en: 'Snapshot did not capture the target preimage', ru: 'В снимке нет исходного текста файла' },
    appeared: { en: 'File appeared after snapshot capture', ru: 'Файл появился после снимка' },
    changed: { en: 'File changed after snapshot capture', ru: 'Файл изменился после снимка' },
  },
  timelineRefactorings: { en: 'Refactorings in this window', ru: 'Рефакторинги в этом окне' },
  timelineFiles: {
    en: '{count, plural, one {# file} other {# files}}',
    ru: '{count, plural, one {# файл} few {# файла} many {# файлов} other {# файла}}',
  },
  revert: { en: 'Revert', ru: 'Отменить' },
} satisfies Messages;
