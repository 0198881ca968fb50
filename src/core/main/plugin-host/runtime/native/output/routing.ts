/** Sends a finished run's output where its profile says: to the plugin, nowhere, or through a projector. */
import type { PluginNativeOperation } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type { NativeExecResult, NativeProjection, NativeRunResult } from '#contracts/plugin-api/native/results.ts';
import { isPluginOpaqueRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import {
  pluginNativeOutputProjector,
  type PluginNativeOutputRow,
} from '#core/shared/plugin-api/native/output-catalogue.ts';
import type { Environment } from '../../../../platform/process/environment.ts';
import type { NativeProfile } from '../../sidecars/launch/admission.ts';
import type { NativeBindings, NativeProjectorClient } from '../contract.ts';
import { nativeEntityScope, stampNativeEntities } from '../entities/bindings.ts';
import { nativeExecProfileId, signedNativeRowCoordinate } from '../launch/plan.ts';

interface Catalogued {
  readonly pluginId: string;
  readonly bundled: boolean;
  readonly outputCatalogue: readonly PluginNativeOutputRow[];
}

export interface SignedOutputContext extends Catalogued {
  readonly operation: PluginNativeOperation | undefined;
  readonly resolve: (coordinate: string) => NativeProfile;
  readonly projector: NativeProjectorClient | undefined;
}

export interface SignedRunContext extends SignedOutputContext {
  readonly bindings: NativeBindings | undefined;
  readonly env: Environment;
  readonly readResource?: (sealed: PluginRef) => Promise<Uint8Array>;
  /** Also of a text stream that the plugin will never get. */
  readonly closeResource?: (sealed: PluginRef) => void;
}

/**
 * These failures stand where a projection would. They differ by cause: no matching projector, a
 * route or mode that cannot be served, or a document that is not valid UTF-8.
 */
const MISSING = { ok: false, code: 'native_output_projector_missing' } as const;
const UNSUPPORTED = { ok: false, code: 'native_output_route_unsupported' } as const;
const MALFORMED = { ok: false, code: 'projection_malformed' } as const;

/** Null for a route that serves no run. Only the plugin's own text is passed on. */
function routedText(route: string, text: string): string | null {
  if (route === 'domain-text') return text;
  // An empty string and null mean different things to the callers: "discard" turns "abc" into an
  // empty text and the run goes on, while an unlisted route gives null and fails the routing.
  return ['discard', 'host-log', 'projected-data'].includes(route) ? '' : null;
}

export async function routeNativeOutput(
  context: Catalogued & { readonly operation: string | undefined; readonly resolution: NativeProfile | undefined },
  result: NativeExecResult,
  projector: NativeProjectorClient | undefined,
): Promise<NativeExecResult> {
  const { pluginId, operation, resolution, bundled, outputCatalogue } = context;
  // Without an accepted profile and its authority there are no routes to apply, so the result goes
  // back untouched.
  if (!resolution?.ok || !resolution.authority) return result;
  const { output } = resolution.authority;
  const { code } = result;
  const [stdout, stderr] = [routedText(output.stdout, result.stdout), routedText(output.stderr, result.stderr)];
  // One unserved route empties both outputs, even if the other route alone would have passed its
  // text on.
  if (stdout === null || stderr === null) return { code, stdout: '', stderr: '', projection: UNSUPPORTED };
  const routed = { code, stdout, stderr };
  if (output.stdout !== 'projected-data') return routed;
  const row = operation === undefined ? null : pluginNativeOutputProjector(pluginId, operation, outputCatalogue);
  // A projector runs only for a bundled plugin, with a client at hand, and when the catalogue
  // row's coordinate equals the id derived from the operation.
  if (!bundled || !projector || row?.coordinate !== nativeExecProfileId(operation))
    return { ...routed, projection: MISSING };
  // A failed run is not projected. Its standard output is already empty here, so the plugin sees
  // the exit code, the routed standard error and no projection.
  if (code !== 0) return routed;
  // The projector reads the raw text from the result, not the emptied text in "routed".
  const made = await projector.project(row.projector, result.stdout);
  if (!made.ok) return { ...routed, projection: { ok: false, code: made.code } };
  // The clone shares no objects with the projector's answer, so a later change to either leaves
  // the other alone.
  const { dto, sets, entities, truncated } = structuredClone(made);
  const source = { projector: row.projector.id, localDependencyId: row.packageId };
  return { ...routed, projection: { ok: true, ...source, dto, sets, entities, truncated } };
}

/** The operation's row, when that keeps its standard output from the plugin. */
export function projectedRowOf({ operation, resolve }: SignedOutputContext) {
  if (!operation) return null;
  const coordinate = signedNativeRowCoordinate(operation, resolve);
  const resolution = resolve(coordinate);
  return resolution.ok && resolution.authority?.output.stdout === 'projected-data'
    ? { operation, coordinate, resolution }
    : null;
}

/**
 * Answers a string when the document could be read, otherwise the failed projection to report; the
 * caller tells them apart by type alone. A failed read of the resource counts as no bytes and ends
 * as unsupported.
 */
async function documentOf(context: SignedRunContext, stdout: unknown): Promise<string | NativeProjection> {
  const mode = context.operation?.stdout?.mode;
  if (mode === 'text' && typeof stdout === 'string') return stdout;
  const bytes =
    mode === 'resource' && isPluginOpaqueRef(stdout) && (await context.readResource?.(stdout).catch(() => null));
  if (!bytes) return UNSUPPORTED;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return MALFORMED;
  } finally {
    // The decoded string is a copy of its own, so the bytes can be wiped whether decoding worked
    // or threw.
    bytes.fill(0);
  }
}

