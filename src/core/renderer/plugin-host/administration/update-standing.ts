/*
 * Draws one line about a plugin's last update, with the choices its state leaves open. The caller
 * supplies both the button and what a choice does.
 */
import type { PluginUpdateChoice, PluginUpdateStanding } from '#contracts/shared/channels/plugins/updates.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';

export interface UpdateStandingPorts {
  readonly version: string;
  decide(choice: PluginUpdateChoice): Promise<void>;
  button(label: string, action: () => Promise<void>, className: string): HTMLElement;
}

/** What became of the plugin's last update, and what the person may still do about it. */
export function renderUpdateStanding(
  { state, canReturn }: PluginUpdateStanding,
  { version, decide, button }: UpdateStandingPorts,
): HTMLElement {
  const choice = (label: 'updateKeep' | 'updateGoBack' | 'updateSeen', chosen: PluginUpdateChoice): HTMLElement =>
    button(t(`plugins.${label}`), () => decide(chosen), 'v-text');
  const isOpen = state === 'watched' || state === 'failed';
  // A 'failed' update with canReturn offers to keep it or go back. A 'returned' one offers to mark
  // it seen, and going back only if canReturn is set.
  return element(
    'p',
    { class: 'plugin-update', 'data-update': state },
    t(`plugins.update.${state}`, { version }),
    isOpen && choice('updateKeep', 'keep'),
    canReturn && choice('updateGoBack', 'rollback'),
    state === 'returned' && choice('updateSeen', 'seen'),
  );
}
