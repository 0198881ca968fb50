/*
 * Words the refusals about when a plugin starts and about the work it declares for the background
 * and for agents. The event texts go from the form of the list, through a single event, to what
 * that event points at. References are covered in both directions: an event may name something
 * undeclared, and a declaration may have no event that starts the plugin for it. The later groups
 * mostly repeat one pattern, with a text for a wrong list, too many entries, a bad entry and a
 * duplicate.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * In the texts about undeclared names {{value}} is the event as a whole and {{id}} the thing it
 * names, so swapping them would still compile but mislead the reader. The key that ends in
 * `Schedule` speaks of a background task, the same thing the `backgroundTask` keys describe.
 * {{target}} stands after a colon in Russian, so that the words filled in need no case ending. A
 * pattern too complex to be checked has its own text, apart from one that reaches files without
 * the capability, because the plugin's author has to change different things. {{max}} is itself
 * still allowed.
 */
export const activation = {
  manifestActivationEventsRequired: {
    en: '"activationEvents" must name at least one event that starts the plugin',
    ru: 'В «activationEvents» должно быть хотя бы одно событие, которое запускает плагин',
  },
  manifestActivationEventsArray: {
    en: '"activationEvents" must be a list of at most {{max}} events',
    ru: 'Поле «activationEvents» должно быть списком событий длиной не более {{max}}',
  },
  manifestActivationEvent: {
    en: '"{{value}}" in "activationEvents" is not an event. The known kinds are: {{known}}',
    ru: '«{{value}}» в «activationEvents» не является событием. Известные виды: {{known}}',
  },
  manifestActivationEventDuplicate: {
    en: 'The event "{{value}}" stands twice in "activationEvents"',
    ru: 'Событие «{{value}}» указано в «activationEvents» дважды',
  },
  manifestActivationEventUnknownCommand: {
    en: 'The event "{{value}}" names an undeclared command "{{id}}"',
    ru: 'Событие «{{value}}» ссылается на необъявленную команду «{{id}}»',
  },
  manifestActivationEventUnknownView: {
    en: 'The event "{{value}}" names an undeclared view "{{id}}"',
    ru: 'Событие «{{value}}» ссылается на необъявленное представление «{{id}}»',
  },
  manifestActivationEventUnknownService: {
    en: 'The event "{{value}}" names a service "{{id}}" that the plugin does not provide',
    ru: 'Событие «{{value}}» ссылается на службу «{{id}}», которую плагин не предоставляет',
  },
  manifestActivationEventUnknownSchedule: {
    en: 'The event "{{value}}" names an undeclared background task "{{id}}"',
    ru: 'Событие «{{value}}» ссылается на необъявленную фоновую задачу «{{id}}»',
  },
  manifestActivationEventUnknownFence: {
    en: 'The event "{{value}}" names a Markdown fence "{{id}}" that the plugin does not claim',
    ru: 'Событие «{{value}}» ссылается на необъявленный язык блока кода Markdown «{{id}}»',
  },
  manifestActivationEventUnknownAgent: {
    en: 'The event "{{value}}" names an undeclared agent contribution "{{id}}"',
    ru: 'Событие «{{value}}» ссылается на необъявленное дополнение для агентов «{{id}}»',
  },
  manifestActivationEventUnknownAdvisor: {
    en: 'The event "{{value}}" names an undeclared terminal advisor "{{id}}"',
    ru: 'Событие «{{value}}» ссылается на необъявленного советника терминала «{{id}}»',
  },
  manifestActivationEventScope: {
    en: 'The event "{{value}}" looks at files that the plugin may not read: it needs the capability "files" or "files-workspace"',
    ru: 'Событие «{{value}}» зависит от файлов, которые плагин не вправе читать: нужно разрешение «files» или «files-workspace»',
  },
  manifestActivationEventScopeUnprovable: {
    en: 'The pattern of the event "{{value}}" is too complex to be checked',
    ru: 'Шаблон события «{{value}}» слишком сложен для проверки',
  },
  manifestActivationTargetUnreachable: {
    en: 'No event in "activationEvents" starts the plugin for its {{target}}',
    ru: 'В «activationEvents» нет события, которое запускает плагин для этого объявления: {{target}}',
  },

  backgroundTasksArray: {
    en: '"contributes.backgroundTasks" must be a list',
    ru: 'Поле «contributes.backgroundTasks» должно быть списком',
  },
  backgroundTasksLimit: {
    en: 'A plugin may declare at most {{max}} background tasks',
    ru: 'Число фоновых задач в плагине не может быть больше {{max}}',
  },
  backgroundTaskField: {
    en: 'The background task "{{id}}" has an invalid or unknown field: {{field}}',
    ru: 'У фоновой задачи «{{id}}» неверное или неизвестное поле: {{field}}',
  },
  backgroundTaskDuplicate: {
    en: 'The background task "{{id}}" is declared twice',
    ru: 'Фоновая задача «{{id}}» объявлена дважды',
  },
  agentContributionsArray: {
    en: '"contributes.agentContributions" must be a list',
    ru: 'Поле «contributes.agentContributions» должно быть списком',
  },
  agentContributionsLimit: {
    en: 'A plugin may declare at most {{max}} agent contributions',
    ru: 'Число дополнений для агентов в плагине не может быть больше {{max}}',
  },
  agentContributionField: {
    en: 'The agent contribution "{{id}}" has an invalid or unknown field: {{field}}',
    ru: 'У дополнения для агентов «{{id}}» неверное или неизвестное поле: {{field}}',
  },
  agentContributionDuplicate: {
    en: 'The agent contribution "{{id}}" is declared twice',
    ru: 'Дополнение для агентов «{{id}}» объявлено дважды',
  },
  agentRequirementsArray: {
    en: '"contributes.agentRequirements" must be a list',
    ru: 'Поле «contributes.agentRequirements» должно быть списком',
  },
  agentRequirementsLimit: {
    en: 'A plugin may declare at most {{max}} agent requirements',
    ru: 'Число требований к агентам в плагине не может быть больше {{max}}',
  },
  agentRequirement: {
    en: 'The agent requirement "{{id}}" needs a valid "id", "kind" and "providers", and a "selection" that fits its kind',
    ru: 'Требованию к агентам «{{id}}» нужны допустимые «id», «kind» и «providers» и подходящее к его виду «selection»',
  },
  agentRequirementDuplicate: {
    en: 'The agent requirement "{{id}}" is declared twice',
    ru: 'Требование к агентам «{{id}}» объявлено дважды',
  },
  agentTaskAccess: {
    en: '"agentTaskAccess" needs a known "scope" and a list of known "operations" without repeats',
    ru: 'В «agentTaskAccess» нужны известный «scope» и список известных «operations» без повторов',
  },
} satisfies Messages;
