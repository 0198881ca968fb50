/*
 * Covers what a terminal says from its start to its end: labels, failures, the question before
 * pasting and the question before an agent runs a command. The agent question is assembled from
 * several entries, with the command, the folder, the access to output and a list of abilities each
 * worded on its own. Someone decides on the strength of these texts, so they have to match what
 * the run is really allowed to do.
 */
import type { Messages } from '../catalogue.ts';

/**
 * `pasteTitle` chooses its wording by number: a `count` of 3 gives “Paste 3 lines into the
 * terminal?” and, through `few`, “3 строки” in Russian, while 21 falls under `one` there but under
 * `other` in English. The names in `agentRunCap` become the last part of a key, as in
 * `agentRunCap.read-files`, so they must stay equal to the capability names a caller looks up.
 * Their texts are lower-case phrases that continue “It can:”. `restartHint` says “it” for the
 * program that `processExited` mentions, so it makes sense only after that text.
 */
export const terminal = {
  title: { en: 'Terminal', ru: 'Терминал' },
  input: { en: 'Terminal input', ru: 'Ввод в терминал' },
  processExited: {
    en: 'The program ended with code {{code}}.',
    ru: 'Программа завершилась с кодом {{code}}.',
  },
  running: {
    en: 'Something still runs in the terminal “{{title}}”.',
    ru: 'В терминале «{{title}}» ещё что-то работает.',
  },
  restartHint: { en: 'Press Enter to start it again.', ru: 'Нажмите Enter, чтобы запустить её снова.' },
  startFailed: { en: 'The terminal could not start: {{error}}', ru: 'Не удалось запустить терминал: {{error}}' },
  inputFailed: {
    en: 'Some input was lost. The program takes no more; close this terminal and open a new one.',
    ru: 'Часть ввода потерялась. Программа больше ничего не принимает; закройте этот терминал и откройте новый.',
  },
  ptyFallback: {
    en: 'The system gave no terminal: the program runs without one, and full-screen programs won’t work.',
    ru: 'Система не дала терминал: программа работает без него, и полноэкранные программы работать не будут.',
  },
  openLink: { en: '{{key}}+click opens {{address}}', ru: '{{key}}+щелчок откроет {{address}}' },
  copy: { en: 'Copy', ru: 'Копировать' },
  paste: { en: 'Paste', ru: 'Вставить' },
  selectAll: { en: 'Select all', ru: 'Выделить всё' },
  find: { en: 'Find', ru: 'Найти' },
  findPrevious: { en: 'Match above (Enter)', ru: 'Совпадение выше (Enter)' },
  findNext: { en: 'Match below (Shift+Enter)', ru: 'Совпадение ниже (Shift+Enter)' },
  clear: { en: 'Clear', ru: 'Очистить' },
  clipboardFailed: { en: 'The clipboard did not answer: {{error}}', ru: 'Буфер обмена не отвечает: {{error}}' },
  pasteTitle: {
    en: 'Paste {count, plural, one {# line} other {# lines}} into the terminal?',
    ru: 'Вставить в терминал {count, plural, one {# строку} few {# строки} many {# строк} other {# строки}}?',
  },
  pasteHint: {
    en: 'The program may run each line at once.',
    ru: 'Программа может сразу выполнить каждую строку.',
  },
  agentRunTitle: { en: 'Let {{agent}} run this command?', ru: 'Разрешить {{agent}} выполнить эту команду?' },
  agentRunHintAlways: {
    en: 'It runs with your rights. “Always” stops asking for this agent in this project.',
    ru: 'Она выполнится с вашими правами. «Всегда» отключит вопросы для этого агента в этом проекте.',
  },
  agentRunCommand: { en: 'Command: {{command}}', ru: 'Команда: {{command}}' },
  agentRunCwd: { en: 'Folder: {{cwd}}', ru: 'Папка: {{cwd}}' },
  agentRunOutput: { en: 'Receives the terminal output: {{value}}', ru: 'Получает вывод терминала: {{value}}' },
  agentRunYes: { en: 'yes', ru: 'да' },
  agentRunNo: { en: 'no', ru: 'нет' },
  agentRunCapabilities: { en: 'It can:', ru: 'Он может:' },
  agentRunCap: {
    'read-files': { en: 'read files', ru: 'читать файлы' },
    'write-files': { en: 'change files', ru: 'изменять файлы' },
    'run-commands': { en: 'run commands', ru: 'выполнять команды' },
    network: { en: 'use the network', ru: 'обращаться к сети' },
  },
  agentRunConfirm: { en: 'Run', ru: 'Выполнить' },
  agentRunAlways: { en: 'Always run', ru: 'Всегда выполнять' },
  programMissing: {
    en: 'There is no program {{command}}. Check the terminal profile in the settings.',
    ru: 'Программы {{command}} нет. Проверьте профиль терминала в настройках.',
  },
  launchExpired: {
    en: 'This prepared run was used already or has expired. Start it anew.',
    ru: 'Этот подготовленный запуск уже использован или устарел. Запустите его заново.',
  },
} satisfies Messages;
