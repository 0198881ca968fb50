/** What one projection gathers beside its value: the protected texts, the counts of what was cut, the entities. */
import type { NativeProjectedEntity, NativeProjectionContent } from '#contracts/plugin-api/native/results.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { PluginNativeProjector, ProjectorPath } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import { PLUGIN_NATIVE_PROJECTOR_LIMITS as LIMITS } from '#core/shared/plugin-api/native/projectors/limits.ts';

/** Its message is its code: no text of the output ever stands in an error. */
export class ProjectionRefusal extends Error {}

export function tooLarge(): ProjectionRefusal {
  return new ProjectionRefusal('projection_too_large');
}

export function readPath(value: unknown, path: ProjectorPath): unknown {
  return path.reduce<unknown>((holder, segment) => {
    if (typeof segment === 'number') return Array.isArray(holder) ? holder[segment] : undefined;
    return isRecord(holder) ? Object.getOwnPropertyDescriptor(holder, segment)?.value : undefined;
  }, value);
}

/** A list or record gives the empty text: spelled out, it would carry whatever it holds past the projector. */
export function textOf(value: unknown, max: number = LIMITS.textChars): string {
  const text =
    typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
  return text.length <= max ? text : text.slice(0, max).replace(/[\ud800-\udbff]$/, '');
}

export class ProjectionRun {
  readonly #sets: Map<string, { readonly class: string; readonly values: string[]; bytesLeft: number }>;
  readonly #truncated: Map<string, number>;
  readonly #entities: NativeProjectedEntity[] = [];

  constructor(projector: PluginNativeProjector) {
    const declared = Object.entries(projector.protected);
    this.#sets = new Map(
      declared.map(([name, set]) => [name, { class: set.class, values: [], bytesLeft: set.maxBytes }]),
    );
    this.#truncated = new Map(projector.truncations.map((name) => [name, 0]));
  }

  /** Answers the text's index in its set. */
  protect(name: string, text: string): number {
    const set = this.#sets.get(name)!;
    set.bytesLeft -= utf8Length(text);
    if (set.bytesLeft < 0 || set.values.length >= LIMITS.setLeaves)
      throw new ProjectionRefusal('projection_set_capacity');
    return set.values.push(text) - 1;
  }

  /** The first `max` items; the others are counted. */
  cut<Item>(
    items: readonly Item[],
    { max, truncation }: { readonly max: number; readonly truncation: string },
  ): Item[] {
    this.#truncated.set(truncation, this.#truncated.get(truncation)! + Math.max(0, items.length - max));
    return items.slice(0, max);
  }

  addEntity(entity: NativeProjectedEntity): number {
    if (this.#entities.length >= LIMITS.entities) throw tooLarge();
    return this.#entities.push(entity) - 1;
  }

  result(dto: unknown): NativeProjectionContent {
    const sets = [...this.#sets].map(([name, set]) => ({ name, class: set.class, values: set.values }));
    return { ok: true, dto, sets, entities: this.#entities, truncated: Object.fromEntries(this.#truncated) };
  }
}
