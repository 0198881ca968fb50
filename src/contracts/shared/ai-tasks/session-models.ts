/** The models that an agent tool offers, the choice of one, and the road to one through the person's own router. */
import { isBoolean } from '../records/members.ts';
import {
  distinct,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  type Tested,
} from '../records/shapes.ts';
import { isPermissionToken } from './permissions.ts';
import { isSha256Digest } from './values.ts';

export const AGENT_MODEL_CATALOGUE_LIMITS = Object.freeze({
  models: 256,
  efforts: 16,
  labelChars: 256,
  descriptionChars: 2048,
});
const LIMITS = AGENT_MODEL_CATALOGUE_LIMITS;

export const AGENT_IMAGE_MEDIA_TYPES = Object.freeze(['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const);

/** A model, an effort or a permission mode. It travels in a tool's arguments. */
export const isSelectionToken = isPermissionToken;

const isModelRow = shape({
  id: isSelectionToken,
  label: text(0, LIMITS.labelChars),
  description: nullable(text(0, LIMITS.descriptionChars)),
  efforts: distinct(listOf(isSelectionToken, 0, LIMITS.efforts)),
  /** The model that an alias stands for. */
  resolvedModel: optional(isSelectionToken),
});
export type AgentModelRow = Tested<typeof isModelRow>;

export const validateAgentModelCatalogue = shape({
  models: distinct(listOf(isModelRow, 1, LIMITS.models), ({ id }) => id),
  /** Whether a running session can take another. */
  switchable: isBoolean,
  current: optional(shape({ model: isSelectionToken, effort: nullable(isSelectionToken) })),
});
export type AgentModelCatalogue = Tested<typeof validateAgentModelCatalogue>;

export const validateAgentSessionSelectionShape = shape({
  model: isSelectionToken,
  effort: nullable(isSelectionToken),
  permissionMode: optional(isSelectionToken),
});
export type AgentSessionSelection = Tested<typeof validateAgentSessionSelectionShape>;

const UNSAFE_IN_ADDRESS = /[\u0000-\u0020"'\\]/;

function isRouterAddress(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > 2048 || UNSAFE_IN_ADDRESS.test(value)) return false;
  if (!URL.canParse(value) || /[?#]/.test(value)) return false;
  const { protocol, username, password } = new URL(value);
  return (protocol === 'https:' || protocol === 'http:') && username === '' && password === '';
}

const isRouteId = textLike(/^[^\s\p{Cc}]+$/u, 256);

/** It names the slot of the router's key and never holds the key itself. */
export const validateStructuredSessionRoute = having(
  shape({
    selection: shape({
      schemaVersion: oneOf(1),
      routerId: isRouteId,
      modelId: isRouteId,
      routerVersion: isSha256Digest,
    }),
    protocol: oneOf('anthropic-messages', 'openai-responses', 'openai-chat-completions'),
    authMode: oneOf('bearer', 'x-api-key', 'none'),
    baseUrl: isRouterAddress,
    secretKey: nullable(text(1, 512)),
    catalogue: validateAgentModelCatalogue,
  }),
  ({ selection, authMode, secretKey, catalogue }) =>
    secretKey === (authMode === 'none' ? null : `key:${selection.routerId}`) &&
    catalogue.models.some(({ id }) => id === selection.modelId),
);
export type StructuredSessionRoute = Tested<typeof validateStructuredSessionRoute>;

export const isImageCapabilities = shape({
  images: isBoolean,
  imageMediaTypes: distinct(listOf(oneOf(...AGENT_IMAGE_MEDIA_TYPES), 0, AGENT_IMAGE_MEDIA_TYPES.length)),
});
export type AgentImageCapabilities = Tested<typeof isImageCapabilities>;
