import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { BuiltinPackageAttestation, type RefusalReporter } from './attestation.ts';
import type { BuiltinSigning } from './inventory-source.ts';

/** The product's attestation: a signed inventory is always required. */
export function createPluginPackageAttestation(
  builtinDirectory: () => string,
  reportFailure: (failure: FailureInput) => void,
  trust: Omit<BuiltinSigning, 'required'>,
): BuiltinPackageAttestation {
  const report: RefusalReporter = ({ pluginId, path, code }) =>
    reportFailure({
      ownerId: `main:plugins:${pluginId}`,
      operationId: 'plugin.package.attestation',
      code: `plugin_package_${code}`,
      message: `Bundled plugin package artifact refused: ${path}`,
      error: new Error(`${pluginId}: ${path} ${code}`),
    });
  return new BuiltinPackageAttestation(builtinDirectory, report, { ...trust, required: true });
}

export async function disposePluginPackageAttestation(
  attestation: Pick<BuiltinPackageAttestation, 'dispose'>,
  declarations?: Promise<unknown>,
): Promise<void> {
  const outcomes = await Promise.allSettled([attestation.dispose(), declarations]);
  const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason as unknown] : []));
  if (failures.length > 0) throw new AggregateError(failures, 'Plugin metadata cleanup failed');
}
