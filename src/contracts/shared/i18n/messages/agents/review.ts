import type { Messages } from '../../catalogue.ts';

/** Of the group "dialogs": the question before agents' changes reach the project. */
export const agentReviewQuestions = {
  agentReviewTitle: { en: 'Apply the agent’s changes?', ru: 'Применить изменения агента?' },
  agentReviewMessage: {
    en: '{{plugin}} applies changes to your project. Look at these first: {{count}}',
    ru: '{{plugin}} вносит изменения в ваш проект. Сначала посмотрите на эти: {{count}}',
  },
  agentReviewDetail: {
    en: '{{items}}\n\nChanged texts are applied with them.',
    ru: '{{items}}\n\nВместе с ними применятся изменённые тексты.',
  },
  agentReviewAutomation: {
    en: 'Nobody watched this agent: an automation ran it.',
    ru: 'За этим агентом никто не следил: его запустила автоматизация.',
  },
  agentReviewMore: { en: 'and more: {{count}}', ru: 'и ещё: {{count}}' },
  agentReviewConfirm: { en: 'Apply', ru: 'Применить' },
  agentReviewOpaque: { en: 'not a text', ru: 'не текст' },
  agentReviewCreate: { en: 'new', ru: 'новый' },
  agentReviewDelete: { en: 'deleted', ru: 'удалён' },
  agentReviewRename: { en: 'moved', ru: 'перемещён' },
  agentReviewExecutable: { en: 'can be run, or no longer', ru: 'изменено право на запуск' },
} satisfies Messages;
