/** The two questions about other applications' configuration, as a window asks them. */
import type { QuestionText } from '#contracts/shared/channels/workspace.ts';
import { findMessage, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { WindowQuestions } from '../../../filesystem/access/window-questions.ts';
import type { ConfigAutomationPresenter } from '../automation/consent.ts';

type Questions = Pick<WindowQuestions, 'ask'>;

/**
 * A key without a message is shown as the key itself, so the question still has a text.
 */
const bothLanguages = (key: MessageKey): QuestionText => findMessage(key) ?? key;

/**
 * Narrows the free string from the window to the known choices. Any other answer becomes
 * `dismiss`: with `enable`, `disable` and `cancel` known, `later` gives `dismiss`, so an
 * unexpected answer can't count as consent.
 */
function chosen<const Choice extends string>(choice: string, choices: readonly Choice[]): Choice | 'dismiss' {
  return choices.find((known) => known === choice) ?? 'dismiss';
}

/** Ask within the window's context: the question goes to the window of the running invocation. */
export function createWindowQuestionConfigAutomationPresenter(questions: Questions): ConfigAutomationPresenter {
  return Object.freeze<ConfigAutomationPresenter>({
    async present({ targetLabels, sourceClass, sourceSemantics, trigger, notification, disableFrom }) {
      // The targets, the source, the trigger, the notification and the place to disable it are
      // joined into one detail text, a line for each. No signal is passed here, so this question
      // has no cancellation of its own.
      const choice = await questions.ask({
        title: bothLanguages('configQuestions.automationTitle'),
        hint: bothLanguages('configQuestions.automationHint'),
        detail: [
          t('configQuestions.automationTargets', { targets: targetLabels.join(', ') }),
          t('configQuestions.automationSource', { source: sourceClass, semantics: sourceSemantics }),
          t('configQuestions.automationTrigger', { trigger }),
          t('configQuestions.automationNotification', { notification }),
          t('configQuestions.automationDisableFrom', { place: disableFrom }),
          t('configQuestions.automationLimits'),
        ].join('\n'),
        options: [
          { id: 'enable', label: bothLanguages('configQuestions.enable'), primary: true },
          { id: 'disable', label: bothLanguages('configQuestions.disable') },
          { id: 'cancel', label: bothLanguages('configQuestions.cancel') },
        ],
        dismissId: 'dismiss',
        dismissLabel: bothLanguages('configQuestions.close'),
      });
      // The ids must match those of the options above. An id that is missing from this list would
      // be turned into `dismiss` although the person chose it.
      return chosen(choice, ['enable', 'disable', 'cancel']);
    },
  });
}

/**
 * One line of the question. The texts arrive ready to show, and `secret` chooses the wording
 * without carrying the secret itself.
 */
export interface ConfigApplyPreview {
  readonly label: string;
  readonly change: string;
  /** Whether the entry holds a secret. */
  readonly secret: boolean;
  readonly recovery: string;
}

/**
 * The caller gets one answer for all the previews together, not one for each. `dismiss` also
 * stands for a question that was aborted.
 */
export interface ConfigApplyPresenter {
  present(request: {
    readonly previews: readonly ConfigApplyPreview[];
    readonly signal: AbortSignal;
  }): Promise<'confirm' | 'cancel' | 'dismiss'>;
}

export function createWindowQuestionConfigApplyPresenter(questions: Questions): ConfigApplyPresenter {
  return Object.freeze<ConfigApplyPresenter>({
    async present({ previews, signal }) {
      const question = {
        title: bothLanguages('configQuestions.applyTitle'),
        hint: bothLanguages('configQuestions.applyHint'),
        detail: previews
          .map(({ label, change, secret, recovery }) => {
            // Both messages take the same three values, so the secret flag changes the wording and
            // nothing else.
            const key = secret ? 'configQuestions.applyWithSecret' : 'configQuestions.applyWithoutSecret';
            return t(key, { label, change, recovery });
          })
          .join('\n'),
        options: [
          { id: 'confirm', label: bothLanguages('configQuestions.apply'), primary: true },
          { id: 'cancel', label: bothLanguages('configQuestions.cancel') },
        ],
        dismissId: 'dismiss',
        dismissLabel: bothLanguages('configQuestions.close'),
      };
      // The signal goes along with the question, so the window side can react when the caller
      // gives up.
      const choice = await questions.ask(question, signal);
      // Checked after the answer has arrived: if `confirm` comes back but the signal was aborted
      // meanwhile, the result is `dismiss` and the change isn't confirmed.
      return signal.aborted ? 'dismiss' : chosen(choice, ['confirm', 'cancel']);
    },
  });
}
