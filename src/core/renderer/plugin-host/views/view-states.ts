/** What stands in a view's place while it loads, and when it can't be drawn. */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import './views.css';

export function createLoadingBar(message: string): HTMLElement {
  return element(
    'div',
    { class: 'v-loading v-progress v-progress-indeterminate v-load-bar', role: 'status', 'aria-label': message },
    element('i', { 'aria-hidden': true }),
  );
}

export function createFailureBanner(pluginName: string, reason: string): HTMLElement {
  const text = t('plugins.panelError', { error: `${pluginName}: ${reason}` });
  return element(
    'div',
    { class: 'v-banner plugin-view-failure' },
    element('div', { class: 'plugin-view-failure-text', role: 'alert' }, text),
  );
}
