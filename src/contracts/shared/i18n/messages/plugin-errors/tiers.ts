/*
 * Holds the refusals, in both languages, for manifest fields and code that a plugin may not have
 * because of its tier or API generation. Some texts reserve a field for builtin plugins, others
 * state a condition that each service, icon or code file has to meet. The object is spread into
 * `pluginErrors`, where a later family with the same key would silently replace an entry, so the
 * shared `worker` prefix helps to keep these keys apart.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The accepted generation, 3, is written into both texts of `workerApiRequired` instead of being
 * passed in, so a change of that number has to be made here too. `workerChromeLimit` speaks of one
 * sum: with a `max` of 8, five panels and four activity actions make 9 and are too many, though
 * neither count exceeds 8 alone. `workerMachineScopeUnsupported` needs `tier`, `id` and `surface`
 * together.
 */
export const tiers = {
  workerApiRequired: {
    en: '"api" must be 3: only plugins of this generation can run',
    ru: 'Поле «api» должно быть равно 3: работают только плагины этого поколения',
  },
  workerHostCodecsUnsupported: {
    en: 'Only a builtin plugin may declare "hostCodecs"',
    ru: 'Объявлять «hostCodecs» может только встроенный плагин',
  },
  workerHostDescriptorsUnsupported: {
    en: 'Only a builtin plugin may declare "hostDescriptors"',
    ru: 'Объявлять «hostDescriptors» может только встроенный плагин',
  },
  workerServiceProvidersUnsupported: {
    en: 'Every service in "services.provides" needs "contracts", and a name that is not reserved',
    ru: 'Каждой службе в «services.provides» нужны «contracts» и незарезервированное имя',
  },
  workerServicesUnsupported: {
    en: 'Every service in "services.requires" needs a "version", a "contractDigest", and a name that is not reserved',
    ru: 'Каждой службе в «services.requires» нужны «version», «contractDigest» и незарезервированное имя',
  },
  workerHomePathsUnsupported: {
    en: 'Only a builtin plugin may declare "readPaths" or "writePaths"',
    ru: 'Объявлять «readPaths» и «writePaths» может только встроенный плагин',
  },
  workerIconUnsupported: {
    en: 'Every "icon" must be the name of an icon from the catalogue',
    ru: 'В каждом поле «icon» должно стоять имя значка из каталога',
  },
  workerChromeLimit: {
    en: 'A plugin may declare at most {{max}} panels and activity actions together',
    ru: 'Общее число панелей и кнопок панели действий в плагине не может быть больше {{max}}',
  },
  workerTerminalLocationsUnsupported: {
    en: 'Only a builtin plugin may declare a terminal location with "remoteText"',
    ru: 'Объявлять расположение терминала с «remoteText» может только встроенный плагин',
  },
  workerMachineScopeUnsupported: {
    en: 'This plugin (tier "{{tier}}") may not keep "{{id}}" of "{{surface}}" for the whole machine',
    ru: 'Этот плагин (уровень «{{tier}}») не может хранить «{{id}}» из «{{surface}}» для всего компьютера',
  },
  workerCapabilityUnsupported: {
    en: 'The capability "{{capability}}" is not available to plugins of the tier "{{tier}}"',
    ru: 'Разрешение «{{capability}}» недоступно плагинам уровня «{{tier}}»',
  },
  workerModuleLinkageUnsupported: {
    en: "The plugin's code must be one file that neither loads other modules nor re-exports from them ({{kind}})",
    ru: 'Код плагина должен быть одним файлом, который не загружает другие модули и ничего из них не реэкспортирует ({{kind}})',
  },
} satisfies Messages;
