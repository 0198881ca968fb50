import type { Messages } from '../../catalogue.ts';

/** A project's tasks. */
export const tasks = {
  pick: { en: 'Select a task to run', ru: 'Выберите задачу для запуска' },
  pickBuild: { en: 'Select a build task to run', ru: 'Выберите задачу сборки' },
  pickToConfigure: { en: 'Select a task to configure', ru: 'Выберите задачу для настройки' },
  configured: { en: 'Configured', ru: 'Настроенные' },
  detected: { en: 'Detected', ru: 'Найденные' },
  openFile: { en: 'Open tasks.json', ru: 'Открыть tasks.json' },
  none: {
    en: 'This project has no tasks. “Configure task” makes a file for them.',
    ru: 'В этом проекте нет задач. Команда «Настроить задачу» создаст для них файл.',
  },
  noneToBuild: { en: 'No task belongs to the group “build”.', ru: 'Ни одна задача не входит в группу «build».' },
  terminalTitle: { en: 'Task: {{label}}', ru: 'Задача: {{label}}' },
  inputUnsupported: {
    en: 'The task needs the input “{{id}}”, which is not declared as “promptString” or “pickString”.',
    ru: 'Задаче нужен ввод «{{id}}», который не объявлен как «promptString» или «pickString».',
  },
  inputAccept: { en: 'Continue', ru: 'Продолжить' },
  matcherWarning: { en: 'Task “{{label}}”: {{warning}}', ru: 'Задача «{{label}}»: {{warning}}' },
  exited: {
    en: 'The task “{{label}}” ended with the exit code {{code}}',
    ru: 'Задача «{{label}}» завершилась с кодом {{code}}',
  },
  failed: { en: 'The task “{{label}}” did not run: {{reason}}', ru: 'Задача «{{label}}» не выполнена: {{reason}}' },
  configureFailed: {
    en: 'The task “{{label}}” was not added to .vscode/tasks.json: {{reason}}',
    ru: 'Задача «{{label}}» не добавлена в .vscode/tasks.json: {{reason}}',
  },
  afterErrors: {
    title: {
      en: 'The task “{{label}}” failed or reported errors',
      ru: 'Задача «{{label}}» не выполнена или сообщила об ошибках',
    },
    run: { en: 'Start anyway', ru: 'Всё равно запустить' },
    show: { en: 'Show errors', ru: 'Показать ошибки' },
  },
  shell: {
    title: { en: 'Run Task through shell', ru: 'Запуск задачи через оболочку' },
    run: { en: 'Run Task', ru: 'Запустить задачу' },
    command: { en: 'Command: {{command}}', ru: 'Команда: {{command}}' },
    shell: { en: 'Shell: {{shell}}', ru: 'Оболочка: {{shell}}' },
    arguments: { en: 'Shell argv: {{arguments}}', ru: 'Аргументы оболочки: {{arguments}}' },
    cwd: { en: 'Cwd: {{cwd}}', ru: 'Рабочая папка: {{cwd}}' },
    question: { en: 'Allow this exact task in this project?', ru: 'Разрешить именно эту задачу в этом проекте?' },
  },
  warning: {
    'invalid-field': { en: '“{{field}}” is not valid', ru: 'недопустимое значение «{{field}}»' },
    'unknown-field': { en: '“{{field}}” is not known', ru: 'неизвестное поле «{{field}}»' },
    'ignored-field': { en: '“{{field}}” has no effect', ru: 'поле «{{field}}» не действует' },
    'field-too-long': { en: '“{{field}}” is too long', ru: 'поле «{{field}}» слишком длинное' },
    'unknown-input': { en: 'the input “{{field}}” is not declared', ru: 'ввод «{{field}}» не объявлен' },
    'unsupported-input-type': {
      en: 'the input “{{field}}” can’t be asked for',
      ru: 'ввод «{{field}}» нельзя запросить',
    },
  },
  reason: {
    task_unknown: { en: 'the project has no task of that name.', ru: 'в проекте нет задачи с таким именем.' },
    task_dependency_cycle: { en: 'its dependencies form a circle.', ru: 'её зависимости образуют цикл.' },
    task_dependency_unknown: {
      en: 'it depends on a task that the project does not have.',
      ru: 'она зависит от задачи, которой нет в проекте.',
    },
    task_dependency_failed: {
      en: 'a task that it depends on failed.',
      ru: 'не выполнена задача, от которой она зависит.',
    },
    task_definition_invalid: { en: 'its definition is not valid.', ru: 'её описание содержит ошибку.' },
    task_workspace_unavailable: { en: 'its folder is not open.', ru: 'её папка не открыта.' },
    task_plan_stale: { en: 'it changed meanwhile. Run it again.', ru: 'она успела измениться. Запустите её снова.' },
    task_input_missing: { en: 'one of its inputs has no value.', ru: 'один из её вводов не получил значения.' },
    task_variable_unsupported: {
      en: 'it uses a variable that is not supported.',
      ru: 'в ней используется неподдерживаемая переменная.',
    },
    task_file_unavailable: {
      en: 'it needs a file of this folder in the active editor.',
      ru: 'ей нужен файл из этой папки в активном редакторе.',
    },
    task_cwd_invalid: {
      en: 'its working directory is missing or lies outside the project.',
      ru: 'её рабочая папка не существует или находится вне проекта.',
    },
    task_command_missing: { en: 'its program was not found.', ru: 'её программа не найдена.' },
    task_shell_unavailable: { en: 'its shell was not found.', ru: 'её оболочка не найдена.' },
    task_argument_unsafe: {
      en: 'an argument holds characters that its program can’t be given safely.',
      ru: 'аргумент содержит символы, которые нельзя безопасно передать программе.',
    },
    task_start_failed: { en: 'it could not be started.', ru: 'её не удалось запустить.' },
    stop_failed: { en: 'it could not be stopped.', ru: 'её не удалось остановить.' },
    task_configuration_stale: { en: 'the tasks changed meanwhile.', ru: 'задачи успели измениться.' },
    task_configuration_invalid: {
      en: 'that file can’t be read. Mend it first.',
      ru: 'файл не читается. Сначала исправьте его.',
    },
    task_configuration_too_large: { en: 'the file would be too large.', ru: 'файл стал бы слишком большим.' },
  },
} satisfies Messages;
