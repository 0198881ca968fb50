/*
 * Holds the English and Russian refusals for two manifest lists, "contributes.terminalAdvisors"
 * and "contributes.terminalLocations". The object is spread into `pluginErrors`, so its keys end
 * up beside those of the other families. Each text is a template whose double-braced names are
 * filled in with the details of the refused entry.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * Keep the placeholder names the same in both languages, since one set of values has to fit either
 * text; `terminalAdvisorPriority` takes `id`, `min` and `max`. An advisor is named by `id`, a
 * location by `scheme`. The advisor text asks for a non-empty list, while the one for locations
 * asks only for a list.
 */
export const terminals = {
  terminalAdvisors: {
    en: '"contributes.terminalAdvisors" must be a non-empty list',
    ru: 'Поле «contributes.terminalAdvisors» должно быть непустым списком',
  },
  terminalAdvisorsLimit: {
    en: 'A plugin may declare at most {{max}} terminal advisors',
    ru: 'Число советников терминала в плагине не может быть больше {{max}}',
  },
  terminalAdvisor: {
    en: 'The terminal advisor "{{id}}" must be an object with a valid "id" and at most "scope" and "priority"',
    ru: 'Советник терминала «{{id}}» должен быть объектом с допустимым «id»; кроме него возможны только «scope» и «priority»',
  },
  terminalAdvisorDuplicate: {
    en: 'The terminal advisor "{{id}}" is declared twice',
    ru: 'Советник терминала «{{id}}» объявлен дважды',
  },
  terminalAdvisorScope: {
    en: 'The "scope" of the terminal advisor "{{id}}" must be "workspace" or "window"',
    ru: 'Поле «scope» советника терминала «{{id}}» должно быть «workspace» или «window»',
  },
  terminalAdvisorPriority: {
    en: 'The "priority" of the terminal advisor "{{id}}" must be a whole number from {{min}} to {{max}}',
    ru: 'Поле «priority» советника терминала «{{id}}» должно быть целым числом от {{min}} до {{max}}',
  },

  terminalLocationsArray: {
    en: '"contributes.terminalLocations" must be a list',
    ru: 'Поле «contributes.terminalLocations» должно быть списком',
  },
  terminalLocationsLimit: {
    en: 'A plugin may declare at most {{max}} terminal locations',
    ru: 'Число расположений терминала в плагине не может быть больше {{max}}',
  },
  terminalLocation: {
    en: 'The terminal location "{{scheme}}" is invalid: {{reason}}',
    ru: 'Расположение терминала «{{scheme}}» объявлено неверно: {{reason}}',
  },
  terminalLocationDuplicate: {
    en: 'The terminal location "{{scheme}}" is declared twice',
    ru: 'Расположение терминала «{{scheme}}» объявлено дважды',
  },
} satisfies Messages;
