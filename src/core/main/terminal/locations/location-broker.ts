/*
 * Keeps a table of terminal folders and hands out refs that stand for them. A ref serves as a
 * handle and a generation to look up; path, rights and owner come from the stored record, not from
 * what the caller sends back. Minting checks its input and stores a record, and rebindLocal adds
 * another when a local shell moves. Resolving finds the record and checks owner, right and
 * provider in that order before it works out a path. Each terminal keeps a limited number of
 * handles, and the oldest go first.
 */
import path from 'node:path';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import {
  isTerminalLocationScheme,
  LOCAL_SCHEME,
  MAX_TERMINAL_PATH_CHARS,
  type TerminalLocationRef,
} from '#contracts/shared/terminal/locations.ts';
import {
  type LocationRefusal,
  type LocationRight,
  type ProviderRoute,
  REF_REFUSED,
  type ResolvedLocation,
  type TerminalLocationProvider,
} from './contract.ts';
import { MAX_LOCATION_NAME_CHARS, MAX_TERMINAL_LOCATION_HANDLES_PER_SESSION } from './limits.ts';

interface LocationOwner {
  readonly ownerWindowId: number;
  readonly terminalSessionId: string;
}

export interface LocalMint extends LocationOwner {
  readonly path: string;
  /**
   * Left out, it means no right at all, and resolving the ref answers location_forbidden.
   */
  readonly rights?: readonly LocationRight[];
  /** Whether relative paths are known to begin here. */
  readonly allowRelative?: boolean;
}

export interface RemoteMint extends LocalMint, ProviderRoute {
  readonly scheme: string;
  readonly displayAuthority: string;
}

interface LocationRecord extends LocationOwner {
  readonly ref: TerminalLocationRef;
  readonly canonicalPath: string;
  readonly rights: ReadonlySet<LocationRight>;
  readonly allowRelative: boolean;
  /** The provider itself is kept: another one under its id, even of its generation, does not stand for it. */
  readonly remote?: { readonly route: ProviderRoute; readonly provider: TerminalLocationProvider };
}

/**
 * Shared by the refusals, hence frozen: a caller can't change the answer that the next one gets.
 */
const REFUSED: LocationRefusal = Object.freeze({ ok: false, code: REF_REFUSED });
const FORBIDDEN: LocationRefusal = Object.freeze({ ok: false, code: 'location_forbidden' });
const PROVIDER_ID = /^[a-z][a-z\d-]{0,127}$/;

const isText = (value: unknown, max: number): value is string =>
  typeof value === 'string' && value !== '' && value.length <= max && !value.includes('\0');
const isPath = (value: unknown): value is string => isText(value, MAX_TERMINAL_PATH_CHARS);
/**
 * The window id is a number, so the first colon ends it: window 1 with session 2:x gives 1:2:x,
 * which no other pair gives.
 */
const sessionKey = (ownerWindowId: number, terminalSessionId: string): string =>
  `${ownerWindowId}:${terminalSessionId}`;

/** Mints refs for the folders of terminals and says what they stand for. Minting throws; resolving never does. */
export class TerminalLocationBroker {
  readonly #records = new Map<string, LocationRecord>();
  /**
   * A Set keeps the order of insertion, which here is the age of the handles. Each handle in it
   * has its record in #records, so the two must change together.
   */
  readonly #handlesBySession = new Map<string, Set<string>>();
  readonly #providers = new Map<string, TerminalLocationProvider>();

