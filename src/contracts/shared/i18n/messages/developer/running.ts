import type { Messages } from '../../catalogue.ts';

/** The list of what runs for the person. */
export const running = {
  title: { en: 'Running', ru: 'Запущено' },
  empty: { en: 'Nothing is running', ru: 'Ничего не запущено' },
  stop: { en: 'Stop “{{label}}”', ru: 'Остановить «{{label}}»' },
  restart: { en: 'Restart “{{label}}”', ru: 'Перезапустить «{{label}}»' },
  reveal: { en: 'Show “{{label}}”', ru: 'Показать «{{label}}»' },
  starting: { en: 'Starting', ru: 'Запускается' },
  running: { en: 'Running', ru: 'Выполняется' },
  paused: { en: 'Paused', ru: 'Приостановлено' },
  stopping: { en: 'Stopping', ru: 'Останавливается' },
  exited: { en: 'Ended', ru: 'Завершено' },
  failed: { en: 'Failed', ru: 'Сбой' },
  exitCode: { en: 'Ended with code {{code}}', ru: 'Завершено с кодом {{code}}' },
  runKind: { en: 'Run', ru: 'Запуск' },
  taskKind: { en: 'Task', ru: 'Задача' },
  debugKind: { en: 'Debugging', ru: 'Отладка' },
  testKind: { en: 'Tests', ru: 'Тесты' },
  profileKind: { en: 'Profiling', ru: 'Профилирование' },
} satisfies Messages;
