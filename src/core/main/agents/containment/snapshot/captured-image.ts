import { errorCode } from '../../../filesystem/file-errors.ts';
import { readBlob } from './blob-store.ts';
import type { WorkspaceSnapshot } from './contract.ts';

type Images = Pick<WorkspaceSnapshot, 'layout'>;

/** An image may stand in either store of a snapshot: what a review restores was once the project's own. */
export async function fromImageStores<Result>(
  { layout }: Images,
  use: (store: string) => Promise<Result>,
): Promise<Result> {
  try {
    return await use(layout.staged);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    return await use(layout.baseline);
  }
}

/** The bytes of a file as the project had it, or as an agent left it. */
export async function capturedImage(snapshot: Images, digest: string): Promise<Buffer> {
  return await fromImageStores(snapshot, (store) => readBlob(store, digest));
}
