/** What a plugin hands to a configuration operation in place of a value: it refers to something that the host holds. */
import { isPluginOpaqueRef, isPluginRefRevision, type PluginRef } from '../contracts/refs.ts';
import { isSecretRef, type SecretRef } from '../secrets/refs.ts';
import { PLUGIN_SECRET_SLOT_KINDS } from '../secrets/slots.ts';
import { either, oneOf, shape, textLike, type Tested } from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_CONFIG_BINDING_KINDS = Object.freeze([
  'SecretRef',
  'host-source',
  'NativeEntityRef',
  'ServiceHandleRef',
] as const);
export type PluginConfigBindingKind = (typeof PLUGIN_CONFIG_BINDING_KINDS)[number];
export const isPluginConfigBindingKind = oneOf(...PLUGIN_CONFIG_BINDING_KINDS);
export const PLUGIN_CONFIG_SECRET_KINDS = PLUGIN_SECRET_SLOT_KINDS;

/** The name of a host source, or of what a binding is compatible with: "mcp-registry", "mcp-registry:entry:v1". */
export const isPluginConfigSourceName = textLike(/^[a-z][a-z0-9-]*(?::[a-z0-9][a-z0-9.-]*)*$/, 128);

/** Data that only the host has, as the plugin last saw it. */
export const isPluginConfigHostSourceRef = shape({
  sourceId: isPluginConfigSourceName,
  generation: isPluginRefRevision,
});
export type PluginConfigHostSourceRef = Tested<typeof isPluginConfigHostSourceRef>;

export type PluginConfigBinding = PluginRef | SecretRef | PluginConfigHostSourceRef;
export const isPluginConfigBinding = either(
  (value): value is PluginRef => isPluginOpaqueRef(value),
  isSecretRef,
  isPluginConfigHostSourceRef,
);
