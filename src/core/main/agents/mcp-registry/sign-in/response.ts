/*
 * Turns an HTTP answer into a JSON record without holding more than `maxBytes` of its body. Status
 * and shape are checked around `boundedText`, which can also be used alone for bodies that aren't
 * JSON.
 */
import { isRecord } from '#contracts/shared/records/members.ts';
import { codedError } from '../../../plugin-host/services/contract.ts';

/** One JSON record of the sign-in, which may come from anybody's server. */
export async function readMcpOAuthResponse(
  response: Response,
  maxBytes: number,
): Promise<Readonly<Record<string, unknown>>> {
  if (!response.ok || !response.body) {
    await response.body?.cancel().catch(() => {});
    throw codedError('mcp_oauth_response_refused');
  }
  const value: unknown = JSON.parse(await boundedText(response.body, maxBytes));
  if (!isRecord(value)) throw codedError('mcp_oauth_response_invalid');
  return value;
}

export async function boundedText(body: ReadableStream<Uint8Array>, maxBytes: number): Promise<string> {
  const reader = body.getReader();
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      // Decoding waits for all chunks, since a character may be split between two.
      if (done) return new TextDecoder().decode(Buffer.concat(chunks));
      bytes += value.length;
      if (bytes > maxBytes) throw codedError('mcp_oauth_response_budget');
      chunks.push(value);
    }
  } finally {
    // Ends the stream when the budget stopped it early.
    await reader.cancel().catch(() => {});
  }
}
