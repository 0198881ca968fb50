/** The host's memory of declarations. An answer that was built on facts that have moved is refused. */
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '#contracts/plugin-api/activation/limits.ts';
import { pluginApiRequiresWorkerPackage } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginViewInstallationTag } from '#contracts/plugin-api/views/ids.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import { isPluginCodePending } from '#core/shared/plugin-api/activation/code-preparation.ts';
import { observationRevision } from '../../../../platform/paths/observations.ts';
import { type CacheReadProgram, runCacheReadAsync, runCacheReadSync } from '../cache/reads/program.ts';
import type { PreparationPriority } from '../records.ts';
import {
  type DeclarationCapture,
  type DeclarationContext,
  type DeclarationContextPorts,
  DeclarationContexts,
  type DeclarationRow,
  factsFenced,
  rowOf,
} from './contexts.ts';
import type { DeclarationObservation } from './package-declarations.ts';
import { PluginPreparationPriority } from './preparation.ts';

export interface DeclarationSnapshotPorts extends DeclarationContextPorts {
  read(id: string, builtin: boolean): Promise<DeclarationObservation>;
  observeInventory?<Value>(task: () => Value): Value;
  enabled(id: string, builtin: boolean): boolean;
  installation(id: string): string;
  publish(id: string, manifest: PluginManifest): PluginManifest;
  sourceDigest?(id: string, builtin: boolean): CacheReadProgram<string>;
  prepareCode(id: string, priority?: PreparationPriority): Promise<unknown>;
  admittedEntry(id: string, builtin: boolean): PluginPackageEntry;
  digest(id: string): string | null;
  dispose(): Promise<void>;
}

/**
 * The entry is kept beside its row because adoption can put a new entry on the same row object,
 * which comparing rows alone would not show.
 */
interface Batch extends DeclarationCapture {
  readonly used: Map<string, { row: DeclarationRow; entry: PluginPackageEntry }>;
}

async function prove(observation: DeclarationObservation): Promise<void> {
  if (observation.proveCurrentAsync) await observation.proveCurrentAsync();
  else observation.assertCurrent();
}

/**
 * An id that is already known takes no new place. The set counts an id once even if it is both
 * adopted and staged: rows a, b and staged b, c make 3. A new id is refused when the count has
 * reached the limit.
 */
function assertCapacity(context: DeclarationContext, id: string): void {
  if (rowOf(context, id)) return;
  const { size } = new Set([...context.rows.keys(), ...context.staged.keys()]);
  if (size >= PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests) throw new Error('plugin_activation_graph_full');
}

export class PluginDeclarationSnapshots {
  readonly #ports: DeclarationSnapshotPorts;
  readonly #contexts: DeclarationContexts;
  /**
   * Set only while a synchronous observation runs.
   */
  #batch: Batch | undefined;

  constructor(ports: DeclarationSnapshotPorts) {
    this.#ports = ports;
    this.#contexts = new DeclarationContexts(ports);
  }

  /**
   * More than a plain getter: if the base key has moved, asking for it empties the context.
   */
  captureKey(): string {
    return this.#contexts.capture().key;
  }

  /** Runs a synchronous task in which each row is proved at its first use, and once more at the end. */
  observeDeclarations<Value>(task: () => Value): Value {
    const run = (): Value => this.#inBatch(task);
    return this.#ports.observeInventory ? this.#ports.observeInventory(run) : run();
  }

  /** Freshly proved. */
  current(id: string): DeclarationRow | undefined {
    const batch = this.#batch;
    if (batch) this.#checkBatch(batch);
    const { context, key } = this.#contexts.capture();
    const row = rowOf(context, id);
    // This covers the missing row as well, since undefined does not equal a key.
    if (row?.key !== key) return undefined;
    if (batch?.used.has(id)) return row;
    // Noted before the proof, so that the batch check after it notices an entry that was exchanged
    // meanwhile.
    const { entry } = row;
    row.observation.assertCurrent();
    if (batch) {
      batch.used.set(id, { row, entry });
      this.#checkBatch(batch);
    }
    return row;
  }

