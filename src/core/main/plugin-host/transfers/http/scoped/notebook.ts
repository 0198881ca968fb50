import { isDeepStrictEqual } from 'node:util';
import type { NotebookRequest } from '#contracts/plugin-api/resources/host-requests.ts';
import type { PluginSecretLease } from '../../../secrets/leases.ts';
import { pluginSecretEchoError } from '../../../secrets/errors.ts';
import type { PluginFileActor } from '../../../resources/contract.ts';
import type { NotebookRemote } from '../../../resources/notebook/session.ts';
import { ScopedHttpError } from '../errors.ts';
import { pinnedAddresses, type ResolveName } from '../network/pinned-addresses.ts';
import type { HttpAddressPolicy } from '../network/addresses.ts';
import type { PreparedScopedRequest } from './prepare.ts';

/** The origin scope under which a plugin declares the notebook servers that it may use. */
export const NOTEBOOK_ORIGIN_SCOPE = 'jupyter';
/** The request slot of that scope which takes a server's token. */
export const NOTEBOOK_TOKEN_SLOT = 'token';

export type NotebookServer = NonNullable<NotebookRequest['server']>;

export function notebookServerUrl({ url: given }: NotebookServer): string {
  const url = URL.parse(given);
  if (!url || url.username || url.password || url.search || url.hash) {
    throw new ScopedHttpError('notebook_server_url_invalid', 'a notebook server has a plain address');
  }
  return url.href.replace(/\/$/, '');
}

export interface NotebookBindingPorts {
  readonly url: string;
  /** Judges the server anew, and reads its token anew, for whoever asks now. */
  prepare(actor?: PluginFileActor): PreparedScopedRequest;
  readonly policy: HttpAddressPolicy;
  readonly resolve?: ResolveName | undefined;
  assertCurrent(): void;
  takeSlot(): () => void;
  openLease(values: readonly string[]): PluginSecretLease;
}

/** A server that a plugin's notebook may use, until it is closed. It holds a place among the requests in flight. */
export async function bindNotebookServer(ports: NotebookBindingPorts): Promise<NotebookRemote> {
  const prepared = ports.prepare();
  const { headers } = prepared.request;
  const release = ports.takeSlot();
  let lease: PluginSecretLease | undefined;
  const close = (): void => {
    lease?.close();
    release();
  };
  try {
    const [first] = await pinnedAddresses(prepared.url, ports.policy, ports.resolve);
    ports.assertCurrent();
    lease = ports.openLease(prepared.values);
    const { patterns } = lease;
    return {
      url: ports.url,
      headers,
      address: first!.address,
      assertCurrent(actor) {
        if (isDeepStrictEqual(ports.prepare(actor).request.headers, headers)) return;
        throw new ScopedHttpError('notebook_server_credential_changed', 'the credential of that server has changed');
      },
      guard(text) {
        if (patterns.inText(text)) throw pluginSecretEchoError();
      },
      close,
    };
  } catch (error) {
    close();
    throw error;
  }
}
