import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import { readFileContent, type FileContent } from '../../workbench/editor/contract.ts';

/** Pictures, archives and programs have a zero within their first bytes; texts in a wrong code page have none. */
const BINARY_SAMPLE_LENGTH = 8_192;

/** The part of the host API that reads a document. */
export type DocumentReadHost = Pick<
  HostApi,
  'readFile' | 'fileReadStart' | 'fileReadReceived' | 'fileReadCancel' | 'onFileChunk' | 'statFile'
>;

export interface DocumentContent extends Omit<FileContent, 'encoding' | 'revision'> {
  readonly encoding: FileEncoding;
  readonly revision: string;
  /** Some bytes mean nothing in this encoding: writing the text back would damage the file. */
  readonly lossy: boolean;
}

/** Whether a file is surely no text, such as a picture. */
export function isBinary({ lossy, text }: DocumentContent): boolean {
  return lossy && text.sliceString(0, BINARY_SAMPLE_LENGTH).includes('\0');
}

/** What stands at a path. Only a file that is surely gone counts as missing. */
export type DocumentRead =
  | { readonly status: 'read'; readonly content: DocumentContent }
  /** The file still has the known revision. */
  | { readonly status: 'unchanged' }
  | { readonly status: 'missing' }
  | { readonly status: 'failed'; readonly error: unknown };

export interface DocumentReadOptions {
  readonly signal?: AbortSignal | undefined;
  readonly encoding?: FileEncoding | undefined;
  readonly knownRevision?: string | undefined;
}

/** Reads a file for an open document. Rejects only when the signal aborts. */
export async function readDocument(
  host: DocumentReadHost,
  path: string,
  { signal, encoding, knownRevision }: DocumentReadOptions = {},
): Promise<DocumentRead> {
  signal?.throwIfAborted();
  try {
    const answer = await host.readFile(path, encoding === undefined ? undefined : { encoding });
    if (answer.revision === knownRevision) {
      if (answer.streamed) host.fileReadCancel(answer.requestId);
      return { status: 'unchanged' };
    }
    const content = await readFileContent({ ...streamOf(host), readFile: async () => answer }, path, { signal });
    const { encoding: found, revision, lossy } = answer;
    return { status: 'read', content: { ...content, encoding: found, revision, lossy } };
  } catch (error) {
    signal?.throwIfAborted();
    return (await isMissing(host, path)) ? { status: 'missing' } : { status: 'failed', error };
  }
}

function streamOf(host: DocumentReadHost): Omit<DocumentReadHost, 'readFile' | 'statFile'> {
  return {
    fileReadStart: (requestId) => host.fileReadStart(requestId),
    fileReadReceived: (requestId) => host.fileReadReceived(requestId),
    fileReadCancel: (requestId) => host.fileReadCancel(requestId),
    onFileChunk: (callback) => host.onFileChunk(callback),
  };
}

function isMissing(host: DocumentReadHost, path: string): Promise<boolean> {
  return host.statFile(path).then(
    (status) => status === null,
    () => false,
  );
}
