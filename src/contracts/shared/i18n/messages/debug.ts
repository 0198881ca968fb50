/*
 * Texts for debugging in English and Russian, mostly the reasons why a session can't start, go on
 * or record a program. The last few entries are editor commands and the hint that they need an
 * open file.
 */
import type { Messages } from '../catalogue.ts';

/**
 * Three failures of a running adapter are told apart: adapterEnded when it has stopped,
 * adapterUnreadable when it sends something that is no debug message, and adapterDeaf when it no
 * longer reads requests. consoleTerminalDowngraded is a notice and not a failure, since the
 * program does run, though without input. The Russian jumpToCursor adds “без выполнения” to set it
 * apart from runToCursor: the jump moves the point of execution without running the lines between.
 */
export const debug = {
  adapterNotFound: {
    en: 'The debug adapter "{{label}}" was not found: there is no program {{command}}.',
    ru: 'Адаптер отладки «{{label}}» не найден: нет программы {{command}}.',
  },
  adapterEnded: { en: 'The debug adapter ended unexpectedly.', ru: 'Адаптер отладки неожиданно завершился.' },
  adapterUnreadable: {
    en: 'The debug adapter sent something that is not a debug message.',
    ru: 'Адаптер отладки прислал данные, которые не являются сообщением отладки.',
  },
  adapterDeaf: {
    en: 'The debug adapter has stopped reading requests.',
    ru: 'Адаптер отладки перестал читать запросы.',
  },
  breakpointsNotAccepted: {
    en: 'The debug adapter did not accept the breakpoints',
    ru: 'Адаптер отладки не принял точки останова',
  },
  consoleTerminalDowngraded: {
    en: 'The program runs in the debug console instead of a terminal, and cannot read input.',
    ru: 'Программа запущена в консоли отладки, а не в терминале, и не может читать ввод.',
  },
  startCancelled: { en: 'The start of debugging was cancelled.', ru: 'Запуск отладки отменён.' },
  sessionGone: { en: 'The debug session has ended.', ru: 'Сеанс отладки завершён.' },
  processUnreachable: { en: 'Cannot attach to process {{id}}.', ru: 'Не удаётся подключиться к процессу {{id}}.' },
  attachLoopbackOnly: {
    en: 'Only a program that listens on 127.0.0.1 can be attached to. Forward its port to this machine.',
    ru: 'Подключиться можно только к программе, которая слушает 127.0.0.1. Перенаправьте её порт на эту машину.',
  },
  recordingEmpty: {
    en: 'Nothing was recorded: the program ran no line of this project.',
    ru: 'Ничего не записано: программа не выполнила ни одной строки этого проекта.',
  },
  recordingToolFailed: {
    en: 'rr could not record the program: {{reason}}',
    ru: 'rr не смог записать программу: {{reason}}',
  },
  runToCursor: { en: 'Run to cursor', ru: 'Выполнить до курсора' },
  jumpToCursor: { en: 'Jump to cursor', ru: 'Перейти к курсору без выполнения' },
  openFileFirst: { en: 'Open a file first', ru: 'Сначала откройте файл' },
} satisfies Messages;
