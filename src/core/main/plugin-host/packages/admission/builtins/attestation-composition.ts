/*
 * Joins the check of builtin packages to failure reporting and to shutdown. The factory turns a
 * refusal into a failure event and forces signing on; the disposer waits for the attestation to
 * end together with other pending work.
 */
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import { BuiltinPackageAttestation, type RefusalReporter } from './attestation.ts';
import type { BuiltinSigning } from './inventory-source.ts';

/** The product's attestation: a signed inventory is always required. */
export function createPluginPackageAttestation(
  builtinDirectory: () => string,
  reportFailure: (failure: FailureInput) => void,
  trust: Omit<BuiltinSigning, 'required'>,
): BuiltinPackageAttestation {
  // The refusal's code goes into the event's code behind a prefix: `artifact_digest_mismatch` is
  // reported as `plugin_package_artifact_digest_mismatch`.
  const report: RefusalReporter = ({ pluginId, path, code }) =>
    reportFailure({
      ownerId: `main:plugins:${pluginId}`,
      operationId: 'plugin.package.attestation',
      code: `plugin_package_${code}`,
      message: `Bundled plugin package artifact refused: ${path}`,
      error: new Error(`${pluginId}: ${path} ${code}`),
    });
  // `required` stands after the spread, so a value that slips in with `trust` at run time can't
  // switch it off.
  return new BuiltinPackageAttestation(builtinDirectory, report, { ...trust, required: true });
}

export async function disposePluginPackageAttestation(
  attestation: Pick<BuiltinPackageAttestation, 'dispose'>,
  declarations?: Promise<unknown>,
): Promise<void> {
  // `dispose()` is called while the list is built, so the disposal has begun before anything is
  // awaited, and a slow `declarations` doesn't delay its start.
  await settleAll('Plugin metadata cleanup failed', [attestation.dispose(), declarations]);
}
