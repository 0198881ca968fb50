/** Carries the operations of a worker's services into that worker, and its answers back. */
import { mapRows, ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { builtinServiceApiMethods } from '#contracts/plugin-api/services/builtin/schema.ts';
import type { PluginServiceCancellation } from '#contracts/plugin-api/services/operation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { ServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import {
  builtinLocalApiRef,
  builtinSubscriptions,
} from '#core/shared/plugin-api/services/calls/builtin-api-response.ts';
import type { ServiceHostCallbacks } from '#core/shared/plugin-api/services/calls/host-callbacks.ts';
import { ProviderAnsweredFailure, providerFailure } from '#core/shared/plugin-api/services/calls/refusals.ts';
import {
  decodeLegacyServiceValue,
  encodeLegacyServiceValue,
  legacyServiceTraversal,
} from '#core/shared/plugin-api/services/legacy-values.ts';
import { pluginServiceInvocation } from '../../../services/consumer-apis.ts';
import type { PluginServiceApi } from '../../../services/contract.ts';
import { type ServiceDispatch, takeServiceDispatch } from '../../../services/dispatch.ts';
import type { ServiceInvocationOptions, WorkerProviderPort, WorkerServiceBridgeOptions } from './contract.ts';
import {
  claimDelegatedAnswer,
  enterDelegatedDispatch,
  joinServiceInvocationPermissions,
  type ProviderDispatchContext,
  ProviderTurnGate,
  type ServiceInvocationPermission,
} from './delegated-tunnels.ts';
import { createReturnedApi } from './returned-apis.ts';

type Operation = (...args: unknown[]) => Promise<unknown>;

/** The arguments without what only this side of a message can hold. */
export function stripSignals(args: readonly unknown[], cancellation: PluginServiceCancellation): unknown[] {
  // A copy even here, so the caller's own array isn't handed on.
  if (cancellation.mode === 'none') return [...args];
  return args.map((argument, position) => {
    if (position !== cancellation.argument) return argument;
    // Null keeps the place of the signal, so later arguments don't move: with the signal at
    // position 1, `['a', signal, 'b']` becomes `['a', null, 'b']`.
    if (cancellation.mode === 'abort-signal') return null;
    if (!isRecord(argument)) return argument;
    // The signal sits in a property here. With the property `signal`, `{ signal, limit: 5 }`
    // becomes `{ limit: 5 }`, and the caller's object stays as it was.
    const { [cancellation.property]: _signal, ...others } = argument;
    return others;
  });
}

/**
 * Both kinds of API end in `#dispatch`, which reads the caller, enters a delegated tunnel and
 * translates failures. `wireApi` sends one request and hands the answer back as it comes.
 * `builtinApi` also has to replace functions by tokens on the way in, and to revive functions or a
 * returned API on the way out.
 */
export class ProvidedOperations {
  readonly #options: WorkerServiceBridgeOptions;
  readonly #callbacks: ServiceHostCallbacks;
  /**
   * One gate for the whole worker: `#contextOf` puts the same object into the context of each
   * service.
   */
  readonly #turns = new ProviderTurnGate();

  constructor(options: WorkerServiceBridgeOptions, callbacks: ServiceHostCallbacks) {
    this.#options = options;
    this.#callbacks = callbacks;
  }

