import { writeFile } from 'node:fs/promises';
import { publishStaged } from '../staged-publication.ts';

/** Text, bytes, or the pieces of a long text. */
export type TargetContent = string | Uint8Array | readonly Uint8Array[];

/** With `absent` it fails rather than replace a file that has appeared. `current` throws to abandon the write. */
export async function publishTargetBytes(
  destination: string,
  content: TargetContent,
  absent: boolean,
  current: () => void,
): Promise<void> {
  current();
  await publishStaged(destination, {
    prefix: '.',
    absent,
    fill: (file) => writeFile(file, content),
    beforePublish: current,
  });
}
