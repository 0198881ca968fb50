/** The small methods that need no capability: notices, the clipboard, a plugin's own settings, refs and workers. */
import { isPluginOpaqueRef, isPluginRefKind } from '../../contracts/refs.ts';
import { WIRE_FORBIDDEN_KEYS } from '../limits.ts';
import { isBoolean, isIdentifier, isLocalizedTextValue, isRecord } from '../argument-primitives/primitives.ts';
import { argumentList, atLeast, either, having, optional, shape, text } from '../argument-primitives/shapes.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { method } from './row.ts';

const MAX_CLIPBOARD_LENGTH = 1024 * 1024;
const isSettingKey = having(text(1, 128), (key) => !WIRE_FORBIDDEN_KEYS.has(key));

/** These count against the plugin's notifications of a minute. */
export const PLUGIN_NOTIFICATION_METHODS: readonly string[] = Object.freeze(['ui.notify']);

export const windowBasics = {
  'ui.notify': method({ args: argumentList(isLocalizedTextValue, optional(shape({ error: optional(isBoolean) }))) }),
  'clipboard.writeText': method({ args: argumentList(text(0, MAX_CLIPBOARD_LENGTH)), refs: ['ActionContext'] }),
  /** A PNG that the host has drawn for the plugin, such as a render of its visual. */
  'clipboard.writeImage': method({ args: argumentList(isPluginOpaqueRef), refs: ['ActionContext', 'ResourceRef'] }),
  'settings.get': method({ args: argumentList(isSettingKey), detachable: true }),
  'settings.set': method({ args: atLeast(2, argumentList(isSettingKey, isPluginWorkerRpcValue)) }),
  /** The kind, and the ref that is to outlive its call or its view. */
  'resource.retain': method({ args: argumentList(isPluginRefKind, either(isRecord, isIdentifier)) }),
  /** By the worker's name in the manifest. */
  'compute.start': method({ args: argumentList(isIdentifier) }),
  'compute.stop': method({ args: argumentList(isIdentifier), detachable: true }),
};
