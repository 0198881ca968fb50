/*
 * Words the recording of a program run: starting and stopping it, asking about it, and showing a
 * step with its restored variables.
 */
import type { Messages } from '../catalogue.ts';

export const ideAssist = {
  recordAndRun: { en: 'Record and run', ru: 'Записать и запустить' },
  stopRecording: { en: 'Stop recording', ru: 'Остановить запись' },
  recordedSteps: { en: 'Recorded steps · {{count}}', ru: 'Записано шагов · {{count}}' },
  recordingTruncated: { en: 'limited by the size budget', ru: 'ограничено по размеру' },
  askRecording: { en: 'Ask the recording', ru: 'Спросить о записи' },
  askPrompt: { en: 'Question about the recording', ru: 'Вопрос о записи' },
  variablePrompt: {
    en: 'Variable to watch for its first negative value (optional)',
    ru: 'Переменная, у которой ищем первое отрицательное значение (необязательно)',
  },
  step: { en: 'Step {{index}} · {{path}}:{{line}}', ru: 'Шаг {{index}} · {{path}}:{{line}}' },
  restoredVariables: {
    en: 'Restored variables of the recorded step',
    ru: 'Восстановленные переменные записанного шага',
  },
} satisfies Messages;
