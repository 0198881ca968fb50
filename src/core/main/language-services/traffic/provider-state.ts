import type { LspInstallProgress } from '#contracts/shared/lsp/install-progress.ts';

export interface ProviderStateEvent {
  readonly filePath: string;
  readonly serverId: string;
  readonly state: 'ready' | 'failed' | 'degraded' | 'withheld';
  /** Begins with "VORN_". */
  readonly code?: string;
  readonly detail?: string;
}

/**
 * What to remember of a state that the window must hear of; null for one that it must not. A degraded
 * server is not announced ready by its next document, and a vague failure hides no exact one.
 */
export function providerStateFingerprint(current: string | undefined, event: ProviderStateEvent): string | null {
  const { state, code = '', detail = '' } = event;
  const fingerprint = `${state}\0${code}\0${detail}`;
  if (fingerprint === current) return null;
  if (state === 'ready') return current?.startsWith('degraded\0') ? null : fingerprint;
  return code === '' && current?.startsWith('degraded\0VORN_') ? null : fingerprint;
}

export function providerStateProgress({ serverId, state, code, detail }: ProviderStateEvent): LspInstallProgress {
  const told = code ? `${code}: ${detail || 'Language provider is unavailable'}` : detail;
  return { serverId, packageId: serverId, state: state === 'failed' ? 'error' : state, ...(told && { detail: told }) };
}
