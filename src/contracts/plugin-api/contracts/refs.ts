/** Plugin refs: the opaque texts by which a plugin holds an object that stays with its host. */
import { hasOnlyKeys, isRecord } from '../workers/argument-primitives/primitives.ts';

export const IMPLEMENTED_PLUGIN_REF_KINDS = Object.freeze([
  'ActionContext',
  'RootRef',
  'ResourceRef',
  'TextStreamRef',
  'TransferSourceRef',
  'DocumentRef',
  'SelectionRef',
  'PickedFileRef',
  'SaveTargetRef',
  'SavedLocationRef',
  'AgentAutomationLeaseRef',
  'AgentTaskRef',
  'AgentWorkspaceLeaseRef',
  'AgentContributionRef',
  'AgentAdmissionRef',
  'NativeEntityRef',
  'ProcessRef',
  'SidecarTransferRef',
  'PackageLeaseRef',
  'SecretDraftRef',
  'ServiceHandleRef',
  'DialogRef',
  'TerminalLocationRef',
  'TerminalRef',
  'NetworkTunnelRef',
  'TabRef',
  'StorageTxRef',
  'SecretRef',
  'CapturedSecretRef',
  'HttpTransferRef',
  'SensitiveTextRef',
] as const);
export type PluginRefKind = (typeof IMPLEMENTED_PLUGIN_REF_KINDS)[number];

/** What a ref ends with, from the shortest life to the longest. */
export const PLUGIN_REF_RETENTION_CLASSES = Object.freeze(['call', 'view', 'document', 'plugin'] as const);
export type PluginRefRetention = (typeof PLUGIN_REF_RETENTION_CLASSES)[number];

export const PLUGIN_REF_HANDLE_BYTES = 32;
const HANDLE = /^[A-Za-z0-9_-]{43}$/;

export interface PluginRef {
  readonly handle: string;
  readonly revision: string;
}

/** The one answer to every bad ref of a kind: it never tells a forged ref from a closed one or another plugin's. */
export class PluginRefRefusedError extends Error {
  override readonly name = 'PluginRefRefusedError';
  readonly kind: PluginRefKind;
  readonly code: string;
  readonly sentence: string;

  constructor(kind: PluginRefKind, code: string, sentence: string) {
    super(`${code}: ${sentence}`);
    this.kind = kind;
    this.code = code;
    this.sentence = sentence;
  }
}

/** A fresh handle or revision: random bytes as unpadded base64url. */
export function mintPluginRefHandle(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(PLUGIN_REF_HANDLE_BYTES));
  return btoa(String.fromCharCode(...bytes))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replaceAll('=', '');
}

export function isPluginRefKind(value: unknown): value is PluginRefKind {
  return IMPLEMENTED_PLUGIN_REF_KINDS.some((kind) => kind === value);
}

/** The form alone: whether a handle names anything is known only to the registry that minted it. */
export function isPluginRefHandle(value: unknown): value is string {
  return typeof value === 'string' && HANDLE.test(value);
}
export const isMintedPluginRefHandle = isPluginRefHandle;
/** A revision is minted like a handle, or is a SHA-256 digest in the same spelling. */
export const isPluginRefRevision = isPluginRefHandle;

/** Exactly a handle and a revision: the form of most kinds of ref. */
export function isPluginOpaqueRef(value: unknown): value is PluginRef {
  return (
    isRecord(value) &&
    hasOnlyKeys(value, ['handle', 'revision']) &&
    isPluginRefHandle(value['handle']) &&
    isPluginRefRevision(value['revision'])
  );
}

/** A handle that a provider's worker has made for an object of its own begins so. No consumer ever gets one. */
export const PROVIDER_LOCAL_HANDLE_PREFIX = 'cb:';

export function isPluginServiceHandleRef(value: unknown): value is PluginRef {
  if (!isRecord(value) || typeof value['handle'] !== 'string') return false;
  const start = value['handle'].startsWith(PROVIDER_LOCAL_HANDLE_PREFIX) ? PROVIDER_LOCAL_HANDLE_PREFIX.length : 0;
  const isWellFormed = isPluginRefHandle(value['handle'].slice(start)) && isPluginRefRevision(value['revision']);
  return isWellFormed && hasOnlyKeys(value, ['handle', 'revision']);
}

export const isRootRefValue = isPluginOpaqueRef;
export const isDocumentRefValue = isPluginOpaqueRef;

/** "DocumentRef" gives "invalid_document_ref". */
export function pluginRefRefusalCode(kind: PluginRefKind): string {
  return `invalid${kind.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)}`;
}

/** Whether a ref held as `next` ends no later than one held as `current`. */
export function isNarrowerPluginRefRetention(next: PluginRefRetention, current: PluginRefRetention): boolean {
  const place = PLUGIN_REF_RETENTION_CLASSES.indexOf(next);
  return place >= 0 && place <= PLUGIN_REF_RETENTION_CLASSES.indexOf(current);
}
