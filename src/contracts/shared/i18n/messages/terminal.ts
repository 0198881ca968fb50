import type { Messages } from '../catalogue.ts';

export const terminal = {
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
