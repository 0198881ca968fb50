import type { SupervisedChild } from '#core/main/platform/process/supervised-child.ts';
import { ServiceRedactionSet } from '#core/main/plugin-host/runtime/sidecars/output/redaction.ts';
import type { ManagedOpencodeListener } from './listener.ts';
import { type FetchRuntime, ManagedOpencodeSessionBindings } from './sessions.ts';

/** One terminal view of one session, to be opened once. */
export interface PresentEntry {
  readonly launch: {
    readonly command: string;
    readonly args: readonly string[];
    readonly cwd: string;
    readonly env: Readonly<Record<string, string>>;
  };
  readonly expiresAt: number;
}

/** What the host keeps of one plugin's runtime in one window. */
export interface ManagedRuntimeRecord<Status> {
  readonly key: string;
  /** Rises with every spawn and every stop: an answer that belongs to another one is dropped. */
  generation: number;
  configurationId: string | null;
  /** Of the tool registry that the running process was given. */
  registryGeneration: string | null;
  starting: Promise<Status> | null;
  startingConfigurationId: string | null;
  startingRegistryGeneration: string | null;
  /** Ends the start that is under way. */
  cancelStart: AbortController | null;
  child: SupervisedChild | null;
  listener: ManagedOpencodeListener | null;
  baseUrl: string;
  password: string;
  /** The texts that no answer to the plugin holds. */
  hidden: ServiceRedactionSet;
  executable: string;
  log: readonly string[];
  readonly leases: Map<string, { readonly leaseId: string; readonly directory: string }>;
  readonly presents: Map<string, PresentEntry>;
  readonly sessions: ManagedOpencodeSessionBindings;
}

export function createManagedOpencodeSessionBindings<Status>(
  record: ManagedRuntimeRecord<Status>,
  fetchImpl: FetchRuntime,
): ManagedOpencodeSessionBindings {
  return new ManagedOpencodeSessionBindings(record, fetchImpl);
}

export function createManagedRuntimeState<Status>(key: string, fetchImpl: FetchRuntime): ManagedRuntimeRecord<Status> {
  const record: Omit<ManagedRuntimeRecord<Status>, 'sessions'> = {
    key,
    generation: 0,
    configurationId: null,
    registryGeneration: null,
    starting: null,
    startingConfigurationId: null,
    startingRegistryGeneration: null,
    cancelStart: null,
    child: null,
    listener: null,
    baseUrl: '',
    password: '',
    hidden: new ServiceRedactionSet(),
    executable: '',
    log: [],
    leases: new Map(),
    presents: new Map(),
  };
  const whole = record as ManagedRuntimeRecord<Status>;
  return Object.assign(whole, { sessions: createManagedOpencodeSessionBindings(whole, fetchImpl) });
}
