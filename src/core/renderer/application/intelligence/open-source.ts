/*
 * Sends each kind of source to the port that can show it, and rejects when a commit or a piece of
 * knowledge has no port to open it.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { FactSource } from '#contracts/shared/intelligence/code-facts.ts';

export interface SourcePorts {
  /** The line counts from one. */
  readonly openFile: (path: string, line?: number) => Promise<unknown>;
  readonly openTask?: ((taskId: string) => Promise<unknown>) | undefined;
  readonly openCommit?: ((commit: string, filePath: string) => Promise<unknown>) | undefined;
  readonly openKnowledge?: ((id: string) => Promise<unknown>) | undefined;
}

/** Opens what a fact or an explanation rests on. */
export async function openIntelligenceSource(ports: SourcePorts, source: FactSource): Promise<void> {
  // Returning `never` lets it stand in for a missing port in the calls below.
  const unavailable = (): never => {
    throw new Error(t('ai.intelligence.unavailable'));
  };
  switch (source.kind) {
    case 'location':
      await ports.openFile(source.filePath, source.range.start.line + 1);
      break;
    case 'artifact':
      await ports.openFile(source.filePath);
      break;
    case 'task':
      await ports.openTask?.(source.taskId);
      break;
    case 'commit':
      await (ports.openCommit ?? unavailable)(source.commit, source.filePath);
      break;
    case 'knowledge':
      await (ports.openKnowledge ?? unavailable)(source.id);
      break;
    case 'rule':
      // The new page gets neither a handle to this window nor a referrer.
      window.open(source.url, '_blank', 'noopener,noreferrer');
      break;
  }
}
