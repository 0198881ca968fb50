import { errorCode } from '../../filesystem/file-errors.ts';
import { assertSecureLspPackageUrl } from './catalog/validation.ts';
import { type Fetch, lspPackageError, throwIfAborted } from './contract.ts';
import { MAX_REDIRECTS } from './limits.ts';

const REDIRECTS: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);

/** Follows redirects itself: the client would follow one to plain HTTP too. */
async function secureResponse(fetch: Fetch, address: string, signal: AbortSignal): Promise<Response> {
  let url = address;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    assertSecureLspPackageUrl(url, 'The download address');
    const response = await fetch(url, { redirect: 'manual', signal, headers: { 'accept-encoding': 'identity' } });
    if (response.ok) return response;
    await response.body?.cancel();
    const location = response.headers.get('location');
    if (!REDIRECTS.has(response.status) || location === null) throw new Error(`HTTP ${response.status}`);
    url = new URL(location, url).href;
  }
  throw new Error('too many redirects');
}

/** The body behind an HTTPS address. It fails after a silence of that length; leaving the loop ends the request. */
export async function* secureChunks(
  fetch: Fetch,
  url: string,
  silenceMs: number,
  signal?: AbortSignal,
): AsyncGenerator<Uint8Array> {
  const request = new AbortController();
  const timer = setTimeout(() => request.abort(new Error(`no answer for ${silenceMs} ms`)), silenceMs);
  const ending = signal ? AbortSignal.any([signal, request.signal]) : request.signal;
  try {
    const { body } = await secureResponse(fetch, url, ending);
    for await (const chunk of body?.pipeThrough(new TransformStream(), { signal: ending }) ?? []) {
      yield chunk as Uint8Array;
      timer.refresh();
    }
  } catch (error) {
    throwIfAborted(signal);
    if (errorCode(error)?.startsWith('VORN_LSP_')) throw error;
    // The client says "fetch failed" of everything, and keeps the reason in the cause.
    const { message } = ((error as Error).cause ?? error) as Error;
    throw lspPackageError('VORN_LSP_DOWNLOAD_FAILED', `Could not download ${url}: ${message}`, error);
  } finally {
    clearTimeout(timer);
    request.abort();
  }
}