  has(id: string): boolean {
    return this.current(id) !== undefined;
  }

  manifest(id: string): PluginManifest | null {
    return this.manifestOr(id, () => null);
  }

  /** A refused declaration answers null, not the fallback. */
  manifestOr(id: string, fallback: () => PluginManifest | null): PluginManifest | null {
    const row = this.current(id);
    return row ? row.observation.manifest : fallback();
  }

  expectedDigest(id: string): string | undefined {
    // Runs the steps in one go on the calling thread, which for an installed package means reading
    // its source.
    return runCacheReadSync(this.#digestSteps(id));
  }

  /**
   * A digest known from the read is returned at once. A refused declaration has none. Otherwise
   * the source is worked through in steps, and the declaration is proved again afterwards because
   * files may change between the steps.
   */
  *#digestSteps(id: string): CacheReadProgram<string | undefined> {
    const row = this.current(id);
    if (!row) return undefined;
    const { observation } = row;
    if (observation.packageDigest !== undefined) return observation.packageDigest;
    if (!observation.manifest || !this.#ports.sourceDigest) return undefined;
    const digest = yield* this.#ports.sourceDigest(id, row.entry.builtin);
    observation.assertCurrent();
    return digest;
  }

  /** Reads, proves and stages a declaration. */
  async entry(id: string, builtin: boolean): Promise<PluginPackageEntry> {
    const ports = this.#ports;
    const capture = this.#contexts.capture();
    // Asked here to spare a useless read, and again before staging because other reads may have
    // filled the context during the waits.
    assertCapacity(capture.context, id);
    const observation = await ports.read(id, builtin);
    // Each wait is followed by this check, so nothing from an older context is published or
    // staged.
    this.#contexts.assertUnmoved(capture);
    await prove(observation);
    this.#contexts.assertUnmoved(capture);

    const { manifest, localized, hasReadme, declarationTag } = observation;
    const isEligible = pluginApiRequiresWorkerPackage(manifest?.api);
    // The reader's own error wins. A manifest that was read but whose API needs no worker package
    // gets this message and a blocked runtime.
    const error = observation.error ?? (manifest && !isEligible ? t('pluginErrors.workerApiRequired') : undefined);
    const entry: PluginPackageEntry = {
      id,
      builtin,
      manifest: manifest && ports.publish(id, localized ?? manifest),
      enabled: isEligible && ports.enabled(id, builtin),
      hasReadme,
      runtime: isEligible ? 'code-pending' : 'blocked',
      declarationTag,
      ...(isEligible && { installationTag: pluginViewInstallationTag(ports.installation(id)) }),
      ...(error !== undefined && { error }),
    };
    assertCapacity(capture.context, id);
    // Replaces an earlier staged row of this id. An adopted row stays in front of it until the
    // next adoption.
    capture.context.staged.set(id, { key: capture.key, observation, entry, adopted: false });
    return entry;
  }

  /** Takes the admitted entries of one whole catalogue as the rows from now on: all of them, or none. */
  async adopt(entries: readonly PluginPackageEntry[]): Promise<void> {
    const capture = this.#contexts.capture();
    const { context, key } = capture;
    // The reverse of rowOf: the newest read is preferred, because adoption is what brings staged
    // rows into force.
    const candidate = (id: string): DeclarationRow | undefined => context.staged.get(id) ?? context.rows.get(id);
    const pairs: [PluginPackageEntry, DeclarationRow][] = [];
    for (const entry of entries) {
      const row = candidate(entry.id);
      if (row?.key !== key || row.observation.declarationTag !== entry.declarationTag) throw factsFenced();
      await prove(row.observation);
      this.#contexts.assertUnmoved(capture);
      pairs.push([entry, row]);
    }
    // While a later row was being proved, an earlier one may have been staged anew. From here to
    // the end nothing waits, so the exchange cannot be seen half done.
    if (pairs.some(([{ id }, row]) => candidate(id) !== row)) throw factsFenced();
    context.rows.clear();
    for (const [entry, row] of pairs) context.rows.set(entry.id, Object.assign(row, { entry, adopted: true }));
    // Staged rows that the catalogue did not name are dropped here.
    context.staged.clear();
    // Lets adoptedCatalogue tell by one comparison whether anything was observed to change since.
    context.adoptedRevision = observationRevision();
  }

  /** Not proved again, and good only until the next wait. Prove the rows that a decision rests on. */
  adoptedCatalogue(): { entry: PluginPackageEntry; manifest: PluginManifest | null }[] | undefined {
    if (this.#batch) return undefined;
    const { context, key } = this.#contexts.capture();
    const rows = [...context.rows.values()];
    const stands =
      context.adoptedRevision === observationRevision() && rows.every((row) => row.adopted && row.key === key);
    // The test above is true for an empty map, so the length is checked apart. Undefined tells the
    // caller that there is no catalogue to use, which differs from an empty one.
    if (!stands || rows.length === 0) return undefined;
    return rows.map(({ entry, observation }) => ({ entry, manifest: observation.manifest }));
  }

  proveAdopted(ids: Iterable<string>): void {
    if (this.#batch) throw factsFenced();
    const { context, key } = this.#contexts.capture();
    // Repeated ids are proved once, and ids without an adopted-side row are skipped, even if they
    // are staged.
    for (const id of new Set(ids)) {
      const row = context.rows.get(id);
      if (!row) continue;
      if (!row.adopted || row.key !== key)
        throw factsFenced({ id, rowAdopted: row.adopted, rowKeyMatches: row.key === key });
      row.observation.assertCurrent();
      // The proof itself can take long enough, or run code enough, for the key to move, so it is
      // compared after each row.
      const now = this.#contexts.capture();
      if (now.key !== key) throw factsFenced({ id, contextMoved: now.context !== context, keyMoved: true });
    }
  }

  /** One more listed file of a builtin that is switched on and whose code still waits. */
  async readDeclaredArtifact(
    id: string,
    declarationTag: string,
    relative: string,
    maxBytes: number,
  ): Promise<{ bytes: Buffer | null; manifest: PluginManifest }> {
    if (this.#batch) throw factsFenced();
    const { row, assertSame } = this.#hold(id, declarationTag);
    const { observation } = row;
    const { manifest } = observation;
    // A function, because the entry on the row can be replaced during the wait; it is asked before
    // and after the read.
    const isWaiting = (): boolean =>
      row.adopted && row.entry.builtin && row.entry.enabled && isPluginCodePending(row.entry);
    const refusal = (): Error => new Error('plugin_declaration_artifact_refused');
    if (!isWaiting() || !observation.readListedArtifact || !manifest) throw refusal();
    const bytes = await observation.readListedArtifact(relative, maxBytes);
    assertSame();
    // The bytes are handed out only after the declaration has been proved once more, with the same
    // row checked on both sides of that wait.
    await prove(observation);
    assertSame();
    if (!isWaiting()) throw refusal();
    return { bytes, manifest };
  }

  /** Publishes and admits the code behind a declaration. Requests for one package share the work. */
  async prepare(id: string, declarationTag: string, priority?: PreparationPriority): Promise<PluginPackageEntry> {
    // Text and plain objects are read once and default to foreground. Only an instance of the
    // class can still be promoted later.
    const request =
      priority instanceof PluginPreparationPriority
        ? priority
        : new PluginPreparationPriority(typeof priority === 'object' ? priority.priority : (priority ?? 'foreground'));
    request.assertCurrent();
    const { capture, row: declared } = this.#hold(id, declarationTag);
    // What the whole set's admission has blocked stays so, and no code is fetched for a plugin that is off.
    if (declared.entry.runtime === 'blocked' || !declared.entry.enabled) return declared.entry;

    const { preparing } = capture.context;
    let flight = preparing.get(id);
    // A flight under an older key is not joined. The new one takes its place in the map.
    if (flight?.key !== capture.key) {
      // The flight gets a priority of its own, since a request may follow neither itself nor one
      // that already follows another.
      const shared = new PluginPreparationPriority(request.priority);
      const done = this.#ports.prepareCode(id, shared).finally(() => {
        // An older flight that ends late must not remove the newer one that has replaced it.
        if (preparing.get(id)?.done === done) preparing.delete(id);
      });
      preparing.set(id, (flight = { key: capture.key, priority: shared, done }));
    }
    // A foreground request promotes a flight begun in the background. A request can follow just
    // once, so an instance that comes here a second time throws.
    request.follow(flight.priority);
    await flight.done;
    request.assertCurrent();
    this.#contexts.assertUnmoved(capture);

    // A listing meanwhile has made new rows; one with the same tag is as good.
    const { entry } = this.#hold(id, declarationTag).row;
    if (entry.runtime === 'blocked') return entry;
    const admitted = this.#ports.admittedEntry(id, entry.builtin);
    if (admitted.runtime === 'worker') {
      const expected = await runCacheReadAsync(this.#digestSteps(id));
      request.assertCurrent();
      // The cache must hold the very package that was declared. If no digest could be worked out,
      // undefined equals neither text nor null, so the answer is refused.
      if (expected !== this.#ports.digest(id)) throw factsFenced();
    }
    this.#contexts.assertUnmoved(capture);
    // Admitted values override the declared ones, except that a null manifest falls back to the
    // declared one and the tag stays that of the request.
    return { ...entry, ...admitted, manifest: admitted.manifest ?? entry.manifest, declarationTag };
  }

  dispose(): Promise<void> {
    return this.#ports.dispose();
  }

  /**
   * Finds the row for a tag and returns a check to repeat after each wait. The check fails if the
   * context moved, another row took the place or the tag differs, and it is run once before the
   * return.
   */
  #hold(id: string, declarationTag: string): { capture: DeclarationCapture; row: DeclarationRow; assertSame(): void } {
    const capture = this.#contexts.capture();
    const row = rowOf(capture.context, id);
    if (row?.key !== capture.key) throw factsFenced();
    const assertSame = (): void => {
      this.#contexts.assertUnmoved(capture);
      if (rowOf(capture.context, id) !== row || row.entry.declarationTag !== declarationTag) throw factsFenced();
    };
    assertSame();
    return { capture, row, assertSame };
  }

  #inBatch<Value>(task: () => Value): Value {
    const outer = this.#batch;
    // A nested call joins the outer batch, so a row proved there is not proved again at its next
    // use.
    const batch: Batch = (this.#batch ??= { ...this.#contexts.capture(), used: new Map() });
    try {
      this.#checkBatch(batch);
      const value = task();
      // A promise would go on after the batch has closed, when its rows are no longer watched.
      if (isThenable(value)) throw new TypeError('Declaration observation requires a synchronous callback');
      // Left to the outermost call, which proves each used row a second time after the task.
      if (!outer) for (const { row } of batch.used.values()) row.observation.assertCurrent();
      this.#checkBatch(batch);
      return value;
    } finally {
      // Restored even after a throw. For the outermost call this clears the batch.
      this.#batch = outer;
    }
  }

  /**
   * Compares what is held in memory and proves no files; that is left to assertCurrent of the
   * observations.
   */
  #checkBatch(batch: Batch): void {
    this.#contexts.assertUnmoved(batch);
    for (const [id, { row, entry }] of batch.used) {
      if (rowOf(batch.context, id) !== row || row.entry !== entry || row.key !== batch.key) throw factsFenced();
    }
  }
}
