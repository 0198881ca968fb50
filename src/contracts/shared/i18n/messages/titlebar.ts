/*
 * Labels the title bar's main menu and its project menu, including the case without a project.
 */
import type { Messages } from '../catalogue.ts';

export const titlebar = {
  mainMenu: { en: 'Main menu', ru: 'Главное меню' },
  noProject: { en: 'No project', ru: 'Нет проекта' },
  projectActions: { en: 'Project', ru: 'Проект' },
  switchProject: { en: 'Switch project', ru: 'Сменить проект' },
} satisfies Messages;
