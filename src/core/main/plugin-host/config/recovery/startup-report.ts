import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { AgentGatewaySourceComposition } from '../catalog/gateway-source.ts';

export interface ConfigStartupRecovery {
  /** Of the system's vault. */
  readonly protectedStorage: 'available' | 'unavailable';
  /** Absent in a product without a gateway: nothing is missing then. */
  readonly agentGateway: Pick<AgentGatewaySourceComposition, 'status' | 'initialize'> | null;
  readonly recovery: {
    /** Nobody can say which targets are safe to change. */
    readonly blockedAll: boolean;
    readonly unresolved: number;
  };
}

/** One failure for all that an earlier run left unfinished. */
export async function reportMainPluginConfigStartupRecovery(
  { protectedStorage, agentGateway, recovery }: ConfigStartupRecovery,
  reportFailure: (failure: FailureInput) => void,
): Promise<void> {
  // Until its credentials are read, the gateway is neither there nor missing.
  await agentGateway?.initialize();
  const isComplete =
    protectedStorage !== 'unavailable' &&
    agentGateway?.status !== 'unavailable' &&
    !recovery.blockedAll &&
    recovery.unresolved === 0;
  if (isComplete) return;
  reportFailure({
    ownerId: 'main:plugins:config-recovery',
    operationId: 'plugin.config.recover',
    code: 'plugin_config_recovery_required',
    message: 'One or more external configuration targets remain unavailable pending recovery',
    error: new Error('plugin config startup recovery is incomplete'),
  });
}
