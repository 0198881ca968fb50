/** What stands in the place of a code feature that the window lacks: it shows nothing, and says so when it is asked. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { CodeContext, CodeNavigation } from './contract.ts';

const ignore = (): void => undefined;

export function noNavigation({ notify, resolve, testMenuItems }: CodeContext): CodeNavigation {
  const refuse = async (): Promise<void> => notify(t('language.unavailable'));
  return {
    extensionsFor: () => [],
    navigate: refuse,
    peek: refuse,
    followHyperlink: refuse,
    menuItems(tabId, offset) {
      const target = resolve(tabId);
      return target ? testMenuItems(target.filePath, target.handle.view.state.doc.lineAt(offset).number - 1) : [];
    },
    scheduleHighlights: ignore,
    documentClosed: ignore,
    reset: ignore,
    refreshLabels: ignore,
    dispose: async () => undefined,
  };
}