  /** Answers the end of the registration, with which the provider's refs end too. */
  registerProvider(provider: TerminalLocationProvider): () => void {
    const { id, scheme, generation } = provider;
    if (
      !PROVIDER_ID.test(id) ||
      !isTerminalLocationScheme(scheme) ||
      !Number.isSafeInteger(generation) ||
      generation < 1
    ) {
      throw new TypeError('invalid terminal location provider');
    }
    if (this.#providers.has(id)) throw new Error(`terminal location provider already registered: ${id}`);
    this.#providers.set(id, provider);
    return () => {
      // By identity, so a late or repeated call leaves a successor under the same id registered.
      if (this.#providers.get(id) === provider) this.#providers.delete(id);
    };
  }

  mintLocal(mint: LocalMint): TerminalLocationRef {
    assertOwner(mint);
    // path.resolve takes out dots and a trailing slash, so /p/ becomes /p, and completes a
    // relative path from the process's working directory.
    return this.#mint(mint, { scheme: LOCAL_SCHEME, displayAuthority: '', displayPath: path.resolve(mint.path) });
  }

  mintRemote(mint: RemoteMint): TerminalLocationRef {
    const { terminalSessionId, providerId, providerSessionId, providerGeneration, scheme, displayAuthority } = mint;
    assertOwner(mint);
    if (![terminalSessionId, providerSessionId].every((id) => isText(id, MAX_LOCATION_NAME_CHARS))) {
      throw new TypeError('invalid terminal location session');
    }
    if (!isPath(mint.path) || !isText(displayAuthority, MAX_LOCATION_NAME_CHARS) || /\p{Cc}/u.test(displayAuthority)) {
      throw new TypeError('invalid remote terminal location display');
    }
    const provider = this.#providers.get(providerId);
    // An unknown id fails here as well, since undefined differs from the scheme.
    if (provider?.scheme !== scheme || provider.generation !== providerGeneration) {
      throw new TypeError('terminal location provider unavailable');
    }
    const displayPath = unlessThrown(() => provider.canonicalize(mint.path, providerSessionId));
    // Null covers both a path that the provider turns down and one on which it threw; isPath also
    // checks the length of what it returned.
    if (!isPath(displayPath)) throw new TypeError('invalid remote terminal location path');
    const route = { providerId, providerSessionId, providerGeneration };
    return this.#mint(mint, { scheme, displayAuthority, displayPath }, { route, provider });
  }

  resolve(
    ref: TerminalLocationRef,
    ownerWindowId: number,
    terminalSessionId: string,
    right: LocationRight,
  ): ResolvedLocation | LocationRefusal {
    return this.#resolveRecord(this.#find(ref, ownerWindowId, terminalSessionId), right);
  }

  /** For requests of the owner that name no terminal. */
  resolveForOwner(
    ref: TerminalLocationRef,
    ownerWindowId: number,
    right: LocationRight,
  ): ResolvedLocation | LocationRefusal {
    return this.#resolveRecord(this.#find(ref, ownerWindowId), right);
  }

  /** Where a path leads from a location. That may be outside of its folder. */
  resolvePath(
    ref: TerminalLocationRef,
    ownerWindowId: number,
    terminalSessionId: string,
    candidate: string,
    right: LocationRight,
  ): ResolvedLocation | LocationRefusal {
    const record = this.#find(ref, ownerWindowId, terminalSessionId);
    if (!record || !isPath(candidate)) return REFUSED;
    // Right and registration come before the path, so a provider that is gone is not asked.
    const resolved = this.#resolveRecord(record, right);
    if (!resolved.ok) return resolved;
    const { remote, canonicalPath: base, allowRelative } = record;
    const isAbsolute = remote
      ? unlessThrown(() => remote.provider.isAbsolute(candidate, remote.route.providerSessionId))
      : path.isAbsolute(candidate);
    // Null means that the provider threw; false is a real answer and goes on as a relative path.
    if (isAbsolute === null) return REFUSED;
    // Without allowRelative nothing confirms that relative paths begin in the stored folder. An
    // absolute path doesn't need it.
    if (!isAbsolute && !allowRelative) return FORBIDDEN;
    const canonicalPath = remote
      ? unlessThrown(() => remote.provider.resolvePath(base, candidate, remote.route.providerSessionId))
      : path.resolve(base, candidate);
    // The ref stays that of the base folder; the path is the target's.
    return isPath(canonicalPath) ? { ...resolved, canonicalPath } : REFUSED;
  }

  /** The ref for the folder that a local shell has reported. The former one goes on standing for its own. */
  rebindLocal(
    ref: TerminalLocationRef,
    ownerWindowId: number,
    terminalSessionId: string,
    nextPath: string,
  ): { readonly ok: true; readonly ref: TerminalLocationRef } | LocationRefusal {
    if (!isPath(nextPath) || !path.isAbsolute(nextPath)) return REFUSED;
    const record = this.#find(ref, ownerWindowId, terminalSessionId);
    // Past the largest safe integer, a generation could no longer be told from its neighbour.
    if (!record || record.remote || ref.generation === Number.MAX_SAFE_INTEGER) return REFUSED;
    const canonicalPath = path.resolve(nextPath);
    // Same folder, same ref, once relative paths are allowed. Before that, even a report of /p for
    // /p needs a new record, as the old one keeps allowRelative false.
    if (record.allowRelative && canonicalPath === record.canonicalPath) return { ok: true, ref: { ...record.ref } };
    const next = {
      ...record.ref,
      handle: mintPluginRefHandle(),
      generation: ref.generation + 1,
      displayPath: canonicalPath,
    };
    // Owner and rights carry over. The former record stays until the handle limit or the end of
    // the session removes it.
    return { ok: true, ref: this.#remember({ ...record, ref: next, canonicalPath, allowRelative: true }) };
  }

  invalidateSession(ownerWindowId: number, terminalSessionId: string): void {
    const key = sessionKey(ownerWindowId, terminalSessionId);
    for (const handle of this.#handlesBySession.get(key) ?? []) this.#records.delete(handle);
    this.#handlesBySession.delete(key);
  }

  #mint(
    { ownerWindowId, terminalSessionId, rights, allowRelative = false }: LocalMint,
    display: Omit<TerminalLocationRef, 'handle' | 'generation'>,
    remote?: LocationRecord['remote'],
  ): TerminalLocationRef {
    return this.#remember({
      ref: { handle: mintPluginRefHandle(), generation: 1, ...display },
      ownerWindowId,
      terminalSessionId,
      canonicalPath: display.displayPath,
      rights: new Set(rights),
      allowRelative,
      ...(remote && { remote }),
    });
  }

  #remember(record: LocationRecord): TerminalLocationRef {
    const key = sessionKey(record.ownerWindowId, record.terminalSessionId);
    const handles = this.#handlesBySession.get(key) ?? new Set();
    this.#handlesBySession.set(key, handles.add(record.ref.handle));
    this.#records.set(record.ref.handle, record);
    // The new handle is last in the order, so it isn't the one to go: at 1025 handles the first
    // loses its place and its record, and the loop ends.
    for (const oldest of handles) {
      if (handles.size <= MAX_TERMINAL_LOCATION_HANDLES_PER_SESSION) break;
      handles.delete(oldest);
      this.#records.delete(oldest);
    }
    return { ...record.ref };
  }

