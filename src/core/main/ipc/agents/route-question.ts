/*
 * Makes a function that lists the tools concerned in a message box over the page's window, and
 * resolves to true only when the person presses the confirming button.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { question } from '../../plugin-host/permissions/disclosure.ts';

export interface RouteQuestionPorts {
  readonly shell: Pick<Shell, 'messageBox'>;
  readonly windowFor: (page: Page) => ShellWindow | null | undefined;
}

/** Asks in a box that no page can answer. A window that has gone confirms nothing. */
export function confirmAttemptRoute({ shell, windowFor }: RouteQuestionPorts) {
  return async (page: Page, { tools }: { readonly tools: readonly string[] }): Promise<boolean> => {
    // A destroyed page is not even looked up. Null and undefined both end here, before a box is
    // shown.
    const window = page.destroyed ? null : windowFor(page);
    if (!window) return false;
    const pressed = await shell.messageBox(
      {
        ...question({
          title: t('dialogs.agentRouteTitle'),
          message: t('dialogs.agentRouteMessage'),
          detail: t('dialogs.agentRouteDetail', { tools: tools.join(', ') }),
          buttons: [t('dialogs.agentRouteConfirm'), t('dialogs.cancel')],
        }),
        typedFor: window,
      },
      window,
    );
    // The box answers with a button's index: confirm is 0 and cancel is 1, so this line depends on
    // the order of `buttons`.
    return pressed === 0;
  };
}
