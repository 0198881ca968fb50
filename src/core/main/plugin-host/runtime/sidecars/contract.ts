/** What the manager of service processes needs, and what it keeps of each. */
import type { GatewayAttemptBinding } from '#contracts/plugin-api/agents/gateway-attempt.ts';
import type { PluginSidecar } from '#contracts/plugin-api/sidecars/declarations.ts';
import type { ServiceStartOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type { SidecarSupervision } from '../../../language-services/plugins/contract.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { SpawnProcess, SupervisedChild } from '../../../platform/process/supervised-child.ts';
import type { PluginPrivateListenerSupervisor } from '../listeners/supervisor.ts';
import type { SidecarProxy } from './calls/proxy.ts';
import type { PluginNativeChildGroup } from './children/group.ts';
import type { HandshakeOutcome } from './handshake.ts';
import type { NativeProfile, ServiceAdmissionFacts } from './launch/admission.ts';
import type { ServiceRedactionSet } from './output/redaction.ts';

/** One of a plugin's declared sidecars, with the private copy of its script. */
export interface DeclaredSidecar extends SidecarSupervision {
  readonly sidecarId: string;
  readonly framed: boolean;
  readonly pinnedProfile?: NativeProfile;
  readonly launchDigest?: string;
  readonly classification?: PluginSidecar['classification'];
  readonly nativeChildren?: PluginNativeChildGroup;
}

export interface ServiceCaller {
  readonly page: Page;
  readonly pluginId: string;
  /** Throws once the plugin may no longer start anything in that window. */
  assertCurrent(): void;
}

export interface ServiceManagerPorts extends ServiceAdmissionFacts {
  readonly spawn: SpawnProcess;
  /** The person's own variables. */
  readonly environment: Environment;
  readonly homeDirectory: string;
  /** Where a command lies on the person's search path, which a service's own environment may lack. */
  readonly locate: (command: string) => Promise<string>;
  /** Null when it is missing. */
  readonly resolveSecret: (pluginId: string, key: string, scope?: 'project' | 'machine') => Promise<string | null>;
  /** Throws when the plugin runs too many processes. */
  readonly reserveProcess: (page: Page, pluginId: string) => { release(): void };
  readonly listeners: PluginPrivateListenerSupervisor;
  /** Has `close` called once the plugin may no longer listen. Answers the end of that. */
  readonly registerDerivedListener: (pluginId: string, close: () => unknown) => () => void;
  /** Answers the end of the watch. */
  readonly watchWindowEnd: (page: Page, onEnd: () => void) => () => void;
  readonly reportFailure: (failure: FailureInput) => void;
  readonly nativeSidecarLauncher?: () => string | null;
  readonly reportLaunchAudit?: (fact: object) => void;
}

export interface ServiceOwner {
  readonly sender: Page;
  readonly scope: DefaultResourceScope;
  /** In the order of their starts. */
  readonly ids: Set<string>;
}

export interface ServiceRecord {
  readonly id: string;
  readonly owner: ServiceOwner;
  readonly pluginId: string;
  readonly command: string;
  readonly args: readonly string[];
  readonly launch: ServiceStartOptions;
  /** Its disposal ends the process and gives back all that it had. */
  readonly scope: DefaultResourceScope;
  /** Aborted once the service is to get no grace. */
  readonly immediate: AbortController;
  readonly redaction: ServiceRedactionSet;
  readonly profile: NativeProfile | undefined;
  readonly declared: DeclaredSidecar | undefined;
  readonly gatewayAttempt: GatewayAttemptBinding | undefined;
  readonly gatewayToken: Buffer | undefined;
  /** These come while it starts. */
  child?: SupervisedChild;
  sidecar?: SidecarProxy;
  sidecarReady?: Promise<HandshakeOutcome>;
}
