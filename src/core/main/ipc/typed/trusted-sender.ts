import type { MessageEvent, ShellWindow } from '#contracts/shared/shell/index.ts';

/**
 * Whether a message comes from the document that a workbench window shows now. `window` is the
 * window that the registry found for the sender.
 */
export function isTrustedIpcSender(event: MessageEvent, window: ShellWindow | null): boolean {
  return (
    window !== null && !window.destroyed && window.page === event.sender && event.documentId === event.sender.documentId
  );
}

export function assertTrustedIpcSender(event: MessageEvent, window: ShellWindow | null): void {
  if (!isTrustedIpcSender(event, window)) {
    throw Object.assign(new Error('The message does not come from a workbench window'), { code: 'ERR_IPC_SENDER' });
  }
}
