/*
 * Explains why a plugin already packed or installed is not admitted, or why an action on it is
 * refused. One part concerns the package itself: its files, signature, manifest, folder and API.
 * Another concerns the plugins taken together, where one may need something that another declares.
 * Many texts end with what the user can do, and that advice differs with the cause, so a key must
 * be chosen by cause and not by how similar the sentences look.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * For a builtin plugin with a foreign or changed file or a bad signature the advice is to install
 * the application again, while `packageUnverifiable` asks to install just the plugin again. A
 * changed set of builtin plugins needs no more than a restart. A folder must bear the plugin's id:
 * a folder `foo` that holds the plugin `bar` is refused. In the graph texts {{plugin}} is the one
 * that needs something and {{reference}} what it needs. If A must wait for B and B for A, neither
 * can start first, and {{cycle}} names them.
 */
export const admission = {
  packageNotInventoried: {
    en: 'This builtin plugin is not in the list that came with the application. Install the application again',
    ru: 'Этого встроенного плагина нет в списке, поставляемом с приложением. Установите приложение заново',
  },
  packageArtifactUnlisted: {
    en: 'The file "{{path}}" does not belong to this builtin plugin. Install the application again',
    ru: 'Файл «{{path}}» не относится к этому встроенному плагину. Установите приложение заново',
  },
  packageArtifactMismatch: {
    en: 'The file "{{path}}" of this builtin plugin has been changed. Install the application again',
    ru: 'Файл «{{path}}» этого встроенного плагина изменён. Установите приложение заново',
  },
  packageSignatureInvalid: {
    en: 'The signature of the builtin plugins is missing or not valid. Install the application again',
    ru: 'Подпись встроенных плагинов отсутствует или недействительна. Установите приложение заново',
  },
  packageUnverifiable: {
    en: "The plugin's files are damaged, or not those that were installed ({{reason}}). Install it again",
    ru: 'Файлы плагина повреждены или отличаются от установленных ({{reason}}). Установите его заново',
  },
  packageManifestUnreadable: {
    en: '"plugin.json" is missing, too large or not a JSON object',
    ru: 'Файл «plugin.json» отсутствует, слишком велик или не содержит объект JSON',
  },
  packageFolderMismatch: {
    en: 'The folder "{{folder}}" holds the plugin "{{id}}"; it must have the same name',
    ru: 'В папке «{{folder}}» лежит плагин «{{id}}»; имя папки должно совпадать с ним',
  },
  packageServiceContractRefused: {
    en: 'A service contract of the plugin is missing or does not match its declaration',
    ru: 'Контракт одной из служб плагина отсутствует или не соответствует объявлению',
  },
  packageSourceUnreadable: {
    en: 'The plugin\'s code in "{{path}}" is missing or is not UTF-8 text',
    ru: 'Код плагина в файле «{{path}}» отсутствует или не является текстом в UTF-8',
  },
  retiredApiBlocked: {
    en: 'The plugin was made for an older plugin API and needs an update',
    ru: 'Плагин создан для устаревшего API плагинов, его нужно обновить',
  },
  builtinApiRequired: {
    en: 'This builtin plugin does not use the current plugin API',
    ru: 'Этот встроенный плагин не использует текущий API плагинов',
  },
  notInstalled: { en: 'The plugin {{id}} is not installed', ru: 'Плагин {{id}} не установлен' },
  builtinRemove: {
    en: 'The plugin {{id}} comes with Vorn. It can be switched off, but not removed.',
    ru: 'Плагин {{id}} входит в Vorn. Его можно выключить, но не удалить.',
  },
  invalidPluginId: { en: '"{{id}}" is not a plugin id', ru: '«{{id}}» не является идентификатором плагина' },
  unsafePath: { en: 'The path "{{path}}" leads out of the plugin', ru: 'Путь «{{path}}» ведёт за пределы плагина' },
  fileTooLarge: { en: 'The file is too large', ru: 'Файл слишком велик' },
  productDeclarationRestartRequired: {
    en: "The application's builtin plugins have changed. Restart it to use plugins again",
    ru: 'Встроенные плагины приложения изменились. Перезапустите его, чтобы снова пользоваться плагинами',
  },
  installationGraphCycle: {
    en: 'These plugins each need another of them to start first: {{cycle}}',
    ru: 'Каждому из этих плагинов нужно, чтобы сначала запустился другой: {{cycle}}',
  },
  installationGraphLimit: {
    en: 'The installed plugins declare more than {{max}} things or references; "{{plugin}}" declares the most',
    ru: 'В установленных плагинах больше {{max}} объявлений или ссылок; больше всего их в «{{plugin}}»',
  },
  installationGraphDangling: {
    en: 'The plugin "{{plugin}}" needs "{{reference}}", which this installation does not have',
    ru: 'Плагину «{{plugin}}» нужен компонент «{{reference}}», которого нет в этой установке',
  },
  installationGraphKind: {
    en: 'The plugin "{{plugin}}" takes "{{reference}}" for "{{expected}}", but it is "{{actual}}"',
    ru: 'Плагин «{{plugin}}» ожидает, что «{{reference}}» — это «{{expected}}», но это «{{actual}}»',
  },
} satisfies Messages;