  wireApi(name: string, version: number, wire: ServiceWireContract): PluginServiceApi {
    const { consumerVersion } = wire.normalized;
    return mapRows(wire.operations, ({ normalized: { errors, delegatedEffect } }, operation) => {
      // A contract of just this operation, since the context needs no more of it than the
      // delegated effect.
      const contract = { operations: { [operation]: { delegatedEffect } } };
      const context = this.#contextOf(name, wire.digest, contract);
      // A wire operation takes a single request, so further arguments are left behind here.
      const run = (receiver: unknown, [request]: readonly unknown[]): Promise<unknown> =>
        this.#dispatch(receiver, context, operation, [request], undefined, errors, (provider, dispatch, options) =>
          provider.invoke(name, version, operation, [request], {
            ...options,
            ...membersOfCall(dispatch),
            consumerVersion,
          }),
        );
      // A `function` and not an arrow, because `this` is the receiver from which `#dispatch` reads
      // who is calling.
      return function call(this: unknown, ...args: unknown[]) {
        return run(this, args);
      };
    });
  }

  /** Functions for the operations that the worker offers. */
  builtinApi(
    name: string,
    version: number,
    builtin: BuiltinServiceAsset,
    offered: readonly string[],
  ): Readonly<Record<string, Operation>> {
    const context = this.#contextOf(name, builtin.contractDigest, builtin.contract);
    const run = async (
      receiver: unknown,
      operation: string,
      args: readonly unknown[],
      apiHandle?: PluginRef,
    ): Promise<unknown> => {
      // Looked up at each call, because `run` also serves the methods of returned APIs, whose
      // names don't come from `offered`.
      const declared = ownRow(builtin.contract.operations, operation);
      if (!declared) {
        throw pluginMainServiceRefused('service_operation_undeclared', 'The provider did not declare this operation');
      }
      const { cancellation, opensLocation } = declared;
      // Collects the token of each callback held for this call, so that they can be let go
      // together.
      const tokens: string[] = [];
      const hold = (callback: Operation): string => {
        const token = this.#callbacks.hold(callback);
        tokens.push(token);
        return token;
      };
      const location = opensLocation === true ? this.#locationPermission() : undefined;
      try {
        const traversal = legacyServiceTraversal();
        // The signal is taken out before the encoding. `#dispatch` still gets the original `args`
        // for the tunnel, while the worker gets `given`.
        const given = stripSignals(args, cancellation).map((argument) =>
          encodeLegacyServiceValue(argument, hold as never, traversal),
        );
        // The `await` matters: without it a rejection would pass by the `catch` below, and the
        // held callbacks would stay.
        return await this.#dispatch(
          receiver,
          context,
          operation,
          args,
          location,
          undefined,
          async (provider, dispatch, options) => {
            // The order decides: a method of a returned API sets its own `apiHandle` last, over
            // the one that the dispatch may carry.
            const members = { ...options, ...membersOfCall(dispatch), ...(apiHandle && { apiHandle }) };
            const answer = await provider.invoke(name, version, operation, given, members);
            // A method of the returned API goes through `run` again, with the same receiver and
            // with `local` as its handle, so it gets the same checks as a direct call.
            const api = this.#returnedApi(builtin, operation, answer, (local, method, inner) =>
              run(receiver, method, inner, local),
            );
            const value = api ?? claimDelegatedAnswer(context, operation, dispatch?.ticket, this.revive(answer));
            return this.releasing(value, tokens, pluginServiceInvocation(receiver)?.principalId);
          },
        );
      } catch (error) {
        // This also covers an encoding that fails halfway: if the first argument's callback is
        // held and the second argument throws, that one token is forgotten.
        this.#callbacks.forget(tokens);
        throw error;
      }
    };
    const functions = offered.map((operation) => {
      const call: Operation = function call(this: unknown, ...args) {
        return run(this, operation, args);
      };
      return [operation, call] as const;
    });
    return Object.fromEntries(functions);
  }

  /** With functions for the worker's own, each of which calls it. */
  revive(value: unknown): unknown {
    return decodeLegacyServiceValue(value, (token) => (...args: unknown[]) => {
      // An argument that can't cross to the worker becomes null, which keeps the positions of the
      // others.
      const given = args.map((argument) => (isPluginWorkerRpcValue(argument) ? argument : null));
      return this.#options.provider?.callback(token, given);
    });
  }

  /** The consumer's functions that the worker was given end with what it has answered. */
  releasing(value: unknown, tokens: readonly string[], consumer = 'application'): unknown {
    const dispose = isRecord(value) ? value['dispose'] : undefined;
    // An answer without `dispose` gives no sign of when the consumer is done, so the tokens are
    // left to `keepWhileRoom`, under the consumer's id. With a `dispose`, they stay until it is
    // called.
    if (typeof dispose !== 'function') this.#callbacks.keepWhileRoom(tokens, consumer);
    if (typeof dispose !== 'function' || tokens.length === 0) return value;
    return {
      ...(value as object),
      dispose: () => {
        // Forgotten first, so that the tokens go even if the provider's `dispose` throws. That one
        // runs on the original value, not on the copy.
        this.#callbacks.forget(tokens);
        return Reflect.apply(dispose, value, []) as unknown;
      },
    };
  }

  async #dispatch(
    receiver: unknown,
    context: ProviderDispatchContext,
    operation: string,
    args: readonly unknown[],
    location: ServiceInvocationPermission | undefined,
    errors: readonly string[] | undefined,
    invoke: (
      provider: WorkerProviderPort,
      dispatch: ServiceDispatch | null,
      options: ServiceInvocationOptions,
    ) => Promise<unknown>,
  ): Promise<unknown> {
    // Taken before the first `await`. It gets no argument and so depends on what is current, which
    // may be another call's once this one has yielded.
    const dispatch = takeServiceDispatch();
    const caller = pluginServiceInvocation(receiver)?.principalId;
    const { provider } = this.#options;
    if (!provider) throw new Error('Plugin worker is not active');
    const ticket = dispatch?.ticket;
    // Outside the `try`: if entering fails, there is no tunnel to close yet.
    const tunnel = await enterDelegatedDispatch(context, operation, ticket, args);
    try {
      const permission = joinServiceInvocationPermissions(location, tunnel);
      const answer = await invoke(provider, dispatch, { caller, ...(permission && { permission }) });
      if (tunnel && ticket) {
        // `??=` keeps an endpoint that the ticket already has, and then claims nothing.
        ticket.endpoint ??= context.tunnels?.claimStarted?.(tunnel.token, ticket.consumer.pluginId) ?? null;
      }
      return answer;
    } catch (error) {
      // Failures that the provider itself answered are translated with the operation's declared
      // errors. Others, such as a refusal on this side, pass unchanged.
      throw error instanceof ProviderAnsweredFailure ? providerFailure(error, errors, true) : error;
    } finally {
      tunnel?.close();
    }
  }

  #returnedApi(
    { normalized }: BuiltinServiceAsset,
    operation: string,
    answer: unknown,
    call: (local: PluginRef, method: string, args: readonly unknown[]) => Promise<unknown>,
  ): PluginServiceApi | null {
    const local = builtinLocalApiRef(answer);
    if (!local) return null;
    const { provider } = this.#options;
    // The set drops repeated names, so a method is listed once.
    const methods = [...new Set(builtinServiceApiMethods(normalized, operation))];
    return createReturnedApi(
      {
        local,
        methods,
        subscriptions: builtinSubscriptions(normalized, methods),
        // Closing is a callback on the API's own handle, without arguments.
        close: async () => provider?.callback(local.handle, []),
        adopt: () => provider?.adoptHandle(local),
      },
      (method, args) => call(local, method, args),
    );
  }

  #contextOf(
    service: string,
    contractDigest: string,
    contract: ProviderDispatchContext['contract'],
  ): ProviderDispatchContext {
    const { manifest, tier, tunnels } = this.#options;
    return { service, contractDigest, contract, manifest, tier, tunnels, turns: this.#turns };
  }

  #locationPermission(): ServiceInvocationPermission | undefined {
    const { actions } = this.#options;
    // Without `actions` the result is undefined, and the call goes on with the tunnel's
    // permission, if there is one.
    return actions && { beforeDispatch: (invocation) => actions.enterLocationOpener(invocation) };
  }
}

function membersOfCall(dispatch: ServiceDispatch | null): ServiceInvocationOptions {
  if (!dispatch) return {};
  const { call, signal, idempotencyKey, apiHandle, maxHandles } = dispatch;
  // It has neither `caller` nor `permission`, so spreading it over the options from `#dispatch`
  // leaves those two in place.
  return { serviceCall: call.id, deadlineAt: call.deadline, signal, idempotencyKey, apiHandle, maxHandles };
}
