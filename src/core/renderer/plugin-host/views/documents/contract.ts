import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginDocumentAddress } from '#contracts/plugin-api/views/documents/address.ts';
import type { PluginDocumentReservation } from '#contracts/shared/channels/plugins/plugins.ts';
import type { chooseDialog } from '../../../ui/dialogs/choose-dialog.ts';
import type { PluginDocumentBufferStore } from './buffer-store.ts';

/** One slot of an open tab. */
export interface ViewDocument {
  readonly address: PluginDocumentAddress;
  readonly key: string;
  /** The ref that the plugin holds. */
  readonly dto: PluginRef;
}

/** What one plugin's documents need from outside the window. */
export interface ViewDocumentIo {
  reserveDocumentSlots(requests: readonly PluginDocumentReservation[]): Promise<unknown>;
  releaseDocumentSlots(addresses: readonly PluginDocumentAddress[], disposition?: 'keep-in-session'): Promise<unknown>;
  /** False when the person picked no file. */
  exportDocumentText(suggestedName: string, text: string): Promise<boolean>;
  /** Also closes the resource. */
  readResourceText(ref: PluginRef): Promise<string>;
}

export interface ViewDocumentPorts {
  readonly documentBuffers: PluginDocumentBufferStore;
  readonly io: ViewDocumentIo;
  readonly projectSessionId: string;
  readonly choose: typeof chooseDialog;
  /** Answers a save of the session that fails once the project of this moment is gone. */
  captureDocumentPublication(): () => Promise<void>;
  layoutChanged(): void;
}
