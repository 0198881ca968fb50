import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginHttpTransferOptions } from '#contracts/plugin-api/http/request-options.ts';
import type { PluginHttpTransferJournal } from '#contracts/plugin-api/http/transfer-journal.ts';
import type { PluginSecretHolder } from '../../../secrets/contract.ts';
import type { HttpAddressPolicy } from '../network/addresses.ts';
import type { HttpCallControl } from '../requests/flight.ts';
import type { ResolveSecretBinding } from '../scoped/placements.ts';
import type { ScopedTarget } from '../scoped/prepare.ts';

/** The file that the person chose for a download. */
export interface TransferDestination {
  readonly target: PluginRef;
  readonly path: string;
  /** Of what was there when the download was made. */
  readonly identity: string;
  /** Throws once the plugin may no longer write there. */
  readonly authorize: (destination: string) => string;
}

export interface TransferRequest extends ScopedTarget, PluginSecretHolder {
  readonly url: string;
  readonly options: PluginHttpTransferOptions;
  readonly policy: HttpAddressPolicy;
  readonly resolve: ResolveSecretBinding;
  /** Lasts as long as the transfer may: the plugin's session, or its window. */
  readonly control: HttpCallControl;
}

export interface TransferRecord extends TransferRequest {
  readonly destination?: TransferDestination;
  journal: PluginHttpTransferJournal;
  readonly waiters: Set<() => void>;
  readonly releaseControl: () => void;
  /** Only while it runs. */
  running?: { readonly controller: AbortController; readonly done: Promise<void> };
  resource?: PluginRef;
  location?: PluginRef;
  achievedDurability?: 'atomic' | 'fsynced';
  locationDelivered?: true;
  claimed?: true;
  terminalAt?: number;
}
