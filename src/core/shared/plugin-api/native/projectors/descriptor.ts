/**
 * A projector is a small declarative program over a tool's JSON output. It keeps named fields, moves sensitive texts
 * into protected sets and counts what it cut; the raw output never reaches the plugin.
 */
import type { PluginSensitiveTextClass } from '#contracts/plugin-api/secrets/refs.ts';

export const PLUGIN_NATIVE_PROJECTOR_FORMATS = Object.freeze(['json', 'json-lines'] as const);
export const PLUGIN_NATIVE_PROTECTED_CLASSES = Object.freeze([
  'environment-value',
  'absolute-path',
  'secret-data',
  'credential',
  'private-text',
] as const satisfies readonly PluginSensitiveTextClass[]);

/** Member names and list indexes, read from the current value. In the rules of a copy, "*" matches any one. */
export type ProjectorPath = readonly (string | number)[];
export type ProjectorField = readonly [name: string, path: ProjectorPath, node: ProjectorNode];

export interface ProjectorProtectRule {
  /** Of the texts that it applies to, from the copy's root. */
  readonly path: ProjectorPath;
  /** Null puts a marker in the text's place, and keeps it nowhere. */
  readonly set: string | null;
  /** What stands before the first of these stays readable. */
  readonly split?: string;
}

export interface ProjectorCopyNode {
  readonly t: 'copy';
  /** Without it, everything is copied. */
  readonly keep?: readonly (ProjectorPath | { readonly leaf: ProjectorPath })[];
  readonly lift?: readonly { readonly from: ProjectorPath; readonly to: ProjectorPath }[];
  readonly protect?: readonly ProjectorProtectRule[];
  readonly maxNodes: number;
  readonly maxDepth: number;
}

interface Leaf {
  readonly set: string;
  readonly max: number;
  readonly flag?: 'credential-shape';
}

interface Bounded {
  readonly max: number;
  /** The counter of what was left out. */
  readonly truncation: string;
}

export type ProjectorNode =
  | { readonly t: 'first' | 'optional'; readonly node: ProjectorNode }
  | { readonly t: 'object'; readonly fields: readonly ProjectorField[] }
  | { readonly t: 'text'; readonly max: number }
  | { readonly t: 'number' }
  | { readonly t: 'is'; readonly value: string | number | boolean | null }
  | ({ readonly t: 'list'; readonly item: ProjectorNode } & Bounded)
  | ({
      readonly t: 'entries';
      readonly keyName: string;
      readonly valueName: string;
      readonly key: ProjectorNode;
      readonly value: ProjectorNode;
    } & Bounded)
  | { readonly t: 'join'; readonly separator: string; readonly item: ProjectorNode }
  | {
      readonly t: 'concat';
      readonly separator: string;
      readonly parts: readonly (readonly [path: ProjectorPath, node: ProjectorNode])[];
    }
  | ({ readonly t: 'protected'; readonly decode?: 'base64-utf8' } & Leaf)
  | ({ readonly t: 'assignment'; readonly separator: string; readonly nameMax: number } & Leaf)
  /** Adds an entity to the run's list, with the texts at the paths, and yields its index there as `{entity}`. */
  | {
      readonly t: 'entity';
      readonly kind: string;
      readonly displayName: ProjectorPath;
      readonly hidden: readonly (readonly [name: string, path: ProjectorPath])[];
    }
  | ProjectorCopyNode;

export interface PluginNativeProjector {
  /** A dotted name, "@" and a version. */
  readonly id: string;
  readonly format: (typeof PLUGIN_NATIVE_PROJECTOR_FORMATS)[number];
  readonly protected: Readonly<
    Record<string, { readonly class: (typeof PLUGIN_NATIVE_PROTECTED_CLASSES)[number]; readonly maxBytes: number }>
  >;
  readonly truncations: readonly string[];
  readonly root: ProjectorNode;
}

export const KIB = 1024;
export const MAX_PROJECTED_ITEMS = 1000;
export const COPY_BOUNDS = Object.freeze({ maxNodes: 200_000, maxDepth: 32 });

export function object(...fields: ProjectorField[]): ProjectorNode {
  return { t: 'object', fields };
}

export function list(truncation: string, item: ProjectorNode, max = MAX_PROJECTED_ITEMS): ProjectorNode {
  return { t: 'list', max, truncation, item };
}
