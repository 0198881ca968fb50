/** The records of the consent journal. */
import type { PluginConsentDecision } from '#contracts/plugin-api/packages/permission-facts.ts';

export const SCOPE_KEYS = Object.freeze(['operations', 'origins', 'effects'] as const);

/** Narrows a capability. The empty scope stands for all of it. */
export type PluginConsentScope = { readonly [Key in (typeof SCOPE_KEYS)[number]]?: readonly string[] };

/** Who decided, weakest first: nothing is written over the denial of a stronger one. */
export const PLUGIN_GRANT_SOURCES = Object.freeze(['expiry', 'product', 'user'] as const);
export type PluginGrantSource = (typeof PLUGIN_GRANT_SOURCES)[number];

/** What a decision is about: one form of one installation's package. */
export interface PluginConsentSubject {
  readonly installationId: string;
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly packageDigest: string;
  /** What else the decision rests on; empty for a plain capability. */
  readonly authorityDigests: readonly string[];
}

export interface PluginConsentRow extends PluginConsentSubject {
  readonly schemaVersion: number;
  readonly authoritySetDigest: string;
  readonly capability: string;
  readonly scopeKey: string;
  readonly scope: PluginConsentScope;
  readonly decision: PluginConsentDecision;
  readonly grantSource: PluginGrantSource;
  readonly userGesture: boolean;
  readonly grantedAt: number;
  readonly sessionId: string | null;
  readonly expiresAt: number | null;
  readonly consentGeneration: number;
  /** New with every write of the row. */
  readonly revision: string;
}

export interface PluginConsentRequest {
  readonly subject: PluginConsentSubject;
  readonly capability: string;
  readonly scope: PluginConsentScope;
  /** What the manifest asked for. */
  readonly requested?: PluginConsentScope | undefined;
  readonly decision: PluginConsentDecision;
  readonly grantSource: PluginGrantSource;
  readonly userGesture?: boolean | undefined;
  readonly sessionId?: string | null | undefined;
  readonly expiresAt?: number | null | undefined;
  /** The revision that the caller saw; null when it saw no row. */
  readonly ifRevision?: string | null | undefined;
}

export type PluginConsentOutcome =
  /** `saved` is false when the row holds only until the application ends. */
  | { readonly outcome: 'written'; readonly entry: PluginConsentRow; readonly saved: boolean }
  | { readonly outcome: 'conflict'; readonly current: PluginConsentRow | null }
  | { readonly outcome: 'refused'; readonly reason: string };

/** An absent member narrows nothing. */
export interface PluginConsentSelector {
  readonly capability?: string | undefined;
  readonly scopeKey?: string | undefined;
  /** Rows of this package survive. */
  readonly validPackageDigest?: string | null | undefined;
  readonly validAuthoritySetDigest?: string | undefined;
  /** The rows stay as they are; the generation rises and what was derived closes all the same. */
  readonly retainEntries?: boolean | undefined;
  readonly revokedBy?: PluginGrantSource | undefined;
}

export interface PluginConsentRevocation {
  readonly generation: number;
  /** The classes of the resources that were closed. */
  readonly closed: readonly string[];
  readonly entries: number;
}

/** Something live that exists only because of a decision. */
export interface PluginDerivedResource {
  readonly installationId: string;
  readonly capability: string;
  readonly scopeKey: string;
  readonly resourceClass: string;
  readonly close: () => unknown;
}

export type PluginExpiringRow = Pick<
  PluginConsentRow,
  'installationId' | 'capability' | 'scopeKey' | 'expiresAt' | 'decision'
>;

export interface PluginConsentDocument {
  readonly schemaVersion: number;
  readonly installations: Readonly<Record<string, { readonly generation: unknown; readonly entries: unknown }>>;
  /** By plugin id. */
  readonly installationIds: Readonly<Record<string, unknown>>;
  /** An earlier document could not be read. What nobody has decided since is refused. */
  readonly decisionsLost?: unknown;
}

export interface PluginConsentStore {
  /** False for the rest of the run once the file was found to be newer, or full. */
  readonly writable: boolean;
  /** What the last read has found there can't be understood. */
  readonly unreadable: boolean;
  /** A plugin's installation as other files of the profile name it, for when the journal has lost it. */
  installationOf(pluginId: string): string | null;
  read(): PluginConsentDocument | null;
  /** False when nothing was written, since the store is read-only. */
  write(document: PluginConsentDocument): boolean;
  /** No other process changes the file until the answer is released. */
  hold(): { release(): void };
  /** Also tells of this process's own writes. */
  watch(listener: () => void): { dispose(): void };
}
