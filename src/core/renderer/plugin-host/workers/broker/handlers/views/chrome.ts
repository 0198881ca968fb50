import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { portOf, type BrokerHandlers } from '../../contract.ts';

/** What a running plugin does to the window's frame, and to its terminals' hints. */
export const chrome: BrokerHandlers = {
  'ui.addTitleBarItem': (call, [item]) => portOf(call, 'titleBar').add(item),
  'ui.updateTitleBarItem': (call, [itemId, patch]) => portOf(call, 'titleBar').update(itemId, patch),
  'ui.removeTitleBarItem': (call, [itemId]) => portOf(call, 'titleBar').remove(itemId),
  'ui.addStatusBarItem': (call, [itemId, item]) => portOf(call, 'statusBar').add(itemId, item),
  'ui.updateStatusBarItem': (call, [itemId, text]) => portOf(call, 'statusBar').update(itemId, text),
  'ui.removeStatusBarItem': (call, [itemId]) => portOf(call, 'statusBar').remove(itemId),
  'ui.setCloseGuard': ({ host, manifest }, [reason]) =>
    host.setCloseGuard(
      reason === null ? null : `${resolveLocalizedText(manifest.name)}: ${resolveLocalizedText(reason)}`,
    ),
  'terminal.setAssistant': (call, [advisorId, state]) => portOf(call, 'terminalAssistant').set(advisorId, state),
  'terminal.assistantResult': (call, [requestId, result]) =>
    portOf(call, 'terminalAssistant').settle(requestId, result),
};
