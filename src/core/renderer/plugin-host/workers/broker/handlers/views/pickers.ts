import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { askThroughHost, spendActionSlot, type BrokerCall, type BrokerHandlers } from '../../contract.ts';

/** The dialogs through which the person gives a plugin one file, or one place to save. It never learns the path. */
export const pickers: BrokerHandlers = {
  'ui.pickFile': (call) =>
    choose(
      call,
      () => call.api.pickFileTarget(call.principal),
      async (file) => ({ file, ...(await call.api.describePickedFile(file, call.principal)) }),
    ),
  'ui.pickSaveTarget': (call, [suggestedName]) =>
    choose(
      call,
      () => call.api.pickSaveTarget(suggestedName, call.principal),
      (target) => target,
    ),
  async 'ui.revealSaved'({ host, api, principal, invocation }, [saved]) {
    spendActionSlot(host, 'dialog', invocation);
    await api.revealSavedLocation(saved, principal);
  },
};

async function choose(
  call: BrokerCall,
  show: () => Promise<PluginRef | null>,
  answerWith: (target: PluginRef) => unknown,
): Promise<unknown> {
  const { host, api, principal, invocation, effect } = call;
  host.scopes.assertInteractionWait(invocation);
  const target = await askThroughHost(call, 'picker', show);
  if (target === null) return null;
  try {
    const answer = await answerWith(target);
    effect?.signal.throwIfAborted();
    return answer;
  } catch (error) {
    // The host may have dropped it already, with the plugin.
    await api.closeFileTarget(target, principal).catch(() => {});
    throw error;
  }
}
