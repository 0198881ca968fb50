/** Watches one started operation: its output goes to the sinks, a secret in it ends it, and its group ends with it. */
import type { NativeTerminationCode } from '#contracts/plugin-api/native/results.ts';
import { childEnd, closeChildPipes, endProcessTree } from '../../../platform/process/child-end.ts';
import type { ProcessLaunch } from '../../../platform/process/launch.ts';
import { PLUGIN_SECRET_SINK_LIMITS } from '../../../platform/process/limits.ts';
import { PluginSecretSinkLease } from '../../../platform/process/secret-sink.ts';
import { secretForms } from '#contracts/shared/boundary/secret-forms.ts';
import type { SpawnProcess, SupervisedChild } from '../../../platform/process/supervised-child.ts';
import { spawnPluginProgram } from '../sidecars/launch/spawn.ts';
import { OUTPUT_STREAMS, unfinishedSecretStart } from '../sidecars/output/redaction.ts';
import { PluginNativeRunError, type OutputName, type PreparedNativeOperation } from './contract.ts';
import { DEFAULT_STOP_GRACE_MS, FORCED_KILL_JOIN_MS } from './limits.ts';
import type { OutputSink } from './output/sinks.ts';

export interface NativeEnd {
  readonly terminationCode: NativeTerminationCode;
  readonly exitCode?: number;
}

export interface SupervisionOptions {
  readonly spawn: SpawnProcess;
  readonly launch: ProcessLaunch;
  readonly prepared: PreparedNativeOperation;
  readonly sinks: Readonly<Record<OutputName, OutputSink>>;
  /** A process takes input, and waits for its reader. A run's reader comes only after its end, so it never waits. */
  readonly isLong: boolean;
}

/** After these its output is not whole, or not to be shown. */
export function spoilsOutput(code: NativeTerminationCode | undefined): boolean {
  return (
    code === 'secret_echo_detected' ||
    code === 'output_limit' ||
    code === 'output_decode_failed' ||
    code === 'spawn_failed'
  );
}

export class NativeSupervision {
  readonly child: SupervisedChild;
  /** When the whole group is gone, or given up. The sinks and the prepared launch are still the caller's. */
  readonly ended: Promise<NativeEnd>;
  readonly #options: SupervisionOptions;
  readonly #lease: PluginSecretSinkLease;
  /** One character for each byte. */
  readonly #secrets: readonly string[];
  readonly #held = { stdout: '', stderr: '' };
  readonly #stopAsked = Promise.withResolvers<void>();
  readonly #hurry = new AbortController();
  #stopCode: NativeTerminationCode | undefined;

  constructor(options: SupervisionOptions) {
    const { spawn, launch, prepared, isLong } = options;
    const secrets = prepared.secrets.map((secret) => secret.trim() || secret);
    const isInteractive = isLong && prepared.operation.stdin === 'interactive-text';
    this.#options = options;
    this.#lease = new PluginSecretSinkLease(secrets);
    this.#secrets = secrets
      .flatMap(secretForms)
      .map((form) => Buffer.from(form).toString('latin1'))
      .filter(({ length }) => length >= PLUGIN_SECRET_SINK_LIMITS.minMatchBytes);
    try {
      this.child = spawnPluginProgram(spawn, launch, prepared.launch, isInteractive || prepared.stdin !== undefined);
    } catch {
      this.#lease.dispose();
      throw new PluginNativeRunError('spawn_failed');
    }
    for (const name of OUTPUT_STREAMS) {
      this.child[name]
        ?.on('data', (chunk: Buffer) => this.#take(name, chunk))
        .on('error', () => this.stop('output_decode_failed'));
    }
    if (!isInteractive) this.child.stdin?.end(prepared.stdin);
    this.ended = this.#join();
  }

  /** The first reason stays, unless a later one spoils the output. */
  stop(code: NativeTerminationCode, { immediate = false } = {}): void {
    this.#stopCode = spoilsOutput(code) && !spoilsOutput(this.#stopCode) ? code : (this.#stopCode ?? code);
    if (immediate) this.#hurry.abort();
    for (const name of OUTPUT_STREAMS) this.child[name]?.resume();
    this.#stopAsked.resolve();
  }

  #take(name: OutputName, chunk: Buffer): void {
    if (spoilsOutput(this.#stopCode)) return;
    if (this.#lease.observe(name, chunk)) return this.stop('secret_echo_detected', { immediate: true });
    if (this.#secrets.length === 0) return this.#write(name, chunk);
    // What may be the first half of a secret waits for the next write, or the plugin would have that half.
    const text = this.#held[name] + chunk.toString('latin1');
    const cut = unfinishedSecretStart(text, this.#secrets);
    this.#held[name] = text.slice(cut);
    this.#write(name, Buffer.from(text.slice(0, cut), 'latin1'));
  }

  #write(name: OutputName, chunk: Buffer): void {
    const { sinks, isLong } = this.#options;
    const answer = chunk.length === 0 ? 'ok' : sinks[name].write(chunk);
    if (answer === 'output_limit' || answer === 'output_decode_failed') this.stop(answer);
    if (answer !== 'pause' || !isLong || this.#stopCode) return;
    const output = this.child[name]?.pause();
    sinks[name].onResume?.(() => output?.resume());
  }

  async #join(): Promise<NativeEnd> {
    const { child } = this;
    await Promise.race([childEnd(child), this.#stopAsked.promise]);
    if (child.stdin?.writableEnded === false) child.stdin.end();
    const graceMs = this.#options.prepared.operation.stopGraceMs ?? DEFAULT_STOP_GRACE_MS;
    const ending = { graceMs, confirmMs: FORCED_KILL_JOIN_MS, label: 'native process', hurry: this.#hurry.signal };
    const { code, error } = (await endProcessTree(child, ending))
      ? await childEnd(child)
      : { code: null, error: undefined };
    closeChildPipes(child);
    this.#lease.dispose();
    for (const name of OUTPUT_STREAMS) {
      if (!this.#stopCode && code !== null) this.#write(name, Buffer.from(this.#held[name], 'latin1'));
    }
    if (error || this.#stopCode) return { terminationCode: error ? 'spawn_failed' : this.#stopCode! };
    return code === null ? { terminationCode: 'signal' } : { terminationCode: 'exit', exitCode: code };
  }
}
