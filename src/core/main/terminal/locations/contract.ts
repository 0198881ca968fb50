import type { TerminalLocationContribution } from '#contracts/plugin-api/views/terminal-locations.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';

/** The code for a ref that is unknown, stale, another's or without its provider, and for a path that is none. */
export const REF_REFUSED = 'location_ref_refused';

export interface LocationRefusal {
  readonly ok: false;
  readonly code: typeof REF_REFUSED | 'location_forbidden';
}

/** "link" finds the files of printed paths; "exec" runs a plugin's process in the folder. */
export type LocationRight = 'link' | 'exec';

export interface ProviderRoute {
  readonly providerId: string;
  readonly providerSessionId: string;
  readonly providerGeneration: number;
}

interface Resolved {
  readonly ok: true;
  readonly canonicalPath: string;
  readonly ref: TerminalLocationRef;
}

export type ResolvedRemoteLocation = Resolved & { readonly kind: 'provider' } & ProviderRoute;
export type ResolvedLocation = (Resolved & { readonly kind: 'local' }) | ResolvedRemoteLocation;

export type ExecLocation = { readonly ok: true; readonly cwd: string } | LocationRefusal;

/** The path rules of one scheme. Null is "no such path". */
export interface TerminalLocationProvider {
  readonly id: string;
  readonly scheme: string;
  readonly generation: number;
  canonicalize(path: string, providerSessionId: string): string | null;
  isAbsolute(path: string, providerSessionId: string): boolean;
  resolvePath(base: string, candidate: string, providerSessionId: string): string | null;
}

/** A scheme, and the plugin that owns it. */
export interface DeclaredTerminalLocation {
  readonly pluginId: string;
  readonly contribution: TerminalLocationContribution;
}

/** Where one terminal works. */
export interface SessionLocation {
  readonly ref: TerminalLocationRef;
  /** The shell has reported a folder. Answers whether `ref` is right for it now. */
  moveTo(place: { readonly scheme: string; readonly authority: string; readonly path: string }): boolean;
  /** Ends this ref and all earlier ones. */
  invalidate(): void;
}
