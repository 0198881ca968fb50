import { t } from '#contracts/shared/i18n/translation.ts';
import { showQuickPick } from '../../ui/quick-pick/quick-pick.ts';
import type { DeferredTerminalHistory } from '../../workbench/terminal/history/deferred-history.ts';

/** Lets the person choose a remembered command; those of the folder come first. */
export async function pickHistoryCommand(history: DeferredTerminalHistory, cwd: string): Promise<string | undefined> {
  const chosen = await showQuickPick({
    placeholder: t('terminal.historyPlaceholder'),
    emptyText: t('terminal.historyEmpty'),
    preFiltered: true,
    async items(text) {
      await history.start();
      // A suggestion is never the very text, but who has typed a whole command must still be able to choose it.
      const typed = text !== '' && history.suggest(text.slice(0, -1), cwd).includes(text) ? [text] : [];
      return [...typed, ...history.suggest(text, cwd)].map((command) => ({ id: command, label: command }));
    },
  });
  return chosen?.id;
}
