/*
 * Words, in English and Russian, the refusals that concern a plugin's package: its localized
 * texts, engine range, capabilities and paths, and the modules, assets and host files that the
 * manifest names. Many fields have two stages. One entry rejects a badly formed value, and
 * another, ending in "Missing", is for a well-formed path whose file is not in the package.
 * Choosing the right stage matters, since the first sends the reader to the manifest and the
 * second to the package's contents. Paths have two different bases: "readPaths" and "writePaths"
 * start from the home folder, the others lie inside the package.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * A range such as "^1.2.0" takes 1.2.0 and later versions below 2.0.0; text that is no range gets
 * manifestEngineRange, a valid range that leaves out {{product}} gets manifestEngineIncompatible.
 * File types differ by field: .js or .mjs for worker and feature entries, .cjs or .mjs for codecs,
 * .json for descriptors. An empty "featureEntries" breaks its limit of 1 to {{max}}, but the limit
 * for "assets" sets no minimum. A descriptor's "codecId" must name a declared codec, so it can be
 * judged only once the codecs are known. The host lists say "short" and take no {{max}}.
 */
export const packageFiles = {
  manifestLocalizedText: {
    en: '"{{field}}" must be a text, a reference to a translation, or one text for each language with "en" among them',
    ru: 'Поле «{{field}}» должно быть текстом, ссылкой на перевод или набором текстов по языкам, среди которых есть «en»',
  },
  manifestEngines: { en: '"engines" must be an object', ru: 'Поле «engines» должно быть объектом' },
  manifestEngineRange: {
    en: '"{{field}}" is not a range of versions, such as "^1.2.0"',
    ru: 'Поле «{{field}}» не является диапазоном версий вида «^1.2.0»',
  },
  manifestEngineIncompatible: {
    en: 'The plugin needs Vorn {{range}} ("engines.vorn"), and this is {{product}}',
    ru: 'Плагину нужен Vorn {{range}} («engines.vorn»), а установлен {{product}}',
  },
  manifestCapabilities: {
    en: '"{{field}}" must be a list of capabilities, none of them declared twice. The known ones are: {{known}}',
    ru: 'Поле «{{field}}» должно быть списком разрешений, и ни одно нельзя объявить дважды. Известные разрешения: {{known}}',
  },
  manifestReadPaths: {
    en: '"readPaths" must be a list of at most {{max}} paths relative to the home folder',
    ru: 'Поле «readPaths» должно быть списком путей относительно домашней папки длиной не более {{max}}',
  },
  manifestWritePaths: {
    en: '"writePaths" must be a list of at most {{max}} paths relative to the home folder, or objects with "path", "kind" and "scope"',
    ru: 'Поле «writePaths» должно быть списком длиной не более {{max}} из путей относительно домашней папки или объектов с полями «path», «kind» и «scope»',
  },
  manifestDataScope: {
    en: '"dataScope" must be "project" or "machine"',
    ru: 'Поле «dataScope» должно быть «project» или «machine»',
  },
  manifestDataSchema: {
    en: '"{{field}}" is invalid: {{reason}}',
    ru: 'Поле «{{field}}» заполнено неверно: {{reason}}',
  },

  manifestMain: {
    en: '"main" must be the path of a module inside the package',
    ru: 'Поле «main» должно быть путём к модулю внутри пакета',
  },
  manifestMainMissing: {
    en: 'The file that "main" names is not in the package: {{path}}',
    ru: 'В пакете нет файла, указанного в «main»: {{path}}',
  },
  manifestBuild: { en: '"build" must be an object', ru: 'Поле «build» должно быть объектом' },
  manifestBuildPaths: {
    en: '"{{field}}" must be a list of at most {{max}} different paths inside the package',
    ru: 'Поле «{{field}}» должно быть списком разных путей внутри пакета длиной не более {{max}}',
  },
  manifestBuildResourceMissing: {
    en: 'A file that the manifest names ({{kind}}) is not in the package: {{path}}',
    ru: 'В пакете нет файла, указанного в манифесте ({{kind}}): {{path}}',
  },
  workerEntriesArray: {
    en: '"workerEntries" must be a non-empty list',
    ru: 'Поле «workerEntries» должно быть непустым списком',
  },
  workerEntriesLimit: {
    en: '"workerEntries" may name at most {{max}} modules',
    ru: 'Число модулей в «workerEntries» не может быть больше {{max}}',
  },
  workerEntry: {
    en: '"{{name}}" in "workerEntries" must be the path of a .js or .mjs file with a plain name',
    ru: 'Элемент «{{name}}» в «workerEntries» должен быть путём к файлу .js или .mjs с простым именем',
  },
  workerEntryDuplicate: {
    en: '"{{name}}" in "workerEntries" has the name of an earlier module',
    ru: 'Имя модуля «{{name}}» в «workerEntries» уже занято',
  },
  featureEntriesObject: {
    en: '"featureEntries" must be an object that maps ids to modules',
    ru: 'Поле «featureEntries» должно быть объектом, где идентификаторам сопоставлены модули',
  },
  featureEntriesLimit: {
    en: '"featureEntries" must name from 1 to {{max}} modules',
    ru: 'Число модулей в «featureEntries» должно быть от 1 до {{max}}',
  },
  featureEntry: {
    en: '"{{name}}" in "featureEntries" needs a valid id and the path of a .js or .mjs file',
    ru: 'Элементу «{{name}}» в «featureEntries» нужны допустимый идентификатор и путь к файлу .js или .mjs',
  },
  featureEntryDuplicate: {
    en: 'The module "{{name}}" in "featureEntries" is already used',
    ru: 'Модуль «{{name}}» из «featureEntries» уже используется',
  },
  manifestAssets: {
    en: '"assets" must be an object that maps ids to files',
    ru: 'Поле «assets» должно быть объектом, где идентификаторам сопоставлены файлы',
  },
  manifestAssetsLimit: {
    en: '"assets" may name at most {{max}} files',
    ru: 'Число файлов в «assets» не может быть больше {{max}}',
  },
  manifestAssetId: {
    en: '"{{id}}" is not a valid id in "assets"',
    ru: 'Недопустимый идентификатор «{{id}}» в «assets»',
  },
  manifestAssetPath: {
    en: '"{{id}}" in "assets" must be a relative path inside the package',
    ru: 'Значение «{{id}}» в «assets» должно быть относительным путём внутри пакета',
  },

  hostCodecsArray: {
    en: '"hostCodecs" must be a short, non-empty list',
    ru: 'Поле «hostCodecs» должно быть коротким непустым списком',
  },
  hostCodec: {
    en: 'Every entry of "hostCodecs" needs its own "id", its own .cjs or .mjs "entry", and different "operations"',
    ru: 'Каждому элементу «hostCodecs» нужны свой «id», свой файл .cjs или .mjs в «entry» и «operations» без повторов',
  },
  hostCodecMissing: {
    en: 'The file of a host codec is not in the package: {{name}}',
    ru: 'В пакете нет файла кодека: {{name}}',
  },
  hostDescriptorsArray: {
    en: '"hostDescriptors" must be a short, non-empty list',
    ru: 'Поле «hostDescriptors» должно быть коротким непустым списком',
  },
  hostDescriptor: {
    en: 'Every entry of "hostDescriptors" needs its own "id", its own .json "entry", a known "schema" and the "codecId" of a declared codec',
    ru: 'Каждому элементу «hostDescriptors» нужны свой «id», свой файл .json в «entry», известная «schema» и «codecId» объявленного кодека',
  },
  hostDescriptorMissing: {
    en: 'The file of a host descriptor is not in the package: {{name}}',
    ru: 'В пакете нет файла дескриптора: {{name}}',
  },
} satisfies Messages;
