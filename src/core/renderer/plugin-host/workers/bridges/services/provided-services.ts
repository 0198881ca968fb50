/** The services that one worker provides. They are staged until its activation has succeeded, and then published at once. */
import { mapRows, ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { builtinServiceApiMethods } from '#contracts/plugin-api/services/builtin/schema.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { captureBuiltinServiceProvider } from '#core/shared/plugin-api/services/builtin-provider-admission.ts';
import { assertProvidedServiceSet } from '#core/shared/plugin-api/services/manifest-contract.ts';
import { pluginServiceInvocation } from '../../../services/consumer-apis.ts';
import type {
  PluginServiceApi,
  PluginServiceDeclaration,
  PluginServiceRegistration,
} from '../../../services/contract.ts';
import { type ServiceDispatch, takeServiceDispatch } from '../../../services/dispatch.ts';
import type { WorkerServiceBridgeOptions } from './contract.ts';
import {
  enterDelegatedDispatch,
  joinServiceInvocationPermissions,
  claimDelegatedAnswer,
  ProviderTurnGate,
} from './delegated-tunnels.ts';
import type { ServiceValues } from './service-values.ts';

type Listener = (...args: unknown[]) => unknown;

interface ProvidedService extends PluginServiceDeclaration {
  readonly builtin?: BuiltinServiceAsset | undefined;
  registration: PluginServiceRegistration | null;
  readonly listeners: Map<string, Set<Listener>>;
}

export function providedKey(name: string, version: number): string {
  return `${canonicalPluginServiceName(name)}@${version}`;
}

export class WorkerProvidedServices {
  readonly #options: WorkerServiceBridgeOptions;
  readonly #values: ServiceValues;
  readonly #provided = new Map<string, ProvidedService>();
  readonly #turns = new ProviderTurnGate();
  #committed = false;

  constructor(options: WorkerServiceBridgeOptions, values: ServiceValues) {
    this.#options = options;
    this.#values = values;
  }

  get size(): number {
    return this.#provided.size;
  }
}
