/*
 * Holds the English and Russian wording for choosing a profiler and viewing its profile. The
 * entries cover the choice of tool, loading and its failures, then the views and their columns.
 * Values reach the texts through {{…}} placeholders, whose names must match in both languages.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The keys under reason are quoted because a hyphen can't stand in a bare property name. The
 * constructor entry hides the one that objects inherit, so if it were removed,
 * profiles.constructor would still yield a function instead of undefined. tooLarge gives an
 * inclusive bound in bytes: with a limit of 1000 it reads “at most 1000 bytes”. hotLine brings its
 * own percent sign, so pass the bare number: 12 and “30 ms” give “12% · 30 ms” in English and “12
 * % · 30 ms” in Russian, which puts a space before the sign.
 */
export const profiles = {
  selectTool: { en: 'Select the program for {{tool}}', ru: 'Выберите программу для {{tool}}' },
  pick: { en: 'Profile with', ru: 'Чем профилировать' },
  available: { en: 'Available', ru: 'Доступен' },
  reason: {
    'tool-missing': { en: 'Its tool was not found', ru: 'Его программа не найдена' },
    'runtime-not-selected': {
      en: 'No toolchain is selected for this language',
      ru: 'Для этого языка не выбран набор инструментов',
    },
    'target-unsupported': { en: 'It can’t run this file', ru: 'Он не может запустить этот файл' },
  },

  loading: { en: 'Reading the profile…', ru: 'Чтение профиля…' },
  failed: { en: 'The profile could not be opened.', ru: 'Не удалось открыть профиль.' },
  tooLarge: {
    en: 'A profile must be a file of at most {{limit}} bytes.',
    ru: 'Профиль должен быть файлом не больше {{limit}} байт.',
  },
  nativeArtifact: {
    en: 'The profile is in {{path}}. It takes its own viewer: use “Open profile”.',
    ru: 'Профиль записан в {{path}}. Для него нужна своя программа: команда «Открыть профиль».',
  },
  sourceOutside: {
    en: 'This function’s source is not in the project.',
    ru: 'Исходного кода этой функции нет в проекте.',
  },
  notHeap: { en: 'Only another heap profile can be compared.', ru: 'Сравнить можно только с другим профилем кучи.' },

  flame: { en: 'Flame graph', ru: 'Флейм-граф' },
  heavy: { en: 'Heavy', ru: 'По весу' },
  top: { en: 'Top-down', ru: 'Сверху вниз' },
  bottom: { en: 'Bottom-up', ru: 'Снизу вверх' },
  functions: { en: 'Functions', ru: 'Функции' },
  heap: { en: 'Heap', ru: 'Куча' },
  comparison: { en: 'Comparison', ru: 'Сравнение' },
  compare: { en: 'Compare heap profiles', ru: 'Сравнение профилей кучи' },
  cost: { en: 'What hot lines show', ru: 'Что показывают горячие строки' },
  total: { en: 'Total', ru: 'Всего' },
  self: { en: 'Self', ru: 'Собственное' },
  resetZoom: { en: 'Reset zoom', ru: 'Сбросить масштаб' },
  all: { en: 'all', ru: 'всё' },
  anonymous: { en: '(anonymous)', ru: '(без имени)' },
  zoomHint: { en: 'Click to zoom in. With Shift: open the source.', ru: 'Щелчок приближает. С Shift — открывает код.' },
  cutStacks: {
    en: 'Some stacks have more than {{depth}} calls. They are shown without their middle.',
    ru: 'В некоторых стеках больше {{depth}} вызовов. Они показаны без середины.',
  },
  noSamples: { en: 'The profile has no samples.', ru: 'В профиле нет замеров.' },
  function: { en: 'Function', ru: 'Функция' },
  source: { en: 'Source', ru: 'Исходный код' },
  constructor: { en: 'Constructor', ru: 'Конструктор' },
  count: { en: 'Count', ru: 'Количество' },
  shallow: { en: 'Shallow size', ru: 'Собственный размер' },
  retained: { en: 'Retained size', ru: 'Удерживаемый размер' },
  object: { en: 'Object', ru: 'Объект' },
  retainingPath: { en: 'Retaining path', ru: 'Путь удержания' },
  previous: { en: 'Previous', ru: 'Назад' },
  next: { en: 'Next', ru: 'Вперёд' },
  hotLine: { en: '{{percent}}% · {{cost}}', ru: '{{percent}} % · {{cost}}' },
} satisfies Messages;
