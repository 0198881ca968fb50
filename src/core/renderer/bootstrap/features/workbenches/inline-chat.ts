/*
 * Ties the inline chat of an editor to the assistants. `capture` turns the selection into a source
 * with its origin, `launch` sends it off, and the task's id then leads to the prepared edit and
 * its verification, which go to a review together. A capture that answers null starts nothing.
 */
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { fileUriOf } from '#core/shared/files/file-uri.ts';
import type { IdeAssistantComposition } from '../../../application/assistants/composition.ts';
import type { IdeAssistants } from '../../../model/assistants/contract.ts';
import type { CoreIdeActionTasks } from '../../../plugin-host/agents/ide-actions/core-tasks.ts';
import { inlineChatExtension } from '../../../ui/assistants/inline-chat/inline-chat.ts';
import { INLINE_CHAT_REPORT } from '../../../ui/assistants/inline-chat/inline-chat-report.ts';
import type { WorkbenchServices } from '../contract.ts';

export interface InlineChatPorts {
  readonly services: WorkbenchServices;
  readonly assistants: Pick<IdeAssistants, 'supported' | 'launch' | 'openTask'>;
  readonly composition: IdeAssistantComposition;
  readonly tasks: CoreIdeActionTasks;
}

/** The chat in one file's editor: an agent gets the selection, and answers a replacement to look at. */
export function inlineChatOf(
  tabId: string,
  filePath: string,
  { services: { tabs, notify }, assistants, composition, tasks }: InlineChatPorts,
) {
  return inlineChatExtension({
    supported: () => assistants.supported('inline-chat'),
    capture: (view) => {
      const tab = tabs.groups.findTab(tabId)?.tab;
      // The tab may be closed or show another file by now; either way there is no origin, and the
      // capture ends with null.
      const origin = tab?.filePath === filePath ? composition.inlineChatOrigin(filePath) : null;
      if (!origin) return null;
      // The offsets are taken from the editor's text and fit the saved file only while the two are
      // equal.
      if (tab?.dirty) {
        notify(t('ai.inline.saveFirst'), true);
        return null;
      }
      // Only the main selection counts. An empty one has equal ends and gives an empty text; "abc"
      // at offset 10 gives 10 and 13.
      const { from, to } = view.state.selection.main;
      const data = {
        selection: view.state.sliceDoc(from, to),
        from,
        to,
        filePath,
        expectedReport: {
          schemaVersion: 1,
          kind: INLINE_CHAT_REPORT,
          revision: origin.revision,
          explanation: 'string',
          replacement: 'string',
        },
      };
      const source = captureIdeRuntimeSource('diagnostics.file', origin, data);
      // If no source could be captured, its empty result is passed on instead of a request without
      // sources.
      return source && { origin, sources: [source], instruction: '' };
    },
    launch: (request) => assistants.launch('inline-chat', request),
    verification: (taskId) => tasks.verification(taskId),
    preparedEdit: (taskId) => tasks.preparedEdit(taskId),
    review: (prepared, verification) => composition.reviewPrepared(prepared, verification, 'code-action'),
    fileUri: () => fileUriOf(filePath),
    openTask: (taskId) => assistants.openTask(taskId),
    notify,
  });
}
