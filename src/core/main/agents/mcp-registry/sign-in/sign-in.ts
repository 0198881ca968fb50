/** The sign-in that MCP servers offer. The person does it in their browser; only the host learns the token. */
import { randomBytes } from 'node:crypto';
import { auth, type OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import { codedError } from '../../../plugin-host/services/contract.ts';
import { isNumericLoopbackHost } from '../../../plugin-host/runtime/listeners/descriptor.ts';
import { openOAuthRedirect } from './redirect.ts';
import { boundedText, readMcpOAuthResponse } from './response.ts';

/** Metadata with all its addresses takes a few kilobytes. */
const MAX_RESPONSE_BYTES = 256 * 1024;
const REQUEST_TIMEOUT_MS = 30_000;
/** A person may have to look for a password first. */
const SIGN_IN_TIMEOUT_MS = 10 * 60_000;
/** It becomes a header of the agent's requests: a line break in it would begin another one. */
const TOKEN = /^[\x20-\x7e]+$/;

export interface McpSignInPorts {
  readonly fetch: typeof fetch;
  readonly openExternal: (url: string) => Promise<void>;
  /** Asks the person before a page opens. */
  readonly confirm: (endpoint: string, signal: AbortSignal) => Promise<boolean>;
}

/** Nobody on the way may read or change what is sent there. */
function assertPrivate({ protocol, hostname }: URL): void {
  const isLoopback = hostname === 'localhost' || hostname === '[::1]' || isNumericLoopbackHost(hostname);
  if (protocol !== 'https:' && !(protocol === 'http:' && isLoopback)) throw codedError('mcp_oauth_address_refused');
}

function boundedFetch(ports: McpSignInPorts, signal: AbortSignal) {
  return async (url: string | URL, init: RequestInit = {}): Promise<Response> => {
    assertPrivate(new URL(url));
    const limit = AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]);
    const response = await ports.fetch(url, { ...init, redirect: 'error', signal: limit });
    const { status, statusText } = response;
    if (response.ok) return Response.json(await readMcpOAuthResponse(response, MAX_RESPONSE_BYTES), { status });
    const text = response.body ? await boundedText(response.body, MAX_RESPONSE_BYTES) : '';
    return new Response(text, { status, statusText });
  };
}

/** Answers the access token. Rejects with a code that begins with "mcp_oauth_". */
export async function signInToMcpServer(
  serverUrl: string,
  ports: McpSignInPorts,
  caller: AbortSignal,
): Promise<string> {
  const signal = AbortSignal.any([caller, AbortSignal.timeout(SIGN_IN_TIMEOUT_MS)]);
  const state = randomBytes(32).toString('base64url');
  await using redirect = await openOAuthRedirect(state, signal);
  const kept: {
    client?: Awaited<ReturnType<OAuthClientProvider['clientInformation']>>;
    verifier?: string;
    token?: string;
  } = {};
  const provider: OAuthClientProvider = {
    redirectUrl: redirect.url,
    clientMetadata: {
      client_name: 'Vorn',
      redirect_uris: [redirect.url],
      grant_types: ['authorization_code'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    },
    state: () => state,
    clientInformation: () => kept.client,
    saveClientInformation: (client) => void (kept.client = client),
    tokens: () => undefined,
    saveTokens: ({ access_token: token }) => void (kept.token = token),
    saveCodeVerifier: (verifier) => void (kept.verifier = verifier),
    codeVerifier: () => kept.verifier ?? '',
    async redirectToAuthorization(page) {
      assertPrivate(page);
      if (!(await ports.confirm(page.origin + page.pathname, signal))) throw codedError('mcp_oauth_declined');
      await ports.openExternal(page.href);
    },
  };
  const fetchFn = boundedFetch(ports, signal);
  assertPrivate(new URL(serverUrl));
  if ((await auth(provider, { serverUrl, fetchFn })) === 'REDIRECT') {
    await auth(provider, { serverUrl, fetchFn, authorizationCode: await redirect.code });
  }
  if (!kept.token || !TOKEN.test(kept.token)) throw codedError('mcp_oauth_response_invalid');
  return kept.token;
}
