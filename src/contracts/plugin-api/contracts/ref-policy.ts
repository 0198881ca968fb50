import type { PluginRefKind, PluginRefRetention } from './refs.ts';

export interface PluginRefPolicy {
  /** The class of a fresh ref whose builder names none, and the longest that it can be retained for. */
  readonly retention: PluginRefRetention;
  readonly capacity: {
    /** Live refs of one plugin generation. */
    readonly parent: number;
    /** Live refs of all plugins of a window; null for no ceiling. */
    readonly application: number | null;
    /** Refs minted in one answer. */
    readonly factory: number;
  };
  /** "exact-dto": only the whole record that was handed out is taken back, never its bare handle. */
  readonly identity: 'exact-dto' | 'handle';
  /** "named": whoever makes the object also names its handle. */
  readonly handle: 'host-minted' | 'named';
}

function row(
  retention: PluginRefRetention,
  [parent, application, factory]: readonly [parent: number, application: number | null, factory: number],
  form: Partial<Pick<PluginRefPolicy, 'identity' | 'handle'>> = {},
): PluginRefPolicy {
  const capacity = Object.freeze({ parent, application, factory });
  return Object.freeze({ retention, capacity, identity: 'exact-dto', handle: 'host-minted', ...form });
}

/** Kinds that messages and host records name by the handle alone. */
const BY_HANDLE = { identity: 'handle' } as const;

export const PLUGIN_REF_POLICY: Readonly<Record<PluginRefKind, PluginRefPolicy>> = Object.freeze({
  ActionContext: row('call', [8, null, 1], BY_HANDLE),
  RootRef: row('plugin', [256, null, 64]),
  ResourceRef: row('plugin', [256, 2048, 32]),
  TextStreamRef: row('plugin', [64, 512, 2]),
  TransferSourceRef: row('call', [64, 512, 32]),
  DocumentRef: row('document', [512, 4096, 256]),
  SelectionRef: row('document', [128, 1024, 1]),
  PickedFileRef: row('plugin', [128, 1024, 64]),
  SaveTargetRef: row('plugin', [32, 256, 1]),
  SavedLocationRef: row('plugin', [128, 1024, 1]),
  AgentAutomationLeaseRef: row('plugin', [32, 256, 1]),
  AgentTaskRef: row('plugin', [1024, 8192, 256]),
  AgentWorkspaceLeaseRef: row('plugin', [32, 256, 1]),
  AgentContributionRef: row('plugin', [256, 2048, 128]),
  AgentAdmissionRef: row('plugin', [32, 256, 1]),
  NativeEntityRef: row('plugin', [8192, 32_768, 2048]),
  ProcessRef: row('plugin', [32, 256, 1], BY_HANDLE),
  SidecarTransferRef: row('plugin', [16, 64, 1]),
  PackageLeaseRef: row('plugin', [16, 128, 1]),
  SecretDraftRef: row('plugin', [32, 256, 1], { ...BY_HANDLE, handle: 'named' }),
  ServiceHandleRef: row('plugin', [128, 1024, 16]),
  DialogRef: row('plugin', [8, 64, 1], BY_HANDLE),
  TerminalLocationRef: row('plugin', [128, 1024, 1]),
  TerminalRef: row('plugin', [32, 256, 1]),
  NetworkTunnelRef: row('plugin', [16, 64, 1]),
  TabRef: row('plugin', [512, 4096, 256]),
  StorageTxRef: row('plugin', [8, 64, 1]),
  SecretRef: row('plugin', [256, 2048, 1]),
  CapturedSecretRef: row('plugin', [32, 256, 8]),
  HttpTransferRef: row('plugin', [16, 64, 1]),
  SensitiveTextRef: row('view', [4096, 16_384, 1024]),
});
