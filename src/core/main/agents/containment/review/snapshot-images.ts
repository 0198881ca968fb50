import { isUtf8 } from 'node:buffer';
import type { AgentFileImage } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { readBlob } from '../snapshot/blob-store.ts';
import type { WorkspaceSnapshot } from '../snapshot/contract.ts';

/** Where a change's images are: as the project had the file, and as the agent left it. */
export type ImageSide = 'baseline' | 'staged';

/** The strict text of an image; null for one that is missing or no text. */
export async function readImageText(
  { layout }: Pick<WorkspaceSnapshot, 'layout'>,
  side: ImageSide,
  { digest }: Pick<AgentFileImage, 'digest'>,
): Promise<string | null> {
  const bytes = await readBlob(layout[side], digest);
  return isUtf8(bytes) ? bytes.toString('utf8') : null;
}
