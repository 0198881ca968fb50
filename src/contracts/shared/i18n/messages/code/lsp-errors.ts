/*
 * Explains why a language server, or a task that depends on one, can't do its work. The texts go
 * from general refusals, through extracting Python code and servers set up by the user, to the
 * servers listed with the application, then to schemas, plugins and ESLint. Those for listed
 * servers narrow step by step: the list itself, one server's entry in it, then a single file or
 * directory. Where the user can act, the text often names the step, such as installing a package
 * or correcting a command. The ESLint texts take no values, so they read the same for any project.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * Some texts already hold part of the value's notation, so the value must come without it.
 * extensionUnconfigured writes the dot itself: "vue" gives ".vue files", while ".vue" would give
 * two dots. schemaTooLarge writes the unit, so limit has to be a number of MiB and not of bytes: 5
 * gives "larger than 5 MiB". The entries on files and directories come in pairs: unsafePath and
 * resourceMissing name a file by its label, unsafeRuntimePath and runtimeMissing speak of a
 * directory and take no label. Only the two for missing items show a path.
 */
export const lspErrors = {
  extensionUnconfigured: {
    en: 'No language server is set up for .{{extension}} files',
    ru: 'Для файлов .{{extension}} не настроен языковой сервер',
  },
  notSupported: { en: '{{id}} does not support {{method}}', ru: '{{id}} не поддерживает {{method}}' },
  projectCode: {
    en: '{{id}} would run code of this project, which is not allowed',
    ru: '{{id}} запустил бы код этого проекта, а это не разрешено',
  },
  extractionNoPython: {
    en: 'Select a Python interpreter under Toolchains in the status bar to extract code.',
    ru: 'Чтобы извлечь код, выберите интерпретатор Python в строке состояния.',
  },
  extractionNoRope: {
    en: 'Extracting needs the Python package “rope”. Install it for {{python}}.',
    ru: 'Для извлечения нужен пакет Python «rope». Установите его для {{python}}.',
  },
  extractionFailed: {
    en: 'The selection could not be extracted: {{reason}}',
    ru: 'Не удалось извлечь выделенное: {{reason}}',
  },
  customNotFound: {
    en: 'The command “{{command}}” of the language server {{id}} was not found. Install it, or correct it in the settings.',
    ru: 'Команда «{{command}}» языкового сервера {{id}} не найдена. Установите её или исправьте в настройках.',
  },
  bundleMissing: {
    en: 'The language server {{id}} does not come with the application: {{path}} does not list it',
    ru: 'Языковой сервер {{id}} не входит в приложение: его нет в {{path}}',
  },
  bundleCorrupt: {
    en: 'The list of language servers can’t be read: {{path}}',
    ru: 'Не удаётся прочитать список языковых серверов: {{path}}',
  },
  bundleFormat: {
    en: 'The list of language servers has an unknown format: {{path}}',
    ru: 'У списка языковых серверов неизвестный формат: {{path}}',
  },
  entryCorrupt: {
    en: 'The description of the language server {{id}} is damaged',
    ru: 'Описание языкового сервера {{id}} повреждено',
  },
  unsafePath: {
    en: 'The file “{{label}}” of the language server {{id}} lies outside its folder',
    ru: 'Файл «{{label}}» языкового сервера {{id}} находится вне его папки',
  },
  unsafeRuntimePath: {
    en: 'A directory of the language server {{id}} lies outside its folder',
    ru: 'Каталог языкового сервера {{id}} находится вне его папки',
  },
  resourceMissing: {
    en: 'The file “{{label}}” of the language server {{id}} is missing: {{path}}',
    ru: 'Нет файла «{{label}}» языкового сервера {{id}}: {{path}}',
  },
  runtimeMissing: {
    en: 'A directory of the language server {{id}} is missing: {{path}}',
    ru: 'Нет каталога языкового сервера {{id}}: {{path}}',
  },
  schemaTooLarge: { en: 'The schema {{url}} is larger than {{limit}} MiB', ru: 'Схема {{url}} больше {{limit}} МиБ' },
  schemaUnsupported: {
    en: 'The schema {{url}} is neither a file nor a web address',
    ru: 'Схема {{url}} — не файл и не веб-адрес',
  },
  pluginNotAllowed: {
    en: 'The plugin {{plugin}} needs the permission to run services',
    ru: 'Плагину {{plugin}} нужно разрешение на запуск служб',
  },
  eslintConfigInvalid: {
    en: 'The project’s ESLint configuration can’t be loaded',
    ru: 'Не удаётся загрузить конфигурацию ESLint проекта',
  },
  eslintConfigMissing: { en: 'The project has no ESLint configuration', ru: 'В проекте нет конфигурации ESLint' },
  eslintConfigOutsideRoot: {
    en: 'ESLint is not run: the file or its configuration lies outside the project',
    ru: 'ESLint не запускается: файл или его конфигурация находится вне проекта',
  },
  eslintLibraryMissing: {
    en: 'ESLint is not installed in the project. Install the project’s dependencies.',
    ru: 'ESLint не установлен в проекте. Установите зависимости проекта.',
  },
  eslintPluginExit: {
    en: 'An ESLint plugin tried to end the language server',
    ru: 'Плагин ESLint попытался завершить языковой сервер',
  },
  eslintPluginMissing: {
    en: 'A plugin that the ESLint configuration names is not installed',
    ru: 'Не установлен плагин, указанный в конфигурации ESLint',
  },
  eslintProbeFailed: {
    en: 'The ESLint configuration does not cover this kind of file',
    ru: 'Конфигурация ESLint не охватывает файлы этого типа',
  },
  eslintValidationFailed: { en: 'ESLint could not check the file', ru: 'ESLint не смог проверить файл' },
} satisfies Messages;
