import { t } from '#contracts/shared/i18n/translation.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { element } from '../../ui/kit/element.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';

/** Most saves are over before anybody asks where they are. */
const SHOWN_AFTER_MS = 300;

/** Shows in a tab that its document is being written, as soon as that takes long. Answers how to end it. */
export function showSaving(clock: Clock, tab: Tab): () => void {
  let bar: HTMLElement | undefined;
  const cancel = clock.after(SHOWN_AFTER_MS, () => {
    const label = t('saving.running', { name: tab.title });
    bar = element('div', { class: 'v-load-bar tab-saving', role: 'progressbar', 'aria-label': label }, element('div'));
    tab.pane.prepend(bar);
  });
  return () => {
    cancel();
    bar?.remove();
  };
}