  #find(ref: TerminalLocationRef, ownerWindowId: number, terminalSessionId?: string): LocationRecord | undefined {
    const record = this.#records.get(ref.handle);
    // Unknown handle, other generation and other window give the same undefined, so the answer
    // doesn't tell which it was.
    if (!record || record.ref.generation !== ref.generation || record.ownerWindowId !== ownerWindowId) return undefined;
    return terminalSessionId === undefined || terminalSessionId === record.terminalSessionId ? record : undefined;
  }

  #resolveRecord(record: LocationRecord | undefined, right: LocationRight): ResolvedLocation | LocationRefusal {
    if (!record) return REFUSED;
    // A missing right gets its own code, which only a caller whose ref and window have passed
    // #find can see.
    if (!record.rights.has(right)) return FORBIDDEN;
    const { remote, canonicalPath } = record;
    const resolved = { ok: true, canonicalPath, ref: { ...record.ref } } as const;
    if (!remote) return { ...resolved, kind: 'local' };
    // Asked at each resolve, so refs end with the registration and no records have to be swept.
    const isCurrent = this.#providers.get(remote.route.providerId) === remote.provider;
    return isCurrent ? { ...resolved, kind: 'provider', ...remote.route } : REFUSED;
  }
}

function assertOwner({ ownerWindowId, terminalSessionId }: LocationOwner): void {
  // Zero is a valid window id; negative numbers, fractions and NaN throw.
  if (!Number.isSafeInteger(ownerWindowId) || ownerWindowId < 0) throw new TypeError('invalid terminal location owner');
  if (terminalSessionId === '') throw new TypeError('invalid terminal location session');
}

/** A provider that fails has no answer. */
function unlessThrown<Answer>(ask: () => Answer): Answer | null {
  try {
    return ask();
  } catch {
    return null;
  }
}
