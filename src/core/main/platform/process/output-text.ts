import { execFileSync } from 'node:child_process';
import { windowsSystemProgram } from './environment.ts';
import { CODE_PAGE_TIMEOUT_MS } from './limits.ts';
import { type Decode, decoderOfCodePage } from './oem-code-pages.ts';

/** The most bytes of an unfinished character at the end of a chunk. */
const LONGEST_REST = 3;

const strict = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
const lenient = new TextDecoder('utf-8', { ignoreBOM: true });

let knownCodePage: number | undefined;

/** The code page in which Windows console tools write, or 0 where there is none. Asked only once. */
export function readOemCodePage(): number {
  knownCodePage ??= process.platform === 'win32' ? askOemCodePage() : 0;
  return knownCodePage;
}

function askOemCodePage(): number {
  const key = String.raw`HKLM\SYSTEM\CurrentControlSet\Control\Nls\CodePage`;
  try {
    const answer = execFileSync(windowsSystemProgram('reg.exe'), ['query', key, '/v', 'OEMCP'], {
      encoding: 'utf8',
      timeout: CODE_PAGE_TIMEOUT_MS,
      windowsHide: true,
    });
    return Number(/OEMCP\s+REG_SZ\s+(\d+)/i.exec(answer)?.[1] ?? 0);
  } catch {
    return 0;
  }
}

/** The text of a complete output when it is UTF-8, its last character perhaps cut off. */
export function asUtf8(bytes: Uint8Array): string | undefined {
  const { text, rest } = splitUtf8(bytes);
  if (text === undefined || rest === 0) return text;
  return bytes.subarray(0, bytes.length - rest).some((byte) => byte >= 128) ? text : undefined;
}

/** The text of a complete output in whatever encoding a program used. */
export function decodeOutput(bytes: Uint8Array, codePage: () => number = readOemCodePage): string {
  return asUtf8(bytes) ?? fallbackDecoder(codePage)(bytes);
}

export interface StreamDecoder {
  push(chunk: Uint8Array): string;
  flush(): string;
}

/** Decodes a stream chunk by chunk. Each stream needs a decoder of its own. */
export function createStreamDecoder(codePage: () => number = readOemCodePage): StreamDecoder {
  let pending: Uint8Array = new Uint8Array();
  const take = (bytes: Uint8Array, kept: number): void => {
    pending = bytes.slice(bytes.length - kept);
  };
  return {
    push(chunk) {
      const bytes = pending.length === 0 ? chunk : Buffer.concat([pending, chunk]);
      const { text, rest } = splitUtf8(bytes);
      take(bytes, rest);
      return text ?? fallbackDecoder(codePage)(bytes);
    },
    flush() {
      const rest = pending;
      take(rest, 0);
      return rest.length === 0 ? '' : fallbackDecoder(codePage)(rest);
    },
  };
}

/** The text of the longest part that is UTF-8, leaving at most an unfinished character at the end. */
function splitUtf8(bytes: Uint8Array): { readonly text: string | undefined; readonly rest: number } {
  for (let rest = 0; rest <= LONGEST_REST && (rest === 0 || rest < bytes.length); rest += 1) {
    try {
      return { text: strict.decode(bytes.subarray(0, bytes.length - rest)), rest };
    } catch {
      // Try again without one more byte.
    }
  }
  return { text: undefined, rest: 0 };
}

function fallbackDecoder(codePage: () => number): Decode {
  return decoderOfCodePage(codePage()) ?? ((bytes) => lenient.decode(bytes));
}
