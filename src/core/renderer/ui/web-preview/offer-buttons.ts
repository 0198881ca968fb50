/*
 * Draws the offers as a group of buttons and keeps it in step with them. Each change of the offers
 * or of the feature's switch draws the whole group anew, and with no offers, or the feature off,
 * the group is hidden.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { kitButton } from '../kit/kit-button.ts';
import type { DevServerOffer, DevServerPreviewOffers } from './dev-server-offers.ts';
import { webPreviewFailureText } from './failure-text.ts';
import './web-preview.css';

export interface OffersFeature {
  enabled(): boolean;
  /** Answers the end of it. */
  watch(render: () => void): () => void;
}

/** A button for each local server that runs. Answers what takes them away. */
export function mountWebPreviewOffers(
  container: HTMLElement,
  offers: Pick<DevServerPreviewOffers, 'all' | 'onChanged'>,
  open: (url: string) => Promise<unknown>,
  feature?: OffersFeature,
): () => void {
  const group = container.appendChild(element('div', { class: 'web-preview-offers', role: 'group' }));
  // Without a feature to ask, the offers are on.
  const isOn = (): boolean => feature?.enabled() ?? true;

  function buttonFor({ processId, url }: DevServerOffer): HTMLElement {
    // The sentence takes the place of all the buttons; they come back with the next `render`.
    const fail = (error: unknown): void =>
      group.replaceChildren(webPreviewFailureText(error, 'webPreview.offerFailed'));
    const button = kitButton({
      label: t('webPreview.offerOpen', { url }),
      icon: 'go',
      showLabel: true,
      variant: 'ghost',
      // The switch is asked again at the click, as it may have turned since the button was drawn.
      onClick: () => void (isOn() && open(url).catch(fail)),
    });
    button.dataset['processId'] = processId;
    return button;
  }

  function render(): void {
    const buttons = isOn() ? offers.all().map(buttonFor) : [];
    group.ariaLabel = t('webPreview.offers');
    group.replaceChildren(...buttons);
    group.hidden = buttons.length === 0;
  }

  // Subscribed before the first drawing; `watch` is missing when there is no feature, so its stop
  // may be undefined.
  const stops = [offers.onChanged(render), feature?.watch(render)];
  render();
  // The listeners go first, so no later change draws into a group that has left the page.
  return () => {
    for (const stop of stops) stop?.();
    group.remove();
  };
}
