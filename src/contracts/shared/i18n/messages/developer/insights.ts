/*
 * Texts for test coverage and profiling in English and Russian. The coverage entries mark lines in
 * the editor and report how an import went, with a separate text for each way a report can be
 * refused. The profiling entries follow one run in order: finding a file, confirming the command,
 * recording, and then showing or opening the profile that was written. A small group between them
 * covers the choice of a profiler program, where a file that doesn't work is told apart from a
 * choice that couldn't be saved.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * profileUnavailable and profileUnread add their own full stop after {{reason}}, so the reason has
 * to come without one: “not installed” gives “…: not installed.” profileConfirmHint warns that
 * project code will run with the user's rights, so it belongs before the start, and it speaks of
 * the code as saved, which leaves unsaved edits out. profilePlanStale covers a command that
 * differs from the confirmed one and asks for a new start. profileUnread says that the recording
 * is kept, so the file named there must not be removed. In coverageImported, 80 covered of 100
 * instrumented reads “80 of 100 lines”.
 */
export const insights = {
  noWorkspace: { en: 'Open a folder first.', ru: 'Сначала откройте папку.' },
  operationFailed: { en: 'That did not work. Try it again.', ru: 'Не получилось. Попробуйте ещё раз.' },

  covered: { en: 'Covered', ru: 'Покрыто' },
  uncovered: { en: 'Not covered', ru: 'Не покрыто' },
  stale: { en: 'Coverage of another version of this file', ru: 'Покрытие другой версии этого файла' },
  aiCover: { en: 'Not covered. Right-click for a test', ru: 'Не покрыто. Правый щелчок — создать тест' },
  coverageImported: {
    en: 'Coverage imported: {{covered}} of {{instrumented}} lines. Files: {{files}}.',
    ru: 'Покрытие импортировано: строк {{covered}} из {{instrumented}}. Файлов: {{files}}.',
  },
  coverageOutsideWorkspace: { en: 'The report must be inside the project.', ru: 'Отчёт должен лежать в проекте.' },
  coverageFormatUnsupported: {
    en: 'This is no coverage report. Choose lcov, coverage XML or a Go cover profile.',
    ru: 'Это не отчёт о покрытии. Выберите lcov, coverage XML или профиль покрытия Go.',
  },
  coverageTooLarge: { en: 'The coverage report is too large.', ru: 'Отчёт о покрытии слишком велик.' },
  coverageUnreadable: { en: 'The coverage report could not be read.', ru: 'Не удалось прочитать отчёт о покрытии.' },
  coverageInvalid: { en: 'The coverage report is not valid.', ru: 'Отчёт о покрытии некорректен.' },
  coverageBusy: { en: 'Another coverage report is being imported.', ru: 'Идёт импорт другого отчёта о покрытии.' },

  pySpySelectionUnavailable: { en: 'py-spy can’t be selected here.', ru: 'Здесь нельзя выбрать py-spy.' },
  pySpySelectionInvalid: { en: 'That file is not a working py-spy.', ru: 'Этот файл — не работающий py-spy.' },
  pySpySelectionPersistFailed: {
    en: 'The choice of py-spy could not be saved.',
    ru: 'Не удалось сохранить выбор py-spy.',
  },
  pySpySelectionSaved: { en: 'py-spy is selected.', ru: 'py-spy выбран.' },

  profileNoTarget: { en: 'Open a saved file of the project to profile it.', ru: 'Откройте сохранённый файл проекта.' },
  profileUnsupported: {
    en: 'No profiler can run this file.',
    ru: 'Ни один профилировщик не может запустить этот файл.',
  },
  profileUnavailable: { en: '{{profiler}}: {{reason}}.', ru: '{{profiler}}: {{reason}}.' },
  profileBusy: { en: 'A profile is being recorded already.', ru: 'Профиль уже записывается.' },
  profileConfirmTitle: { en: 'Profile this file?', ru: 'Профилировать этот файл?' },
  profileConfirmHint: {
    en: 'This runs the project’s code as it is saved, with your rights.',
    ru: 'Будет запущен сохранённый код проекта с вашими правами.',
  },
  profileConfirmOk: { en: 'Profile', ru: 'Профилировать' },
  profileCommand: { en: 'Command', ru: 'Команда' },
  profileCwd: { en: 'Folder', ru: 'Папка' },
  profileOutput: { en: 'Output', ru: 'Результат' },
  profileRunningStatus: { en: 'Profiling', ru: 'Профилирование' },
  profileStopHint: { en: 'Click to stop', ru: 'Щёлкните, чтобы остановить' },
  profileCancelled: { en: 'Profiling was stopped.', ru: 'Профилирование остановлено.' },
  profileExited: {
    en: 'The profiled program ended with code {{code}}.',
    ru: 'Программа завершилась с кодом {{code}}.',
  },
  profileCrashed: { en: 'The profiled program has crashed.', ru: 'Программа аварийно завершилась.' },
  profileFailed: { en: 'Profiling failed.', ru: 'Профилирование не удалось.' },
  profileUnread: {
    en: 'The recording could not be read: {{reason}}. It is kept as {{recording}}.',
    ru: 'Не удалось прочитать запись: {{reason}}. Она сохранена как {{recording}}.',
  },
  profileTimedOut: {
    en: 'Profiling took too long and was stopped.',
    ru: 'Профилирование шло слишком долго и остановлено.',
  },
  profileStartFailed: { en: 'The profiler could not be started.', ru: 'Не удалось запустить профилировщик.' },
  profileToolMissing: { en: 'The profiler’s tool was not found.', ru: 'Программа профилировщика не найдена.' },
  profilePlanStale: {
    en: 'The command changed since you confirmed it. Start profiling again.',
    ru: 'Команда изменилась после подтверждения. Запустите профилирование снова.',
  },
  profileArtifactMissing: {
    en: 'The program ended without writing a profile.',
    ru: 'Программа завершилась, не записав профиль.',
  },
  profileArtifactInvalid: { en: 'The profile that was written can’t be used.', ru: 'Записанный профиль непригоден.' },
  profileCleanupFailed: {
    en: 'A recording or a file of the profiler could not be cleaned up.',
    ru: 'Не удалось убрать запись или файл профилировщика.',
  },
  profileArtifactRevealed: {
    en: 'The profile is shown in the file manager.',
    ru: 'Профиль показан в файловом менеджере.',
  },
  profileArtifactOpened: { en: 'The profile was handed to its application.', ru: 'Профиль передан его приложению.' },
  profileArtifactUnavailable: { en: 'There is no current profile.', ru: 'Текущего профиля нет.' },
  profileRevealTimedOut: { en: 'The file manager did not answer.', ru: 'Файловый менеджер не ответил.' },
  profileOpenTimedOut: { en: 'The profile’s application did not answer.', ru: 'Приложение для профиля не ответило.' },
  profileOpenExternalUnavailable: {
    en: 'No application is registered for this kind of profile.',
    ru: 'Для профилей этого вида не назначено приложение.',
  },
} satisfies Messages;
