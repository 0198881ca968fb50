import {
  AI_TASK_CONTENT_LIMITS,
  validateTaskContentIndex,
  type TaskContentRow,
} from '#contracts/shared/ai-tasks/content.ts';
import type { SessionImageBinding, SessionImages } from './contract.ts';

export interface AttachmentPorts {
  /** As it is now. */
  readonly binding: () => SessionImageBinding;
  /** Throws once the binding is another one by now. */
  readonly currentFor: (binding: SessionImageBinding) => () => void;
  readonly verify: SessionImages['verify'] | undefined;
}

/** Whether a turn may send these. Rejects with a code. */
export async function checkSessionAttachments(
  attachments: unknown,
  { binding, currentFor, verify }: AttachmentPorts,
): Promise<void> {
  if (!validateTaskContentIndex(attachments) || attachments.length > AI_TASK_CONTENT_LIMITS.stagesPerCreate) {
    throw new Error('agent_session_attachments_invalid');
  }
  if (attachments.length === 0) return;
  const unsupported = (): Error => new Error('agent_image_provider_unsupported');
  const captured = binding();
  const { images, imageMediaTypes } = captured.imageCapabilities;
  if (!images || !verify) throw unsupported();
  const isAccepted = ({ mediaType }: TaskContentRow): boolean => imageMediaTypes.some((type) => type === mediaType);
  if (!attachments.every(isAccepted)) throw new Error('agent_image_format_unsupported');
  const current = currentFor(captured);
  await verify(captured, attachments, current);
  current();
  if (!binding().imageCapabilities.images) throw unsupported();
}

/** All that the session has sent, each blob once. */
export function mergedAttachments(
  sent: readonly TaskContentRow[],
  added: readonly TaskContentRow[],
): readonly TaskContentRow[] {
  const rows = new Map(sent.map((row) => [row.blobId, row]));
  for (const row of added) {
    const known = rows.get(row.blobId);
    if (known && !isSameRow(known, row)) throw new Error('agent_session_attachments_invalid');
    if (!known) rows.set(row.blobId, row);
  }
  const merged = [...rows.values()];
  if (!validateTaskContentIndex(merged)) throw new Error('agent_session_attachments_limit');
  return merged;
}

/** Whatever the order of their members: a stored row comes back with them sorted. */
function isSameRow(one: TaskContentRow, other: TaskContentRow): boolean {
  return (Object.keys(one) as (keyof TaskContentRow)[]).every((key) => one[key] === other[key]);
}
