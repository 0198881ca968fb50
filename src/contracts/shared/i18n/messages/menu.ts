/*
 * Holds the English and Russian labels for entries about the application, profiling, searching a
 * file and running tests, as plain data with fixed text and no values to fill in.
 */
import type { Messages } from '../catalogue.ts';

/**
 * `satisfies` checks the object against Messages but keeps its exact keys in the type, so renaming
 * a key breaks typed uses of it at compile time.
 */
export const menu = {
  selectPySpy: { en: 'Select py-spy', ru: 'Выбрать py-spy' },
  about: { en: 'About Vorn', ru: 'О программе Vorn' },
  codeSubmenu: { en: 'Code', ru: 'Код' },
  findInFile: { en: 'Find in file', ru: 'Найти в файле' },
  runTestsInFile: { en: 'Run tests in file', ru: 'Запустить тесты в файле' },
  runTestAtCursor: { en: 'Run test at cursor', ru: 'Запустить тест под курсором' },
  debugTestAtCursor: { en: 'Debug test at cursor', ru: 'Отладить тест под курсором' },
} satisfies Messages;
