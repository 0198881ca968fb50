/*
 * Runs the file reader against a fake host that answers at once or announces a stream and then
 * sends its chunks to the listeners. The tests follow a read through joining, failure and
 * cancelling, and check that its listener is gone after success and after a cancelled stream.
 * Previews are tested at both sides of their size limit.
 */
import { describe, expect, it, vi } from 'vitest';
import type { FileChunk, FileRead } from '#contracts/shared/files/file-records.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { readFileContent, readFilePreview } from './file-content.ts';

failOnLeaks();

const form = { size: 10, encoding: 'utf8', eol: 'lf', revision: 'abc', lossy: false, external: false } as const;

/**
 * `answer` overrides a small complete file, and `chunks` are what a started stream sends.
 */
function fakeHost(answer: Partial<FileRead>, chunks: readonly Partial<FileChunk>[] = []) {
  const listeners = new Set<(chunk: FileChunk) => void>();
  return {
    listeners,
    readFile: vi.fn(() => Promise.resolve({ ...form, streamed: false, content: '', ...answer } as FileRead)),
    fileReadCancel: vi.fn<(requestId: string) => void>(),
    fileReadReceived: vi.fn<(requestId: string) => void>(),
    fileReadStart: vi.fn(async () => {
      // All chunks go out within the call that starts the stream, so a reader that began to listen
      // later would miss them. A chunk's own `requestId` replaces `r1`.
      for (const chunk of chunks) for (const listener of listeners) listener({ requestId: 'r1', ...chunk });
    }),
    onFileChunk(listener: (chunk: FileChunk) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

const stream = { streamed: true, requestId: 'r1', encoding: 'utf16le', eol: 'crlf' } as const;

describe('reading a file', () => {
  it('joins a stream, also where a line break is cut in two, and keeps the real encoding', async () => {
    const host = fakeHost(stream, [
      { data: ['a', '\r'] },
      { requestId: 'other', data: ['x'] },
      { data: ['\nb\r'] },
      { data: ['c\r'] },
      { done: true },
    ]);
    const { text, oddBreaks, ...record } = await readFileContent(host, '/f');
    // The break split between the first and the third chunk becomes one line feed, while the lone
    // carriage returns stay in the text.
    expect(text.toString()).toBe('a\nb\rc\r');
    expect(oddBreaks.size).toBe(0);
    expect(record).toEqual({ ...form, encoding: 'utf16le', eol: 'crlf' });
    // Each data chunk of this request is acknowledged once; the foreign chunk and the final `done`
    // are not.
    expect(host.fileReadReceived.mock.calls).toEqual([['r1'], ['r1'], ['r1']]);
    expect(host.listeners.size).toBe(0);
  });

  it('fails with the stream, and when the host can’t start it', async () => {
    await expect(readFileContent(fakeHost(stream, [{ error: 'disk on fire' }]), '/f')).rejects.toThrow('disk on fire');
    const host = fakeHost(stream);
    host.fileReadStart.mockRejectedValue(new Error('window gone'));
    await expect(readFileContent(host, '/f')).rejects.toThrow('window gone');
  });

  it('cancels what nobody waits for any longer', async () => {
    const gone = new Error('closed');
    await expect(readFileContent(fakeHost({}), '/f', { signal: AbortSignal.abort(gone) })).rejects.toBe(gone);

    const host = fakeHost(stream);
    const early = new AbortController();
    const answered = readFileContent(host, '/f', { signal: early.signal });
    // Comes before the host's answer is taken up: the stream is never started, yet the host is
    // told to drop it.
    early.abort(gone);
    await expect(answered).rejects.toBe(gone);
    expect(host.fileReadStart).not.toHaveBeenCalled();

    const late = new AbortController();
    const streaming = readFileContent(host, '/f', { signal: late.signal });
    // Without chunks the stream stays open, so the read is surely still waiting when it is
    // aborted.
    await vi.waitFor(() => expect(host.fileReadStart).toHaveBeenCalled());
    late.abort(gone);
    await expect(streaming).rejects.toBe(gone);
    // One cancellation for the early abort and one for the late.
    expect(host.fileReadCancel.mock.calls).toEqual([['r1'], ['r1']]);
    expect(host.listeners.size).toBe(0);
  });
});

it('previews a file up to its limit', async () => {
  const small = fakeHost({ content: 'a\r\nb', size: 4 });
  // The limit is inclusive and applies to the size the host reports: 4 passes, though the text has
  // only three characters once its break is a line feed.
  expect(await readFilePreview(small, '/f', 4)).toEqual({ ok: true, content: 'a\nb', size: 4 });
  const large = fakeHost(stream);
  // The reported size of 10 exceeds 9, so the waiting stream is cancelled instead of read.
  expect(await readFilePreview(large, '/f', 9)).toEqual({ ok: false, reason: 'too-large' });
  expect(large.fileReadCancel).toHaveBeenCalledWith('r1');
  // Here 10 is within the limit, so the stream is read, and its error becomes a result rather than
  // a rejection.
  expect(await readFilePreview(fakeHost(stream, [{ error: 'no' }]), '/f', 10)).toEqual({
    ok: false,
    reason: 'unavailable',
  });
});
