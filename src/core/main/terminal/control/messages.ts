/** Whether what a shell sent is well formed. Each parser takes any JSON value and answers a copy of it, or null. */
import {
  type Check,
  either,
  having,
  list,
  nullable,
  oneOf,
  optional,
  parsedLater,
  record,
  text,
  textLike,
  wholeNumber,
} from '#contracts/shared/channels/checks.ts';
import { isTerminalLocationScheme } from '#contracts/shared/terminal/locations.ts';
import type { TerminalExit } from '#contracts/shared/terminal/runs.ts';
import { MAX_COMMAND_CHARS, MAX_INPUT_CHARS, MAX_LOCATION_CHARS } from './limits.ts';
import {
  BARRIER,
  CAPABILITY,
  type ChannelLeave,
  type CommandOpen,
  type ControlEnvelope,
  type ControlHello,
  type ControlKind,
  type ControlPayloads,
  FEATURE,
  isCommandId,
  OPAQUE_ID,
  SIGNAL,
  TERMINAL_CONTROL_FEATURES,
  TERMINAL_CONTROL_PROTOCOL,
} from './protocol.ts';

/** A newer shell may offer features that this host has never heard of. */
const MAX_OFFERED_FEATURES = 64;

const token = (pattern: RegExp): Check<string> => textLike(pattern, 'a token', 64);
const distinct = <T>(check: Check<T[]>): Check<T[]> =>
  having(check, (values) => new Set(values).size === values.length, 'must not repeat anything');

const commandId = having(text(), isCommandId, 'must be a command id');
const features = distinct(list(oneOf(...TERMINAL_CONTROL_FEATURES), TERMINAL_CONTROL_FEATURES.length));
const offeredFeatures = distinct(list(token(FEATURE), MAX_OFFERED_FEATURES));
const addressed = { protocol: oneOf(TERMINAL_CONTROL_PROTOCOL), sessionId: token(OPAQUE_ID) };

const exit: Check<TerminalExit> = either(
  record({ kind: oneOf('code'), code: wholeNumber() }),
  record({ kind: oneOf('signal'), signal: token(SIGNAL) }),
  record({ kind: oneOf('pty_exit'), code: nullable(wholeNumber()) }),
);

const PAYLOADS: { readonly [Kind in ControlKind]: Check<ControlPayloads[Kind]> } = {
  'prompt.started': record({}),
  'prompt.ready': record({}),
  'input.snapshot': having(
    record({ value: text({ max: MAX_INPUT_CHARS }), cursor: wholeNumber({ min: 0 }) }),
    ({ value, cursor }) => cursor <= value.length,
    'must have its cursor in its value',
  ),
  'command.accepted': record({ commandId, command: text({ max: MAX_COMMAND_CHARS }) }),
  'command.started': record({ commandId }),
  'command.finished': record({ commandId, exit }),
  'location.changed': record({
    scheme: having(text(), isTerminalLocationScheme, 'must be a scheme'),
    authority: text({ max: 512 }),
    path: text({ min: 1, max: MAX_LOCATION_CHARS }),
  }),
  'history.decision': record({ commandId, decision: oneOf('persist', 'private', 'skip'), reason: token(FEATURE) }),
  'features.changed': record({ features }),
};

const hello: Check<ControlHello> = record({
  protocols: having(distinct(list(wholeNumber({ min: 1 }), 8)), ({ length }) => length > 0, 'must name one'),
  shell: text({ min: 1, max: 64 }),
  features: offeredFeatures,
  capability: token(CAPABILITY),
});

const envelope = record({
  ...addressed,
  sequence: wholeNumber({ min: 1 }),
  kind: oneOf(...(Object.keys(PAYLOADS) as ControlKind[])),
  // Read by `parsePayload`.
  payload: parsedLater<object>(),
  barrier: optional(token(BARRIER)),
});

const commandOpen: Check<CommandOpen> = record({ ...addressed, request: oneOf('command.open') });

const channelLeave: Check<ChannelLeave> = record({
  ...addressed,
  request: oneOf('channel.leave'),
  reason: oneOf('shell_replaced', 'shell_settings'),
});

function parse<T>(check: Check<T>, value: unknown): T | null {
  return check(value, 'message') === null ? (structuredClone(value) as T) : null;
}

export const parseFeatures = (value: unknown): string[] | null => parse(features, value);
export const parseHello = (value: unknown): ControlHello | null => parse(hello, value);
export const parseChannelLeave = (value: unknown): ChannelLeave | null => parse(channelLeave, value);
export const parseTerminalControlCommandOpen = (value: unknown): CommandOpen | null => parse(commandOpen, value);

export function parsePayload<Kind extends ControlKind>(kind: Kind, value: unknown): ControlPayloads[Kind] | null {
  return parse(PAYLOADS[kind], value);
}

export function parseTerminalControlEnvelope(value: unknown): ControlEnvelope | null {
  if (envelope(value, 'message') !== null) return null;
  const outer = value as ControlEnvelope;
  const payload = parsePayload(outer.kind, outer.payload);
  return payload && ({ ...outer, payload } as ControlEnvelope);
}
