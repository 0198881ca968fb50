/** What the channels on roots, snapshots and targets share: whose call it is, and how a refusal reaches the window. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { BoundaryError, createBoundaryCorrelationId } from '#contracts/shared/boundary/index.ts';
import type { BoundaryCategory } from '#contracts/shared/boundary/envelope.ts';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import type { IpcPluginPrincipals } from '../../../plugin-host/principals/principals.ts';
import type { PluginFileActor } from '../../../plugin-host/resources/contract.ts';
import type { PluginResourceEffects } from '../../../plugin-host/resources/effects.ts';
import { PluginHolderRefusal, pluginResourceFailureCode } from '../../../plugin-host/resources/errors.ts';
import type { PluginRootFiles } from '../../../plugin-host/resources/roots/root-files.ts';
import type { PluginTargetEffects } from '../../../plugin-host/resources/targets/effects.ts';
import { channelOperationId } from '../../typed/validation.ts';
import type { PluginResourceComposition } from './resource-composition.ts';

export interface PluginResourceServices extends PluginResourceComposition {
  readonly files: PluginRootFiles;
  readonly effects: PluginResourceEffects;
  readonly targetEffects: PluginTargetEffects;
  /** A path that the plugin's manifest declares below the home directory, as a root. */
  readonly admitDeclaredRoot: (actor: PluginFileActor, declaredPath: string) => Promise<PluginRef>;
  readonly actors: PluginCallActors;
}

type ActorOf = (call: Call, principal: PluginPrincipal) => PluginFileActor;

/** Each throws for a principal that is not such a plugin's, now or at any later check of the actor. */
export interface PluginCallActors {
  readonly running: ActorOf;
  /** It may also use what the person picks. */
  readonly picking: ActorOf;
  /** For a close. Null for a bearer that has ended: all that it held has gone with it. */
  readonly closing: (call: Call, principal: PluginPrincipal) => PluginFileActor | null;
}

export function createPluginCallActors(ports: {
  readonly principals: IpcPluginPrincipals;
  readonly windowOwnerId: (page: Page) => string;
  readonly installationIdOf: (pluginId: string) => string | null;
}): PluginCallActors {
  const { principals, installationIdOf } = ports;
  const actorBy =
    (resolve: (page: Page, principal: PluginPrincipal) => string): ActorOf =>
    (call, principal) => {
      const pluginId = resolve(call.page, principal);
      const installationId = installationIdOf(pluginId);
      if (installationId === null) throw principals.principalDenied();
      const assertCurrent = (): void => {
        call.assertCurrent();
        const isSame = resolve(call.page, principal) === pluginId && installationIdOf(pluginId) === installationId;
        if (!isSame) throw principals.principalDenied();
      };
      return { pluginId, installationId, ownerId: ports.windowOwnerId(call.page), signal: call.signal, assertCurrent };
    };
  const issued = actorBy(principals.resolveIssuedPrincipal);
  return {
    running: actorBy(principals.resolvePluginPrincipal),
    picking: actorBy(principals.resolvePickedFilePrincipal),
    closing: (call, principal) =>
      principals.principals.revocationOf(call.page, principal) ? null : issued(call, principal),
  };
}

const CATEGORIES: readonly (readonly [RegExp, BoundaryCategory])[] = [
  [/_(?:unknown|absent|not_found)$|^ENOENT$/, 'not_found'],
  [/_(?:quota|capacity|capacity_exceeded|exhausted)$/, 'rate_limit'],
  [/_(?:invalid|malformed|mismatch|too_large|limit|not_regular)$|^EFBIG$/, 'validation'],
  [/_(?:exists|changed|stale|spent|expired)$|^E(?:EXIST|STALE)$/, 'conflict'],
  [/_(?:unreadable|unwritable|reserve)$|^E(?!ACCES|PERM)/, 'unavailable'],
];

/** A refusal as an expected failure with its code. The text of a file error is left out: it names a path. */
export function resourceBoundaryFailure(error: unknown, channel: string): unknown {
  const code = pluginResourceFailureCode(error);
  if (code === null) return error;
  const told = error instanceof PluginHolderRefusal && error.message !== code ? `${code}: ${error.message}` : code;
  return new BoundaryError(
    {
      code,
      category: CATEGORIES.find(([pattern]) => pattern.test(code))?.[1] ?? 'authorization',
      // A plugin gets only the text of a refusal.
      message: told,
      retryable: false,
      operationId: channelOperationId(channel),
      correlationId: createBoundaryCorrelationId(),
    },
    { cause: error },
  );
}

/** A registrar whose handlers may throw the refusals of roots, snapshots, streams and targets. */
export function withResourceRefusals(channels: ChannelRegistrar): Pick<ChannelRegistrar, 'handle'> {
  return {
    handle(channel, handler, owner) {
      const refuse = (error: unknown): never => {
        throw resourceBoundaryFailure(error, channel.name);
      };
      const guarded = (...call: Parameters<typeof handler>): unknown => {
        try {
          const answer: unknown = handler(...call);
          return isThenable(answer) ? answer.then(undefined, refuse) : answer;
        } catch (error) {
          return refuse(error);
        }
      };
      channels.handle(channel, guarded as typeof handler, owner);
    },
  };
}
