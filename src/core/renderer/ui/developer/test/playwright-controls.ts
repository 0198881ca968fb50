/*
 * Builds a collapsible section with three panes, for running tests, recording and opening a trace.
 * A button collects the fields of its mode into options, has them checked and hands them to the
 * test workflow; whatever fails on the way ends in the failure port. The section starts hidden and
 * its texts empty, so the caller has to call refreshLabels before showing it, and again when the
 * language changes.
 */
import {
  isPlaywrightRunOptions,
  type PlaywrightRunOptions,
} from '#contracts/shared/developer/test/playwright-options.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TestWorkflow } from '../../../model/developer/test/contract.ts';
import { element } from '../../kit/element.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';

export interface PlaywrightControlPorts {
  /** The selected Playwright test file. */
  readonly file: () => string | undefined;
  /**
   * Asked for at each click, so a workflow that comes later or is replaced is picked up.
   */
  readonly workflow: () => TestWorkflow | null;
  readonly failure: (error: unknown) => void;
}

export interface PlaywrightControls {
  readonly el: HTMLElement;
  refreshLabels(): void;
}

type Mode = PlaywrightRunOptions['mode'];

/** Playwright's own ways to run: with options, as a listing, the recorder and the trace viewer. */
export function playwrightControls(ports: PlaywrightControlPorts): PlaywrightControls {
  const pane = () => element('div', { class: 'testing-playwright-pane' });
  const panes = { run: pane(), codegen: pane(), trace: pane() };
  const labels: (() => void)[] = [];

  // Adds a labelled input to the end of a pane, so the order of the calls below is the order on
  // screen. A checkbox stands before its text, other inputs after it.
  function field(key: MessageKey, type = 'text', name: keyof typeof panes = 'run'): HTMLInputElement {
    const isCheck = type === 'checkbox';
    const text = element('span', { class: isCheck ? undefined : 'v-label' });
    const input = element('input', { type, class: isCheck ? undefined : 'v-input', spellcheck: false });
    panes[name].append(
      element('label', { class: isCheck ? 'v-check' : 'v-field' }, ...(isCheck ? [input, text] : [text, input])),
    );
    labels.push(() => (text.textContent = input.placeholder = t(key)));
    return input;
  }
  function button(key: MessageKey, act: () => Promise<void>): HTMLElement {
    // The action has to be async: only then does an error thrown while the options are gathered
    // become a rejection that reaches the failure port.
    const made = kitButton({ label: '', onClick: () => void act().catch(ports.failure) });
    labels.push(() => setKitButtonContent(made, { label: t(key) }));
    return made;
  }

  const project = field('tests.playwright.project');
  const grep = field('tests.playwright.grep');
  const headed = field('tests.playwright.headed', 'checkbox');
  const inspector = field('tests.playwright.inspector', 'checkbox');
  const url = field('tests.playwright.url', 'url', 'codegen');
  const trace = field('tests.playwright.tracePath', 'text', 'trace');

  function optionsFor(mode: Mode): PlaywrightRunOptions {
    // The pattern is not trimmed, because spaces at its ends can be part of what is searched for.
    const selection = { project: project.value.trim(), grep: grep.value };
    const fields = {
      run: { ...selection, headed: headed.checked, inspector: inspector.checked },
      list: selection,
      codegen: { url: url.value.trim() },
      trace: { trace: trace.value.trim() },
    }[mode];
    // Empty texts and unticked boxes are left out rather than sent as values. In mode run, '
    // chromium ' as project, no pattern and only headed ticked give { mode: 'run', project:
    // 'chromium', headed: true }.
    const options = { mode, ...Object.fromEntries(Object.entries(fields).filter(([, value]) => value)) };
    // Object.fromEntries loses the exact types, so the shared check both restores them and turns
    // away values that are not allowed.
    if (!isPlaywrightRunOptions(options)) throw new Error(t('tests.playwright.invalid', { mode }));
    return options;
  }
  async function run(mode: Mode): Promise<void> {
    // Both are read at the click; without a selected file or a workflow the person is told to
    // select a file.
    const [file, workflow] = [ports.file(), ports.workflow()];
    if (file === undefined || !workflow) throw new Error(t('tests.playwright.selectFile'));
    await workflow.runFile(file, 'playwright', { playwright: optionsFor(mode) });
  }

  panes.run.append(
    element(
      'div',
      { class: 'testing-playwright-actions' },
      button('tests.playwright.runFile', () => run('run')),
      button('tests.playwright.runAll', async () => ports.workflow()?.runAll(false, optionsFor('run'))),
      button('tests.playwright.list', () => run('list')),
    ),
  );
  panes.codegen.append(button('tests.playwright.record', () => run('codegen')));
  panes.trace.append(button('tests.playwright.openTrace', () => run('trace')));
  return {
    el: element(
      'details',
      { class: 'v-section testing-playwright', hidden: true },
      element('summary', {}, 'Playwright'),
      ...Object.values(panes),
    ),
    refreshLabels: () => labels.forEach((refresh) => refresh()),
  };
}
