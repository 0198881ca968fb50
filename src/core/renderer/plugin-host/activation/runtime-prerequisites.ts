/** What a worker's start needs beside its manifest. No read outlives the activation that asked for it. */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import {
  admitPluginServiceWireAssets,
  type AdmittedServiceAsset,
} from '#contracts/plugin-api/services/asset-admission.ts';
import { SERVICE_WIRE_LIMITS } from '#contracts/plugin-api/services/wire/limits.ts';
import type { PluginLocalePayload } from '#contracts/plugin-api/workers/initialization.ts';

export interface PluginPrerequisiteEntry {
  readonly principal: string;
  readonly manifest: PluginManifest;
}

export interface PluginBootstrapPorts<Entry, Consent> {
  /** Throws when the activation is no longer wanted. */
  assertCurrent(): void;
  locale(entry: Entry): Promise<PluginLocalePayload | undefined>;
  installationIdentity(principal: string): Promise<string>;
  consent(principal: string): Promise<Consent | null>;
}

export interface PluginPrerequisitePorts<Entry, Consent> extends PluginBootstrapPorts<Entry, Consent> {
  /** Absent when the container loads the entry itself. Null: the package has no readable entry. */
  readonly source?: Promise<string | null> | undefined;
  missingSource(): Error;
  /** The host serves this plugin's services. */
  readonly nativeServices: boolean;
  readFile(principal: string, relativePath: string): Promise<string | null>;
  readonly legacyServiceAliases?: readonly string[] | undefined;
}

export interface PluginRuntimeBootstrapData<Consent> {
  readonly locale: PluginLocalePayload | undefined;
  /** The installation's identity for a plugin with access to agent tasks, else the principal itself. */
  readonly agentTaskPrincipal: string;
  readonly agentTaskConsent: Consent | null;
}

export interface PluginRuntimePrerequisites<Consent> extends PluginRuntimeBootstrapData<Consent> {
  readonly code: string;
  readonly wireContracts: ReadonlyMap<string, AdmittedServiceAsset>;
}

export async function readPluginRuntimePrerequisites<Entry extends PluginPrerequisiteEntry, Consent>(
  given: Entry,
  ports: PluginPrerequisitePorts<Entry, Consent>,
): Promise<PluginRuntimePrerequisites<Consent>> {
  // A shallow copy: replacing a field of the given object during the reads has no effect here,
  // though the manifest itself is still shared.
  const entry = { ...given };
  async function readPackage() {
    // An absent source gives empty code and is no failure. Only null counts as a missing entry, so
    // an entry file that is empty passes.
    const code = ports.source === undefined ? '' : await ports.source;
    ports.assertCurrent();
    if (code === null) throw ports.missingSource();
    const wireContracts = await readCompatibilityServiceAssets(
      ports.nativeServices,
      entry.manifest,
      (path) => ports.readFile(entry.principal, path),
      () => ports.assertCurrent(),
      ports.legacyServiceAliases,
    );
    ports.assertCurrent();
    return { code, wireContracts };
  }
  // Both branches run at the same time, and both are waited for even if one fails early, so
  // neither is still reading when this function answers.
  const [files, bootstrap] = await Promise.allSettled([readPackage(), readPluginRuntimeBootstrapData(entry, ports)]);
  // The order of the two spreads decides which error is thrown: if the package and the locale both
  // fail, the caller sees the package's.
  const prerequisites = { ...valueOf(files), ...valueOf(bootstrap) };
  // An activation superseded by now gets an error, even though everything was read.
  ports.assertCurrent();
  return prerequisites;
}

export async function readPluginRuntimeBootstrapData<Entry extends PluginPrerequisiteEntry, Consent>(
  entry: Entry,
  ports: PluginBootstrapPorts<Entry, Consent>,
): Promise<PluginRuntimeBootstrapData<Consent>> {
  // The check before keeps a superseded activation from starting the read, and the one after keeps
  // its value from being used.
  async function fenced<Value>(read: () => Promise<Value>): Promise<Value> {
    ports.assertCurrent();
    const value = await read();
    ports.assertCurrent();
    return value;
  }
  ports.assertCurrent();
  const { principal } = entry;
  const { locales, agentTaskAccess } = entry.manifest.contributes ?? {};
  // Undeclared parts are plain values here, which `allSettled` passes through as fulfilled.
  // `Promise.try` lets a synchronous throw from `consent` become null like a rejection, but the
  // check that follows the read lies outside that `catch`, so being superseded still rejects.
  const [locale, identity, consent] = await Promise.allSettled([
    locales && fenced(() => ports.locale(entry)),
    agentTaskAccess ? fenced(() => ports.installationIdentity(principal)) : principal,
    agentTaskAccess ? fenced(() => Promise.try(() => ports.consent(principal)).catch(() => null)) : null,
  ]);
  // Comes before the results are unpacked, so being superseded takes precedence over a failed
  // read.
  ports.assertCurrent();
  // Evaluated from left to right: a locale failure is thrown before one of the identity.
  return { locale: valueOf(locale), agentTaskPrincipal: valueOf(identity), agentTaskConsent: valueOf(consent) };
}

/** The contracts of the services that a plugin provides, for a window that serves them itself. */
export async function readCompatibilityServiceAssets(
  native: boolean,
  manifest: PluginManifest,
  read: (path: string) => Promise<string | null>,
  assertCurrent: () => void,
  legacyServiceAliases: readonly string[] = [],
): Promise<ReadonlyMap<string, AdmittedServiceAsset>> {
  assertCurrent();
  // The host serves the contracts in this case, so no file is read.
  if (native) return new Map();
  const contracts = manifest.services?.provides?.flatMap((service) => service.contracts ?? []) ?? [];
  const assets = new Map<string, Uint8Array>();
  // The set reads a contract shared by several services once. Reads go one after another, so a
  // superseded activation stops before the next file.
  for (const path of new Set(contracts.map(({ contract }) => contract))) {
    const text = await read(path);
    assertCurrent();
    // A file that is missing and one over the limit end in the same error, and the first such file
    // ends the whole read.
    if (text === null || text.length > SERVICE_WIRE_LIMITS.bytes) {
      throw new Error(`Service contract asset ${path} is unavailable`);
    }
    assets.set(path, new TextEncoder().encode(text));
  }
  // Admission gets its bytes synchronously from what was read above; a path that was not collected
  // there throws.
  const readAsset = (path: string): Uint8Array => {
    const bytes = assets.get(path);
    if (!bytes) throw new Error('service_wire_asset_unreadable');
    return bytes;
  };
  return admitPluginServiceWireAssets(manifest, readAsset, { legacyServiceAliases });
}

/**
 * Rethrows the original reason unchanged, so callers see the same error as if they had awaited the
 * read directly.
 */
function valueOf<Value>(outcome: PromiseSettledResult<Value>): Value {
  if (outcome.status === 'rejected') throw outcome.reason;
  return outcome.value;
}
