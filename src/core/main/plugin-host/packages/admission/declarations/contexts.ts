/** The declarations that are known for each activation of a project in a window. */
import { randomUUID } from 'node:crypto';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { ACTIVATION_FACTS_FENCED } from '../records.ts';
import { pluginDeclarationFenceCause } from './declaration-fence-cause.ts';
import type { DeclarationObservation } from './package-declarations.ts';
import type { PluginPreparationPriority } from './preparation.ts';

export interface DeclarationRow {
  /** The capture key under which it was read. */
  readonly key: string;
  readonly observation: DeclarationObservation;
  /**
   * adopt replaces this entry and sets the adopted flag on the same row object, so whoever holds
   * the row sees the newer entry.
   */
  entry: PluginPackageEntry;
  adopted: boolean;
}

export interface DeclarationContext {
  readonly tag: string;
  key: string;
  readonly rows: Map<string, DeclarationRow>;
  /** Read since the last adoption. */
  readonly staged: Map<string, DeclarationRow>;
  /**
   * Preparations under way, by package id. A moved key clears the rows but leaves these, so
   * compare the stored key before joining one.
   */
  readonly preparing: Map<string, { key: string; priority: PluginPreparationPriority; done: Promise<unknown> }>;
  adoptedRevision: number | null;
}

export interface DeclarationCapture {
  readonly context: DeclarationContext;
  readonly key: string;
}

export interface DeclarationContextPorts {
  /** Throws when the frame is no longer current. */
  frame(): { readonly generation: object } | null | undefined;
  key(): string;
}

export function factsFenced(cause?: object): Error {
  return new Error(ACTIVATION_FACTS_FENCED, cause && { cause });
}

/**
 * A row in rows hides a staged one with the same id, so a fresh read does not show here until it
 * is adopted.
 */
export function rowOf({ rows, staged }: DeclarationContext, id: string): DeclarationRow | undefined {
  return rows.get(id) ?? staged.get(id);
}

export class DeclarationContexts {
  readonly #ports: DeclarationContextPorts;
  readonly #contexts = new WeakMap<object, DeclarationContext>();

  constructor(ports: DeclarationContextPorts) {
    this.#ports = ports;
  }

  /** A key that has moved drops all rows at once. */
  capture(): DeclarationCapture {
    // While there is no frame the instance itself is the identity, so captures taken then share
    // one context.
    const identity = this.#ports.frame()?.generation ?? this;
    const key = this.#ports.key();
    let context = this.#contexts.get(identity);
    if (!context) {
      const maps = { rows: new Map(), staged: new Map(), preparing: new Map() };
      context = { tag: randomUUID(), key, ...maps, adoptedRevision: null };
      this.#contexts.set(identity, context);
    }
    // The context object is kept and emptied, so an older capture still points at it and is
    // recognised as stale by its own key.
    if (context.key !== key) {
      context.key = key;
      context.rows.clear();
      context.staged.clear();
    }
    // With base key k and tag t this gives ["k","t"]. The random tag keeps two generations apart
    // even when their base keys are equal.
    return { context, key: JSON.stringify([key, context.tag]) };
  }

  /**
   * It captures anew, so the check itself drops the rows when the key has moved.
   */
  assertUnmoved(captured: DeclarationCapture): void {
    const { context, key } = this.capture();
    if (key !== captured.key)
      throw factsFenced(pluginDeclarationFenceCause(captured.key, key, context === captured.context));
  }
}
