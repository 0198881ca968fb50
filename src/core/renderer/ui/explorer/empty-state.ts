/*
 * Draws the notice into the tree and uses the tree's own DOM to remember it: the first call builds
 * the block with empty texts, and the statements at the end fill them on that call and on later
 * ones.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { kitButton, setKitButtonContent } from '../kit/kit-button.ts';

/** What the tree says while no folder is open. A second call only puts its texts into the present language. */
export function renderExplorerEmptyState(tree: HTMLElement, openFolder?: () => void): void {
  let block = tree.querySelector('.explorer-empty');
  if (!block) {
    block = element(
      'section',
      { class: 'explorer-empty', 'aria-labelledby': 'explorer-empty-title' },
      element('h3', { id: 'explorer-empty-title', class: 'explorer-empty-title' }),
      element('p', { class: 'explorer-empty-hint' }),
      kitButton({
        label: '',
        variant: 'primary',
        className: 'explorer-empty-open',
        disabled: openFolder === undefined,
        // A later call reuses the button, so the openFolder of the call that built the block stays
        // in effect as long as the block stands.
        onClick: () => openFolder?.(),
      }),
    );
    tree.replaceChildren(block);
  }
  block.querySelector('.explorer-empty-title')!.textContent = t('sidebar.noFolderOpened');
  block.querySelector('.explorer-empty-hint')!.textContent = t('sidebar.openFolderHint');
  setKitButtonContent(block.querySelector<HTMLButtonElement>('.explorer-empty-open')!, {
    label: t('welcome.openFolder'),
  });
}
