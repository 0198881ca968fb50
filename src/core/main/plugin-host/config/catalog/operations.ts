/** From what a plugin asks for to what the host writes. The plugin names an operation, never a file, place or value. */
import type { PluginConfigTargetRequest } from '#contracts/plugin-api/configuration/apply-many.ts';
import type { PluginConfigHostSourceRef } from '#contracts/plugin-api/configuration/bindings.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { pluginConfigTargetById } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import type { ConfigRefusal } from '../../services/authority/config-ports.ts';
import type {
  ConfigBindingSlot,
  ConfigMaterialization,
  ConfigOperationContract,
  ConfigOperationPlans,
  ConfigTargetPorts,
  PreparedConfigRequest,
  ResolvedConfigBinding,
  ResolvedConfigOperation,
} from './contract.ts';
import { pluginConfigOperationInputIssue } from './operation-contracts.ts';

/**
 * What an authorizer is told about one slot. The slot comes from the contract, while the ids come
 * from the call and the request.
 */
interface BindingQuestion {
  readonly installationId: string;
  readonly localId: string;
  readonly operationId: string;
  readonly slot: ConfigBindingSlot;
}

/**
 * The resolver leaves access to these two calls; a false from either turns down the whole request.
 */
export interface ConfigResolverPorts {
  authorizeRef(request: BindingQuestion & { readonly ref: unknown }): boolean;
  authorizeHostSource(request: BindingQuestion & { readonly source: PluginConfigHostSourceRef }): boolean;
}

export interface ConfigMaterializationRequest {
  readonly installationId: string;
  readonly pluginId: string;
  readonly catalogCoordinate: string;
  readonly input: ResolvedConfigOperation;
}

export type ConfigMaterialize = (request: ConfigMaterializationRequest) => Promise<PreparedConfigRequest | null>;

/**
 * Keyed by the issue codes of pluginConfigOperationInputIssue, so a new code there needs a row
 * here.
 */
const INPUT_REFUSALS = {
  contract_invalid: 'config_operation_contract_invalid',
  params_mismatch: 'config_operation_params_invalid',
  bindings_mismatch: 'config_operation_bindings_invalid',
} as const;

/**
 * detail is left out when undefined, so a refusal without one has exactly ok and code.
 */
function refusal(code: string, detail?: string): ConfigRefusal & { readonly detail?: string } {
  return Object.freeze({ ok: false, code, ...(detail === undefined ? {} : { detail }) });
}

/** A deep copy that inherits nothing. */
function frozenCopy<Value>(value: Value): Value {
  // There is no guard against cycles, which is why resolve copies params and refs after the input
  // check and not before.
  if (Array.isArray(value)) return Object.freeze(value.map(frozenCopy)) as Value;
  if (typeof value !== 'object' || value === null) return value;
  // Without a prototype, a key such as __proto__ is stored as an ordinary member instead of
  // changing what the copy inherits.
  const copy: Record<string, unknown> = Object.create(null);
  for (const [key, member] of Object.entries(value)) copy[key] = frozenCopy(member);
  return Object.freeze(copy) as Value;
}

export class PluginConfigOperationResolver {
  readonly #ports: ConfigResolverPorts;

  constructor(ports: ConfigResolverPorts) {
    this.#ports = ports;
  }

