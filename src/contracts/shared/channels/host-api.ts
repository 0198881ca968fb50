import type { BulkChannel, EventChannel, OneWayChannel, RequestChannel } from './channel.ts';
import type { channelFamilies } from './table.ts';
import type { PageSide } from './long-text.ts';

/** Ends a subscription; calling it again does nothing. */
export type Remover = () => void;

/** The function that the page gets for a channel. */
export type Member<C> =
  C extends BulkChannel<infer S>
    ? (...args: PageSide<Parameters<S>>) => Promise<PageSide<Awaited<ReturnType<S>>>>
    : C extends RequestChannel<infer S>
      ? (...args: Parameters<S>) => Promise<Awaited<ReturnType<S>>>
      : C extends OneWayChannel<infer S>
        ? (...args: Parameters<S>) => void
        : C extends EventChannel<infer Payload>
          ? (callback: (payload: Payload) => void) => Remover
          : never;

/** The members that a family of channels gives to the page. */
export type Members<Family> = { readonly [K in keyof Family]: Member<Family[K]> };

type Intersection<Union> = (Union extends unknown ? (value: Union) => void : never) extends (value: infer All) => void
  ? All
  : never;

type ChannelMembers = Intersection<
  { [F in keyof typeof channelFamilies]: Members<(typeof channelFamilies)[F]> }[keyof typeof channelFamilies]
>;

/** What the bridge adds to the members that follow from the channel table. */
export interface HostFacts {
  /** The user's home directory, for showing paths with "~". */
  readonly homeDir: string;
  /** The host's operating system: "linux", "darwin" or "win32". */
  readonly platform: string;
  /** Whether error reports are sent. */
  readonly telemetryEnabled: boolean;
  /** True only in automated end-to-end runs. */
  readonly automation: boolean;
  /** The folder that this window was opened for. */
  readonly openFolder: string | null;
  /** The path of a dropped or picked file; null when it has none. */
  pathForFile(file: unknown): Promise<string | null>;
}

/** The page's only road to the host. */
export type HostApi = ChannelMembers & HostFacts;
