/*
 * Turns the attachments of a prompt into images through the reader it is given, once the Codex
 * transport has said that it takes images for this selection. That first statement of capabilities
 * is the measure for the rest: the reader gets a check against it to use while it works, and the
 * same check runs again before the images are returned.
 */
import type { AgentSessionSelection } from '#contracts/shared/ai-tasks/session-models.ts';
import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import type { AgentSessionBinding } from '../contract.ts';
import type { TurnImage } from '../providers/contract.ts';
import type { CodexSessionTransport } from '../providers/codex/session.ts';
import type { SessionAttachmentReader } from './contract.ts';

export interface TurnAttachments {
  readonly binding: AgentSessionBinding;
  readonly selection: AgentSessionSelection;
  readonly attachments: readonly TaskContentRow[];
  /** Throws once the session is another. */
  readonly current: () => void;
}

/** The images that go with a prompt. Only Codex takes any, and only while its model stays the one that was asked. */
export async function readTurnImages(
  codex: Pick<CodexSessionTransport, 'imageCapabilities'> | null,
  reader: SessionAttachmentReader | undefined,
  { binding, selection, attachments, current }: TurnAttachments,
): Promise<readonly TurnImage[]> {
  // A prompt without attachments passes for every provider, since nothing else is looked at before
  // this.
  if (attachments.length === 0) return [];
  const unsupported = (): Error => new Error('agent_image_provider_unsupported');
  if (!codex || !reader) throw unsupported();
  const capabilities = codex.imageCapabilities(selection);
  if (!capabilities.images) throw unsupported();
  // Kept as text so that a later answer is compared by its content, not by object identity.
  const asked = JSON.stringify(capabilities);
  const assertCurrent = (): void => {
    current();
    if (JSON.stringify(codex.imageCapabilities(selection)) !== asked) throw unsupported();
  };
  const images = await reader.read({ binding, selection, capabilities, attachments, assertCurrent });
  assertCurrent();
  return images;
}
