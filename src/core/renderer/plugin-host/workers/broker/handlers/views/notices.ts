import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { spendActionSlot, type BrokerCall, type BrokerHandlers } from '../../contract.ts';

/** What a plugin shows or hands to the person without a view of its own. */
export const notices: BrokerHandlers = {
  'ui.notify'({ host, manifest }, [text, options]) {
    const notice = `${resolveLocalizedText(manifest.name)}: ${resolveLocalizedText(text)}`;
    host.internals.notifyFromPlugin(notice, options?.error === true);
  },
  async 'clipboard.writeText'({ host, api, invocation }, [text]) {
    spendActionSlot(host, 'clipboard', invocation);
    await api.clipboardWriteText(text);
  },
  async 'clipboard.writeImage'({ host, api, principal, invocation }, [resource]) {
    spendActionSlot(host, 'clipboard', invocation);
    await api.copyResourceImage(resource, principal);
  },
  'ui.openCodeViewer'({ host }, [viewer]) {
    host.internals.openCodeViewer(host.pluginId, viewer);
  },
  /** A menu is a small dialog: it costs that slot, and a choice is a new action of the person. */
  async 'ui.showMenu'(call, args) {
    const { host, invocation } = call;
    host.scopes.assertInteractionWait(invocation);
    spendActionSlot(host, 'dialog', invocation);
    const finish = host.actions.beginDialogContinuation(invocation);
    try {
      const chosen = await chooseFromMenu(call, args);
      if (chosen !== null) finish(chosen, { type: 'string', maxLength: chosen.length });
      return chosen;
    } finally {
      host.actions.cancelDialogContinuation(invocation);
    }
  },
};

function chooseFromMenu(
  { host, effect }: BrokerCall,
  [items, at]: PluginMethodArguments<'ui.showMenu'>,
): Promise<string | null> {
  return new Promise((resolve) => {
    const entries = items.map((item) =>
      item === 'sep'
        ? item
        : { label: resolveLocalizedText(item.label), disabled: item.disabled, action: () => resolve(item.id) },
    );
    const close = host.internals.showMenu(entries, at, () => {
      effect?.signal.removeEventListener('abort', close);
      // The action of a chosen entry follows in this turn.
      queueMicrotask(() => resolve(null));
    });
    effect?.signal.addEventListener('abort', close, { once: true });
  });
}
