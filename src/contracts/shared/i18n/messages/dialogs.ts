/*
 * Gathers the wording of questions put to the person into one flat table. Five groups from the
 * agents and plugins folders are spread in first, and the entries written here follow: plugin
 * installs and updates, app updates, shared buttons, files outside the project, unsaved text,
 * running terminals and the trash. Because the groups are spread and not nested, their keys share
 * one namespace with the local ones. Two notations for values occur: {{name}} is replaced by a
 * text, while single braces hold an ICU plural that selects a word form by number.
 */
import type { Messages } from '../catalogue.ts';
import { agentAccessQuestions } from './agents/access.ts';
import { agentReviewQuestions } from './agents/review.ts';
import { pluginQuestions } from './plugins/consent.ts';
import { pluginScreenQuestions } from './plugins/screens.ts';
import { tunnelQuestions } from './plugins/tunnels.ts';

/**
 * Order decides between equal keys: a later spread replaces an earlier one, and an entry written
 * below replaces both, without a compile error. A spread group that defined cancel, for instance,
 * would lose its wording to the one here, so check the groups before adding a general name. In
 * trashManyMessage, # stands for the number. English needs two forms, Russian four: 21 takes one
 * (“21 объект”), 3 takes few (“3 объекта”), 5 takes many (“5 объектов”), and fractions take other.
 * The file and folder details stay separate partly because their Russian pronouns differ in
 * gender.
 */
export const dialogs = {
  ...agentAccessQuestions,
  ...agentReviewQuestions,
  ...pluginQuestions,
  ...pluginScreenQuestions,
  ...tunnelQuestions,
  installPluginZipTitle: { en: 'Install a plugin from an archive', ru: 'Установить плагин из архива' },
  installPluginFolderTitle: { en: 'Install a plugin from a folder', ru: 'Установить плагин из папки' },
  pluginPackage: { en: 'Plugin package', ru: 'Пакет плагина' },
  pluginUpdateImpactTitle: { en: 'Update the plugin?', ru: 'Обновить плагин?' },
  pluginUpdateImpactMessage: {
    en: 'Updating “{{id}}” has consequences',
    ru: 'У обновления «{{id}}» есть последствия',
  },
  pluginUpdateImpactLoss: { en: '{{consumer}} loses {{id}} ({{kind}})', ru: '{{consumer}} потеряет {{id}} ({{kind}})' },
  pluginUpdateImpactIrreversible: {
    en: 'The data of {{id}} is changed so that the present version can’t read it again',
    ru: 'Данные {{id}} изменятся так, что нынешняя версия больше не сможет их прочитать',
  },
  pluginUpdateImpactUnverified: {
    en: 'The previous update of {{id}} has not proven itself yet',
    ru: 'Предыдущее обновление {{id}} ещё не проверено в работе',
  },
  pluginUpdateImpactHint: { en: 'If you cancel, nothing changes.', ru: 'Если отменить, ничего не изменится.' },
  pluginUpdateImpactConfirm: { en: 'Update', ru: 'Обновить' },
  appReleasePluginHealthTitle: { en: 'Update Vorn?', ru: 'Обновить Vorn?' },
  appReleasePluginHealthMessage: {
    en: 'In version {{version}} some plugins can’t be rolled back',
    ru: 'В версии {{version}} некоторые плагины нельзя будет откатить',
  },
  appReleasePluginHealthDetail: {
    en: 'They were updated lately, and their earlier versions don’t run in the new Vorn. Updating keeps them as they are now.',
    ru: 'Они недавно обновились, а их прежние версии не работают в новом Vorn. После обновления они останутся такими, как сейчас.',
  },
  appReleasePluginHealthConfirm: { en: 'Keep the plugins and update', ru: 'Оставить плагины и обновить' },
  cancel: { en: 'Cancel', ru: 'Отмена' },
  continue: { en: 'Continue', ru: 'Продолжить' },
  save: { en: 'Save', ru: 'Сохранить' },
  dontSave: { en: "Don't save", ru: 'Не сохранять' },
  filter: { en: 'Filter', ru: 'Фильтр' },
  filterEmpty: { en: 'Nothing matches', ru: 'Ничего не найдено' },
  pickPreviousPage: { en: 'Previous page', ru: 'Предыдущая страница' },
  pickNextPage: { en: 'Next page', ru: 'Следующая страница' },
  pickOther: { en: 'Other', ru: 'Другое' },
  choose: { en: 'Choose', ru: 'Выбрать' },
  back: { en: 'Back', ru: 'Назад' },
  fromPlugin: { en: 'Asked by the plugin {{plugin}}', ru: 'Запрос плагина {{plugin}}' },
  externalFileMessage: { en: 'Open a file outside the project?', ru: 'Открыть файл вне проекта?' },
  externalFileTitle: {
    en: 'The file lies outside the opened folders',
    ru: 'Файл лежит вне открытых папок',
  },
  allowOnce: { en: 'Open this file', ru: 'Открыть этот файл' },
  allowAlways: { en: 'Always open such files', ru: 'Всегда открывать такие файлы' },
  unsavedMessage: { en: 'Save the changes to “{{title}}”?', ru: 'Сохранить изменения в «{{title}}»?' },
  unsavedDetail: { en: 'Without saving they are lost.', ru: 'Без сохранения они пропадут.' },
  terminalRunningMessage: { en: 'Close “{{title}}”?', ru: 'Закрыть «{{title}}»?' },
  terminalRunningDetail: {
    en: 'Something still runs in this terminal. It will be ended.',
    ru: 'В этом терминале ещё что-то работает. Оно будет остановлено.',
  },
  terminalRunningClose: { en: 'Close terminal', ru: 'Закрыть терминал' },
  trashMessage: { en: 'Move “{{name}}” to the trash?', ru: 'Переместить «{{name}}» в корзину?' },
  trashManyMessage: {
    en: 'Move {count, plural, one {# item} other {# items}} to the trash?',
    ru: 'Переместить в корзину {count, plural, one {# объект} few {# объекта} many {# объектов} other {# объекта}}?',
  },
  trashFileDetail: { en: 'You can restore it from the trash.', ru: 'Из корзины его можно вернуть.' },
  trashFolderDetail: {
    en: 'Everything in it goes along. You can restore it from the trash.',
    ru: 'Вместе со всем содержимым. Из корзины её можно вернуть.',
  },
  trashDirtyDetail: {
    en: 'It is open with unsaved changes. They will be lost.',
    ru: 'Открыт документ с несохранёнными изменениями. Они пропадут.',
  },
  moveToTrash: { en: 'Move to trash', ru: 'Переместить в корзину' },
} satisfies Messages;
