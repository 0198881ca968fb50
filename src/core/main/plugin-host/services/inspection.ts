/** Whether each of a plugin's host services could be used now. No service is called and no tool is run. */
import { createHash } from 'node:crypto';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type {
  HostServiceInspection,
  HostServiceReport,
  HostServiceState,
  HostServiceStatus,
} from '#contracts/plugin-api/services/host-service-status.ts';
import type { HostServiceGrant, HostServiceResolution } from './authority/host-service-broker.ts';
import { codedError } from './contract.ts';
import { inspectCredentialHttp } from './credentials/credential-file.ts';
import type { CredentialHttpPorts } from './credentials/recipe.ts';
import type { NativeUsagePorts } from './usage/tools.ts';

type Maybe<Value> = Value | null | undefined;

/** Each answers nothing for a service of another kind. */
export interface HostServiceInspectionPorts {
  credential(grant: HostServiceGrant): Maybe<CredentialHttpPorts>;
  /** A service of the host itself that reports its own state. */
  reviewed?(grant: HostServiceGrant): Maybe<HostServiceReport>;
  nativeUsage(grant: HostServiceGrant): Maybe<Pick<NativeUsagePorts, 'recipe' | 'path' | 'bindings'>>;
  product(grant: HostServiceGrant): Maybe<{ inspect(): HostServiceReport | Promise<HostServiceReport> }>;
  /** Told why a row is "unavailable"; the plugin isn't. */
  onFailure?(localId: string, error: unknown): void;
}

/**
 * Several codes share one state, because the state tells the reader only what kind of obstacle
 * there is. Codes outside the table are settled in `refusalState`.
 */
const REFUSAL_STATES: Readonly<Record<string, HostServiceState>> = {
  host_service_malformed: 'malformed',
  host_service_ambiguous: 'malformed',
  host_service_capability_ungranted: 'not-authorized',
  host_service_credential_ungranted: 'not-authorized',
  host_service_catalogue_generation_changed: 'incompatible',
  host_service_catalogue_class_mismatch: 'incompatible',
  catalog_contract_unsupported: 'incompatible',
  catalog_operation_undeclared: 'incompatible',
};

/**
 * A code missing from the table still gives a state: `host_service_ambiguous` becomes "malformed",
 * an unlisted one "unavailable".
 */
export function refusalState(code: string): HostServiceState {
  return ownRow(REFUSAL_STATES, code) ?? 'unavailable';
}

/** Throws for a service that the plugin has not declared. A refusal doesn't say whether its service is required. */
export async function inspectOne(
  localId: string,
  resolution: HostServiceResolution,
  ports: HostServiceInspectionPorts,
): Promise<HostServiceStatus> {
  // A refusal is answered before any port is asked. It carries no grant to take a label or facts
  // from, so the local id serves as label and the facts stay empty.
  if (!resolution.ok) {
    if (resolution.code === 'host_service_undeclared') throw codedError(resolution.code, resolution.detail);
    return { localId, label: localId, state: refusalState(resolution.code), facts: [] };
  }
  // `probe` is async, so even a port that throws at once ends up in this catch. The error goes to
  // `onFailure`, the report becomes undefined, and the next line turns that into an "unavailable"
  // row, so one failing service doesn't spoil the others. A service that no port recognises gives
  // the same row, but without a call to `onFailure`.
  const report = await probe(resolution, ports).catch((error: unknown) => ports.onFailure?.(localId, error));
  const { label, state, sourceRevision }: HostServiceReport = report ?? { label: localId, state: 'unavailable' };
  const facts = [{ id: 'required', kind: 'boolean', value: resolution.required }] as const;
  return { localId, label, state, ...(sourceRevision !== undefined && { sourceRevision }), facts };
}

/**
 * Ports are asked in a fixed order (credential, reviewed, native usage, product), and the first
 * with an answer decides; those after it aren't asked.
 */
async function probe(
  grant: HostServiceGrant,
  ports: HostServiceInspectionPorts,
): Promise<HostServiceReport | undefined> {
  const credential = ports.credential(grant);
  if (credential) {
    const readiness = await inspectCredentialHttp(credential);
    // The recipe may have lapsed while the inspection was awaited. Then this throws, and the row
    // says "unavailable" instead of showing a stale readiness.
    credential.recipe.assertCurrent();
    return { label: credential.recipe.asset.review.label, ...readiness };
  }
  const reviewed = ports.reviewed?.(grant);
  if (reviewed) return reviewed;
  const native = ports.nativeUsage(grant);
  if (!native) return ports.product(grant)?.inspect();
  const { recipe, bindings, path } = native;
  recipe.assertCurrent();
  const executable = await bindings.locate(recipe.contract.address.executable, path);
  recipe.assertCurrent();
  // "Ready" means that the executable was found on the path; it hasn't been started.
  return { label: recipe.probe.label, state: executable ? 'ready' : 'unavailable' };
}

export async function inspectProductHostServices(
  localIds: readonly string[],
  resolutions: readonly HostServiceResolution[],
  ports: HostServiceInspectionPorts,
): Promise<HostServiceInspection> {
  // Ids and resolutions are paired by index below, and the `!` there relies on equal lengths.
  if (localIds.length !== resolutions.length) throw new Error('Host-service inspection resolution count changed');
  const services = await Promise.all(
    resolutions.map((resolution, index) => inspectOne(localIds[index]!, resolution, ports)),
  );
  // The pins bring into the revision what the rows don't show. A new contract digest changes it
  // although the visible state is the same, and so does a refusal that moves from
  // `host_service_malformed` to `host_service_ambiguous`, both shown as "malformed".
  const pins = resolutions.map((row) =>
    row.ok ? [row.catalogueGeneration, row.catalogueDigest, row.contractDigest] : [row.code],
  );
  // JSON escapes control characters, so the NUL can't occur inside a part and the borders stay
  // clear. The order of the rows counts too.
  const preimage = ['vorn.host-services.inspect.v1', JSON.stringify(services), JSON.stringify(pins)].join('\0');
  return freezeTree({ revision: createHash('sha256').update(preimage).digest('base64url'), services });
}
