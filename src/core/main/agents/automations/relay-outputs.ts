/*
 * Builds the output ports that delivery uses, by turning calls for trackers, knowledge and
 * availability into relay invocations in the elected window. These go through one helper, which
 * elects the window anew on each call, hands its check to the relay and accepts just a successful
 * answer for the same task. The file port is passed through as given.
 */
import type { AutomationOutputOperation } from '#contracts/plugin-api/agents/automations/views.ts';
import { listOf, oneOf } from '#contracts/shared/records/shapes.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AutomationOutputs } from './contract.ts';
import type { AgentAutomationInvocationRelay } from './relay.ts';

/** The window that runs a project's scheduled work, for as long as its check passes. */
export interface ElectedWindow {
  readonly sender: Page;
  readonly windowId: number;
  assertCurrent(): void;
}

/**
 * Fills the place of a task id when asking for the available kinds, which belongs to no task. The
 * answer must carry it back, or it is refused.
 */
const INVENTORY = 'destination-inventory';
const isInventory = listOf(oneOf('file', 'tracker', 'knowledge'), 0, 16);
const unavailable = (): Error => new Error('automation_destination_unavailable');

/** All but files are the agents' plugin's to make. */
export function createAutomationRelayOutputs(
  relay: Pick<AgentAutomationInvocationRelay, 'output'>,
  elected: (ownerId: string, projectKey: string) => ElectedWindow,
  reviewFile: AutomationOutputs['reviewFile'],
): AutomationOutputs {
  async function ask(
    ownerId: string,
    operation: AutomationOutputOperation,
    input: Readonly<Record<string, unknown>> & { readonly projectKey: string; readonly taskId: string },
    signal: AbortSignal,
  ): Promise<string> {
    const { projectKey, taskId } = input;
    const { sender, assertCurrent } = elected(ownerId, projectKey);
    // The availability question has no input of its own; project and task travel as separate
    // arguments.
    const sent = operation === 'available' ? {} : input;
    const answer = await relay.output(sender, projectKey, taskId, operation, sent, signal, assertCurrent);
    if (answer.taskId !== taskId || answer.outcome !== 'succeeded') throw unavailable();
    return answer.text;
  }
  return {
    reviewFile,
    // The signal is split off because the rest becomes the claim's input, which the relay copies
    // with structuredClone, and an AbortSignal cannot be cloned.
    createTracker: (ownerId, { signal, ...entry }) => ask(ownerId, 'tracker', entry, signal),
    captureKnowledge: (ownerId, { signal, ...page }) => ask(ownerId, 'knowledge', page, signal),
    async available(ownerId, projectKey, signal = new AbortController().signal) {
      const text = await ask(ownerId, 'available', { projectKey, taskId: INVENTORY }, signal);
      let kinds: unknown;
      try {
        kinds = JSON.parse(text);
      } catch {
        throw unavailable();
      }
      // The text comes from the window, so its shape is tested after parsing: ["file","tracker"]
      // passes, while a list with an unknown kind is refused like broken JSON.
      if (!isInventory(kinds)) throw unavailable();
      return kinds;
    },
  };
}
