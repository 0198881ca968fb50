/** The host's end of one run of a package's `migrate`. Nothing here changes live data, settings or secrets. */
import { rm } from 'node:fs/promises';
import { PLUGIN_MIGRATION_LIMITS as LIMITS } from '#contracts/plugin-api/updates/limits.ts';
import {
  type PluginMigrationCall,
  type PluginMigrationMessage,
  pluginMigrationMessageIssue,
  type PluginMigrationOp,
  type PluginMigrationSettings,
} from '#contracts/plugin-api/updates/migration-protocol.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { LegacyCredentialPathRow } from '#core/shared/plugin-api/native/legacy-credential-paths.ts';
import type { PluginMigrationChannel, SecretOperation } from './contract.ts';
import { relinkLegacyCredentialPaths } from './credential-relink.ts';
import { MigrationCallRefusal, MigrationStage, StageQuota } from './stage.ts';

/**
 * `stageDir` belongs to the run: it is filled from `dataDir` and deleted after a failure, so it
 * may hold nothing else worth keeping.
 */
export interface PluginMigrationRun {
  readonly pluginId: string;
  readonly source: string;
  readonly call: PluginMigrationCall;
  readonly dataDir: string;
  readonly stageDir: string;
  readonly settings: PluginMigrationSettings;
  /** Throws for a key that the plugin may not have. */
  secretExists(key: string): boolean;
  /**
   * Called once, after the live files are copied, so a copy that fails opens no channel.
   * `converse` closes what it returns.
   */
  open(): Promise<PluginMigrationChannel>;
  readonly legacyCredentialPaths?: readonly LegacyCredentialPathRow[];
  readonly clock?: Pick<Clock, 'after'>;
}

interface Failure {
  readonly ok: false;
  readonly code: string;
  /** For the log; never anything that the package said. */
  readonly cause?: unknown;
}

/**
 * With `settings` null, the publisher leaves the stored settings as they are.
 */
type Outcome = { readonly ok: true; readonly settings: PluginMigrationSettings | null } | Failure;
/**
 * The secret operations stand in the order in which they were accepted. They are only recorded
 * here; the publisher carries them out.
 */
export type PluginMigrationResult =
  | (Outcome & { readonly ok: true; readonly secretOps: readonly SecretOperation[] })
  | Failure;
/** The protocol has checked the arguments. */
type Calls = Readonly<Record<PluginMigrationOp, (first: never, second: never) => unknown>>;

/** After a success the stage is complete and flushed; after a failure it is gone. */
export async function runPluginMigration(input: PluginMigrationRun): Promise<PluginMigrationResult> {
  // An error from copying, opening, relinking or flushing becomes a failure too, so callers look
  // at `ok` instead of catching.
  const result = await stageMigration(input).catch(failureOf);
  // An error while removing is swallowed, so that the caller still gets the failure that came
  // first.
  if (!result.ok) await rm(input.stageDir, { recursive: true, force: true }).catch(() => undefined);
  return result;
}

async function stageMigration(input: PluginMigrationRun): Promise<PluginMigrationResult> {
  const stage = new MigrationStage(input.dataDir, input.stageDir);
  const secrets = new StagedSecrets((key) => input.secretExists(key));
  // Complete before the first call, because `append` and `remove` look for their file in the
  // stage. The time limit starts only in `converse` and doesn't cover the copying.
  await stage.copyNamespace();
  const outcome = await converse(await input.open(), input, {
    'storage.read': (path: string, position: number) => stage.read(path, position),
    'storage.list': (path: string) => stage.list(path),
    'storage.write': (path: string, text: string) => stage.write(path, text),
    'storage.append': (path: string, text: string) => stage.append(path, text),
    'storage.remove': (path: string) => stage.remove(path),
    'secrets.exists': (key: string) => secrets.exists(key),
    'secrets.rebind': (from: string, to: string) => secrets.rebind(from, to),
    'secrets.delete': (key: string) => secrets.delete(key),
  });
  if (!outcome.ok) return outcome;
  // The backup of the whole directory keeps the old texts.
  relinkLegacyCredentialPaths(input.pluginId, input.stageDir, {}, input.legacyCredentialPaths ?? []);
  // Last, so that whatever the relinking changes in the stage is flushed as well.
  await stage.flush();
  return { ...outcome, secretOps: secrets.operations };
}

