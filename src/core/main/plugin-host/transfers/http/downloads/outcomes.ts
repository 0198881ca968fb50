/** Where a download ends up. */
import { open, rm } from 'node:fs/promises';
import path from 'node:path';
import { preparePrivateDirectory } from '../../../../filesystem/private-directory.ts';
import { publishStaged } from '../../../resources/staged-publication.ts';
import { HttpTransferError } from '../errors.ts';
import type { OpenDownload } from './download.ts';
import type { TransferDestination, TransferRecord } from './record.ts';
import { temporaryDownloadName } from './temporary-files.ts';
import { assertHttpTransferControl, existingIdentity } from './waiting.ts';
import type { HttpTransferPorts } from './transfers.ts';

export type DownloadPlaces = Pick<HttpTransferPorts, 'journal' | 'directory' | 'targets' | 'resources'>;

type DownloadOutcome = Pick<TransferRecord, 'resource' | 'location' | 'achievedDurability'> & {
  readonly bytes: number;
};

const EXTENSIONS = /^\.[A-Za-z0-9]{1,16}$/;

/** The name under which a download's resource is shown: the last part of its address. */
function resourceName({ pathname }: URL): string {
  let name = path.posix.basename(pathname);
  try {
    name = decodeURIComponent(name);
  } catch {
    // Shown as it stands.
  }
  const plain = name.replace(/[\p{Cc}\p{Bidi_Control}/\\]/gu, '').slice(0, 200);
  return plain === '' || EXTENSIONS.test(plain) ? `download${plain}` : plain;
}

export function hasDestinationChanged({ path: destination, identity, authorize }: TransferDestination): boolean {
  return existingIdentity(authorize(destination)) !== identity;
}

/** Puts it in the file that the person chose. */
export async function saveDownload(
  { journal, targets }: DownloadPlaces,
  record: TransferRecord,
  destination: TransferDestination,
  download: OpenDownload,
  signal: AbortSignal,
): Promise<DownloadOutcome> {
  const { ownerId, pluginId, options } = record;
  const { durability = 'fsynced' } = options;
  let bytes = 0;
  await publishStaged(destination.authorize(destination.path), {
    prefix: '.',
    absent: destination.identity === 'absent',
    durable: durability === 'fsynced',
    onStaging: (file, exists) => note(journal, file, exists),
    fill: async (file) => {
      ({ bytes } = await download.writeTo(file));
    },
    beforePublish: () => {
      signal.throwIfAborted();
      assertHttpTransferControl(record.control);
      if (hasDestinationChanged(destination)) {
        throw new HttpTransferError('transfer_target_invalid', 'the destination changed');
      }
    },
  });
  const location = targets.completeAdoptedSave(ownerId, pluginId, destination.target);
  return { bytes, location, achievedDurability: durability };
}

/** Makes it a resource, which the plugin has to claim. */
export async function keepDownload(
  { journal, directory, resources }: DownloadPlaces,
  { ownerId, pluginId, control }: TransferRecord,
  download: OpenDownload,
  url: URL,
  signal: AbortSignal,
): Promise<DownloadOutcome> {
  const temporary = path.join(preparePrivateDirectory(directory), temporaryDownloadName());
  // The spool may have no room for it, which is better known now.
  const reservation = resources.reserve(ownerId, pluginId, download.totalBytes ?? 0);
  note(journal, temporary, true);
  try {
    let written: Awaited<ReturnType<OpenDownload['writeTo']>>;
    {
      await using file = await open(temporary, 'wx', 0o600);
      written = await download.writeTo(file);
    }
    reservation.release();
    const { bytes, digest } = written;
    const label = { mediaType: download.mediaType || 'application/octet-stream', name: resourceName(url) };
    const current = { signal, assertCurrent: () => assertHttpTransferControl(control) };
    const resource = await resources.publish(ownerId, pluginId, temporary, bytes, digest, label, current);
    return { bytes, resource };
  } finally {
    reservation.release();
    await rm(temporary, { force: true });
    note(journal, temporary, false);
  }
}

/** In the journal before the file exists, and out of it only when the file has gone. */
function note(journal: DownloadPlaces['journal'], file: string, exists: boolean): void {
  if (exists) return journal.add(file);
  try {
    journal.remove(file);
  } catch {
    // The file is gone, and the next start finds that out.
  }
}
