/**
 * How a channel between a workbench page and the host is declared, once.
 *
 * A family is a record in a file of its own. The key of a channel is the name of its member on the
 * page's host API object; its signature names the arguments and the answer, its checks prove the
 * arguments in the host, one for each argument in order:
 *
 *     // channels/files.ts
 *     export const fileChannels = {
 *       readFile: request<(path: string, options?: ReadOptions) => FileRead>("file:read", [
 *         filePath,
 *         optional(readOptions),
 *       ]),
 *       writeFile: bulkRequest<(path: string, text: LongText, options: WriteOptions) => WrittenFile>(
 *         "file:write",
 *         [filePath, longText(MAX_TEXT_FILE_BYTES), writeOptions],
 *       ),
 *       fileReadCancel: oneWay<(requestId: string) => void>("file:read-cancel", [requestId]),
 *       onFileChunk: event<FileChunk>("file:chunk"),
 *     };
 *
 * and one line in `table.ts` puts it on the host API. The rest follows: `hostApi.readFile(path)`
 * answers a promise in the page, and the host registers
 *
 *     channels.handle(fileChannels.readFile, async (call, path, options) => …);
 *     channels.on(fileChannels.fileReadCancel, (call, requestId) => …);
 *     sendEvent(page, fileChannels.onFileChunk, { requestId, data });
 *
 * A record inside a family is a group, an object of its own on the host API. A group named
 * `forPrincipal` is a function there, which binds the first argument of its calls:
 *
 *     export const automationsChannels = {
 *       automations: {
 *         forPrincipal: { list: request<(principal: PluginPrincipal) => Row[]>("automations:list", [pluginPrincipal]) },
 *         onChanged: event<Change>("automations:changed", { filter: sanitizeChange }),
 *       },
 *     };
 *     await hostApi.automations.forPrincipal(principal).list();
 */
import type { Check } from './checks.ts';

/** The shape of any signature: what a channel takes and answers. */
export type Signature = (...args: never[]) => unknown;

/** One check for each argument, with the types of the signature. */
export type ChecksOf<S extends Signature> = ChecksFor<Parameters<S>>;
type ChecksFor<P extends readonly unknown[]> = { readonly [I in keyof P]-?: Check<P[I]> };

/**
 * What a call belongs to. A "project" call runs for the project that its window shows, and its
 * answer is refused when the window has left that project meanwhile. A "window" call controls the
 * window itself (activating a folder, answering a question, saving the session) and always gets
 * its answer.
 */
export type Binding = 'project' | 'window';

/**
 * Which arguments the bridge sends: all declared ones, also those left out; exactly those given; or
 * the declared ones with the last only when it is given, or only when it is true. The host checks
 * whatever comes.
 */
export type SentArguments = 'declared' | 'as-given' | 'last-if-present' | 'last-if-true';

interface Arguments {
  /** "family:verb", unique in the whole table. */
  readonly name: string;
  readonly checks: readonly Check<unknown>[];
  readonly binding: Binding;
  readonly sends: SentArguments;
  readonly checkAnswer?: (answer: unknown) => void;
}

/** A request: the page gets a promise of the answer. */
export interface RequestChannel<S extends Signature = Signature> extends Arguments {
  readonly sort: 'request';
  readonly bulk: false;
  readonly signature?: S;
}

/**
 * A request whose texts may be very large. They travel in pieces between other messages, and the
 * handler starts when all have come. Declare such texts as `LongText`.
 */
export interface BulkChannel<S extends Signature = Signature> extends Arguments {
  readonly sort: 'request';
  readonly bulk: true;
  readonly signature?: S;
}

/** A message to the host without an answer; one with bad arguments is reported and dropped. */
export interface OneWayChannel<S extends Signature = Signature> extends Arguments {
  readonly sort: 'one-way';
  readonly bulk: false;
  readonly signature?: S;
}

/** A message from the host to a page. Its member takes a callback and answers its remover. */
export interface EventChannel<Payload = unknown> {
  readonly sort: 'event';
  readonly name: string;
  readonly bulk: false;
  readonly filter?: (payload: unknown) => Payload | null;
  readonly payload?: Payload;
}

export type CallChannel = RequestChannel | BulkChannel | OneWayChannel;
export type Channel = CallChannel | EventChannel;

/** Channels and groups of them by the names of their members. */
export interface ChannelFamily {
  readonly [member: string]: Channel | ChannelFamily;
}

/** The name of a group whose calls all take a plugin's principal first. */
export const FOR_PRINCIPAL = 'forPrincipal';

export function isChannel(entry: Channel | ChannelFamily): entry is Channel {
  return typeof entry.sort === 'string';
}

interface CallOptions {
  /** "project" unless given. */
  readonly binding?: Binding;
  /** "declared" unless given. */
  readonly sends?: SentArguments;
}

interface RequestOptions extends CallOptions {
  /** Runs in the bridge. What it throws rejects the call, and the page never sees the answer. */
  readonly checkAnswer?: (answer: unknown) => void;
}

interface EventOptions<Payload> {
  /** Runs in the bridge: the callback gets what it answers, and is not called for null. */
  readonly filter?: (payload: unknown) => Payload | null;
}

const USUAL = { binding: 'project', sends: 'declared' } as const;

export function request<S extends Signature>(
  name: string,
  checks: ChecksOf<S>,
  options: RequestOptions = {},
): RequestChannel<S> {
  return { sort: 'request', bulk: false, name, checks, ...USUAL, ...options };
}

export function bulkRequest<S extends Signature>(
  name: string,
  checks: ChecksOf<S>,
  options: RequestOptions = {},
): BulkChannel<S> {
  return { sort: 'request', bulk: true, name, checks, ...USUAL, ...options };
}

export function oneWay<S extends Signature>(
  name: string,
  checks: ChecksOf<S>,
  options: CallOptions = {},
): OneWayChannel<S> {
  return { sort: 'one-way', bulk: false, name, checks, ...USUAL, ...options };
}

export function event<Payload = void>(name: string, options: EventOptions<Payload> = {}): EventChannel<Payload> {
  return { sort: 'event', bulk: false, name, ...options };
}