  /**
   * Works in three steps: match the operation to the contract, check params and bindings against
   * it, then authorize slot by slot. Params and refs are returned as copies, so a later change to
   * the request cannot alter what was authorized.
   */
  resolve(
    installationId: string,
    request: PluginConfigTargetRequest,
    contract: ConfigOperationContract,
  ): ResolvedConfigOperation | ConfigRefusal {
    const { localId, operationId, params, bindings } = request;
    if (operationId !== contract.id) return refusal('config_operation_mismatch');
    const issue = pluginConfigOperationInputIssue(contract, params, bindings);
    if (issue) return refusal(INPUT_REFUSALS[issue.code], issue.detail);
    const resolved: ResolvedConfigBinding[] = [];
    // Walks the contract's slots, not the request's keys, so the resolved bindings come in
    // contract order.
    for (const slot of contract.bindings) {
      const given = bindings[slot.id];
      // An unbound slot is passed over and leaves no entry; required is not consulted here.
      if (!given) continue;
      // Copied before the question is put, so the port judges the same frozen value that is later
      // returned.
      const ref = frozenCopy(given);
      const question = { installationId, localId, operationId, slot };
      const isAllowed =
        slot.kind === 'host-source'
          ? this.#ports.authorizeHostSource({ ...question, source: ref as PluginConfigHostSourceRef })
          : this.#ports.authorizeRef({ ...question, ref });
      // One refusal ends the loop and drops the bindings already resolved. The detail names the
      // slot, not the ref.
      if (!isAllowed) return refusal('config_operation_binding_unavailable', slot.id);
      resolved.push({ slotId: slot.id, kind: slot.kind, compatibility: slot.compatibility, ref });
    }
    return freezeTree({ ok: true, localId, operationId, params: frozenCopy(params), bindings: resolved });
  }
}

/**
 * Turns a request into a frozen PreparedConfigRequest and remembers what it was made from. Each
 * stage can refuse, and the materializer is reached after the others have agreed.
 */
export class PluginConfigOperationPlanner implements ConfigOperationPlans {
  readonly #ports: Partial<Pick<ConfigTargetPorts, 'resolveOperationContract'>>;
  readonly #resolver: PluginConfigOperationResolver;
  readonly #materialize: ConfigMaterialize;
  /**
   * Weak keys let an entry go once nobody holds the prepared request.
   */
  readonly #materializations = new WeakMap<PreparedConfigRequest, ConfigMaterialization>();

  constructor(
    ports: Partial<Pick<ConfigTargetPorts, 'resolveOperationContract'>>,
    resolver: PluginConfigOperationResolver,
    materialize: ConfigMaterialize,
  ) {
    this.#ports = ports;
    this.#resolver = resolver;
    this.#materialize = materialize;
  }

  async prepare(
    installationId: string,
    pluginId: string,
    manifest: unknown,
    request: PluginConfigTargetRequest,
  ): ReturnType<ConfigOperationPlans['prepare']> {
    const { localId, operationId } = request;
    const target = pluginConfigTargetById(manifest, localId);
    if (!target) return refusal('config_target_undeclared');
    if (!target.operations.includes(operationId)) return refusal('config_target_operation_undeclared');
    // The port is optional; a host without it and a contract that is not found give the same
    // refusal.
    const contract = this.#ports.resolveOperationContract?.(pluginId, target, operationId);
    if (!contract) return refusal('config_target_unavailable');
    const input = this.#resolver.resolve(installationId, request, contract);
    if (!input.ok) return input;
    const question = { installationId, pluginId, catalogCoordinate: target.catalog, input };
    // Promise.try turns a synchronous throw into a rejection too, and the catch drops the error,
    // so its message does not reach the caller.
    const materialization = await Promise.try(() => this.#materialize(question)).catch(() => null);
    // Null, a failure and an answer for another operation all stop here: when replace-owned was
    // asked for, a materialization for remove-owned is unavailable.
    if (materialization?.operation !== operationId) return refusal('config_target_unavailable');
    const { value, gateway, adapterInput, secret } = materialization;
    // Copies the known fields by name, so anything else on the materialization stays behind in the
    // map. Absent fields are omitted, not set to undefined. The freeze is shallow: value is passed
    // on by reference.
    const prepared: PreparedConfigRequest = Object.freeze({
      operation: operationId,
      ...(value === undefined ? {} : { value }),
      ...(secret === true ? { secret } : {}),
      ...(gateway ? { gateway: Object.freeze({ ...gateway }) } : {}),
      ...(adapterInput === undefined ? {} : { adapterInput }),
    });
    // Keyed by the new object, which must therefore be handed on as it is; a spread copy finds
    // nothing.
    this.#materializations.set(prepared, materialization);
    return Object.freeze({ ok: true, request: prepared });
  }

  materializationFor(request: PreparedConfigRequest): ConfigMaterialization | null {
    return this.#materializations.get(request) ?? null;
  }
}
