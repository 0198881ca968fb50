/** What stands in a view's place while it loads, and when it can't be drawn. */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { liveLabel } from '../../ui/kit/live-label.ts';
import './views.css';

/**
 * The bar has no text, so its name for assistive technology is the ariaLabel set below.
 */
export function createLoadingBar(): HTMLElement {
  const bar = element(
    'div',
    { class: 'v-loading v-progress v-progress-indeterminate v-load-bar', role: 'status' },
    element('i', { 'aria-hidden': true }),
  );
  return liveLabel(bar, () => (bar.ariaLabel = t('plugins.viewLoading')));
}

/**
 * The reason is a function because it is called again whenever the label callback runs, so its
 * wording isn't fixed when the banner is made.
 */
export function createFailureBanner(pluginName: string, reason: () => string): HTMLElement {
  const text = element('div', { class: 'plugin-view-failure-text', role: 'alert' });
  liveLabel(text, () => (text.textContent = t('plugins.panelError', { error: `${pluginName}: ${reason()}` })));
  return element('div', { class: 'v-banner plugin-view-failure' }, text);
}
