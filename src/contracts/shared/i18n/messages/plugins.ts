import type { Messages } from '../catalogue.ts';

export const plugins = {
  title: { en: 'Plugins', ru: 'Плагины' },
  dockDisposed: { en: 'The window is closing', ru: 'Окно закрывается' },
  panelDuplicate: { en: 'The panel {{id}} is registered already', ru: 'Панель {{id}} уже зарегистрирована' },
  panelChromeMissing: { en: 'The panel {{id}} has no title or no icon', ru: 'У панели {{id}} нет названия или значка' },
} satisfies Messages;
