import type { Messages } from '../../catalogue.ts';

/** Running programs without the debugger. */
export const run = {
  terminalTitle: { en: 'Run: {{label}}', ru: 'Запуск: {{label}}' },
  stopHint: { en: 'Stop the run', ru: 'Остановить запуск' },
  rerunHint: { en: 'Run again', ru: 'Запустить снова' },
  status: {
    starting: { en: 'Starting…', ru: 'Запускается…' },
    running: { en: 'Running {{label}}', ru: 'Выполняется {{label}}' },
    cancelled: { en: 'Run cancelled', ru: 'Запуск отменён' },
    failed: { en: 'Run failed', ru: 'Запуск не удался' },
    exited: { en: 'Run ended with code {{code}}', ru: 'Запуск завершён с кодом {{code}}' },
  },
  pickConfiguration: { en: 'Select a configuration to run', ru: 'Выберите конфигурацию для запуска' },
  pickScript: { en: 'Select a script to run', ru: 'Выберите скрипт для запуска' },
  pickPhpMode: { en: 'How to run this PHP file', ru: 'Как запустить этот файл PHP' },
  phpFile: { en: 'As a script', ru: 'Как скрипт' },
  phpServer: { en: 'Start PHP’s web server', ru: 'Запустить веб-сервер PHP' },
  noConfigurations: {
    en: 'Nothing to run: neither {{file}} nor a launch file names a program.',
    ru: 'Запускать нечего: ни в {{file}}, ни в файле запуска не указана программа.',
  },
  futureSchema: {
    en: '{{file}} was written for a newer version of Vorn (format {{version}}).',
    ru: 'Файл {{file}} создан для более новой версии Vorn (формат {{version}}).',
  },
  noScripts: { en: 'This project has no npm scripts.', ru: 'В этом проекте нет скриптов npm.' },
  fileProblem: { en: '{{file}}: {{reason}}', ru: '{{file}}: {{reason}}' },
  fileFault: {
    'workspace-unavailable': { en: 'the folder is not open.', ru: 'папка не открыта.' },
    'too-large': { en: 'the file is too large.', ru: 'файл слишком большой.' },
    unauthorized: {
      en: 'the file can’t be read, or lies outside the project.',
      ru: 'файл не читается или находится вне проекта.',
    },
    'malformed-json': { en: 'the file is not valid JSON.', ru: 'файл не является корректным JSON.' },
    schema: {
      en: 'a field is missing, unknown or has a wrong value.',
      ru: 'поле отсутствует, неизвестно или имеет неверное значение.',
    },
    'unsupported-version': { en: 'only version 2.0.0 can be read.', ru: 'поддерживается только версия 2.0.0.' },
    'unlabelled-task': {
      en: 'a task without a usable label is left out.',
      ru: 'задача без подходящего имени пропущена.',
    },
    'duplicate-label': {
      en: 'of several tasks with one label only the first is listed.',
      ru: 'из задач с одинаковым именем показана только первая.',
    },
    'too-many-tasks': { en: 'it has more tasks than can be listed.', ru: 'задач больше, чем можно показать.' },
    malformed: {
      en: 'this or a workspace package’s manifest is not valid.',
      ru: 'этот манифест или манифест одного из пакетов содержит ошибку.',
    },
    limits: {
      en: 'a name can’t be used, or there are too many packages or scripts.',
      ru: 'имя недопустимо, либо пакетов или скриптов слишком много.',
    },
    'unsupported-pattern': {
      en: 'a workspace pattern must be a folder, or end with one “/*”.',
      ru: 'шаблон в workspaces должен быть папкой или оканчиваться одним «/*».',
    },
    traversal: {
      en: 'a workspace pattern must be a plain path inside the project, without “./” or “../”.',
      ru: 'шаблон в workspaces должен быть простым путём внутри проекта, без «./» и «../».',
    },
    duplicate: { en: 'two packages share a name or a folder.', ru: 'у двух пакетов совпадает имя или папка.' },
    VORN_ENV_FILE_MISSING: { en: 'the file does not exist.', ru: 'файл не существует.' },
    VORN_ENV_FILE_TOO_LARGE: { en: 'the file is too large.', ru: 'файл слишком большой.' },
    VORN_ENV_FILE_UNAUTHORIZED: {
      en: 'the file can’t be read, or lies outside the project.',
      ru: 'файл не читается или находится вне проекта.',
    },
    VORN_ENV_FILE_INVALID: {
      en: 'its variables can’t be read; each line must be NAME=value.',
      ru: 'переменные не читаются; каждая строка должна иметь вид ИМЯ=значение.',
    },
  },
  notSelected: { en: 'Select a toolchain for {{toolchain}} first.', ru: 'Сначала выберите инструменты {{toolchain}}.' },
  failure: {
    run_cancelled: { en: 'The run was cancelled.', ru: 'Запуск отменён.' },
    run_start_failed: { en: 'The program could not be started.', ru: 'Не удалось запустить программу.' },
    run_cleanup_failed: { en: 'The program could not be stopped.', ru: 'Не удалось остановить программу.' },
    run_nonzero_exit: { en: 'The program ended with code {{code}}.', ru: 'Программа завершилась с кодом {{code}}.' },
    run_configuration_stale: {
      en: 'What you chose to run has changed since. Choose it again.',
      ru: 'Выбранная конфигурация успела измениться. Выберите её снова.',
    },
    run_configuration_invalid: {
      en: 'What you chose to run is missing or not valid.',
      ru: 'Выбранная конфигурация отсутствует или содержит ошибку.',
    },
    run_cwd_missing: {
      en: 'The configuration’s working directory is missing or lies outside the project.',
      ru: 'Рабочая папка конфигурации не существует или находится вне проекта.',
    },
    run_command_missing: {
      en: 'The configuration’s program was not found.',
      ru: 'Программа из конфигурации не найдена.',
    },
    environment_stale_binding: {
      en: 'The selected toolchain has changed. Check the selection and start the run anew.',
      ru: 'Выбранные инструменты изменились. Проверьте выбор и начните запуск заново.',
    },
    'npm-launcher-missing': {
      en: 'No npm lies beside the selected Node.js.',
      ru: 'Рядом с выбранным Node.js нет npm.',
    },
    'no-active-file': {
      en: 'Open a file of the project to run it.',
      ru: 'Откройте файл проекта, чтобы запустить его.',
    },
    'unsupported-extension': { en: 'Files of this type can’t be run.', ru: 'Файлы этого типа нельзя запустить.' },
    'go-module-missing': {
      en: 'No go.mod lies in this file’s folder or above it.',
      ru: 'Ни в папке этого файла, ни выше нет go.mod.',
    },
    'ts-runner-missing': {
      en: 'Install tsx or ts-node in the project to run this file.',
      ru: 'Чтобы запустить этот файл, установите в проект tsx или ts-node.',
    },
    'csharp-script-unsupported': { en: 'C# scripts can’t be run.', ru: 'Скрипты C# нельзя запустить.' },
    'dotnet-project-missing': {
      en: 'No .csproj lies in this file’s folder or above it.',
      ru: 'Ни в папке этого файла, ни выше нет .csproj.',
    },
    'dotnet-project-ambiguous': {
      en: 'One folder holds several projects or solutions. Name one in a run configuration.',
      ru: 'В одной папке несколько проектов или решений. Укажите нужный в конфигурации запуска.',
    },
    'dotnet-project-not-executable': {
      en: 'This project builds no program, and no solution names exactly one that does.',
      ru: 'Этот проект не собирает программу, а в решении нет ровно одного исполняемого проекта.',
    },
    'cpp-build-system-missing': {
      en: 'No CMakeLists.txt or compile_commands.json tells which program this file belongs to.',
      ru: 'Нет CMakeLists.txt или compile_commands.json, где указана программа этого файла.',
    },
    'cpp-build-missing': {
      en: 'Configure the CMake project first, in “build” or with a preset.',
      ru: 'Сначала настройте проект CMake в папке «build» или с помощью пресета.',
    },
    'cpp-file-api-missing': {
      en: 'CMake has not described its targets. Create the empty file build/.cmake/api/v1/query/codemodel-v2, then configure again.',
      ru: 'CMake не описал свои цели. Создайте пустой файл build/.cmake/api/v1/query/codemodel-v2 и настройте проект заново.',
    },
    'cpp-target-missing': {
      en: 'No program of the project is built from this file.',
      ru: 'Из этого файла не собирается ни одна программа проекта.',
    },
    'cpp-target-ambiguous': {
      en: 'Several programs are built from this file. Name one in a run configuration.',
      ru: 'Из этого файла собирается несколько программ. Укажите нужную в конфигурации запуска.',
    },
    'cpp-binary-missing': { en: 'Build the program first.', ru: 'Сначала соберите программу.' },
    'php-docroot-missing': {
      en: 'No index.php tells where this site begins.',
      ru: 'Нет index.php, указывающего на корень сайта.',
    },
    'java-project-not-runnable': {
      en: 'The build file names no main class for Gradle’s application plugin or Maven’s exec plugin.',
      ru: 'В файле сборки не указан главный класс для плагина application (Gradle) или exec (Maven).',
    },
    'gradle-missing': {
      en: 'Neither a Gradle wrapper that can be run nor Gradle was found.',
      ru: 'Не найдены ни исполняемая обёртка Gradle, ни Gradle.',
    },
    'maven-missing': {
      en: 'Neither a Maven wrapper that can be run nor Maven was found.',
      ru: 'Не найдены ни исполняемая обёртка Maven, ни Maven.',
    },
    'kotlin-build-tool-required': {
      en: 'A Kotlin file that is no script needs a Gradle or Maven project.',
      ru: 'Для файла Kotlin, не являющегося скриптом, нужен проект Gradle или Maven.',
    },
    'kotlin-runner-missing': { en: 'kotlinc was not found.', ru: 'kotlinc не найден.' },
    'java-main-missing': { en: 'This file has no main method.', ru: 'В этом файле нет метода main.' },
    'java-jdk-required': {
      en: 'The selected Java has no compiler. Select a JDK.',
      ru: 'В выбранной Java нет компилятора. Выберите JDK.',
    },
  },
} satisfies Messages;
