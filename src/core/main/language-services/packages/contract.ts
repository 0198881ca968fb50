/** The managed package store: what a catalogue promises, and what an installation is. */
import type { InstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import { errorCode, fileError } from '../../filesystem/file-errors.ts';

export interface PackageCatalog {
  readonly schemaVersion: 1;
  /** The name under which the artifacts were published. */
  readonly release?: string;
  /** Below it lies a folder for each release, with a "catalog.json". */
  readonly releasesUrl?: string;
  readonly packages: Readonly<Record<string, PackageDefinition>>;
  /** A server that is not listed has the package of its own id. */
  readonly servers?: Readonly<Record<string, { readonly packageId: string }>>;
}

export interface PackageDefinition {
  readonly version: string;
  readonly license?: string;
  readonly homepage?: string;
  readonly dependencies?: readonly string[];
  /** By "<platform>-<arch>", or "any". Empty while nothing is published. */
  readonly targets: Readonly<Record<string, PackageTarget>>;
}

export interface PackageTarget {
  readonly url: string;
  readonly sha256: string;
  readonly size: number;
  readonly archive: 'tgz' | 'zip';
  readonly stripComponents?: number;
  readonly maxEntries?: number;
  readonly maxUnpackedSize?: number;
  /** Relative to the runtime root. */
  readonly requiredPaths?: readonly string[];
  /** The only places at which a tar archive may carry a symbolic link. */
  readonly optionalSymlinkPaths?: readonly string[];
  /** The runtime root inside the payload. */
  readonly root?: string;
  /** A path in the runtime root, or a template that the store writes there as "manifest.json". */
  readonly runtimeManifest?: string | Readonly<Record<string, unknown>>;
  readonly extractSubdirectory?: string;
}

export interface Installation {
  readonly packageId: string;
  readonly version: string;
  /** The store's target name, also when the catalogue's "any" serves it. */
  readonly target: string;
  readonly root: string;
  readonly manifestPath: string;
}

export type ReportProgress = (progress: InstallProgress) => void;
export type Fetch = (url: string, options?: RequestInit) => Promise<Response>;

export interface Cancellable {
  readonly signal?: AbortSignal | undefined;
}

export type PackageErrorCode = `VORN_LSP_${
  | 'CATALOG_INVALID'
  | 'INSECURE_URL'
  | 'SERVER_UNKNOWN'
  | 'PACKAGE_UNKNOWN'
  | 'PACKAGE_UNPUBLISHED'
  | 'TARGET_UNSUPPORTED'
  | 'DOWNLOAD_UNAVAILABLE'
  | 'DOWNLOAD_FAILED'
  | 'INTEGRITY_FAILED'
  | 'ARCHIVE_UNSAFE'
  | 'ARCHIVE_INVALID'
  | 'ARCHIVE_TOO_LARGE'
  | 'PACKAGE_INCOMPLETE'
  | 'INSTALL_ROLLBACK_FAILED'
  | 'ACQUISITION_TIMEOUT'
  | 'ACQUISITION_LOST'}`;

export function lspPackageError(code: PackageErrorCode, message: string, cause?: unknown): Error {
  return fileError(code, message, cause);
}

/** A package that the catalogue offers could not be fetched, unpacked or published. */
export function isAcquisitionFailure(error: unknown): error is Error & { readonly code: PackageErrorCode } {
  return /^VORN_LSP_(?:DOWNLOAD|INTEGRITY|INSECURE|ARCHIVE|INSTALL|ACQUISITION|PACKAGE_INCOMPLETE)/.test(
    errorCode(error) ?? '',
  );
}

export function catalogInvalid(message: string, cause?: unknown): Error {
  return lspPackageError('VORN_LSP_CATALOG_INVALID', message, cause);
}

/** How every step of the store ends once its signal has fired, whatever reason the signal carries. */
export function abortError(signal: AbortSignal, subject = 'Package acquisition'): Error {
  return Object.assign(fileError('ABORT_ERR', `${subject} was cancelled`, signal.reason), { name: 'AbortError' });
}

export function throwIfAborted(signal: AbortSignal | undefined, subject?: string): void {
  if (signal?.aborted) throw abortError(signal, subject);
}

export function positiveInteger(value: number, name: string): number {
  if (!Number.isSafeInteger(value) || value <= 0) throw catalogInvalid(`${name} must be a positive integer`);
  return value;
}

/** Whoever only watches an acquisition can't fail it. */
export function tellQuietly<Value>(listener: ((value: Value) => void) | undefined, value: Value): void {
  try {
    listener?.(value);
  } catch (error) {
    console.warn('[lsp] A listener of a package acquisition failed', error);
  }
}
