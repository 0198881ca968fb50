import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginBrokerMethod, PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import {
  assertPluginCallCurrent,
  type PluginCallActor,
  type PluginHostOperation,
} from '../../runtime/broker/contract.ts';

/** Answers nothing for a method that is somebody else's. */
export type PluginMethodBinder = (method: string) => PluginHostOperation | undefined;

type Operations = {
  readonly [Method in PluginBrokerMethod]?: (actor: PluginCallActor, args: PluginMethodArguments<Method>) => unknown;
};

/** Each operation starts only for a call that is current, and answers null for nothing. */
export function binderOf(operations: Operations): PluginMethodBinder {
  return (method) => {
    const operation = ownRow(operations as Readonly<Record<string, PluginHostOperation>>, method);
    if (!operation) return undefined;
    return async (actor, args) => {
      assertPluginCallCurrent(actor);
      return (await operation(actor, args)) ?? null;
    };
  };
}

/** The first of them that knows a method serves it. */
export function firstBinderOf(binders: readonly PluginMethodBinder[]): PluginMethodBinder {
  return (method) =>
    binders
      .values()
      .map((bind) => bind(method))
      .find(Boolean);
}
