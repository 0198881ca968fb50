/** What the dispatchers of host services run with: programs of provider packages, and the person's own tools. */
import type { HostServiceGrant } from '../../../plugin-host/services/authority/host-service-broker.ts';
import { codedError, type HostCodecPool, type HostPackageCaptures } from '../../../plugin-host/services/contract.ts';
import type { PreparedProductHostService } from '../../../plugin-host/services/calls/dispatchers.ts';
import { captureCredentialHttp, type CredentialHttpPorts } from '../../../plugin-host/services/credentials/recipe.ts';
import type { HostServiceInspectionPorts } from '../../../plugin-host/services/inspection.ts';
import { captureNativeUsage } from '../../../plugin-host/services/usage/recipe.ts';
import {
  createNativeUsageToolBindings,
  type NativeUsagePorts,
  type NativeUsageToolBindings,
} from '../../../plugin-host/services/usage/tools.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';

/**
 * homeDir, activeWorkspace and path are functions because their answers are taken when a grant is
 * turned into ports, not when the ports are created.
 */
export interface PluginHostCodecDeps {
  readonly plugins: HostPackageCaptures;
  readonly hostSourceParser: HostCodecPool;
  readonly executeProcess: ExecuteProcess;
  readonly homeDir: () => string;
  readonly activeWorkspace: () => string | null;
  /** The search path with the person's tool directories. */
  readonly path: () => string;
}

export interface PluginHostCodecPorts {
  /** Throws "native_usage_grant_invalid" for a grant of another kind. */
  native(grant: HostServiceGrant): NativeUsagePorts;
  /** Null for a grant of another kind. */
  credential(grant: HostServiceGrant): CredentialHttpPorts | null;
  inspection(): HostServiceInspectionPorts;
}

/** `productServices` makes the service of a grant ready, or answers null. */
export function createPluginHostCodecPorts(
  deps: PluginHostCodecDeps,
  productServices?: (grant: HostServiceGrant, pluginId: string) => PreparedProductHostService | null,
): PluginHostCodecPorts {
  // Shared by all native usage grants of these ports and created with the first one that has a
  // recipe, so a host that never meets such a grant never creates them.
  let bindings: NativeUsageToolBindings | undefined;
  const credential = (grant: HostServiceGrant): CredentialHttpPorts | null => {
    const recipe = captureCredentialHttp(grant, deps.plugins, deps.hostSourceParser);
    // A grant without a recipe yields null before the home directory is asked for.
    return recipe && { recipe, homeDir: deps.homeDir() };
  };
  const nativeUsage = (grant: HostServiceGrant): NativeUsagePorts | null => {
    const recipe = captureNativeUsage(grant, deps.plugins, deps.hostSourceParser);
    // Leaves before the search path is read or the tool bindings are created, so asking about a
    // grant of another kind costs neither.
    if (!recipe) return null;
    const path = deps.path();
    // The bindings get the search path of the moment they are created. The path, workspace and
    // home directory in the returned ports are read anew for each grant.
    bindings ??= createNativeUsageToolBindings({ execute: deps.executeProcess, path });
    const workspaceDir = deps.activeWorkspace();
    return { recipe, bindings, path, workspaceDir, execute: deps.executeProcess, homeDir: deps.homeDir() };
  };
  return Object.freeze<PluginHostCodecPorts>({
    credential,
    // A dispatcher that comes here has already chosen the native route, so a missing recipe is an
    // error. Inspection below gets the plain function instead and can go on to the next kind when
    // it answers null.
    native(grant) {
      const ports = nativeUsage(grant);
      if (!ports) throw codedError('native_usage_grant_invalid');
      return ports;
    },
    inspection: () => ({
      credential,
      nativeUsage,
      // Undefined when no productServices were given, which is a different answer from the null
      // for a grant that they do not serve.
      product: (grant) => productServices?.(grant, grant.pluginId),
    }),
  });
}
