import type { automationChannels } from './automation.ts';
import type { BridgeFacts } from './bridge-arguments.ts';
import type { BulkChannel, Channel, EventChannel, FOR_PRINCIPAL, OneWayChannel, RequestChannel } from './channel.ts';
import type { channelFamilies } from './table.ts';
import type { PageGiven, PageSide } from './long-text.ts';
import type { PluginPrincipal } from './principal.ts';

/** Ends a subscription; calling it again does nothing. */
export type Remover = () => void;

/** The function that the page gets for a channel. */
export type Member<C> =
  C extends BulkChannel<infer S>
    ? (...args: PageGiven<Parameters<S>>) => Promise<PageSide<Awaited<ReturnType<S>>>>
    : C extends RequestChannel<infer S>
      ? (...args: Parameters<S>) => Promise<Awaited<ReturnType<S>>>
      : C extends OneWayChannel<infer S>
        ? (...args: Parameters<S>) => void
        : C extends EventChannel<infer Payload>
          ? (callback: (payload: Payload) => void) => Remover
          : never;

/** The members that a family of channels gives to the page. */
export type Members<Family> = {
  readonly [K in keyof Family]: Family[K] extends Channel
    ? Member<Family[K]>
    : K extends typeof FOR_PRINCIPAL
      ? (principal: PluginPrincipal) => BoundMembers<Family[K]>
      : Members<Family[K]>;
};

/** The members of a group whose principal is bound. */
export type BoundMembers<Group> = {
  readonly [K in keyof Group]: Group[K] extends EventChannel
    ? Member<Group[K]>
    : Member<Group[K]> extends (principal: PluginPrincipal, ...args: infer Rest) => infer Answer
      ? (...args: Rest) => Answer
      : never;
};

type Intersection<Union> = (Union extends unknown ? (value: Union) => void : never) extends (value: infer All) => void
  ? All
  : never;

type ChannelMembers = Intersection<
  { [F in keyof typeof channelFamilies]: Members<(typeof channelFamilies)[F]> }[keyof typeof channelFamilies]
>;

/** What the bridge adds to the members that follow from the channel table. */
export interface HostFacts extends BridgeFacts {
  /** The absolute path of a file that the person dropped or picked; null when it has none. */
  pathForFile(file: object): Promise<string | null>;
}

/** The page's only road to the host. */
export type HostApi = ChannelMembers & Partial<Members<typeof automationChannels>> & HostFacts;