/**
 * Every way out goes through `end`: a finished package, a failure, the time limit or a lost
 * container. The promise is resolved with a failure rather than rejected.
 */
function converse(channel: PluginMigrationChannel, input: PluginMigrationRun, calls: Calls): Promise<Outcome> {
  const { source, call, settings, clock = systemClock } = input;
  const { promise, resolve } = Promise.withResolvers<Outcome>();
  const fail = (code: string, cause?: unknown): void => end({ ok: false, code, cause });
  // The clock must call back later, not from within `after`, since `end` uses `stopTimer` and
  // `hasEnded`, which are not initialised yet.
  const stopTimer = clock.after(LIMITS.timeLimitMs, () => fail('migration_timeout'));
  let hasEnded = false;

  function end(outcome: Outcome): void {
    if (hasEnded) return;
    // Set before the channel is closed, so that an exit reported because of the closing can't
    // count as a second outcome.
    hasEnded = true;
    stopTimer();
    resolve(outcome);
    channel.close();
  }

  function receive(message: PluginMigrationMessage): void {
    if (message.type === 'done') return end({ ok: true, settings: message.settings });
    // Any other type ends the run and becomes part of the code: type `x` gives `migration_x`.
    if (message.type !== 'op') return fail(`migration_${message.type}`);
    const { id, op, args } = message;
    try {
      // The calls are synchronous, so each change is complete before its answer is posted, and
      // operations take effect in the order of their messages.
      channel.post({ type: 'answer', id, value: calls[op](args[0] as never, args[1] as never) });
    } catch (error) {
      // A full disk is no answer: a package that passes over it would have half its data published.
      if (error instanceof MigrationCallRefusal) channel.post({ type: 'refusal', id, reason: error.message });
      else end(failureOf(error));
    }
  }

  channel.onExit(() => fail('migration_container_gone'));
  channel.onMessage((message) => {
    // A call that comes after the end, say after a timeout, must not write into a stage that is
    // being deleted or flushed.
    if (hasEnded) return;
    const issue = pluginMigrationMessageIssue(message);
    if (issue) fail('migration_protocol_violation', issue);
    else receive(message as PluginMigrationMessage);
  });
  try {
    // Sent only when both listeners are in place, so that no early reply or exit is missed.
    channel.post({ type: 'start', source, ...call, settings });
  } catch (error) {
    end(failureOf(error));
  }
  return promise;
}

function failureOf(cause: unknown): Failure {
  return { ok: false, code: cause instanceof StageQuota ? 'migration_quota_exceeded' : 'migration_host_failed', cause };
}

/** The plugin's secrets as the run sees them. */
class StagedSecrets {
  readonly operations: SecretOperation[] = [];
  readonly #stored: (key: string) => boolean;
  /**
   * What the recorded operations have made of a key, over what is stored. After a rebind from `a`
   * to `b`, `a` is false and `b` true, although the store still has it the other way round.
   */
  readonly #changed = new Map<string, boolean>();

  constructor(stored: (key: string) => boolean) {
    this.#stored = stored;
  }

  exists(key: string): boolean {
    // A recorded false has to win over a stored true, hence `??` and not `||`.
    return this.#changed.get(key) ?? this.#stored(key);
  }

  rebind(from: string, to: string): null {
    this.#assertRoom();
    if (!this.exists(from)) throw new MigrationCallRefusal('secret_missing');
    // This also refuses rebinding a key to itself, since it is present at both checks.
    if (this.exists(to)) throw new MigrationCallRefusal('secret_exists');
    this.operations.push(Object.freeze({ op: 'rebind', from, to }));
    this.#changed.set(from, false).set(to, true);
    return null;
  }

  delete(key: string): boolean {
    this.#assertRoom();
    // An absent key records nothing and uses up no room.
    if (!this.exists(key)) return false;
    this.operations.push(Object.freeze({ op: 'delete', key }));
    // The name is free again for a later rebind, which is why the order of the operations matters.
    this.#changed.set(key, false);
    return true;
  }

  #assertRoom(): void {
    // Not a refusal but the end of the run, even for an operation that would have been refused
    // anyway.
    if (this.operations.length >= LIMITS.maxSecretOps) throw new StageQuota();
  }
}
