/*
 * Draws the buttons and results of a recorded debug run into a host element. Each render empties
 * the host and rebuilds it from the controller's present state and from the optional methods it
 * has. The ask button leads through two dialogs to the controller; a selected step comes last,
 * with its stack and variables.
 */
import type { RecordedDebugStep } from '#contracts/shared/debug/recording.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { promptDialog } from '../../dialogs/prompt-dialog.ts';
import { element } from '../../kit/element.ts';
import type { DebugRecordingController, ReportError } from './contract.ts';
import { action, withFocusKey } from './controls.ts';

async function askRecording(controller: DebugRecordingController): Promise<void> {
  const ok = (): string => t('ideAssist.askRecording');
  const question = await promptDialog(() => t('ideAssist.askPrompt'), { ok });
  if (question === null) return;
  const variable = await promptDialog(() => t('ideAssist.variablePrompt'), { ok, allowEmpty: true });
  // Only a null answer to the first dialog ends the exchange. A null or empty answer to the second
  // becomes undefined, and the question is asked without a variable.
  await controller.ask?.(question, variable || undefined);
}

function stepDetails({ index, filePath, line, stack, variables }: RecordedDebugStep): readonly HTMLElement[] {
  const lines = [
    ...stack.map((frame) => `${frame.name} ${frame.filePath}:${frame.line}`),
    '',
    ...variables.map(({ name, value }) => `${name} = ${value}`),
  ];
  const attributes = {
    class: 'debug-listing',
    role: 'group',
    tabindex: 0,
    'aria-label': t('ideAssist.restoredVariables'),
  };
  return [
    element('strong', {}, t('ideAssist.step', { index, path: filePath, line })),
    element('pre', attributes, lines.join('\n')),
  ];
}

/** Empty without a controller. */
export function renderDebugRecording(
  host: HTMLElement,
  controller: DebugRecordingController | undefined,
  reportError: ReportError,
): void {
  host.replaceChildren();
  if (!controller) return;
  const { available, active, recording, selected } = controller;
  // The key gives both the label and the focus key, which stays the same although each render
  // makes a new button.
  const add = (key: 'recordAndRun' | 'recordStatements' | 'stopRecording' | 'askRecording', run: () => unknown): void =>
    host.append(withFocusKey(action(t(`ideAssist.${key}`), run, reportError, { ai: key === 'askRecording' }), key));
  if (available) add('recordAndRun', () => controller.recordAndRun());
  if (controller.recordStatements) add('recordStatements', controller.recordStatements);
  if (active) add('stopRecording', () => controller.cancel());
  if (recording) {
    const steps = t('ideAssist.recordedSteps', { count: recording.steps.length });
    const hint = recording.truncated ? `${steps} · ${t('ideAssist.recordingTruncated')}` : steps;
    host.append(element('span', { class: 'v-hint' }, hint));
    if (controller.ask) add('askRecording', () => askRecording(controller));
  }
  if (selected) host.append(...stepDetails(selected));
}
