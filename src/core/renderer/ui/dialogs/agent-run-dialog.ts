import type { terminal } from '#contracts/shared/i18n/messages/developer/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { chooseDialog } from './choose-dialog.ts';

/** What an agent wants to run in the terminal. */
export interface AgentRunPlan {
  /** The agent's name. */
  readonly title: string;
  readonly command: string;
  readonly cwd: string;
  /** Whether the run receives the terminal's output. */
  readonly sendsOutput: boolean;
  readonly capabilities: readonly (keyof typeof terminal.agentRunCap)[];
}

/** Whether an agent may run a command: this once, always, or not. */
export function confirmAgentRunDialog(plan: AgentRunPlan): Promise<'run' | 'always' | 'cancel'> {
  const details = [
    t('terminal.agentRunCommand', { command: plan.command }),
    t('terminal.agentRunCwd', { cwd: plan.cwd }),
    t('terminal.agentRunOutput', { value: t(plan.sendsOutput ? 'terminal.agentRunYes' : 'terminal.agentRunNo') }),
    t('terminal.agentRunCapabilities'),
    ...plan.capabilities.map((capability) => `  · ${t(`terminal.agentRunCap.${capability}`)}`),
  ].join('\n');
  return chooseDialog<'run' | 'always' | 'cancel'>(() => t('terminal.agentRunTitle', { agent: plan.title }), {
    hint: () => t('terminal.agentRunHintAlways'),
    details,
    options: [
      { id: 'run', label: () => t('terminal.agentRunConfirm'), danger: true, primary: true },
      { id: 'always', label: () => t('terminal.agentRunAlways') },
    ],
    dismissId: 'cancel',
  });
}
