/** The question before agents' changes reach the project. The host asks it, in a box that no page can draw or answer. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { ReviewClass, ReviewFacts } from '../../agents/containment/review/change-review.ts';
import { question, shownText } from '../../plugin-host/permissions/disclosure.ts';
import { VISIBLE_REVIEW_ITEMS } from '../../agents/containment/review/limits.ts';

/** More would push the buttons off a small screen. */
const LISTED = 12;

const CLASS_LABEL = {
  opaque: 'dialogs.agentReviewOpaque',
  create: 'dialogs.agentReviewCreate',
  delete: 'dialogs.agentReviewDelete',
  rename: 'dialogs.agentReviewRename',
  'executable-mode': 'dialogs.agentReviewExecutable',
} as const satisfies Record<ReviewClass, string>;

/** Its end tells most, so no part of it may push the next one out. */
const shownPath = (path: string): string => path.split('/').map(shownText).join('/');

export function visibleReviewLines({ items, total }: Pick<ReviewFacts, 'items' | 'total'>): readonly string[] {
  const lines = items.slice(0, Math.min(LISTED, VISIBLE_REVIEW_ITEMS)).map(({ path, from, classes }) => {
    const source = from === null ? '' : `${shownPath(from)} → `;
    return `• ${source}${shownPath(path)} (${classes.map((each) => t(CLASS_LABEL[each])).join(', ')})`;
  });
  return total > lines.length ? [...lines, t('dialogs.agentReviewMore', { count: total - lines.length })] : lines;
}

export interface ReviewQuestionPorts {
  readonly shell: Pick<Shell, 'messageBox'>;
  readonly windowFor: (page: Page) => ShellWindow | null | undefined;
  /** A plugin's name for the person. */
  readonly labelOf: (pluginId: string) => string;
}

/** Answers whether the person confirmed. A window that has gone confirms nothing. */
export function confirmAgentWorkspaceReview({ shell, windowFor, labelOf }: ReviewQuestionPorts) {
  return async (page: Page, facts: ReviewFacts): Promise<boolean> => {
    const window = page.destroyed ? null : windowFor(page);
    if (!window) return false;
    const detail = [t('dialogs.agentReviewDetail', { items: visibleReviewLines(facts).join('\n') })];
    if (facts.automation) detail.push(t('dialogs.agentReviewAutomation'));
    const pressed = await shell.messageBox(
      {
        ...question({
          title: t('dialogs.agentReviewTitle'),
          message: t('dialogs.agentReviewMessage', { plugin: labelOf(facts.pluginId), count: facts.total }),
          detail: detail.join('\n\n'),
          buttons: [t('dialogs.agentReviewConfirm'), t('dialogs.cancel')],
        }),
        typedFor: window,
      },
      window,
    );
    return pressed === 0;
  };
}
