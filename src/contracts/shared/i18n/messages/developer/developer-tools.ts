import type { Messages } from '../../catalogue.ts';

/** What to do about a debug adapter or a browser that is not there. */
export const developerTools = {
  debugpyMissing: {
    en: 'debugpy was not found. Install it with “python3 -m pip install debugpy”, or select a Python that has it in the status bar.',
    ru: 'debugpy не найден. Установите его командой «python3 -m pip install debugpy» или выберите в строке состояния Python, в котором он есть.',
  },
  delveMissing: {
    en: 'Delve was not found. Install it with “go install github.com/go-delve/delve/cmd/dlv@latest”, and put “dlv” on the PATH.',
    ru: 'Delve не найден. Установите его командой «go install github.com/go-delve/delve/cmd/dlv@latest» и добавьте «dlv» в PATH.',
  },
  adapterMissing: {
    en: 'The debug adapter “{{label}}” was not found. Put “{{command}}” on the PATH, or add an adapter of your own to “debugAdapters” in the settings file.',
    ru: 'Адаптер отладки «{{label}}» не найден. Добавьте «{{command}}» в PATH или опишите свой адаптер в «debugAdapters» в файле настроек.',
  },
  browserMissing: {
    en: 'No browser was found for this launch: {{browser}}.',
    ru: 'Не найден браузер для этого запуска: {{browser}}.',
  },
  browserUnsupported: {
    en: 'This browser can’t be debugged here ({{reason}}).',
    ru: 'Отладка в этом браузере здесь недоступна ({{reason}}).',
  },
} satisfies Messages;
