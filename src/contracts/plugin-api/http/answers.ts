/** What a plugin hears of its requests and downloads. None of it holds a cookie's value or a secret that the host placed. */
import type { PluginRef } from '../contracts/refs.ts';
import type { CapturedSecretRef, HttpTransferRef } from '../secrets/refs.ts';
import type { PluginHttpTransferState } from './transfer-journal.ts';

type Headers = Readonly<Record<string, string>>;

/** A failure has the status 0 and an `error`. Anything that the server answered is an answer, also a refusal. */
export interface HttpRequestResult {
  readonly status: number;
  readonly ok: boolean;
  readonly body: string;
  /** The answer was longer, and was cut. */
  readonly truncated?: true;
  readonly headers?: Headers;
  readonly error?: string;
}

/** A stream ends with exactly one "error" or "done". */
export type HttpStreamNews =
  | { readonly kind: 'open'; readonly status: number; readonly ok: boolean }
  | { readonly kind: 'chunk'; readonly text: string }
  | { readonly kind: 'error'; readonly error: string }
  | { readonly kind: 'done'; readonly status: number };
export type HttpStreamEvent = { readonly id: string } & HttpStreamNews;

export interface PluginHttpCookie {
  readonly name: string;
  readonly domain: string;
  readonly path: string;
  readonly secure: boolean;
  readonly httpOnly: boolean;
  readonly sameSite: string;
  readonly expires: string;
}

export interface PluginHttpCapture {
  readonly id: string;
  readonly ref: CapturedSecretRef;
}

export interface ScopedHttpResult extends HttpRequestResult {
  readonly cookies?: readonly PluginHttpCookie[];
  /** Only of a request that asked for some, and has got all of them. */
  readonly captures?: readonly PluginHttpCapture[];
  readonly errorCode?: string;
}

export interface PluginOriginGranted {
  readonly outcome: 'granted' | 'declined' | 'unchanged';
  readonly origin: string;
}

export interface PluginOriginRevoked {
  readonly outcome: 'revoked' | 'unchanged';
}

export interface PluginHttpTransferCreated {
  readonly transfer: HttpTransferRef;
  readonly revision: 0;
}

export interface PluginHttpTransferView {
  readonly revision: number;
  readonly state: PluginHttpTransferState;
  readonly receivedBytes: number;
  readonly totalBytes?: number;
  /** Where the person's file now is. */
  readonly location?: PluginRef;
  readonly achievedDurability?: 'atomic' | 'fsynced';
  readonly errorCode?: string;
}
