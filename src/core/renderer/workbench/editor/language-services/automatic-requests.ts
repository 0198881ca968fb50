import type { Text } from '@codemirror/state';
import { languageServerForPathCapability, type LanguageServerCapability } from '#core/shared/lsp/capabilities.ts';
import type { CodeContext, LanguageRequest, LanguageRequester, RequestOutcome } from '../code/contract.ts';
import type { LanguageDocumentSync } from './document-sync.ts';

/**
 * How features ask that nobody waits for: without a notice, and never about a file that the servers refused. With a
 * revision, about the text as it was then.
 */
export interface AutomaticRequests {
  owns(tabId: string, capability: LanguageServerCapability): boolean;
  /** Never rejects. A request that another one replaced is asked again while `isCurrent` holds. */
  ask(tabId: string, params: LanguageRequest, isCurrent?: () => boolean, revision?: Text): Promise<RequestOutcome>;
  /** Null for a failure, which clears what is shown; undefined for a cancelled or stale request, which clears nothing. */
  value(tabId: string, params: LanguageRequest, isCurrent: () => boolean, revision?: Text): Promise<unknown>;
}

export function automaticRequests(
  context: Pick<CodeContext, 'findTab' | 'languageServers'>,
  requests: LanguageRequester,
  sync: Pick<LanguageDocumentSync, 'isAutomaticallyBlocked'>,
): AutomaticRequests {
  const ask: AutomaticRequests['ask'] = async (tabId, params, isCurrent, revision) => {
    const document = requests.documentContext(tabId, revision);
    if (!document || sync.isAutomaticallyBlocked(document.filePath)) return { status: 'unsupported', error: '' };
    return requests.outcome(document, params, isCurrent);
  };
  return {
    ask,
    owns(tabId, capability) {
      const filePath = context.findTab(tabId)?.filePath;
      if (filePath === undefined) return false;
      return languageServerForPathCapability(context.languageServers(), filePath, capability) !== null;
    },
    async value(tabId, params, isCurrent, revision) {
      const outcome = await ask(tabId, params, isCurrent, revision);
      if (outcome.status === 'cancelled' || !isCurrent()) return undefined;
      return outcome.status === 'answered' ? (outcome.value ?? null) : null;
    },
  };
}
