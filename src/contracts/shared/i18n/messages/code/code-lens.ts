/*
 * Labels the actions and the reference count shown above code.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * Russian needs four plural branches where English needs two: 2 gives "2 использования", 5 "5
 * использований".
 */
export const codeLens = {
  run: { en: 'Run', ru: 'Запустить' },
  debug: { en: 'Debug', ru: 'Отладить' },
  runTest: { en: 'Run this test', ru: 'Запустить этот тест' },
  references: {
    en: '{count, plural, one {# reference} other {# references}}',
    ru: '{count, plural, one {# использование} few {# использования} many {# использований} other {# использования}}',
  },
} satisfies Messages;
