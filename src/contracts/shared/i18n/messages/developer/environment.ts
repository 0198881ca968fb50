import type { Messages } from '../../catalogue.ts';

/** A project's toolchains in the status bar and its pickers. */
export const environment = {
  status: {
    compact: { en: 'Toolchains', ru: 'Среды' },
    none: { en: '{{language}}: not selected', ru: '{{language}}: не выбрано' },
    title: {
      en: 'Used for this project’s terminals, runs and debugging',
      ru: 'Для терминалов, запусков и отладки этого проекта',
    },
  },
  degraded: {
    'probe-failed': { en: 'It did not tell its version', ru: 'Не удалось узнать версию' },
    'probe-timeout': { en: 'It did not tell its version in time', ru: 'Версия не получена вовремя' },
    'unsupported-version': { en: 'This version is not supported', ru: 'Эта версия не поддерживается' },
    'stale-binding': { en: 'The selected one is no longer there', ru: 'Выбранной среды больше нет' },
    'missing-runtime': { en: 'None is installed', ru: 'Среда не установлена' },
  },
  source: {
    explicit: { en: 'Selected for this project', ru: 'Выбрано для этого проекта' },
    path: { en: 'On the PATH', ru: 'Из PATH' },
    system: { en: 'Installed on this computer', ru: 'Установлено на компьютере' },
    bundled: { en: 'Comes with the language server', ru: 'Поставляется с языковым сервером' },
    'version-manager': { en: 'Version manager', ru: 'Менеджер версий' },
    'project-venv': { en: 'Virtual environment of the project', ru: 'Виртуальное окружение проекта' },
  },
  picker: {
    languages: { en: 'Choose a language', ru: 'Выберите язык' },
    placeholder: { en: 'Choose a toolchain', ru: 'Выберите среду выполнения' },
    clear: { en: 'Clear the selection', ru: 'Сбросить выбор' },
    none: { en: 'No {{language}} was found on this computer', ru: '{{language}} не найден на этом компьютере' },
  },
} satisfies Messages;