/** Under a profile that projects, the result has no standard output, whatever became of the projection. */
export async function routeSignedNativeOutput(
  context: SignedRunContext,
  result: NativeRunResult,
): Promise<NativeRunResult> {
  const row = projectedRowOf(context);
  if (!row) return result;
  const { operation, coordinate, resolution } = row;
  const isOwnRow = coordinate === nativeExecProfileId(operation.id);
  // A row under another coordinate is reported as missing before anything is read from the
  // resource.
  const document = isOwnRow ? await documentOf(context, result.stdout) : MISSING;
  // This must come after documentOf, which may still need the resource. In "json" mode the value
  // is the tool's own parsed data, so something shaped like a ref is not closed.
  if (operation.stdout?.mode !== 'json' && isPluginOpaqueRef(result.stdout)) context.closeResource?.(result.stdout);
  const isText = typeof result.stderr === 'string';
  const given = typeof result.stderr === 'string' ? result.stderr : '';
  if (typeof document !== 'string') {
    // The early answer skips routeNativeOutput, so the standard error route is applied here. A
    // value that is not text, such as a ref, stays as it is.
    const stderr = isText ? routedText(resolution.authority?.output.stderr ?? '', given) : result.stderr;
    return { ...result, stdout: null, stderr, projection: document };
  }
  // Anything but a normal exit with a known code becomes -1, which stops routeNativeOutput before
  // the projector: a run ended otherwise is not projected even if its exitCode is 0.
  const code = result.terminationCode === 'exit' ? (result.exitCode ?? -1) : -1;
  const routing = { ...context, operation: operation.id, resolution };
  const { stderr, projection } = await routeNativeOutput(
    routing,
    { code, stdout: document, stderr: given },
    context.projector,
  );
  // A standard error that was not text went in as an empty string, so the original value is put
  // back here.
  const routed = {
    ...result,
    stdout: null,
    stderr: isText ? stderr : result.stderr,
    ...(projection && { projection }),
  };
  if (!projection?.ok) return routed;
  // Entities are stamped only after a successful projection, with a scope taken from this run's
  // bindings.
  const scope = nativeEntityScope(operation.bindings, context.bindings);
  const entities = stampNativeEntities(projection.projector, projection.entities, scope, context.env);
  return { ...routed, projection: { ...projection, entities } };
}
