/** The host's own way to the runtime of one plugin in one window. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { ManagedOpencodeError } from './errors.ts';
import { RESPONSE_BYTES, RESTORE_TIMEOUT_MS } from './limits.ts';

export type FetchRuntime = (url: string, options: RequestInit) => Promise<Response>;

/** Where a runtime is, for as long as it is the same one. */
export interface RuntimeAddress {
  readonly generation: number;
  readonly child: object | null;
  readonly baseUrl: string;
  readonly password: string;
}

export function basicAuthorization(password: string): string {
  return `Basic ${Buffer.from(`opencode:${password}`).toString('base64')}`;
}

/** The body of a runtime's answer, which is never read past the ceiling. */
export async function readJson(response: Response): Promise<unknown> {
  const reader = response.body?.getReader();
  try {
    if (!response.ok || !reader) throw new ManagedOpencodeError('runtime_session_binding_failed');
    const chunks: Uint8Array[] = [];
    let bytes = 0;
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      bytes += chunk.value.length;
      if (bytes > RESPONSE_BYTES) throw new ManagedOpencodeError('runtime_session_binding_response_limit');
      chunks.push(chunk.value);
    }
    return JSON.parse(Buffer.concat(chunks).toString('utf8'));
  } finally {
    await reader?.cancel().catch(() => undefined);
    reader?.releaseLock();
  }
}

/** The sessions that a plugin set to work. Before the runtime ends, their turns do, with what they started. */
export class ManagedOpencodeSessionBindings {
  readonly #record: RuntimeAddress;
  readonly #fetch: FetchRuntime;
  /** The directory of each. */
  readonly #bound = new Map<string, string | undefined>();

  constructor(record: RuntimeAddress, fetchImpl: FetchRuntime) {
    this.#record = record;
    this.#fetch = fetchImpl;
  }

  async request(pathName: string, body?: unknown, signal?: AbortSignal): Promise<Response> {
    const { generation, child, baseUrl, password } = this.#record;
    if (!child || baseUrl === '') throw new ManagedOpencodeError('agent_server_not_running');
    const response = await this.#fetch(baseUrl + pathName, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { Authorization: basicAuthorization(password), 'Content-Type': 'application/json' },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      ...(signal && { signal }),
      redirect: 'error',
    });
    if (this.#record.generation === generation) return response;
    await response.body?.cancel().catch(() => undefined);
    throw new ManagedOpencodeError('agent_server_cancelled');
  }

  /** Call before a session gets its first work. */
  bind(sessionId: string, directory?: string): void {
    this.#bound.set(sessionId, directory);
  }

  /** Which of the bound sessions the runtime knows; the others were removed meanwhile. */
  async known(signal?: AbortSignal): Promise<string[]> {
    const sessions = await Promise.all(
      [...this.#bound].map(async ([id, directory]) => {
        const answer = await this.request(sessionPath(id, '', directory), undefined, signal);
        if (answer.status === 404) return null;
        const session = await readJson(answer);
        return isPlainRecord(session) && session['id'] === id ? id : null;
      }),
    );
    return sessions.filter((id) => id !== null);
  }

  /** Ends the turns that are at work, so that no command of theirs outlives the runtime. */
  async restore(): Promise<void> {
    const bound = [...this.#bound];
    this.#bound.clear();
    const signal = AbortSignal.timeout(RESTORE_TIMEOUT_MS);
    const answers = await Promise.allSettled(
      bound.map(async ([id, directory]) => {
        const answer = await this.request(sessionPath(id, '/abort', directory), {}, signal);
        await answer.body?.cancel().catch(() => undefined);
        if (!answer.ok && answer.status !== 404) throw new ManagedOpencodeError('runtime_session_binding_failed');
      }),
    );
    const failed = answers.find((answer) => answer.status === 'rejected');
    if (failed) throw failed.reason;
  }
}

function sessionPath(id: string, rest: string, directory: string | undefined): string {
  const query = directory === undefined ? '' : `?directory=${encodeURIComponent(directory)}`;
  return `/session/${encodeURIComponent(id)}${rest}${query}`;
}
