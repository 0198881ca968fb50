import type { Messages } from '../catalogue.ts';

/** Installing a theme from an archive, and why it was refused. */
export const themes = {
  chooseArchive: { en: 'Install a theme', ru: 'Установить тему' },
  archives: { en: 'Theme archives', ru: 'Архивы тем' },
  notATheme: {
    en: 'The archive holds no theme: it needs a file "theme.json" with an id, a name and the type dark or light',
    ru: 'В архиве нет темы: нужен файл «theme.json» с id, именем и типом dark или light',
  },
  reserved: { en: 'The theme has the id of a built-in theme', ru: 'У темы такой же id, как у встроенной' },
  tooLarge: { en: 'The archive is too large for a theme', ru: 'Архив слишком велик для темы' },
  unsafe: { en: 'The archive was refused: {{name}} is not safe', ru: 'Архив отклонён: {{name}} небезопасен' },
  unknown: { en: 'There is no such theme', ru: 'Такой темы нет' },
} satisfies Messages;
