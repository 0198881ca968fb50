import type { PluginRef, PluginRefKind } from '#contracts/plugin-api/contracts/refs.ts';
import type { NarrowedTransferSnapshot } from '#contracts/plugin-api/transfers/acceptance.ts';
import type { PluginDeliveredItem } from '#contracts/plugin-api/transfers/delivery.ts';

/** The type under which the platform lists files from outside. */
export const PLUGIN_VIEW_FILE_DRAG_TYPE = 'Files';

export type TransferSourceBinding = NonNullable<NarrowedTransferSnapshot['transferSource']>;

/** How files cross: as sealed copies within a ceiling, or as the source of one declared upload. */
export type TransferSnapshotPlan = Pick<NarrowedTransferSnapshot, 'access' | 'transferSource'> & {
  readonly maxBytes?: number;
};

/** All of one transfer that needs a ref. */
export interface TransferBatch {
  readonly files?: readonly File[];
  /** One flag for each file. */
  readonly directories?: readonly boolean[];
  readonly texts?: readonly string[];
  readonly images?: readonly Blob[];
  readonly documents?: readonly string[];
}

export interface MintedTransferRef {
  readonly ref: PluginRef;
  readonly refKind: PluginRefKind & NonNullable<PluginDeliveredItem['refKind']>;
}

export type SealedTransferRefs = Readonly<Record<'texts' | 'images' | 'documents', readonly MintedTransferRef[]>>;

export type MintedTransfer =
  | {
      readonly ok: true;
      /** Of the files, in their order. */
      readonly refs: readonly MintedTransferRef[];
      readonly sealed: SealedTransferRefs;
      cancel(): void;
      /** From then on the refs end with that call, unless the plugin retains them. */
      readonly bindCall: (requestId: string) => void;
    }
  | { readonly ok: false; readonly refusal: string };

export interface SpoolReservation {
  seal(bytes: Uint8Array<ArrayBuffer>): Promise<PluginRef | null>;
  abort(): void;
}

/** The host's side of a transfer, acting for one plugin. Nothing rejects: a failure answers null. */
export interface TransferIo {
  /** A picked-file target for a dropped file. */
  adoptFile(file: File): Promise<PluginRef | null>;
  /** A sealed copy of each, all or none. */
  snapshotFiles(files: readonly File[], plan: TransferSnapshotPlan): Promise<readonly PluginRef[] | null>;
  /** A read-only root for a dropped folder. */
  adoptRoot?(folder: File): Promise<PluginRef | null>;
  reserveBytes(bytes: number): Promise<SpoolReservation | null>;
  closeFile(target: PluginRef): void;
  closeRoot?(root: PluginRef): void;
  closeResource(resource: PluginRef): void;
}
