/*
 * Draws the test toolbar: labelled buttons to run, rerun and stop, and one that opens a context
 * menu with the other actions. Each rendering builds new action objects from the ports and keeps
 * them per toolbar in a weak map, where the buttons look them up at the click. The buttons are
 * therefore rebuilt only when the primary labels change, while their disabled state is set at each
 * rendering. The menu's actions are built when the menu opens.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TestWorkflow } from '../../../model/developer/test/contract.ts';
import { element } from '../../kit/element.ts';
import type { IconName } from '../../kit/icon.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { showContextMenu } from '../../menus/context-menu.ts';

export interface TestingActionPorts {
  readonly workflow: TestWorkflow;
  readonly running: boolean;
  readonly hasFiles: boolean;
  /**
   * Whether there are rows to collapse or expand. Left out, it follows `hasFiles`.
   */
  readonly hasTree?: boolean;
  readonly hasFailed: boolean;
  readonly continuous: boolean;
  /** Only a file that holds tests. */
  readonly activeFilePath: () => string | undefined;
  /** Tells the person of a failure. */
  readonly run: (action: () => unknown) => void;
  readonly collapse: () => void;
  readonly expand: () => void;
  /**
   * Without it the menu has no such entry at all, rather than a disabled one.
   */
  readonly affected?: (() => unknown) | undefined;
}

interface TestingAction {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  readonly disabled: boolean;
  /** What it waits for while it is off; only the menu shows that. */
  readonly title?: string | undefined;
  readonly run: () => void;
}

/** False while the action can be taken, otherwise why it can't, where somebody is told. */
type Off = MessageKey | boolean;

export function renderTestingActions(toolbar: HTMLElement, ports: TestingActionPorts): void {
  const { workflow, running, hasFiles, hasTree = hasFiles, hasFailed, continuous, affected } = ports;
  // A message key in `off` both disables the action and becomes its translated title. A plain true
  // disables it without a reason, and only false leaves it enabled.
  const action = (id: string, label: string, icon: IconName, off: Off, act: () => unknown): TestingAction => ({
    id,
    label,
    icon,
    disabled: off !== false,
    title: typeof off === 'string' ? t(off) : undefined,
    run: () => ports.run(act),
  });
  const isBusy = running && 'tests.runsNow';
  // A run under way wins over missing files: with both, the reason given is 'tests.runsNow'.
  const cannotStart = isBusy || (!hasFiles && 'tests.noDiscoveredTests');
  const hasNoTree = !hasTree && 'tests.noDiscoveredTests';
  const primary = [
    action('run', t('tests.runAll'), 'play', cannotStart, () => workflow.runAll()),
    action('rerun', t('tests.rerunFailed'), 'restart', running || !hasFailed, () => workflow.rerunFailed()),
    action('stop', t('tests.cancel'), 'stop', !running, () => workflow.stop()),
  ];
  // A function and not a list, so that the active file is asked for when the menu opens, not when
  // the toolbar was last drawn.
  const secondary = (): TestingAction[] => {
    const file = ports.activeFilePath();
    return [
      action('debug', t('tests.debugAll'), 'bug', cannotStart, () => workflow.runAll(true)),
      continuous
        ? action('continuous', t('tests.stopContinuous'), 'zap', false, () => workflow.disableContinuous())
        : action(
            'continuous',
            t('tests.continuous'),
            'zap',
            !file && 'tests.continuousNeedsFile',
            () => file && workflow.enableContinuous(file),
          ),
      action('refresh', t('tests.refresh'), 'refresh', isBusy, () => workflow.refreshDiscovery()),
      action('collapse', t('tests.collapseAll'), 'collapse-all', hasNoTree, ports.collapse),
      action('expand', t('tests.expandAll'), 'expand-all', hasNoTree, ports.expand),
      ...(affected ? [action('affected', t('tests.aiRunAffected'), 'sparkle', cannotStart, affected)] : []),
    ];
  };
  renderTestingToolbar(toolbar, primary, secondary);
}

/** What the buttons of a toolbar do now. They stay in place, so that a change between press and release loses no click. */
const latest = new WeakMap<HTMLElement, { primary: readonly TestingAction[]; secondary: () => TestingAction[] }>();

function renderTestingToolbar(
  toolbar: HTMLElement,
  primary: readonly TestingAction[],
  secondary: () => TestingAction[],
): void {
  const labelsOf = (actions: readonly TestingAction[] = []): string => actions.map(({ label }) => label).join();
  // A toolbar seen for the first time has no entry and gives an empty text, which differs from the
  // joined labels, so its buttons are made. A change of language changes the labels and rebuilds
  // them too.
  if (labelsOf(latest.get(toolbar)?.primary) !== labelsOf(primary)) {
    const buttons = primary.map(({ id, label, icon }, index) =>
      kitButton({
        label,
        icon,
        showLabel: true,
        variant: id === 'run' ? 'primary' : 'default',
        className: `testing-action-${id}`,
        // Finds the action by its place at the time of the click, so a button made long ago still
        // runs the newest closure.
        onClick: () => latest.get(toolbar)?.primary[index]?.run(),
      }),
    );
    const more = kitButton({
      label: t('tests.moreActions'),
      icon: 'more',
      onClick() {
        const { left, bottom } = more.getBoundingClientRect();
        const actions = latest.get(toolbar)?.secondary() ?? [];
        showContextMenu(
          left,
          bottom,
          actions.map(({ label, disabled, title, run }) => ({
            label,
            disabled,
            title,
            action: run,
          })),
        );
      },
    });
    more.setAttribute('aria-haspopup', 'menu');
    toolbar.replaceChildren(...buttons, element('span', { class: 'v-spacer' }), more);
  }
  // Has to follow the comparison above, which needs the labels of the former rendering.
  latest.set(toolbar, { primary, secondary });
  // The primary buttons stand first, so indexes 0 to 2 fit `primary`. The menu button at index 3
  // finds no action there and stays enabled.
  for (const [index, button] of toolbar.querySelectorAll('button').entries())
    button.disabled = primary[index]?.disabled ?? false;
}
