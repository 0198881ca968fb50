/*
 * Makes the function that asks a person whether to sign in to an MCP server, showing the endpoint
 * as the detail of the question.
 */
import type { QuestionText } from '#contracts/shared/channels/workspace.ts';
import { findMessage, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { WindowQuestions } from '../../filesystem/access/window-questions.ts';

/**
 * A key that the catalogue does not hold stands in as its own text, so the question can still be
 * asked.
 */
const bothLanguages = (key: MessageKey): QuestionText => findMessage(key) ?? key;

/** Asks in the window of the running invocation, before the browser opens a server's sign-in page. */
export function confirmMcpSignIn(questions: Pick<WindowQuestions, 'ask'>) {
  return async (endpoint: string, signal: AbortSignal): Promise<boolean> => {
    const choice = await questions.ask(
      {
        title: bothLanguages('dialogs.mcpSignInTitle'),
        hint: bothLanguages('dialogs.mcpSignInHint'),
        detail: endpoint,
        options: [
          { id: 'cancel', label: bothLanguages('dialogs.cancel'), primary: true },
          { id: 'authorize', label: bothLanguages('dialogs.mcpSignInConfirm') },
        ],
        dismissId: 'cancel',
      },
      signal,
    );
    // Anything but `authorize` refuses. Dismissing the question counts as `cancel`, and so refuses
    // too.
    return choice === 'authorize';
  };
}
