/** What a worker's start needs beside its manifest. No read outlives the activation that asked for it. */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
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

/** `admitPluginServiceWireAssets`, with the ceiling of one asset from `SERVICE_WIRE_LIMITS`. */
export interface PluginServiceWireAdmission<Contract> {
  readonly bytes: number;
  admit(
    manifest: PluginManifest,
    read: (path: string) => Uint8Array,
    options: { readonly legacyServiceAliases: boolean },
  ): ReadonlyMap<string, Contract>;
}

export interface PluginPrerequisitePorts<Entry, Consent, Contract> extends PluginBootstrapPorts<Entry, Consent> {
  /** Absent when the container loads the entry itself. Null: the package has no readable entry. */
  readonly source?: Promise<string | null> | undefined;
  missingSource(): Error;
  /** The host serves this plugin's services. */
  readonly nativeServices: boolean;
  readFile(principal: string, relativePath: string): Promise<string | null>;
  readonly legacyServiceAliases?: boolean | undefined;
  /** Without it the window can't serve a service that declares a contract. */
  readonly serviceWires?: PluginServiceWireAdmission<Contract> | undefined;
}

export interface PluginRuntimeBootstrapData<Consent> {
  readonly locale: PluginLocalePayload | undefined;
  /** The installation's identity for a plugin with access to agent tasks, else the principal itself. */
  readonly agentTaskPrincipal: string;
  readonly agentTaskConsent: Consent | null;
}

export interface PluginRuntimePrerequisites<Consent, Contract> extends PluginRuntimeBootstrapData<Consent> {
  readonly code: string;
  readonly wireContracts: ReadonlyMap<string, Contract>;
}

export async function readPluginRuntimePrerequisites<Entry extends PluginPrerequisiteEntry, Consent, Contract>(
  given: Entry,
  ports: PluginPrerequisitePorts<Entry, Consent, Contract>,
): Promise<PluginRuntimePrerequisites<Consent, Contract>> {
  const entry = { ...given };
  async function readPackage() {
    const code = ports.source === undefined ? '' : await ports.source;
    ports.assertCurrent();
    if (code === null) throw ports.missingSource();
    const wireContracts = await readCompatibilityServiceAssets(
      ports.nativeServices,
      entry.manifest,
      (path) => ports.readFile(entry.principal, path),
      () => ports.assertCurrent(),
      ports.legacyServiceAliases,
      ports.serviceWires,
    );
    ports.assertCurrent();
    return { code, wireContracts };
  }
  const [files, bootstrap] = await Promise.allSettled([readPackage(), readPluginRuntimeBootstrapData(entry, ports)]);
  const prerequisites = { ...valueOf(files), ...valueOf(bootstrap) };
  ports.assertCurrent();
  return prerequisites;
}

export async function readPluginRuntimeBootstrapData<Entry extends PluginPrerequisiteEntry, Consent>(
  entry: Entry,
  ports: PluginBootstrapPorts<Entry, Consent>,
): Promise<PluginRuntimeBootstrapData<Consent>> {
  async function fenced<Value>(read: () => Promise<Value>): Promise<Value> {
    ports.assertCurrent();
    const value = await read();
    ports.assertCurrent();
    return value;
  }
  ports.assertCurrent();
  const { principal } = entry;
  const { locales, agentTaskAccess } = entry.manifest.contributes ?? {};
  const [locale, identity, consent] = await Promise.allSettled([
    locales && fenced(() => ports.locale(entry)),
    agentTaskAccess ? fenced(() => ports.installationIdentity(principal)) : principal,
    agentTaskAccess ? fenced(() => Promise.try(() => ports.consent(principal)).catch(() => null)) : null,
  ]);
  ports.assertCurrent();
  return { locale: valueOf(locale), agentTaskPrincipal: valueOf(identity), agentTaskConsent: valueOf(consent) };
}

/** The contracts of the services that a plugin provides, for a window that serves them itself. */
export async function readCompatibilityServiceAssets<Contract>(
  native: boolean,
  manifest: PluginManifest,
  read: (path: string) => Promise<string | null>,
  assertCurrent: () => void,
  legacyServiceAliases = false,
  wires?: PluginServiceWireAdmission<Contract>,
): Promise<ReadonlyMap<string, Contract>> {
  assertCurrent();
  if (native) return new Map();
  const contracts = manifest.services?.provides?.flatMap((service) => service.contracts ?? []) ?? [];
  const assets = new Map<string, Uint8Array>();
  for (const path of new Set(contracts.map(({ contract }) => contract))) {
    const text = await read(path);
    assertCurrent();
    if (text === null || !wires || text.length > wires.bytes) {
      throw new Error(`Service contract asset ${path} is unavailable`);
    }
    assets.set(path, new TextEncoder().encode(text));
  }
  const readAsset = (path: string): Uint8Array => {
    const bytes = assets.get(path);
    if (!bytes) throw new Error('service_wire_asset_unreadable');
    return bytes;
  };
  return wires?.admit(manifest, readAsset, { legacyServiceAliases }) ?? new Map();
}

function valueOf<Value>(outcome: PromiseSettledResult<Value>): Value {
  if (outcome.status === 'rejected') throw outcome.reason;
  return outcome.value;
}
